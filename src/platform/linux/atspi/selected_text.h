#pragma once

#include "platform/field_text.h"
#include "platform/linux/atspi/accessible_answers.h"

#include <memory>
#include <optional>

namespace zizo {

struct TextRange {
    std::int64_t from = 0, to = 0;
};
// Where nothing is selected it begins and ends at 0.
void ask_selected_range(BusConversation& bus, const ElementReference& element, Told<TextRange> told);

// None: no control is known to take text and to have the keyboard there.
std::optional<ElementReference> field_with_keyboard(BusConversation& bus, std::uint32_t process);

// Where one writes in a field, and how much of it is selected, in characters.
struct CaretPlace {
    std::int64_t caret = -1, selected = 0, length = 0;
};
std::optional<CaretPlace> caret_place_in(BusConversation& bus, const ElementReference& field);
std::unique_ptr<FieldText> text_of(const ElementReference& field);

} // namespace zizo
