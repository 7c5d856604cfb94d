#pragma once

#include "base/files.h"

#include <sys/types.h>

#include <string>

namespace zizo {

// False also for a dead one that nobody has reaped yet.
inline bool is_running(pid_t id) {
    const auto state = read_file("/proc/" + std::to_string(id) + "/stat");
    return state && state->find(") Z") == std::string::npos;
}

} // namespace zizo
