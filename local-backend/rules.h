#pragma once

#include "base/json.h"

#include <string>
#include <string_view>

// What the backend can do without a model: little, but real.
namespace zizo {

std::string answer_by_rules(std::string_view message);

// The next turn of a few jobs that need no understanding: a folder with a note, a list of files, a report
// about the largest ones, a command. The conversation tells how far it has come.
Json agent_turn_by_rules(const Json& contents, const Json& tools);

extern const std::string_view how_to_connect_a_model;

} // namespace zizo
