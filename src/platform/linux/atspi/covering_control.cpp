// Finds over AT-SPI what lies over an element.
#include "platform/linux/atspi/covering_control.h"

#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/element_at_point.h"

#include <algorithm>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr std::size_t most_children = 200;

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
        bus.ask(*step, accessible, "GetRole", [&role](DBusMessage* answer) { role = role_in(answer); });
        bus.ask_property(*step, accessible, "Name",
                         [&node](DBusMessage* answer) { node.name = readable(property_text(answer)); });
        bus.ask_property(*step, accessible, "Parent",
                         [&step](DBusMessage* answer) { step = BusAnswer(answer).inside().reference(); });
        if (!bus.finish()) return std::nullopt;
        node.type = control_type_of(role);
        if (takes_clicks(role) && (!found || found->name.empty())) found = std::move(node);
    }
    return std::nullopt;
}

// Qt and GTK name the lowest of those that lie there. The later ones of a family lie over the earlier ones.
class LaterSiblings {
public:
    LaterSiblings(BusConversation& bus, const ProgramWindow& window, Point point)
        : bus_(bus), window_(window), told_(window.placement.as_told(point)) {}

    std::optional<AccessibleNode> control_over(const AccessibleNode& element) {
        ElementReference inner = element.reference;
        for (const AccessibleHolder& holder : element.holders) {
            look_at_children(holder.reference, inner);
            inner = holder.reference;
        }
        bus_.finish();
        return std::move(found_);
    }

private:
    void look_at_children(const ElementReference& holder, const ElementReference& after = {}) {
        bus_.ask_property(holder, accessible, "ChildCount", [this, holder, after](DBusMessage* answer) {
            const std::int64_t count = BusAnswer(answer).inside().number();
            if (count <= 0 || count > std::int64_t(most_children)) return;
            ask_children_of(bus_, holder, [this, after](const std::vector<ElementReference>& children) {
                const auto known = std::ranges::find(children, after);
                const bool is_all = after.path.empty();
                if (!is_all && known == children.end()) return;
                for (auto each = is_all ? children.begin() : std::next(known); each != children.end(); ++each)
                    look_at(*each);
            });
        });
    }

    void look_at(const ElementReference& element) {
        bus_.ask(element, accessible, "GetState", [this, element](DBusMessage* answer) {
            const auto shown = window_.is_gtk_4 ? ElementState::visible : ElementState::showing;
            if (!has(states_in(answer), shown)) return;
            ask_whether_there(element, [this, element](bool is_there) {
                if (is_there) ask_role(element);
            });
        });
    }

    void ask_whether_there(const ElementReference& element, const Told<bool>& told) {
        if (window_.is_gtk_4)
            bus_.ask(
                element, component, "Contains",
                [told](DBusMessage* answer) { told(BusAnswer(answer).flag()); }, told_.x, told_.y, in_window);
        else
            bus_.ask(
                element, component, "GetExtents",
                [this, told](DBusMessage* answer) { told(box_in(answer).contains(told_)); }, on_screen);
    }

    void ask_role(const ElementReference& element) {
        bus_.ask(element, accessible, "GetRole", [this, element](DBusMessage* answer) {
            const Role role = role_in(answer);
            if (!takes_clicks(role)) return look_at_children(element);
            bus_.ask_property(element, accessible, "Name", [this, element, role](DBusMessage* answer) {
                found_ = AccessibleNode{.reference = element,
                                        .type = control_type_of(role),
                                        .name = readable(property_text(answer))};
            });
        });
    }

    BusConversation& bus_;
    const ProgramWindow& window_;
    const Point told_;
    std::optional<AccessibleNode> found_;
};

} // namespace

std::optional<AccessibleNode> covering_control(BusConversation& bus, const ProgramWindow& window,
                                               const AccessibleNode& element, Point point) {
    for (const Popover& popover : window.popovers)
        if (popover.takes_clicks_beside && popover.opener != element.reference)
            return AccessibleNode{.reference = popover.reference, .type = ControlType::menu};
    auto found = window.names_lowest_at_point ? LaterSiblings(bus, window, point).control_over(element)
                                              : named_control(bus, window, element, point);
    if (found) trace("elements: covered by one of type {}", int(found->type));
    return found;
}

} // namespace zizo
