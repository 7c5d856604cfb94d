/*
 * Looks up, reads and operates the elements in other programs' windows by calls over the
 * accessibility bus. Each public method borrows a connection, opens a BusConversation with a time
 * limit on it and queues questions, each with a handler for its answer. The conversation's finish
 * sends them and runs the handlers, which write into variables of whoever asked and may ask
 * further questions. So a result can be read only after finish, and what the handlers refer to has
 * to live until then. Where a program doesn't answer, lookups leave fields empty, while actions
 * return a failure.
 */
#include "platform/accessibility.h"

#include "base/text.h"
#include "platform/linux/accessible_answers.h"
#include "platform/linux/accessible_kind.h"
#include "platform/linux/program_window.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <thread>

namespace zizo {

using namespace bus_interface;

namespace {

// Bounds the steps from a window down to the innermost element, so that a program whose elements
// name each other in a circle can't keep descend going.
constexpr int deepest_hit = 60;

class DesktopAccessibility : public Accessibility {
public:
    // Browsers look only when they start whether somebody wants to know of their pages, so it is said at
    // once.
    explicit DesktopAccessibility(DesktopWindows& windows)
        : windows_(windows), announcer_([this] { bus_.connect(); }) {}

    // Gives one element for each point, in the same order. A point with no window, or with one
    // that isn't found on the bus, keeps an empty element. The limit counts for all points
    // together.
    std::vector<AccessibleElement> elements_at(std::span<const Point> points, Milliseconds limit,
                                               std::stop_token stop) override {
        // Has its full size from the start and never grows, because the handlers hold references
        // to its elements until finish.
        std::vector<AccessibleElement> elements(points.size());
        const auto connection = bus_.connect();
        if (!connection) return elements;
        BusConversation bus(connection.get(), limit, stop);
        // Points often share a window, so each window is looked up once. A failed lookup is
        // remembered too, as nullopt, and not tried again for the next point.
        std::map<WindowId, std::optional<ProgramWindow>> windows;
        for (std::size_t i = 0; i < points.size(); ++i) {
            const WindowId id = windows_.at(points[i]);
            if (id == 0) continue;
            auto window = windows.find(id);
            if (window == windows.end())
                window =
                    windows.emplace(id, find_program_window(bus, windows_, id).value_or(std::nullopt)).first;
            if (!window->second) continue;
            // The program counts from another origin than the desktop: for a point at x = 500 and
            // a shift of 20 it is asked about 480.
            const Point shift = window->second->shift;
            descend(bus, window->second->reference, {points[i].x - shift.x, points[i].y - shift.y},
                    deepest_hit, elements[i]);
        }
        // Whether it succeeded doesn't matter here: when time runs out, the elements keep what was
        // answered until then.
        bus.finish();
        // Only now, since name and value come in separate answers and either may be the first.
        for (AccessibleElement& element : elements) {
            if (element.value == element.name) element.value.clear(); // a label is called what it says
        }
        return elements;
    }

    // Without a bus, or when the window has no counterpart there, the result is an empty list and
    // not a failure.
    Result<std::vector<AccessibleNode>> descendants(WindowId window, const Question& question,
                                                    std::stop_token stop) override {
        const auto connection = bus_.connect();
        if (!connection) return {};
        BusConversation bus(connection.get(), question.limit, stop);
        const auto found = TRY(find_program_window(bus, windows_, window));
        if (!found) return {};
        // A line straight to the program spares each question the way through the bus. Where there
        // is none, the questions go over the bus as usual.
        const auto direct = bus_.connect_to(bus, found->reference.program);
        std::optional<BusConversation> program;
        // Gets only what is left of the limit: of 1000 ms with 300 already used, 700.
        if (direct) program.emplace(direct.get(), bus.time_left(), stop);
        auto nodes = read_elements(bus, program ? *program : bus, *found, question);
        // A stop ends the reading midway, so the nodes may be incomplete and are dropped rather
        // than returned as if they were all.
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        return nodes;
    }

    // Focus is a call of its own. Selecting is tried through the parent first, and only if that
    // fails through an action of the element itself. The rest goes by the element's actions.
    Result<> act(const ElementReference& element, ElementAction wanted, Milliseconds limit) override {
        const auto connection = bus_.connect();
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit);
        if (wanted == ElementAction::focus) return accepted(bus, element, component, "GrabFocus");
        if (wanted == ElementAction::select && select_in_parent(bus, element)) return {};
        return press(bus, element, wanted);
    }

    // Returns what the element holds afterwards by the program's own account, which may differ
    // from the text that was given.
    Result<std::string> set_value(const ElementReference& element, std::string_view text,
                                  Milliseconds limit) override {
        const auto connection = bus_.connect();
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit);
        const auto interfaces = interfaces_of(bus, element);
        const auto offers = [&](std::string_view name) {
            return std::ranges::find(interfaces, name) != interfaces.end();
        };
        // Goes before the number: an element that offers both gets the text as it stands, without
        // a check whether it is a number.
        if (offers(editable_text)) {
            TRY(accepted(bus, element, editable_text, "SetTextContents", text));
            return text_of(bus, element);
        }
        if (offers(bus_interface::value)) return set_number(bus, element, text);
        return fail("the program takes no text there");
    }

private:
    static std::unexpected<Failure> no_service() {
        return fail("this desktop has no accessibility service", FailureKind::unreachable);
    }

