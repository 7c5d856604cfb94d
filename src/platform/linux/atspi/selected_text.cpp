// What is selected, and where one writes, through AT-SPI's Text interface.
#include "platform/linux/atspi/selected_text.h"

#include "platform/linux/atspi/accessible_answers.h"

#include <algorithm>
#include <cstdlib>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr std::int64_t most_paragraphs = 1'000;

void ask_selection(BusConversation& bus, const ElementReference& element, std::optional<bool>& selected) {
    ask_selected_range(bus, element, [&selected](std::int64_t start, std::int64_t end) {
        selected = selected.value_or(false) || start != end;
    });
}

} // namespace

void ask_selected_range(BusConversation& bus, const ElementReference& element,
                        const std::function<void(std::int64_t start, std::int64_t end)>& told) {
    bus.ask(element, text, "GetNSelections", [&bus, told, element](DBusMessage* answer) {
        if (!answer) return;
        if (BusAnswer(answer).number() < 1) return told(0, 0);
        const auto take = [told](DBusMessage* answer) {
            BusAnswer range(answer);
            const std::int64_t start = range.number(), end = range.number();
            told(start, end);
        };
        bus.ask(element, text, "GetSelection", take, std::int32_t{0});
    });
}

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

std::optional<CaretPlace> caret_place_in(BusConversation& bus, const ElementReference& field) {
    std::optional<CaretPlace> place;
    bus.ask_property(field, text, "CaretOffset", [&](DBusMessage* answer) {
        if (answer) place = CaretPlace{.caret = BusAnswer(answer).inside().number()};
    });
    bus.ask_property(field, text, "CharacterCount", [&](DBusMessage* answer) {
        if (place) place->length = BusAnswer(answer).inside().number();
    });
    ask_selected_range(bus, field, [&](std::int64_t start, std::int64_t end) {
        if (place) place->selected = std::abs(end - start);
    });
    bus.finish();
    return place;
}

std::optional<std::string> line_before_caret(BusConversation& bus, const ElementReference& field) {
    constexpr std::int64_t longest = 2000;
    std::optional<std::string> line;
    bus.ask_property(field, text, "CaretOffset", [&](DBusMessage* answer) {
        if (!answer) return;
        const std::int64_t caret = BusAnswer(answer).inside().number();
        bus.ask(
            field, text, "GetText",
            [&line](DBusMessage* answer) {
                if (!answer) return;
                const std::string before = readable(BusAnswer(answer).text());
                line = before.substr(before.find_last_of('\n') + 1);
            },
            std::int32_t(std::max<std::int64_t>(caret - longest, 0)), std::int32_t(caret));
    });
    bus.finish();
    return line;
}

} // namespace zizo
