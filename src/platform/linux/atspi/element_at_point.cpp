// Hit testing over AT-SPI.

#include "platform/linux/atspi/element_at_point.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <memory>

namespace zizo {

using namespace bus_interface;

namespace {

// On the way from a window to what lies under a point.
struct Step {
    ElementReference reference;
    Role role{};
    Rect told;
    Placement placement;
    int levels_left = 60;

    bool holds(Point point) const { return placement.on_screen(told).contains(point); }
};

// A copy of it goes with every question that is under way.
struct Descent {
    BusConversation& bus;
    bool is_gtk_4;
    Point point;
    AccessibleElement& element;

    // Programs name the child under the point, some the innermost one at once.
    void descend(const Step& outer) const {
        if (outer.levels_left == 0 || outer.role == Role::password_text) return describe(outer);
        const auto go_on = [*this, outer](std::optional<ElementReference> child) {
            if (child)
                look_at(*child, outer, [*this, outer](const Step& inner) {
                    // The tab of GTK 3 names its page, wherever the point is.
                    outer.role == Role::page_tab && !inner.holds(point) ? describe(outer) : descend(inner);
                });
            else if (is_gtk_4 || outer.role == Role::page_tab_list)
                search_children(outer);
            else if (is_control(control_type_of(outer.role)))
                describe(outer);
            else
                look_for_other_program(outer);
        };
        ask_child_at(bus, outer.reference, outer.placement.as_told(point), go_on);
    }

    // An element that shows what another program draws, such as a page, names nothing of that at a point.
    void look_for_other_program(const Step& outer) const {
        const auto go_on = [*this, outer](DBusMessage* answer) {
            const auto child = BusAnswer(answer).reference();
            child && child->program != outer.reference.program ? enter(*child, outer) : describe(outer);
        };
        bus.ask(outer.reference, accessible, "GetChildAtIndex", go_on, std::int32_t{0});
    }

    void look_at(const ElementReference& child, const Step& outer, Told<Step> told) const {
        const auto role = std::make_shared<Role>();
        bus.ask(child, accessible, "GetRole", [role](DBusMessage* answer) { *role = role_in(answer); });
        const auto tell = [=](DBusMessage* answer) {
            const Rect box = box_in(answer);
            told({child, *role, box, placement_of_child(outer.placement, outer.told, *role, box),
                  outer.levels_left - 1});
        };
        bus.ask(child, component, "GetExtents", tell, on_screen);
    }

    // GTK 4 names only what somebody has asked about before. GTK 3 keeps the pages of a notebook inside their
    // tabs, and names neither while the point is on the page.
    void search_children(const Step& outer) const {
        ask_children_of(bus, outer.reference, [*this, outer](std::vector<ElementReference> children) {
            constexpr std::size_t most_children = 300;
            children.resize(std::min(children.size(), most_children));
            if (children.empty()) return describe(outer);
            const auto topmost = std::make_shared<std::optional<ElementReference>>();
            for (const ElementReference& child : children) // they are answered in their order
                ask_whether_there(
                    child, outer,
                    [*this, outer, topmost, child, is_last = &child == &children.back()](bool is_there) {
                        if (is_there) *topmost = child;
                        if (is_last) *topmost ? enter(**topmost, outer) : describe(outer);
                    });
        });
    }

    void ask_whether_there(const ElementReference& child, const Step& outer, Told<bool> told) const {
        const Point asked = outer.placement.as_told(point);
        if (is_gtk_4)
            bus.ask(
                child, component, "Contains", [told](DBusMessage* answer) { told(BusAnswer(answer).flag()); },
                asked.x, asked.y, in_window);
        else
            bus.ask(child, accessible, "GetState",
                    [told](DBusMessage* answer) { told(has(states_in(answer), ElementState::selected)); });
    }

    void enter(const ElementReference& child, const Step& outer) const {
        look_at(child, outer, [*this](const Step& inner) { descend(inner); });
    }

    void describe(const Step& found) const {
        const ElementReference& reference = found.reference;
        element.reference = reference;
        const auto take_value = [*this](std::string value) { element.value = std::move(value); };
        bus.ask_property(reference, accessible, "Name",
                         [*this](DBusMessage* answer) { element.name = readable(property_text(answer)); });
        bus.ask(reference, accessible, "GetLocalizedRoleName",
                [*this](DBusMessage* answer) { element.role = BusAnswer(answer).text(); });
        if (has_number(control_type_of(found.role)))
            ask_number(bus, reference, take_value);
        else if (found.role != Role::password_text && found.role != Role{})
            (is_gtk_4 ? ask_text_unless_masked : ask_text)(bus, reference, take_value);
        bus.ask_property(reference, accessible, "Parent", [*this](DBusMessage* answer) {
            if (const auto parent = BusAnswer(answer).inside().reference())
                bus.ask_property(*parent, accessible, "Name",
                                 [*this](DBusMessage* answer) { element.container = property_text(answer); });
        });
    }
};

} // namespace

void ask_element_at(BusConversation& bus, const ProgramWindow& window, Point point,
                    AccessibleElement& element) {
    Descent{bus, window.is_gtk_4, point, element}.descend(
        {window.reference, Role{}, window.told, window.is_asked_in_pixels ? Placement() : window.placement});
}

} // namespace zizo
