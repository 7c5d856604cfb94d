#pragma once

#include "platform/linux/atspi/accessibility_bus.h"

#include <cstdint>
#include <optional>

namespace zizo {

// None: no control is known to take text and to have the keyboard there.
std::optional<ElementReference> field_with_keyboard(BusConversation& bus, std::uint32_t process);

} // namespace zizo
