// Matches an X11 window with its AT-SPI frame.
#include "platform/linux/atspi/program_window.h"

#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/x11/window_tree.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <list>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

namespace {

const ElementReference all_programs{"org.a11y.atspi.Registry", root_path};

struct Candidate {
    ElementReference reference;
    std::string name, toolkit;
    Role role{}, first_child{};
    Rect told;
    std::uint64_t states = 0;
    bool has_collection = false;

    // WebKit shows the list of a page in a window of its own.
    bool is_open_menu() const {
        const bool holds_menu = first_child == Role::menu || first_child == Role::menu_bar ||
                                (role == Role::window && first_child == Role::scroll_pane);
        return (holds_menu || control_type_of(role) == ControlType::menu) && name.empty() &&
               has(states, ElementState::showing);
    }
};

// GTK 4.18 counts from within a border that its window draws itself, and counts that border once more for all
// that is inside.
Rect without_border(Rect told) {
    return {told.x, told.y, told.width + 2 * std::min(told.x, 0), told.height + 2 * std::min(told.y, 0)};
}

void ask_about(BusConversation& bus, const ElementReference& program, Candidate& window) {
    const ElementReference& reference = window.reference;
    bus.ask_property(reference, accessible, "Name", into(window.name, property_text));
    bus.ask_property(program, application, "ToolkitName", [&bus, &window](DBusMessage* answer) {
        window.toolkit = property_text(answer);
        ask_place(bus, window.reference, window.toolkit, [&window](Rect told) {
            window.told = window.toolkit == gtk_4 ? without_border(told) : told;
        });
    });
    bus.ask(reference, accessible, "GetRole", into(window.role, role_in));
    bus.ask(reference, accessible, "GetState", into(window.states, states_in));
    bus.ask(reference, accessible, "GetInterfaces", [&window](DBusMessage* answer) {
        window.has_collection = std::ranges::count(texts_in(answer), collection) > 0;
    });
    bus.ask(reference, accessible, "GetChildren", [&bus, &window](DBusMessage* answer) {
        if (const auto children = references_in(BusAnswer(answer)); !children.empty())
            bus.ask(children.front(), accessible, "GetRole", into(window.first_child, role_in));
    });
    // Some browsers begin to describe their pages only when somebody asks for this.
    bus.ask(reference, accessible, "GetAttributes", ignored);
}

std::list<Candidate> windows_of(BusConversation& bus, const std::vector<ElementReference>& programs) {
    std::list<Candidate> windows;
    for (const ElementReference& program : programs) {
        bus.ask(program, accessible, "GetChildren", [&](DBusMessage* answer) {
            for (const ElementReference& top : references_in(BusAnswer(answer)))
                ask_about(bus, program, windows.emplace_back(Candidate{top}));
        });
    }
    bus.finish();
    return windows;
}

Result<std::list<Candidate>> candidates_for(BusConversation& bus, const DesktopWindow& window) {
    const Programs programs = programs_on(bus, window.process);
    if (programs.of_process.empty()) {
        auto windows = windows_of(bus, programs.in_sandboxes);
        std::erase_if(windows,
                      [&](const Candidate& each) { return each.name.empty() || each.name != window.title; });
        return windows;
    }
    auto windows = windows_of(bus, programs.of_process);
    for (const ElementReference& program : programs.of_process)
        TRY(bus.has_heard(program.program));
    return windows;
}

std::int64_t distance(Rect one, Rect other) {
    return std::abs(std::int64_t{one.x} - other.x) + std::abs(std::int64_t{one.y} - other.y) +
           std::abs(one.right() - other.right()) + std::abs(one.bottom() - other.bottom());
}

// GTK 4 knows no place on the screen and tells the corner.
std::int64_t misplacement(const Candidate& window, const std::vector<Rect>& outlines) {
    const Placement placement = placement_of_window(window.told, outlines);
    const bool tells_place = window.told.x > 0 || window.told.y > 0;
    return distance((tells_place ? Placement{placement.scale} : placement).on_screen(window.told),
                    outlines.front());
}

// Of some of its windows a program tells nothing, as Chromium of its dialogs for files.
bool is_another_window(XConnection& x, const Candidate& told, const DesktopWindow& window,
                       const std::vector<Rect>& outlines) {
    constexpr std::int64_t widest_shadow = 400; // all around
    if (told.name == window.title) return false;
    if (told.name.empty()) return misplacement(told, outlines) > widest_shadow; // a list in a browser's frame
    return std::ranges::any_of(x.numbers(x.root(), "_NET_CLIENT_LIST"), [&](xcb_window_t other) {
        if (bytes_of(x.property(other, "_NET_WM_NAME")) != told.name) return false;
        const auto its_outlines = outlines_of(x, other);
        return !its_outlines.empty() && misplacement(told, its_outlines) < misplacement(told, outlines);
    });
}

std::vector<Popover> popovers_in(BusConversation& bus, const ElementReference& window) {
    std::vector<Popover> popovers;
    const auto take = [&](const ElementReference& panel, const ElementReference& opener) {
        bus.ask(panel, accessible, "GetState", [&popovers, panel, opener](DBusMessage* answer) {
            const std::uint64_t states = states_in(answer);
            const bool is_open = has(states, ElementState::showing);
            popovers.push_back({panel, opener, is_open, is_open && has(states, ElementState::modal)});
        });
    };
    bus.ask(window, accessible, "GetChildren", [&](DBusMessage* answer) {
        for (const ElementReference& child : references_in(BusAnswer(answer)))
            bus.ask(child, accessible, "GetRelationSet", [&take, child](DBusMessage* answer) {
                if (const auto opener = related_in(answer, Relation::popup_for)) take(child, *opener);
            });
    });
    bus.finish();
    return popovers;
}

} // namespace

