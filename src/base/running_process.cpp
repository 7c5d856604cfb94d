#include "base/running_process.h"

#include "base/files.h"

#include <fmt/format.h>

#include <sstream>

namespace zizo {

std::optional<RunningProcess> running_process(pid_t id) {
    const std::string text = read_file(fmt::format("/proc/{}/stat", id)).value_or("");
    // The second field is the program's name in brackets, which may itself hold blanks and brackets.
    std::istringstream fields(text.substr(text.rfind(')') + 1));
    RunningProcess process{.id = id};
    char state = 0;
    pid_t group = 0;
    fields >> state >> process.parent >> group >> process.session >> process.terminal;
    constexpr int fields_between = 14;
    std::string skipped;
    for (int field = 0; field < fields_between; ++field)
        fields >> skipped;
    fields >> process.start_time;
    if (!fields || state == 'Z' || state == 'X') return std::nullopt;
    process.sleeps = state == 'S';
    return process;
}

} // namespace zizo
