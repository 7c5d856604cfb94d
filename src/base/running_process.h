#pragma once

#include <sys/types.h>

#include <cstdint>
#include <optional>

namespace zizo {

// A process as /proc/…/stat tells of it.
struct RunningProcess {
    pid_t id = 0, parent = 0, session = 0;
    int terminal = 0;             // that it was started in; 0: none
    bool sleeps = false;          // else it is at work
    std::uint64_t start_time = 0; // in clock ticks since the machine was started
};

std::optional<RunningProcess> running_process(pid_t id); // none when it is gone or dead

} // namespace zizo
