#pragma once

#include <sys/types.h>

#include <set>
#include <string>
#include <string_view>

extern "C" { // which this header forgets to say
#include <sys/pidfd.h>
}

namespace zizo {

// Every child that may have to end with all its descendants carries a variable of its own in its environment.
// They inherit it, so they are found even when they have left the session and the processes between have
// ended.
inline constexpr const char* tree_variable = "ZIZO_PROCESS_TREE";
std::string new_tree_mark();

// Kills the process with everything that it started, and returns when they are dead (or after some seconds,
// when the system cannot end one). `root` is 0 when it has been reaped: its number may be another's by now.
void end_process_tree(pid_t root, std::string_view mark);

std::set<pid_t> processes_with_children(); // that still run

} // namespace zizo
