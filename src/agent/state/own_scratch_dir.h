#pragma once

#include <string_view>

namespace zizo {

// While it lives, agent_scratch_dir() is this thread's alone: two tasks at once write a "fix.py" each.
class OwnScratchDir {
public:
    explicit OwnScratchDir(std::string_view task);
    OwnScratchDir(const OwnScratchDir&) = delete;
    ~OwnScratchDir();
};

} // namespace zizo
