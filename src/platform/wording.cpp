/*
 * Turns texts written for Windows into ones that are true on Linux, by replacing fixed phrases
 * from a table that is built into the program. A text goes through the whole table, row by row,
 * and each row works on what the rows before it have left. Nothing is parsed and no state is kept,
 * so a call depends on its argument alone. A phrase is found only if it matches to the letter, so
 * whoever edits a text elsewhere in the program has to edit its row here as well.
 */
#include "platform/wording.h"

#include "base/text.h"

#include <string_view>

namespace zizo {

namespace {

// Both views point to string literals, which last as long as the program, so a row owns nothing
// and the table needs no set-up at run time. An empty on_linux removes the phrase from the text.
struct Phrase {
    std::string_view on_windows, on_linux;
};

// Spaces, line breaks and punctuation count in the left column: one row spans a line break with
// two spaces after it. The two rows that only remove a sentence begin with the space before it, so
// "A. Pick ... wsl). B" becomes "A. B" with a single space. Where a phrase has {} places, both
// columns need the same number in the same order, as the values are put in later: with 4321 for
// both, the Linux row for stopping a process reads "kill 4321 (or kill -- -4321 for its whole
// process group)". Once the numbers are in, the left column no longer matches.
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

    // How the agent is instructed.
    {"running on the user's Windows PC.", "running on the user's Linux PC."},
    {"(or Desktop\\x, Documents\\x, Downloads\\x,\n  ~\\x - they resolve to the real folders, OneDrive "
     "included). Never guess C:\\Users\\<name>\\...",
     "(or Desktop/x, Documents/x, Downloads/x,\n  ~/x - they resolve to the real folders, renamed ones "
     "included). Never guess /home/<name>/..."},
    {"Shell for run_command: Windows PowerShell 5.1 - no && or ||; separate commands with ';' and test "
     "native commands with $LASTEXITCODE. Paths with spaces must be quoted; run a quoted exe with & "
     "\"C:\\path\\tool.exe\". 5.1 lacks newer parameters (Test-Connection -TimeoutSeconds, ConvertFrom-Json "
     "-AsHashtable, ??, ternary): for a ping use `ping -n 1 -w 800 host`, for a port `Test-NetConnection "
     "host -Port N`, or use shell=pwsh / wsl when [ENVIRONMENT] lists them.",
     "Shell for run_command: bash. Paths with spaces must be quoted. Nobody can type a password: sudo works "
     "only where it asks for none."},
    {"WSL: not installed or no distro (shell=wsl will fail; `wsl --install -d Ubuntu` needs the user, admin "
     "and a reboot)",
     "WSL: not installed, and not needed (this is Linux)"},
    {"PowerShell 7: not installed (only 5.1)", "PowerShell 7: not installed"},
    {"deleting a folder tree by path, registry or firewall edits",
     "deleting a folder tree by path, firewall edits"},
    {" Pick the shell with run_command's `shell` (powershell, cmd or wsl).", ""},
    {" run_command shell=wsl reaches Linux when [ENVIRONMENT] lists WSL.", ""},

    // What helps when a tool fails.
    {"Check with `Get-Command <name>` / `where.exe <name>`, call it by its full path, or use an alternative "
     "(npx <tool>, py -m <module>, a winget install if the user wants it).",
     "Check with `command -v <name>`, call it by its full path, or use an alternative (npx <tool>, python3 "
     "-m <module>, a package if the user wants it installed)."},
    {"This is Windows PowerShell 5.1, which lacks that parameter (newer cmdlet options exist only in "
     "PowerShell 7). Do not retry it: use the 5.1 form (`ping -n 1 -w 800 host`, `Test-NetConnection host "
     "-Port N`, `Get-Help <cmdlet> -Parameter *`), or run it with shell=pwsh / shell=wsl if [ENVIRONMENT] "
     "lists them.",
     "PowerShell has no such parameter here. Do not retry it: look with `Get-Help <cmdlet> -Parameter *`, or "
     "do it with bash."},
    {"WSL is not set up on this PC. Say so; do not loop. Offer the Windows equivalent (PowerShell/pwsh, Git "
     "for Windows' bash if present) or ask the user to run `wsl --install -d Ubuntu` (admin + reboot).",
     "This PC runs Linux itself: run the command directly, without wsl."},
    {"This is Windows PowerShell 5.1: '&&' and '||' don't exist. Use ';' between commands, and check a "
     "native command with `if ($LASTEXITCODE -ne 0) { ... }`.",
     "bash needs a whole command on each side of '&&' and '||', and ';' or a new line after others."},
    {"PowerShell syntax error. Quote paths with spaces, run an exe at a quoted path with the call operator "
     "(& \"C:\\path with spaces\\tool.exe\" args), escape $ inside double quotes (or use single quotes), and "
     "use PowerShell - not cmd or bash - syntax.",
     "Shell syntax error. Quote paths with spaces, close every quote and bracket, escape $ inside double "
     "quotes (or use single quotes), and use bash - not PowerShell or cmd - syntax."},
    {"write_file the content (or a .ps1 script) first", "write_file the content (or a .sh script) first"},
    {"find the owner with `Get-NetTCPConnection -LocalPort <port> | Select-Object OwningProcess` then "
     "`Get-Process -Id <pid>`",
     "find the owner with `ss -ltnp 'sport = :<port>'`"},
    {"(job_list, Get-Process git)", "(job_list, pgrep -a git)"},
    {"wrong folder, PowerShell vs. bash syntax, bad arguments", "wrong folder, bad syntax or arguments"},
    {"run_command with curl.exe -L", "run_command with curl -L"},

    // What tools answer.
    {"recursive delete of a drive, Windows, or your home folder",
     "recursive delete of a drive, the system, or your home folder"},
    {"or a command (Select-String / Get-Content -TotalCount)", "or a command (grep / head -n)"},
    {"Stop-Process -Id {} (or taskkill /T /F /PID {} for its whole process tree)",
     "kill {} (or kill -- -{} for its whole process group)"},
    {"in C:\\x\\web, ready", "in /home/me/web, ready"},
    {"python -m pytest", "python3 -m pytest"},
    {"python -m venv .venv", "python3 -m venv .venv"},
    {"Narrow the command (Select-Object -First/-Last, a filter", "Narrow the command (head, tail, a filter"},
    {"but Windows blocked bringing it to the foreground",
     "but the desktop blocked bringing it to the foreground"},
};

} // namespace

// Takes the text by value and hands the same string from row to row, so the caller's own copy
// stays as it was. A text in which no phrase occurs runs through all rows and comes out unchanged.
std::string wording(std::string text) {
    // There is no early end after a match, because a long text such as the agent's instructions
    // can hold several of the phrases. As a row also sees what earlier rows have put in, the order
    // counts: a phrase that is part of a longer one has to stand below it, or the longer one would
    // no longer be found. For the same reason a replacement should not contain the left side of a
    // later row.
    for (const Phrase& phrase : phrases)
        text = replace_all(std::move(text), phrase.on_windows, phrase.on_linux);
    return text;
}

} // namespace zizo
