#pragma once

#include "chat/turn.h"
#include "desktop/screen_context.h"

#include <optional>
#include <string>

namespace zizo {

// The message that asks the model about what the user points at; without a question, to explain it.
ChatMessage screen_question(PointedAt pointed, const std::optional<std::string>& question);

} // namespace zizo
