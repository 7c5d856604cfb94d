#pragma once

#include "base/descriptor.h"

#include <sys/types.h>

#include <chrono>
#include <filesystem>
#include <set>
#include <string>
#include <string_view>
#include <vector>

extern "C" { // which this header forgets to say
#include <sys/pidfd.h>
}

namespace zizo {

// Every child that may have to end with all its descendants carries a variable of its own in its environment.
// They inherit it, so they are found even when they have left the session and the processes between have
// ended.
inline constexpr const char* tree_variable = "ZIZO_PROCESS_TREE";
std::string new_tree_mark();

// Asks the process and everything that it started to end (SIGTERM). The handles of those that were there, to
// wait for their end with. `root` is 0 when it has been reaped: its number may be another's by now.
std::vector<Descriptor> ask_process_tree_to_end(pid_t root, std::string_view mark);
void wait_for_ends(const std::vector<Descriptor>& processes, std::chrono::steady_clock::time_point deadline);

// Kills the process with everything that it started, and returns when they are dead. False: after some
// seconds the system has not ended all of them. They may be given time to end by themselves.
bool end_process_tree(pid_t root, std::string_view mark, std::chrono::milliseconds time_to_save = {});

// Whether one of them waits for others to connect to it, over TCP.
bool process_tree_listens(pid_t root, std::string_view mark);

std::set<pid_t> processes_with_children(); // that still run

// A shell gets its line in this one: among its arguments `pkill -f` would find there what it is to end, and
// other users could read it.
inline constexpr const char* line_variable = "ZIZO_LINE";

// What runs of the trees that were started with this variable in their environment: also when the process
// that we started has long ended, and has left another one behind.
struct RunningTree {
    std::string mark;
    std::set<pid_t> processes;
    std::string command; // of the oldest
};
std::vector<RunningTree> process_trees_with(std::string_view variable, std::string_view value);
// Whether one of them is there for others: it listens for them, over the network or on this machine.
bool serves_others(const RunningTree& tree);

// Says on the disk that a tree is ours to end, for as long as it lives. It holds a lock (flock) on its file,
// which the system lets go when we are killed. Where it can't be written, it does nothing.
class TreeNote {
public:
    TreeNote(const std::filesystem::path& folder, std::string_view mark);
    ~TreeNote();
    void name_root(pid_t root); // which may drop its environment, and the mark with it

private:
    std::filesystem::path path_;
    Descriptor file_;
};

// Ends the trees whose notes in the folder nobody holds any more.
void end_abandoned_trees(const std::filesystem::path& folder);

} // namespace zizo
