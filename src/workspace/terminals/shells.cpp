#include "workspace/terminals/shells.h"

#include "base/process.h"

#include <algorithm>
#include <array>
#include <pwd.h>
#include <unistd.h>

namespace zizo {

namespace {

std::string login_shell() {
    const auto can_run = [](const char* program) { return program && ::access(program, X_OK) == 0; };
    if (const char* chosen = ::getenv("SHELL"); can_run(chosen)) return chosen;
    passwd entry, *user = nullptr;
    std::array<char, 4096> texts;
    ::getpwuid_r(::getuid(), &entry, texts.data(), texts.size(), &user);
    return user && can_run(user->pw_shell) ? user->pw_shell : "/bin/sh";
}

ShellInfo shell_at(const std::filesystem::path& program) {
    const std::string name = program.filename();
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
