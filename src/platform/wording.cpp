#include "platform/wording.h"

#include "base/text.h"

#include <string_view>

namespace zizo {

namespace {

struct Phrase {
    std::string_view on_windows, on_linux;
};

constexpr Phrase phrases[] = {
    // What the model is told of its tools.
    {"Run a Windows PowerShell command.", "Run a bash command."},
    {"The PowerShell command to run.", "The bash command to run."},
    {"Which shell runs it (Windows): powershell (default, 5.1), pwsh (PowerShell 7, only if [ENVIRONMENT] "
     "says installed), cmd for batch/DOS one-liners, wsl for Linux commands inside WSL (see [ENVIRONMENT] "
     "for installed distros). Ignored on macOS/Linux (bash).",
     "Which shell runs it: bash, unless this is pwsh (PowerShell 7, only if [ENVIRONMENT] says installed)."},
    {"powershell (default), pwsh (PowerShell 7), cmd, or wsl (Linux inside WSL). Ignored on macOS/Linux.",
     "bash, unless this is pwsh (PowerShell 7)."},
    {"generalizes beyond File Explorer (which has its own real directory listing) to spreadsheets",
     "from file managers to spreadsheets"},
    {"through Windows UI Automation", "through the desktop's accessibility"},
    {"(e.g. 'notepad', 'C:/Users/me/Desktop')", "(e.g. 'gedit', '/home/me/Desktop')"},
    {"Show the user a Windows notification", "Show the user a desktop notification"},
    {"in C:\\proj\\api, ready", "in /home/me/api, ready"},

    // What tools answer.
    {"recursive delete of a drive, Windows, or your home folder",
     "recursive delete of a drive, the system, or your home folder"},
    {"or a command (Select-String / Get-Content -TotalCount)", "or a command (grep / head -n)"},
    {"but Windows blocked bringing it to the foreground",
     "but the desktop blocked bringing it to the foreground"},
};

} // namespace

std::string wording(std::string text) {
    for (const Phrase& phrase : phrases)
        text = replace_all(std::move(text), phrase.on_windows, phrase.on_linux);
    return text;
}

} // namespace zizo
