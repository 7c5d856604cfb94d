/*
 * Puts together two texts for the model: the standing instructions and a description of the
 * machine. The instructions are embedded in the program, and a paragraph is added to them when it
 * acts autonomously. The description is made anew at each call from environment variables, the
 * user's folders, /etc/os-release, the clock and the guard settings. A source that gives nothing
 * leaves a blank or a substitute word, so the block keeps its form.
 */
#include "agent/run/prompt/instructions.h"

#include "agent/shell.h"
#include "base/embedded_file.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"

#include <fmt/format.h>

#include <cstdlib>

EMBED_FILE(instructions, "agent/run/prompt/instructions.txt")

namespace zizo {

namespace {

constexpr std::string_view autonomous_mode =
    "\n\nAUTONOMOUS MODE: act without asking for routine, low-risk actions. Still call request_confirmation "
    "before sensitive/ambiguous actions (see SAFETY), and still never run genuinely destructive operations "
    "(mass deletion, disk formatting, shutting down the machine).";

constexpr const char* shell_rules =
    "Shell for run_command: bash. Paths with spaces must be quoted. Nobody can type a password: sudo works "
    "only where it asks for none. Never retry the same failing command.";
constexpr const char* powershell = "PowerShell 7: installed (shell=pwsh)\n";

constexpr const char* unrestricted_commands =
    "Command safety: UNRESTRICTED by the user's choice (research mode) - the blocklist and the risky-command "
    "prompts are off, so any command you run is run. That is trust, not a licence: only do what the task "
    "needs, use the narrowest command, say before anything destructive, and never touch what the task did "
    "not ask for. Their own deny rules still apply.";
constexpr const char* standard_commands =
    "Command safety: standard - catastrophic commands (disk formatting, deleting backups, rm -rf /) are "
    "refused and risky ones (force-push, piping a download into a shell, deleting a folder tree by path, "
    "firewall edits, publishing, uninstalling) ask the user first. If one is refused, do not look for a way "
    "around it.";

// USERNAME goes before USER. A value that isn't valid UTF-8 is passed over, and with neither left
// the "User:" line stays empty.
std::string user_name() {
    for (const char* variable : {"USERNAME", "USER"})
        if (const char* name = std::getenv(variable); name && is_valid_utf8(name)) return name;
    return {};
}

std::string folder_name(UserFolder folder) {
    const auto path = user_folder(folder);
    return path ? path->string() : "(unknown)";
}

// "Linux (Debian GNU/Linux 12 (bookworm))": how programs are installed depends on it.
std::string system_name() {
    // Without the file the description is empty, no line fits, and plain "Linux" comes out. So it
    // does for a name without quotes, as the key includes the opening one.
    const std::string description = read_file("/etc/os-release").value_or("");
    for (std::string_view line : split_lines(description)) {
        constexpr std::string_view key = "PRETTY_NAME=\"";
        // Cuts off the key and the closing quote: PRETTY_NAME="Debian" has 20 characters and the
        // key 13, so 20 - 13 - 1 = 6 are taken.
        if (line.starts_with(key) && line.ends_with('"'))
            return fmt::format("Linux ({})", line.substr(key.size(), line.size() - key.size() - 1));
    }
    return "Linux";
}

} // namespace

std::string base_system_instruction(bool autonomous) {
    return std::string(instructions()).append(autonomous ? autonomous_mode : "");
}

// The arguments stand in the order of the places. The PowerShell line brings its own line break,
// so without PowerShell no empty line is left before the command safety.
std::string environment_block(const GuardSettings& settings, Clock& clock) {
    const bool unrestricted = settings.load_guard_config().unrestricted;
    return fmt::format(
        "[ENVIRONMENT]\nUser: {}\nHome: {}\nDesktop: {}\nDocuments: {}\nDownloads: {}\nPictures: "
        "{}\nMusic: {}\nVideos: {}\nToday: {}\nOS: {}\n{}\n{}{}",
        user_name(), folder_name(UserFolder::home), folder_name(UserFolder::desktop),
        folder_name(UserFolder::documents), folder_name(UserFolder::downloads),
        folder_name(UserFolder::pictures), folder_name(UserFolder::music), folder_name(UserFolder::videos),
        local_time_text(clock.now(), "%A %Y-%m-%d %H:%M"), system_name(), shell_rules,
        has_powershell() ? powershell : "", unrestricted ? unrestricted_commands : standard_commands);
}

} // namespace zizo
