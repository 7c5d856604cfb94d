/*
 * Lets a caller show an element, act on it or fill it over a conversation it already holds, and
 * each call reports through its Result.
 */
#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <string>
#include <string_view>

namespace zizo {

Result<> show(BusConversation& bus, const ElementReference& element);
Result<> show_at(BusConversation& bus, const ElementReference& element, Point place);
Result<> act_on(BusConversation& bus, const ElementReference& element, ElementAction wanted);

// Returns what the element holds then.
Result<std::string> put_value(BusConversation& bus, const ElementReference& element, std::string_view text);

} // namespace zizo