    // Programs name the child under the point, some the innermost one at once.
    static void descend(BusConversation& bus, const ElementReference& outer, Point point, int levels,
                        AccessibleElement& element) {
        // The handler has its own copy of the outer element, because in a deeper call that
        // parameter refers to a local vector which is gone before the next answer comes.
        bus.ask(
            outer, component, "GetAccessibleAtPoint",
            [&bus, outer, point, levels, &element](DBusMessage* answer) {
                std::vector<ElementReference> inner;
                if (answer) inner.push_back(BusAnswer(answer).reference());
                // Outer is the innermost one when no answer came, when the answer names no element
                // or outer itself, or when the levels are used up. Then outer is described.
                const bool deeper = !inner.empty() && !inner[0].program.empty() &&
                                    !inner[0].path.ends_with("/null") && inner[0] != outer && levels > 0;
                if (deeper)
                    descend(bus, inner[0], point, levels - 1, element);
                else
                    describe(bus, outer, element);
            },
            point.x, point.y, on_screen);
    }

    // Only queues the questions, so the caller has to call finish and keep the element until then.
    // A field whose question gets no answer isn't filled from it.
    static void describe(BusConversation& bus, const ElementReference& reference,
                         AccessibleElement& element) {
        bus.ask_property(reference, accessible, "Name",
                         [&element](DBusMessage* answer) { element.name = property_text(answer); });
        bus.ask(reference, accessible, "GetLocalizedRoleName", [&element](DBusMessage* answer) {
            if (answer) element.role = BusAnswer(answer).text();
        });
        // The role comes first, so that the text of a password field is never asked for. Without
        // an answer the role is unknown, and the text is left alone as well.
        bus.ask(reference, accessible, "GetRole", [&bus, reference, &element](DBusMessage* answer) {
            if (!answer || Role(BusAnswer(answer).number()) == Role::password_text) return;
            // Asks for a bounded stretch from the start, so that a long document isn't sent whole.
            bus.ask(
                reference, bus_interface::text, "GetText",
                [&element](DBusMessage* answer) {
                    if (answer) element.value = readable(BusAnswer(answer).text());
                },
                std::int32_t{0}, longest_value);
        });
        // Takes two rounds, since the name can be asked for only when the parent is known. A
        // property comes wrapped in a variant, hence the step inside.
        bus.ask_property(reference, accessible, "Parent", [&bus, &element](DBusMessage* answer) {
            if (!answer) return;
            const ElementReference parent = BusAnswer(answer).inside().reference();
            if (parent.program.empty()) return;
            bus.ask_property(parent, accessible, "Name",
                             [&element](DBusMessage* answer) { element.container = property_text(answer); });
        });
    }

    // Asks for something that is answered with yes or no.
    template<class... Arguments>
    static Result<> accepted(BusConversation& bus, const ElementReference& element, const char* interface,
                             const char* method, const Arguments&... arguments) {
        // Stays false after an error too, so that an error and a plain no give the same failure.
        // If finish fails, it drops the questions, and no handler can write here after the return.
        bool yes = false;
        bus.ask(
            element, interface, method,
            [&yes](DBusMessage* answer) { yes = answer && BusAnswer(answer).flag(); }, arguments...);
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (!yes) return fail("the program refused");
        return {};
    }

    // Empty also when the program doesn't answer. For set_value that is the same as an element
    // that takes nothing.
    static std::vector<std::string> interfaces_of(BusConversation& bus, const ElementReference& element) {
        std::vector<std::string> names;
        bus.ask(element, accessible, "GetInterfaces", [&names](DBusMessage* answer) {
            if (!answer) return;
            for (BusAnswer each = BusAnswer(answer).inside(); !each.at_end();)
                names.push_back(each.text());
        });
        bus.finish();
        return names;
    }

    // What holds the element selects it, as one of its children or as one of its rows.
    static bool select_in_parent(BusConversation& bus, const ElementReference& element) {
        // Both answers are needed before anything can be selected, and asked together they cost
        // one wait.
        ElementReference parent;
        std::int64_t place = -1;
        bus.ask_property(element, accessible, "Parent", [&](DBusMessage* answer) {
            if (answer) parent = BusAnswer(answer).inside().reference();
        });
        bus.ask(element, accessible, "GetIndexInParent", [&](DBusMessage* answer) {
            if (answer) place = BusAnswer(answer).number();
        });
        // Without a parent or a place in it nothing can be selected this way, and the caller falls
        // back to the element's actions.
        if (!bus.finish() || parent.program.empty() || place < 0) return false;
        // Lists and tabs usually take this. If it is refused, the parent may be a table that
        // selects whole rows.
        if (accepted(bus, parent, selection, "SelectChild", std::int32_t(place))) return true;
        // The place counts cells, so the table is asked for the row: with three columns counted
        // row by row, cell 7 stands in row 2. It stays -1 when the parent is no table.
        std::int64_t row = -1;
        bus.ask(
            parent, table, "GetRowAtIndex",
            [&row](DBusMessage* answer) {
                if (answer) row = BusAnswer(answer).number();
            },
            std::int32_t(place));
        return bus.finish() && row >= 0 &&
               accepted(bus, parent, table, "AddRowSelection", std::int32_t(row)).has_value();
    }

