#pragma once

#include "base/record.h"

#include <cstdint>
#include <string>
#include <vector>

namespace zizo {

struct ShellInfo {
    std::string id, label;
    std::string kind; // whose syntax it takes: "bash" or "powershell"
    std::string program;

    FIELDS(ShellInfo, id, label, kind, program)
};

// The user's login shell first, then the others that are installed.
std::vector<ShellInfo> list_shells();

struct PtyInfo {
    std::vector<ShellInfo> shells;
    std::string os = "linux";
    std::uint32_t windows_build = 0;

    static constexpr auto fields() {
        return record(field("shells", &PtyInfo::shells), field("os", &PtyInfo::os),
                      field("windowsBuild", &PtyInfo::windows_build));
    }
};

inline PtyInfo pty_info() { return {list_shells()}; }

} // namespace zizo
