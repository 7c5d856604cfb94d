#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <functional>
#include <optional>

namespace zizo {

// Where nothing is selected it begins and ends at 0.
void ask_selected_range(BusConversation& bus, const ElementReference& element,
                        const std::function<void(std::int64_t start, std::int64_t end)>& told);

// In a field, or in the paragraphs of a document. None: its program doesn't tell.
std::optional<bool> has_selected_text(BusConversation& bus, const ElementReference& field);
// Where one writes in a field, and how much of it is selected, in characters.
struct CaretPlace {
    std::int64_t caret = 0, selected = 0, length = 0;
};
std::optional<CaretPlace> caret_place_in(BusConversation& bus, const ElementReference& field);
std::optional<std::string> line_before_caret(BusConversation& bus, const ElementReference& field);

} // namespace zizo
