#pragma once

#include "agent/changed_path.h"
#include "agent/tool.h"

#include <filesystem>
#include <set>
#include <span>
#include <string>

namespace zizo {

// Why the user is asked before a call writes there: what lies in such a place acts by itself when nobody
// thinks of the task any more. It may be a program that starts when he signs in, a key that lets others in,
// or a text that later tasks follow. Empty: there is no reason.
std::string reason_to_ask_about_places(const ToolCall& call, std::span<const ChangedPath> paths);

// Those that start with the user's session or his shell, or let others in.
std::set<std::filesystem::path> files_that_act_by_themselves();

} // namespace zizo
