#pragma once

#include "base/json.h"

#include <cstddef>
#include <span>
#include <string>
#include <vector>

namespace zizo {

// Nobody here has the model's tokenizer. Three characters for a token is on the safe side.
inline constexpr std::size_t characters_of_a_token = 3;

// Shortens chat-completions messages until they fit into so many tokens, beside `extra_tokens` of tools:
// first the earlier answers in the first turn but the newest, which comes first here, then long results of
// tools, then the oldest steps, then whatever else is long. What is `kept` stays wherever it stands, a long
// text with its beginning and its end. False: they still don't.
bool trim_to_context_window(std::vector<Json>& messages, std::size_t extra_tokens, std::size_t budget,
                            std::span<const std::string> kept = {},
                            std::span<const std::string> earlier_answers = {});

} // namespace zizo
