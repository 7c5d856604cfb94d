// What is selected, through AT-SPI's Text interface.
#include "platform/linux/atspi/selected_text.h"

#include "platform/linux/atspi/accessible_answers.h"

namespace zizo {

using namespace bus_interface;

namespace {

constexpr std::int64_t most_paragraphs = 1'000;

void ask_selection(BusConversation& bus, const ElementReference& element, std::optional<bool>& selected) {
    bus.ask(element, text, "GetNSelections", [&bus, &selected, element](DBusMessage* answer) {
        if (!answer) return;
        selected = selected.value_or(false);
        if (BusAnswer(answer).number() < 1) return;
        const auto take = [&selected](DBusMessage* answer) {
            BusAnswer range(answer);
            const std::int64_t start = range.number(), end = range.number();
            if (start != end) selected = true;
        };
        bus.ask(element, text, "GetSelection", take, std::int32_t{0});
    });
}

} // namespace

std::optional<bool> has_selected_text(BusConversation& bus, const ElementReference& field) {
    std::optional<bool> selected;
    ask_selection(bus, field, selected);
    bus.ask_property(field, accessible, "ChildCount", [&](DBusMessage* answer) {
        const std::int64_t count = BusAnswer(answer).inside().number();
        if (count <= 0 || count > most_paragraphs) return;
        ask_children_of(bus, field, [&](const std::vector<ElementReference>& children) {
            for (const ElementReference& child : children)
                ask_selection(bus, child, selected);
        });
    });
    bus.finish();
    return selected;
}

} // namespace zizo
