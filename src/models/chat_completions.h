#pragma once

#include "base/json.h"

#include <cstddef>
#include <span>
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

// Without <think>…</think>, or what a bare </think> ends, and surrounding white space.
std::string strip_think_tags(std::string_view text);

struct CompletedCall {
    std::string name;
    std::string arguments; // JSON, as far as the model managed
};
// The parts of a model's turn, without its thoughts. What looks like a call in the text stays text: only the
// run knows what it is (agent/run/model/settled_calls.h).
Json agent_parts(std::string_view text, const std::vector<CompletedCall>& calls);

// Small models write "functions.readFile" for read_file. One that means none of them stays as it is.
std::string offered_name(const std::string& written, std::span<const std::string> offered);

} // namespace zizo
