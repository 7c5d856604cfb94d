#pragma once

#include "platform/linux/atspi/program_window.h"

#include <string>
#include <vector>

namespace zizo {

struct PathButton {
    std::string name;
    bool stays_in = false, is_in = false; // a toggle button or a check box, and whether it is checked
};
using ButtonRow = std::vector<PathButton>; // children of one element, also those that it has no room for

// All in a file manager's window that may tell its folder. What is not shown is left out: it tells an earlier
// one.
struct PathBars {
    std::vector<ButtonRow> rows; // in the order of the tree
    std::vector<std::string> fields;
    int views = 0; // tabs, or else panes side by side
};

// Doesn't read the files, however many there are. Empty when the program does not tell all in time.
PathBars read_path_bars(BusConversation& bus, const ProgramWindow& window);

} // namespace zizo
