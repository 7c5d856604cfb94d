#pragma once

#include "agent/safety/guard_settings.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// Whether a deny or allow rule of the user's covers a call: "TOOL:pattern" covers calls of that tool,
// "*:pattern" and a plain pattern all calls. The subject is what the call is about: its command, path or
// address.
bool guard_rule_matches(std::string_view rule, std::string_view tool, std::string_view subject);
// None: the rule is for another tool.
std::optional<std::string_view> guard_rule_pattern(std::string_view rule, std::string_view tool);

// The rule with the folder that it names as the tools would find it: "Documents/private/*" and a rule about a
// link cover what lies there under its real name, too.
std::string with_real_folder(std::string_view rule);

// Whether a rule covers a file, under its whole path and under "~/...".
bool guard_rule_matches_path(std::string_view rule, std::string_view tool, const std::filesystem::path& path);
// The same for a file that a command comes upon. A short word is mostly meant for the command's text, and
// counts only where it is a word of the path too: "rm" doesn't cover the folder "firmware".
bool guard_rule_names_path(std::string_view rule, std::string_view tool, const std::filesystem::path& path);
// Whether something in the folder may be covered, as far as the rule names a whole path.
bool guard_rule_reaches_into(std::string_view rule, std::string_view tool,
                             const std::filesystem::path& folder);
// The paths that rules forbid to a tool, one pattern a line, for those who can't ask here.
std::string forbidden_paths(const GuardConfig& config, std::string_view tool);
// For tools that come upon files by themselves. Links are followed.
bool is_path_denied(const GuardConfig& config, std::string_view tool, const std::filesystem::path& path);

// For tools that come upon addresses by themselves.
Failure denied_by_a_rule(const std::filesystem::path& path); // what the model is told then
bool is_address_denied(const GuardConfig& config, std::string_view tool, std::string_view address);

// In any letter case. "*" stands for any run of characters; a pattern without one is looked for anywhere.
bool glob_match(std::string_view pattern, std::string_view subject);

} // namespace zizo
