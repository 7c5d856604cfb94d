// Hit testing over AT-SPI.

#include "platform/linux/atspi/element_at_point.h"

#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <memory>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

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
    const ProgramWindow& window;
    Point point;
    AccessibleElement& element;

    // Programs name the child under the point, some the innermost one at once.
    void descend(const Step& outer) const {
        if (outer.levels_left == 0 || outer.role == Role::password_text) return describe(outer);
        if (window.is_on(gtk_4)) return search_children(outer);
        const auto go_on = [*this, outer](std::optional<ElementReference> child) {
            if (child)
                look_at(*child, outer, [*this, outer](const Step& inner) {
                    // The tab of GTK 3 names its page, wherever the point is.
                    outer.role == Role::page_tab && !inner.holds(point) ? describe(outer) : descend(inner);
                });
            else if (outer.role == Role::page_tab_list)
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
        ask_place(bus, child, window.toolkit, [=](Rect box) {
            told({child, *role, box, placement_of_child(outer.placement, outer.told, *role, box),
                  outer.levels_left - 1});
        });
    }

    // GTK 4 names the wrong one, or none that nobody has asked about before. GTK 3 keeps the pages of a
    // notebook inside their tabs, and names neither while the point is on the page.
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
        if (window.is_on(gtk_4))
            return ask_whether_at(bus, child, gtk_4, outer.placement.as_told(point), told);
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
        bus.ask_property(reference, accessible, "Name", into(element.name, name_in));
        bus.ask(reference, accessible, "GetLocalizedRoleName",
                [*this](DBusMessage* answer) { element.role = BusAnswer(answer).text(); });
        if (has_number(control_type_of(found.role)))
            ask_number(bus, reference, take_value);
        else if (found.role != Role::password_text && found.role != Role{})
            (window.is_on(gtk_4) ? ask_text_unless_masked : ask_text)(bus, reference, take_value);
        bus.ask_property(reference, accessible, "Parent", [*this](DBusMessage* answer) {
            if (const auto parent = property_reference(answer))
                bus.ask_property(*parent, accessible, "Name", into(element.container, property_text));
        });
    }
};

} // namespace

void ask_element_at(BusConversation& bus, const ProgramWindow& window, Point point,
                    AccessibleElement& element) {
    Descent{bus, window, point, element}.descend(
        {window.reference, Role{}, window.told, window.is_on(chromium) ? Placement() : window.placement});
}

namespace {

// Also a bar or a dialog of the page, where there is no button.
bool takes_clicks(Role role) {
    const ControlType type = control_type_of(role);
    return is_control(type) || type == ControlType::window || type == ControlType::tool_bar ||
           role == Role::document_web || role == Role::landmark || role == Role::header ||
           role == Role::footer;
}

// What a browser names at the point is the topmost element there. It is another one when the way up from it
// comes past a control before it meets what the meant one lies in.
std::optional<AccessibleNode> named_control(BusConversation& bus, const ProgramWindow& window,
                                            const AccessibleNode& element, Point point) {
    AccessibleElement topmost;
    ask_element_at(bus, window, point, topmost);
    bus.finish();
    std::optional<AccessibleNode> found;
    std::optional<ElementReference> step = topmost.reference;
    constexpr int highest = 40;
    for (int level = 0; level < highest && step && !step->path.empty(); ++level) {
        if (*step == element.reference) return std::nullopt;
        if (std::ranges::count(element.holders, *step, &AccessibleHolder::reference) > 0) return found;
        AccessibleNode node{.reference = *step};
        Role role{};
        bus.ask(*step, accessible, "GetRole", into(role, role_in));
        bus.ask_property(*step, accessible, "Name", into(node.name, name_in));
        bus.ask_property(*step, accessible, "Parent", into(step, property_reference));
        if (!bus.finish()) return std::nullopt;
        node.type = control_type_of(role);
        if (takes_clicks(role) && (!found || found->name.empty())) found = std::move(node);
    }
    return std::nullopt;
}

// Qt and GTK name the lowest of those that lie there. The later ones of a family lie over the earlier ones.
class LaterSiblings {
public:
    LaterSiblings(BusConversation& bus, const ProgramWindow& window, const AccessibleNode& meant, Point point)
        : bus_(bus), window_(window), meant_(meant), told_(window.placement.as_told(point)) {}

    std::optional<AccessibleNode> find() {
        ElementReference inner = meant_.reference;
        for (const AccessibleHolder& holder : meant_.holders) {
            look_at_children(holder.reference, inner);
            inner = holder.reference;
        }
        bus_.finish();
        return std::move(found_);
    }

private:
    void look_at_children(const ElementReference& holder, const ElementReference& after = {}) {
        constexpr std::int64_t most = 200;
        ask_children_of(bus_, holder, most, [this, after](const std::vector<ElementReference>& children) {
            const auto known = std::ranges::find(children, after);
            const bool is_all = after.path.empty();
            if (!is_all && known == children.end()) return;
            for (auto each = is_all ? children.begin() : std::next(known); each != children.end(); ++each)
                look_at(*each);
        });
    }

    void look_at(const ElementReference& element) {
        if (element == meant_.reference) return; // some are named twice
        ask_whether_at(bus_, element, window_.toolkit, told_, [this, element](bool is_there) {
            if (is_there) ask_role(element);
        });
    }

    void ask_role(const ElementReference& element) {
        bus_.ask(element, accessible, "GetRole", [this, element](DBusMessage* answer) {
            const Role role = role_in(answer);
            if (!takes_clicks(role)) return look_at_children(element);
            bus_.ask_property(element, accessible, "Name", [this, element, role](DBusMessage* answer) {
                found_ = AccessibleNode{
                    .reference = element, .type = control_type_of(role), .name = name_in(answer)};
            });
        });
    }

    BusConversation& bus_;
    const ProgramWindow& window_;
    const AccessibleNode& meant_;
    const Point told_;
    std::optional<AccessibleNode> found_;
};

} // namespace

std::optional<AccessibleNode> covering_control(BusConversation& bus, const ProgramWindow& window,
                                               const AccessibleNode& element, Point point) {
    for (const Popover& popover : window.popovers)
        if (popover.takes_clicks_beside && popover.opener != element.reference)
            return AccessibleNode{.reference = popover.reference, .type = ControlType::menu};
    // Of controls that lie over each other.
    const bool names_lowest = window.is_on(qt) || window.is_on(gtk_3) || window.is_on(gtk_4);
    auto found = names_lowest ? LaterSiblings(bus, window, element, point).find()
                              : named_control(bus, window, element, point);
    if (found) trace("elements: covered by one of type {}", int(found->type));
    return found;
}

} // namespace zizo
