#pragma once

#include "base/json.h"

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// The agent's conversation and tools as a chat-completions server wants them, and its answer as the agent
// does. The agent holds turns of parts: {"role": "user" or "model", "parts": [{"text"}, {"inlineData"},
// {"functionCall"}, {"functionResponse"}]}.
namespace zizo {

enum class Sight { none, pictures }; // what the model can look at

// Calls and their results are tied together by ids, in the order in which tools of one name were called. A
// model without sight reads a note in the place of pictures.
std::vector<Json> gemini_to_openai_messages(std::string_view system, const Json& contents,
                                            Sight sight = Sight::none);

// Descriptions are shortened to so many characters. A model without sight is not offered the tools that need
// to see the screen.
Json openai_tool_decls(const Json& declarations, std::size_t description_limit,
                       std::size_t parameter_description_limit, Sight sight = Sight::none);

// Up to a sentence's or a word's end.
std::string shorten_description(std::string_view text, std::size_t most);

// Without <think>…</think> and surrounding white space.
std::string strip_think_tags(std::string_view text);

struct CompletedCall {
    std::string name;
    std::string arguments; // JSON, as far as the model managed
};
// The parts of a model's turn. Without calls, those that the model wrote into its text count, as models do
// that were not taught better.
Json agent_parts(std::string_view text, std::vector<CompletedCall> calls);

} // namespace zizo
