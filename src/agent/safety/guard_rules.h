#pragma once

#include <string_view>

namespace zizo {

// Whether a deny or allow rule of the user's covers a call: "TOOL:pattern" covers calls of that tool,
// "*:pattern" and a plain pattern all calls. The subject is what the call is about: its command, path or
// address.
bool guard_rule_matches(std::string_view rule, std::string_view tool, std::string_view subject);

// In any letter case. "*" stands for any run of characters; a pattern without one is looked for anywhere.
bool glob_match(std::string_view pattern, std::string_view subject);

} // namespace zizo
