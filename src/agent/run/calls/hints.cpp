#include "agent/run/calls/hints.h"

#include "agent/catalogue.h"
#include "agent/run/prompt/conversation.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace zizo {

namespace {

using Words = std::vector<std::string_view>;

struct Hint {
    std::vector<Words> signs; // one of them: the result has all its words
    const char* text;
};

const std::vector<Hint>& hints() {
    static const std::vector<Hint> all = {
        {{{"is not recognized as the name of a cmdlet"},
          {"is not recognized as an internal or external command"},
          {"commandnotfoundexception"},
          {"command not found"}},
         "That program isn't installed or isn't on PATH. Check with `command -v <name>`, call it by its full "
         "path, or use an alternative (npx <tool>, python3 -m <module>, a package if the user wants it "
         "installed)."},
        {{{"a parameter cannot be found that matches parameter name"}},
         "PowerShell has no such parameter here. Do not retry it: look with `Get-Help <cmdlet> -Parameter "
         "*`, or do it with bash."},
        {{{"windows subsystem for linux has no installed distributions"},
          {"wsl.exe", "not recognized"},
          {"wsl: ", "not found"}},
         "This PC runs Linux itself: run the command directly, without wsl."},
        {{{"is not a valid statement separator"}, {"unexpected token", "&&"}},
         "bash needs a whole command on each side of '&&' and '||', and ';' or a new line after others."},
        {{{"unexpected token"},
          {"missing closing"},
          {"missing terminator"},
          {"unexpected eof while looking"}},
         "Shell syntax error. Quote paths with spaces, close every quote and bracket, escape $ inside double "
         "quotes (or use single quotes), and use bash - not PowerShell or cmd - syntax."},
        {{{"os error 206"}, {"filename or extension is too long"}, {"argument list too long"}},
         "The command line is too long. write_file the content (or a .sh script) first, then run that file."},
        {{{"timed out"}},
         "It ran past the timeout. For a slow-but-finite command pass a larger timeout_seconds (max 300); "
         "for servers/watchers use job_start. It may have partly run - check the current state before "
         "re-running."},
        {{{"cwd \"", "doesn't exist"}},
         "Pass an existing ABSOLUTE folder as cwd - the project folder from the task's [Project folder: …] "
         "prefix, or verify the path with list_directory first."},
        {{{"old_text was not found"}},
         "read_file the file again and copy old_text exactly from it (indentation included) - or use a "
         "smaller snippet that is unique in the file."},
        {{{"old_text appears"}},
         "Include more surrounding lines so old_text is unique, or set replace_all=true if every occurrence "
         "should change."},
        {{{"being used by another process"}, {"os error 32"}},
         "The file is locked by another process (often a running server, build or editor). Stop that process "
         "or work on a copy."},
        {{{"access is denied"}, {"permission denied"}, {"os error 5"}, {"unauthorizedaccess"}},
         "Permission problem: the file may be read-only, open elsewhere, or need admin rights. Use a "
         "user-writable location or tell the user what needs elevated access."},
        {{{"cannot find path"},
          {"cannot find the path"},
          {"cannot find the file"},
          {"no such file"},
          {"os error 2"},
          {"os error 3"},
          {"does not exist"}},
         "That path doesn't exist. Check the parent folder with list_directory, or locate the file with "
         "find_files (by name) / search_in_files (by content). Use absolute paths under the project folder - "
         "relative paths resolve to your private scratch folder."},
        {{{"eaddrinuse"}, {"address already in use"}, {"port is already"}, {"only one usage of each socket"}},
         "That port is already taken, usually by a server from an earlier run. job_list shows jobs Zizo "
         "started (job_stop one); otherwise find the owner with `ss -ltnp 'sport = :<port>'`, and stop it "
         "only if it is clearly yours - or start on another port."},
        {{{"missing script"}, {"could not read package.json"}, {"enoent", "package.json"}},
         "Wrong folder or wrong script name. Run inspect_workspace on the project folder: it lists the real "
         "package.json scripts and the package manager, and the cwd to use."},
        {{{"cannot find module"},
          {"module not found"},
          {"err_module_not_found"},
          {"modulenotfounderror"},
          {"no module named"}},
         "A dependency is not installed in this folder. Install first (the package manager from "
         "inspect_workspace: npm/pnpm/yarn install, or pip install -r requirements.txt inside the project's "
         "venv), then re-run."},
        {{{"running scripts is disabled"},
          {"cannot be loaded because running scripts"},
          {"execution policy"}},
         "PowerShell blocks .ps1 scripts here. Call the program directly (npm.cmd / pnpm.cmd instead of the "
         "npm.ps1 shim) or run `powershell -ExecutionPolicy Bypass -File <script>`; do not change the "
         "machine-wide policy."},
        {{{"not a git repository"}},
         "This folder is not a git repository. Check the cwd (inspect_workspace shows where git is), or `git "
         "init` only if the user asked for a new repository."},
        {{{"lock file"}, {"index.lock"}},
         "A git lock file is left behind. Make sure no other git process is running (job_list, pgrep -a "
         "git), then remove .git/index.lock."},
        {{{"enospc"}, {"no space left"}, {"not enough space"}},
         "The disk is full. Tell the user; do not delete files to make room unless they ask."},
        {{{"not signed in"}},
         "Zizo is not signed in, so web_search/web_fetch and model calls fail. app_status confirms it; ask "
         "the user to sign in from the main window."},
        {{{"can't reach rudi ruru"}, {"connection problem"}, {"backend responded with http"}},
         "The link to Rudi Ruru (the backend) is the problem, not the task. app_status shows reachability, "
         "latency and the recent failure history; local tools (files, commands, jobs) keep working while it "
         "is down."},
        {{{"browser extension disconnected"}, {"link dropped"}},
         "The browser or its extension closed mid-task, so the page may be half-done. app_status shows the "
         "link's history. Check the page's real state (open_url + read_app_content) before re-delegating, "
         "and keep the next instruction small."},
        {{{"browser task timed out"}},
         "The browser task ran out of time (the extension was told to stop). Split it into smaller "
         "self-contained steps, or do the short web steps yourself with open_url + find_elements + "
         "read_app_content."},
        {{{"not linked to this zuze vuvurar"}},
         "The browser is connected but not linked to this desktop. app_status says why (different account, "
         "signed out, or needs the pairing code); until it is linked, do the web work yourself."},
        {{{"no browser extension is connected"}},
         "No browser extension is connected. For read-only info use web_search/web_fetch; to act on a site "
         "use open_url, then click/type and verify each step from the screenshots."},
        {{{"unknown tool"}}, "Use only the tools you were given."},
        {{{"unknown mcp tool"}}, "Only MCP tools that mcp_search has found in this run can be called."},
    };
    return all;
}

} // namespace

std::optional<std::string> hint_for(std::string_view tool, const Json& result) {
    const std::string text = lower_case(tool_result_text(result));
    if (text.starts_with("not performed:")) return std::nullopt; // it says itself what to do
    const auto says = [&](std::string_view word) { return text.contains(word); };
    const auto shows = [&](const Words& sign) { return std::ranges::all_of(sign, says); };
    for (const Hint& hint : hints())
        if (std::ranges::any_of(hint.signs, shows)) return hint.text;
    return member(result, "note") ? std::nullopt : tool_record(tool).hint; // which would say it again
}

} // namespace zizo
