// Other programs' controls, through AT-SPI 2.
#include "platform/accessibility.h"

#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/element_actions.h"
#include "platform/linux/atspi/window_reader.h"

#include <map>
#include <thread>

namespace zizo {

using namespace bus_interface;

namespace {

void describe(BusConversation& bus, const ElementReference& reference, Role role,
              AccessibleElement& element) {
    const auto take_value = [&element](std::string value) { element.value = std::move(value); };
    bus.ask_property(reference, accessible, "Name",
                     [&element](DBusMessage* answer) { element.name = readable(property_text(answer)); });
    bus.ask(reference, accessible, "GetLocalizedRoleName",
            [&element](DBusMessage* answer) { element.role = BusAnswer(answer).text(); });
    if (has_number(control_type_of(role)))
        ask_number(bus, reference, take_value);
    else if (role != Role::password_text && role != Role{})
        ask_text(bus, reference, take_value);
    bus.ask_property(reference, accessible, "Parent", [&bus, &element](DBusMessage* answer) {
        if (const auto parent = BusAnswer(answer).inside().reference())
            bus.ask_property(*parent, accessible, "Name",
                             [&element](DBusMessage* answer) { element.container = property_text(answer); });
    });
}

// On the way from a window to what lies under a point.
struct Step {
    ElementReference reference;
    Role role{};
    Rect told;
    Placement placement;
    int levels_left = 60;
};

// Programs name the child under the point, some the innermost one at once.
void descend(BusConversation& bus, const Step& outer, Point point, AccessibleElement& element) {
    const auto go_on = [&bus, outer, point, &element](std::optional<ElementReference> child) {
        if (!child || outer.levels_left == 0) return describe(bus, outer.reference, outer.role, element);
        const auto role = std::make_shared<Role>();
        bus.ask(*child, accessible, "GetRole", [role](DBusMessage* answer) { *role = role_in(answer); });
        const auto enter = [=, &bus, &element](DBusMessage* answer) {
            const Rect told = box_in(answer);
            const Placement placement = placement_of_child(outer.placement, outer.told, *role, told);
            descend(bus, {*child, *role, told, placement, outer.levels_left - 1}, point, element);
        };
        bus.ask(*child, component, "GetExtents", enter, on_screen);
    };
    ask_child_at(bus, outer.reference, outer.placement.as_told(point), go_on);
}

class DesktopAccessibility : public Accessibility {
public:
    // Browsers look only when they start whether somebody wants to know of their pages, so it is said at
    // once.
    explicit DesktopAccessibility(DesktopWindows& windows)
        : windows_(windows), announcer_([this](std::stop_token stop) { bus_.connect(stop); }) {}

    std::vector<AccessibleElement> elements_at(std::span<const Point> points, Milliseconds limit,
                                               std::stop_token stop) override {
        std::vector<AccessibleElement> elements(points.size());
        const auto connection = bus_.connect(stop);
        if (!connection) return elements;
        BusConversation bus(connection.get(), limit, stop);
        std::map<WindowId, std::optional<ProgramWindow>> windows{{0, std::nullopt}};
        for (std::size_t i = 0; i < points.size(); ++i) {
            const WindowId id = windows_.at(points[i]);
            if (!windows.contains(id)) windows[id] = find(bus, id).value_or(std::nullopt);
            if (const auto& window = windows[id])
                descend(bus,
                        {window->reference, Role{}, window->told,
                         window->is_asked_in_pixels ? Placement() : window->placement},
                        points[i], elements[i]);
        }
        bus.finish();
        for (AccessibleElement& element : elements) {
            if (element.value == element.name) element.value.clear(); // a label is called what it says
        }
        return elements;
    }

    Result<std::vector<AccessibleNode>> descendants(WindowId window, const Question& question,
                                                    std::stop_token stop) override {
        const auto connection = bus_.connect(stop);
        if (!connection) return {};
        BusConversation bus(connection.get(), question.limit, stop);
        const auto found = TRY(find(bus, window));
        if (!found) return {};
        const std::string& name = found->reference.program;
        const auto direct = bus_.connect_to(bus, name);
        std::optional<BusConversation> shorter_way;
        if (direct) shorter_way.emplace(direct.get(), bus.time_left(), stop);
        BusConversation& program = shorter_way ? *shorter_way : bus;
        auto nodes = read_elements(bus, program, *found, question);
        // What a very large window has told in time is worth something; half of what a program has left is
        // not.
        if (stop.stop_requested() || program.has_lost(name) || nodes.empty()) TRY(program.has_heard(name));
        return nodes;
    }

    Result<> act(const ElementReference& element, ElementAction wanted, Milliseconds limit,
                 std::stop_token stop) override {
        const auto connection = bus_.connect(stop);
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit, stop);
        return act_on(bus, element, wanted);
    }

    Result<std::string> set_value(const ElementReference& element, std::string_view text, Milliseconds limit,
                                  std::stop_token stop) override {
        const auto connection = bus_.connect(stop);
        if (!connection) return no_service();
        BusConversation bus(connection.get(), limit, stop);
        return put_value(bus, element, text);
    }

private:
    static std::unexpected<Failure> no_service() {
        return fail("this desktop has no accessibility service", FailureKind::unreachable);
    }

    Result<std::optional<ProgramWindow>> find(BusConversation& bus, WindowId window) {
        x_.discard_events();
        return find_program_window(bus, x_, windows_.describe(window));
    }

    DesktopWindows& windows_;
    XConnection x_;
    AccessibilityBus bus_;
    std::jthread announcer_;
};

} // namespace

std::unique_ptr<Accessibility> desktop_accessibility(DesktopWindows& windows) {
    return std::make_unique<DesktopAccessibility>(windows);
}

} // namespace zizo
