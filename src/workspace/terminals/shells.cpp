/*
 * Lists the shells that a terminal can run. The login shell leads, and a known name is added only
 * if it is installed and isn't the login shell's own.
 */
#include "workspace/terminals/shells.h"

#include "base/login_environment.h"
#include "base/process.h"

namespace zizo {

namespace {

ShellInfo shell_at(const std::filesystem::path& program) {
    const std::string name = program.filename();
    // Every other shell, fish included, counts as "bash".
    if (name == "pwsh") return {name, "PowerShell 7", "powershell", program};
    return {name, name, "bash", program};
}

} // namespace

std::vector<ShellInfo> list_shells() {
    std::vector<ShellInfo> shells = {shell_at(login_shell())};
    for (const std::string_view name : {"bash", "zsh", "fish", "pwsh"})
        if (const auto program = find_program(name); program && name != shells.front().id)
            shells.push_back(shell_at(*program));
    return shells;
}

} // namespace zizo
