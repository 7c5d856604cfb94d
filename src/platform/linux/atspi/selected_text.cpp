// What is selected, and where one writes, through AT-SPI's Text interface.
#include "platform/linux/atspi/selected_text.h"

#include <algorithm>
#include <cstdlib>

namespace zizo {

using namespace bus_interface;

void ask_selected_range(BusConversation& bus, const ElementReference& element, Told<TextRange> told) {
    bus.ask(element, text, "GetNSelections", [&bus, told, element](DBusMessage* answer) {
        if (!answer) return;
        if (BusAnswer(answer).number() < 1) return told({});
        const auto take = [told](DBusMessage* answer) {
            BusAnswer range(answer);
            told({range.number(), range.number()});
        };
        bus.ask(element, text, "GetSelection", take, std::int32_t{0});
    });
}

std::optional<CaretPlace> caret_place_in(BusConversation& bus, const ElementReference& field) {
    CaretPlace place;
    bool is_told = false; // also as -1, while the field doesn't have the keyboard yet
    bus.ask_property(field, text, "CaretOffset", [&](DBusMessage* answer) {
        is_told = answer != nullptr;
        place.caret = property_number(answer);
    });
    bus.ask_property(field, text, "CharacterCount", into(place.length, property_number));
    ask_selected_range(bus, field,
                       [&](TextRange range) { place.selected = std::abs(range.to - range.from); });
    bus.finish();
    return is_told ? std::optional(place) : std::nullopt;
}

} // namespace zizo