Programs programs_on(BusConversation& bus, std::uint32_t process) {
    Programs found;
    bus.ask(all_programs, accessible, "GetChildren", [&](DBusMessage* answer) {
        for (const ElementReference& program : references_in(BusAnswer(answer)))
            ask_process(bus, program.program, [&found, process, program](std::uint32_t its_process) {
                if (its_process != 0 && its_process == process)
                    found.of_process.push_back(program);
                else if (program_of_process(its_process) == "xdg-dbus-proxy")
                    found.in_sandboxes.push_back(program);
            });
    });
    bus.finish();
    return found;
}

// The window among those that its program describes: by its title, by its place, and by whether it is in
// front. Each may be told wrongly: GTK 4 doesn't know under which title a dialog without one is shown.
Result<std::optional<ProgramWindow>> find_program_window(BusConversation& bus, XConnection& x,
                                                         const DesktopWindow& window, bool is_in_front) {
    const auto candidates = TRY(candidates_for(bus, window));
    const auto outlines = outlines_of(x, xcb_window_t(window.id));
    const auto screen = place_of_frame(x, x.root());
    if (candidates.empty()) trace("window: its program tells nothing to screen readers");
    if (candidates.empty() || outlines.empty() || !screen) return std::nullopt;

    std::int64_t nearest = std::numeric_limits<std::int64_t>::max();
    for (const Candidate& each : candidates)
        nearest = std::min(nearest, misplacement(each, outlines));
    const Candidate& best = *std::ranges::min_element(candidates, {}, [&](const Candidate& each) {
        const bool is_called_otherwise = each.name != window.title;
        const std::int64_t distance = misplacement(each, outlines);
        const int doubts = is_called_otherwise + (distance > nearest) +
                           (has(each.states, ElementState::active) != is_in_front);
        return std::tuple(doubts, is_called_otherwise, distance);
    });
    if (is_another_window(x, best, window, outlines)) {
        trace("window: its program tells only of others");
        return std::nullopt;
    }
    const bool is_qt = best.toolkit == qt, is_gtk_3 = best.toolkit == gtk_3;
    const bool lists_no_popups = is_qt || best.toolkit == gtk_4 || best.toolkit == gtk_2;
    ProgramWindow found{.reference = best.reference,
                        .told = best.told,
                        .placement = placement_of_window(best.told, outlines),
                        .screen = screen->outer,
                        .popups =
                            lists_no_popups ? popups_of(x, xcb_window_t(window.id)) : std::vector<Rect>(),
                        .popovers = is_gtk_3 ? popovers_in(bus, best.reference) : std::vector<Popover>(),
                        .tells_all_at_once = best.has_collection,
                        .toolkit = best.toolkit};
    found.has_unlisted_menu = is_qt && !found.popups.empty() && has_context_menu(x, xcb_window_t(window.id));
    for (const Candidate& other : candidates)
        if (&other != &best && other.is_open_menu()) found.menus.push_back(other.reference);
    trace("window: {}, one of {}, told {}, on the screen {}, scale {}, {} open menus, {} popups",
          best.toolkit, candidates.size(), text_of(best.told), text_of(found.placement.on_screen(best.told)),
          found.placement.scale, found.menus.size(), found.popups.size());
    return found;
}

} // namespace zizo