    // Programs give their actions names of their own. To invoke what none of the words fits is to do the
    // element's first one.
    static Result<> press(BusConversation& bus, const ElementReference& element, ElementAction wanted) {
        // In the program's own order, since the position in here is the number that DoAction
        // takes.
        std::vector<std::string> names;
        bus.ask(element, action, "GetActions", [&names](DBusMessage* answer) {
            if (!answer) return;
            // Each action is a structure that begins with its name. Going inside also steps past
            // the whole structure, so its other fields needn't be read.
            for (BusAnswer actions = BusAnswer(answer).inside(); !actions.at_end();)
                names.push_back(lower_case(actions.inside().text()));
        });
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (names.empty()) return fail("the element has no action");
        // The order of our words decides, not that of the program: to toggle an element with
        // "press" and "toggle", "toggle" is found first, and action 1 is done.
        for (std::string_view word : words_for(wanted)) {
            const auto named = std::ranges::find(names, word);
            if (named != names.end())
                return accepted(bus, element, action, "DoAction", std::int32_t(named - names.begin()));
        }
        // Browsers leave the names out; the first one is then what a click does.
        if (wanted != ElementAction::invoke && !names.front().empty())
            return fail("the element has no such action");
        // Reached by an invoke that no word fits, and by any other wish when the first action has
        // no name.
        return accepted(bus, element, action, "DoAction", std::int32_t{0});
    }

    // The best word comes first. They are in lower case, as press compares them with lowered
    // names. The lists are static, so the spans outlive the call.
    static std::span<const std::string_view> words_for(ElementAction wanted) {
        static constexpr std::string_view invoke[] = {"click", "press", "activate", "jump", "open"};
        static constexpr std::string_view toggle[] = {"toggle", "check", "uncheck", "click", "press"};
        static constexpr std::string_view select[] = {"select", "click", "press", "activate"};
        static constexpr std::string_view expand[] = {
            "expand or contract", "expand", "showmenu", "open", "press", "click"};
        switch (wanted) {
        case ElementAction::toggle:
            return toggle;
        case ElementAction::select:
            return select;
        case ElementAction::expand:
            return expand;
        // Focus doesn't come this far, since act deals with it before.
        default:
            return invoke;
        }
    }

    static Result<std::string> set_number(BusConversation& bus, const ElementReference& element,
                                          std::string_view text) {
        double number = 0;
        // The whole text has to be the number, whatever the language settings: "12.5" passes,
        // while "12 px", " 12" and an empty text fail.
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        if (error != std::errc() || end != text.data() + text.size())
            return fail("the program takes only a number there");
        // The Set call takes the new value of a property wrapped in a variant, which has to be
        // opened, filled and closed in this order.
        const auto as_variant = [number](DBusMessageIter& place) {
            DBusMessageIter value;
            dbus_message_iter_open_container(&place, DBUS_TYPE_VARIANT, "d", &value);
            dbus_message_iter_append_basic(&value, DBUS_TYPE_DOUBLE, &number);
            dbus_message_iter_close_container(&place, &value);
        };
        bool done = false;
        std::string now;
        // The answer to Set has no content, so that one comes without an error is the success.
        bus.ask(
            element, "org.freedesktop.DBus.Properties", "Set",
            [&done](DBusMessage* answer) { done = answer; }, bus_interface::value, "CurrentValue",
            as_variant);
        // Sent right behind Set without waiting for it. The bus keeps the order of messages
        // between two parties, so this one reaches the program after the change.
        bus.ask_property(element, bus_interface::value, "CurrentValue", [&now](DBusMessage* answer) {
            if (answer) now = number_text(BusAnswer(answer).inside().fraction());
        });
        if (!bus.finish()) return fail("the program does not answer", FailureKind::timed_out);
        if (!done) return fail("the program refused");
        return now;
    }

    // Reads by the same way as elements_at, so a password field gives an empty text here too, as
    // does a program that doesn't answer.
    static std::string text_of(BusConversation& bus, const ElementReference& element) {
        AccessibleElement now;
        describe(bus, element, now);
        bus.finish();
        return now.value;
    }

    DesktopWindows& windows_;
    AccessibilityBus bus_;
    // Has to stay the last member: its thread uses bus_, which must exist before it starts.
    // Members go in reverse order, so the thread is joined before the bus is destroyed.
    std::jthread announcer_;
};

} // namespace

// The windows are kept by reference and have to outlive what is returned.
std::unique_ptr<Accessibility> desktop_accessibility(DesktopWindows& windows) {
    return std::make_unique<DesktopAccessibility>(windows);
}

} // namespace zizo
