// Acting through AT-SPI's Action, Component, EditableText and Selection interfaces.
#include "platform/linux/atspi/element_actions.h"

#include "base/text.h"
#include "base/trace.h"
#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>

namespace zizo {

using namespace bus_interface;
using namespace toolkits;

namespace {

struct Facts {
    Role role{};
    std::uint64_t states = 0;
    std::vector<std::string> interfaces;
    std::vector<std::string> actions; // their names, in lower case
    std::string toolkit;

    bool is(ElementState state) const { return has(states, state); }
    bool can(std::string_view action) const { return std::ranges::count(actions, action) > 0; }
    bool offers(std::string_view interface) const { return std::ranges::count(interfaces, interface) > 0; }
    bool in_firefox() const { return toolkit == firefox; }
};

Result<> finish(BusConversation& bus, const ElementReference& element) {
    bus.finish();
    return bus.has_heard(element.program);
}

// The names that a program lists all at once are in the user's language, so each is asked for.
void ask_actions(BusConversation& bus, const ElementReference& element, std::vector<std::string>& names) {
    static constexpr std::int64_t most = 20;
    bus.ask_property(element, action, "NActions", [&](DBusMessage* answer) {
        names.resize(std::clamp<std::int64_t>(BusAnswer(answer).inside().number(), 0, most));
        for (std::int32_t place = 0; place < std::ssize(names); ++place) {
            const auto take = [&name = names[place]](DBusMessage* answer) {
                name = lower_case(BusAnswer(answer).text());
            };
            bus.ask(element, action, "GetName", take, place);
        }
    });
}

Result<Facts> facts_of(BusConversation& bus, const ElementReference& element) {
    Facts facts;
    bus.ask(element, accessible, "GetRole", into(facts.role, role_in));
    bus.ask(element, accessible, "GetState", into(facts.states, states_in));
    bus.ask(element, accessible, "GetInterfaces", [&](DBusMessage* answer) {
        facts.interfaces = texts_in(answer);
        if (facts.offers(action)) ask_actions(bus, element, facts.actions);
    });
    bus.ask_property({element.program, root_path}, application, "ToolkitName",
                     into(facts.toolkit, property_text));
    TRY(finish(bus, element));
    trace("used: role {} of {}, {} interfaces, actions: {}", int(facts.role), facts.toolkit,
          facts.interfaces.size(), fmt::join(facts.actions, ", "));
    return facts;
}

// Asks for something that is answered with yes or no. Some programs answer only when it is over, which may
// be when a dialog has been closed: one that answers the next question first is at it.
template<class... Arguments>
Result<> accepted(BusConversation& bus, const ElementReference& element, const char* interface,
                  const char* method, const Arguments&... arguments) {
    std::optional<bool> yes;
    const auto take = [&](DBusMessage* answer) {
        yes = BusAnswer(answer).flag();
        bus.forget_questions();
    };
    bus.ask(element, interface, method, take, arguments...);
    bus.ask(element, accessible, "GetRole", [&](DBusMessage* answer) {
        if (!answer) return;
        yes = true;
        bus.leave_questions_open();
    });
    bus.finish();
    if (yes == true) return {};
    TRY(bus.has_heard(element.program));
    return fail("the program refused");
}

std::span<const std::string_view> words_for(ElementAction wanted) {
    static constexpr std::string_view invoke[] = {"click", "press", "activate", "jump", "open"};
    static constexpr std::string_view toggle[] = {"toggle", "check", "uncheck", "click", "press"};
    static constexpr std::string_view select[] = {"select", "switch", "click",   "press",
                                                  "check",  "toggle", "activate"};
    static constexpr std::string_view expand[] = {
        "expand or contract", "expand", "showmenu", "open", "press", "click"};
    if (wanted == ElementAction::invoke) return invoke;
    if (wanted == ElementAction::select) return select;
    if (wanted == ElementAction::expand) return expand;
    return toggle;
}

// Programs give their actions names of their own. To invoke what none of the words fits is to do the
// element's first one.
Result<> press(BusConversation& bus, const ElementReference& element, const Facts& facts,
               ElementAction wanted) {
    const auto& names = facts.actions;
    if (names.empty()) return fail("the element has no action");
    for (std::string_view word : words_for(wanted)) {
        const auto named = std::ranges::find(names, word);
        if (named != names.end())
            return accepted(bus, element, action, "DoAction", std::int32_t(named - names.begin()));
    }
    // In a page the first one is always what a click does.
    if (wanted != ElementAction::invoke && !facts.can("showcontextmenu"))
        return fail("the element has no such action");
    return accepted(bus, element, action, "DoAction", std::int32_t{0});
}

std::int32_t place_in(DBusMessage* answer) { return answer ? std::int32_t(BusAnswer(answer).number()) : -1; }

bool select_row(BusConversation& bus, const ElementReference& rows, std::int32_t place) {
    std::int32_t row = -1;
    bus.ask(rows, table, "GetRowAtIndex", into(row, place_in), place);
    if (!bus.finish() || row < 0 || !accepted(bus, rows, table, "AddRowSelection", row)) return false;
    bus.ask(rows, table, "GetSelectedRows", [&](DBusMessage* answer) {
        for (BusAnswer each = BusAnswer(answer).inside(); !each.at_end();)
            if (const auto other = std::int32_t(each.number()); other != row)
                bus.ask(rows, table, "RemoveRowSelection", ignored, other);
    });
    return bus.finish();
}

// What holds the element selects it, as one of its children or as one of its rows. It alone: what is done to
// the selection next must not meet what was selected before.
bool select_in_parent(BusConversation& bus, const ElementReference& element) {
    std::optional<ElementReference> parent;
    std::int32_t place = -1;
    bus.ask_property(element, accessible, "Parent", into(parent, property_reference));
    bus.ask(element, accessible, "GetIndexInParent", into(place, place_in));
    if (!bus.finish() || !parent || place < 0) return false;
    const auto facts = facts_of(bus, *parent);
    if (!facts) return false;
    if (facts->offers(selection)) {
        if (facts->is(ElementState::multiselectable))
            (void)accepted(bus, *parent, selection, "ClearSelection");
        if (accepted(bus, *parent, selection, "SelectChild", place)) return true;
    }
    return facts->offers(table) && select_row(bus, *parent, place);
}

Result<> select(BusConversation& bus, const ElementReference& element, const Facts& facts) {
    const ControlType type = control_type_of(facts.role);
    if (type == ControlType::radio_button && facts.is(ElementState::checked)) return {};
    if (facts.in_firefox() && type == ControlType::menu_item && !facts.is(ElementState::showing))
        return fail("its list has to be expanded first");
    // In a spreadsheet the keys go to the cell with the focus, whatever is selected.
    if (facts.role == Role::table_cell && facts.is(ElementState::editable))
        (void)accepted(bus, element, component, "GrabFocus");
    // A menu would only light its item up, and a page in Firefox would not learn of it.
    const bool is_pressed = type == ControlType::radio_button || type == ControlType::menu_item ||
                            (facts.in_firefox() && !facts.actions.empty());
    if (!is_pressed && select_in_parent(bus, element)) return {};
    if (!is_pressed && facts.is(ElementState::selected)) return {};
    return press(bus, element, facts, ElementAction::select);
}

// A browser hands the number on to its page, and knows only a moment later what became of it.
Result<std::string> put_number(BusConversation& bus, const ElementReference& element, double number) {
    constexpr int most_looks = 15;
    bool done = false;
    bus.set_property(element, value, "CurrentValue", number, [&done](DBusMessage* answer) { done = answer; });
    std::string now;
    for (int look = 0; look < most_looks && number_in(now) != number; ++look) {
        if (look > 0) system_clock().sleep(20ms);
        ask_number(bus, element, [&now](std::string told) { now = std::move(told); });
        TRY(finish(bus, element));
        if (!done) return fail("the program refused");
    }
    return now;
}

} // namespace

// Few programs can scroll on request, but most bring what gets the keyboard into sight.
Result<> show(BusConversation& bus, const ElementReference& element) {
    constexpr std::uint32_t anywhere = 6;
    if (accepted(bus, element, component, "ScrollTo", anywhere)) return {};
    return accepted(bus, element, component, "GrabFocus");
}

// Its upper left corner; only browsers can do that.
Result<> show_at(BusConversation& bus, const ElementReference& element, Point place) {
    return accepted(bus, element, component, "ScrollToPoint", on_screen, place.x, place.y);
}

Result<> act_on(BusConversation& bus, const ElementReference& element, ElementAction wanted) {
    const Facts facts = TRY(facts_of(bus, element));
    if (wanted == ElementAction::focus) return accepted(bus, element, component, "GrabFocus");
    if (wanted == ElementAction::select) return select(bus, element, facts);
    if (wanted == ElementAction::expand && facts.is(ElementState::expanded))
        return {}; // it would close again
    // GTK 3 answers when it is over. If it is a dialog, the next key in any of the program's windows, also
    // the user's, freezes it for good.
    if (wanted == ElementAction::invoke && facts.toolkit == gtk_3)
        return fail("its program takes that only from the mouse, where the element is to be seen");
    if (wanted == ElementAction::check && facts.is(ElementState::checked)) return {};
    if (wanted == ElementAction::uncheck && !facts.is(ElementState::checked)) return {};
    return press(bus, element, facts, wanted);
}

Result<std::string> put_value(BusConversation& bus, const ElementReference& element, std::string_view text) {
    const Facts facts = TRY(facts_of(bus, element));
    // Firefox says yes, and then does nothing or does not tell its page.
    if (facts.in_firefox() && facts.role != Role::slider) return fail("the program takes no text there");
    const bool holds_number = has_number(control_type_of(facts.role));
    const auto number = number_in(text);
    if (number && facts.offers(value) && holds_number) return put_number(bus, element, *number);
    // In Qt a program never learns of it, unless the field reads the text itself, as that of a time. In GTK
    // such a one shows it, and goes on with its old number.
    const bool is_heard = (facts.toolkit == qt) == holds_number;
    if (!facts.offers(editable_text) || !is_heard) return fail("the program takes no text there");
    TRY(accepted(bus, element, editable_text, "SetTextContents", text));
    std::string now;
    if (facts.role != Role::password_text)
        ask_text(bus, element, [&now](std::string told) { now = std::move(told); });
    bus.finish();
    return now;
}

} // namespace zizo
