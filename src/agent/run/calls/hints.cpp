/*
 * Finds the one piece of advice the model gets beside a tool's failure. The result is flattened to
 * lower-case text and searched for the signs in two tables: first the one for printed output or
 * the one for our own tools, then the one for file errors, which serves both. Within a table the
 * first entry that fits wins, so a narrow sign has to stand before a wide one that would also fit.
 * When no table gives a text, the hint in the tool's own record is the last resort.
 */
#include "agent/run/calls/hints.h"

#include "agent/catalogue.h"
#include "agent/run/prompt/conversation.h"
#include "base/text.h"
#include "platform/session.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

// One row of a table. "|" parts alternatives and "&" joins parts that must all occur, in whatever
// order and place. The search is for plain substrings in lower-case text, so a sign with a capital
// letter would never be found. "bash: wsl: command not found" fits "wsl: &not found", since it
// holds both "wsl: " and "not found".
struct Hint {
    // "missing script|enoent&package.json": the result has one of them, with all its parts.
    std::string_view signs;
    // A null text also ends the search in its own table, which keeps wider rows below from
    // answering. "cannot find module './util'" stops at the row for slips in a path and so never
    // gets the advice to install a dependency. The table for files is still searched after that,
    // and then the tool's record is asked.
    const char* text; // null: what holds for every failure of the tool
};

// What programs print, and what our own tools say: a test that prints "not signed in" is not about Zizo.
constexpr Hint hints_for_commands[] = {
    {"wsl: &not found|wsl.exe&not found",
     "This PC runs Linux itself: run the command directly, without wsl."},
    {"is not recognized as the name of a cmdlet|commandnotfoundexception|command not found",
     "That program isn't installed or isn't on PATH. Check with `command -v <name>`, call it by its full "
     "path, or use an alternative (npx <tool>, python3 -m <module>, a package if the user wants it "
     "installed)."},
    {"a parameter cannot be found that matches parameter name",
     "PowerShell has no such parameter here. Do not retry it: look with `Get-Help <cmdlet> -Parameter "
     "*`, or do it with bash."},
    {"syntax error near unexpected token|unexpected eof while looking for matching",
     "Shell syntax error. Quote paths with spaces, close every quote and bracket, escape $ inside double "
     "quotes (or use single quotes), and use bash - not PowerShell or cmd - syntax."},
    {"argument list too long",
     "The command line is too long. write_file the content (or a .sh script) first, then run that file."},
    {"permission denied (publickey|host key verification failed",
     "The server takes no key of this user's. Say so: only they can add one, or allow the host."},
    {"eaddrinuse|address already in use|port is already",
     "That port is already taken, usually by a server from an earlier run. job_list shows jobs Zizo "
     "started (job_stop one); otherwise find the owner with `ss -ltnp 'sport = :<port>'`, and stop it "
     "only if it is clearly yours - or start on another port."},
    {"missing script|could not read package.json|enoent&package.json",
     "Wrong folder or wrong script name. Run inspect_workspace on the project folder: it lists the real "
     "package.json scripts and the package manager, and the cwd to use."},
    // As most desktops are set up. For a document nothing has to be installed.
    {"pdflatex not found|security policy `pdf'|named 'docx|named 'openpyxl|dependency 'openpyxl|named "
     "'pypdf|named 'reportlab|named 'fpdf",
     "LibreOffice does this with nothing more installed: `soffice --headless "
     "-env:UserInstallation=file:///tmp/zizo-soffice-$$ --convert-to pdf FILE...` takes "
     "documents, tables and pictures, and makes docx, xlsx and csv too; `pdfunite` joins PDFs. read_file "
     "reads all of these, and create_document writes Word. A csv holds one sheet and no formulas, so never "
     "write a workbook anew from one."},
    // A slip in a path, and no dependency.
    {"cannot find module '.|cannot find module '/|can't resolve '.|can't resolve '/", nullptr},
    {"cannot find module|module not found|err_module_not_found|modulenotfounderror|no module named",
     "A dependency is not installed in this folder. Install first (the package manager from "
     "inspect_workspace: npm/pnpm/yarn install, or pip install -r requirements.txt inside the project's "
     "venv), then re-run."},
    {"not a git repository",
     "This folder is not a git repository. Check the cwd (inspect_workspace shows where git is), or `git "
     "init` only if the user asked for a new repository."},
    {"index.lock",
     "A git lock file is left behind. Make sure no other git process is running (job_list, pgrep -a "
     "git), then remove .git/index.lock."},
};

// Searched only when the result has no "stdout", "stderr" or "output". The "&" in the first row
// leaves room for the path between its two parts, as in: cwd "/tmp/x" doesn't exist.
constexpr Hint hints_for_tools[] = {
    {"cwd \"&doesn't exist",
     "Pass an existing ABSOLUTE folder as cwd - the project folder from the task's [Project folder: …] "
     "prefix, or verify the path with list_directory first."},
    {"not signed in",
     "Zizo is not signed in, so web_search/web_fetch and model calls fail. app_status confirms it; ask "
     "the user to sign in from the main window."},
    {"can't reach rudi ruru|connection problem|backend responded with http",
     "The link to Rudi Ruru (the backend) is the problem, not the task. app_status shows reachability, "
     "latency and the recent failure history; local tools (files, commands, jobs) keep working while it "
     "is down."},
    {"browser extension disconnected|link dropped",
     "The browser or its extension closed mid-task, so the page may be half-done. app_status shows the "
     "link's history. Check the page's real state (open_url + read_app_content) before re-delegating, "
     "and keep the next instruction small."},
    {"browser task timed out",
     "The browser task ran out of time (the extension was told to stop). Split it into smaller "
     "self-contained steps, or do the short web steps yourself with open_url + find_elements + "
     "read_app_content."},
    {"not linked to this zuze vuvurar",
     "The browser is connected but not linked to this desktop. app_status says why (different account, "
     "signed out, or needs the pairing code); until it is linked, do the web work yourself."},
    {"no browser extension is connected",
     "No browser extension is connected. For read-only info use web_search/web_fetch; to act on a site "
     "use open_url, then click/type and verify each step from the screenshots."},
    {"unknown tool", "Use only the tools you were given."},
    {"unknown mcp tool", "Only MCP tools that mcp_search has found in this run can be called."},
};

// The system's own words, which both hand on.
constexpr Hint hints_for_files[] = {
    {"permission denied|read-only file system",
     "Permission problem: the file may be read-only or need admin rights. Use a user-writable location "
     "or tell the user what needs elevated access."},
    {"no such file|cannot find path| does not exist.",
     "That path doesn't exist. Check the parent folder with list_directory, or locate the file with "
     "find_files (by name) / search_in_files (by content). Use absolute paths under the project folder - "
     "relative paths resolve to your private scratch folder."},
    {"could not delete&is a directory",
     "That is a folder. `gio trash` puts it where the user can take it back from."},
    {"is a directory", "That is a folder. Name the file in it."},
    {"enospc|no space left|not enough space",
     "The disk is full. Tell the user; do not delete files to make room unless they ask."},
};

} // namespace

// Expects the result of a failed call and doesn't check that itself: a success whose text happens
// to hold a sign would get a hint as well. Nothing is returned where the result already explains
// itself or no advice would help.
std::optional<std::string> hint_for(std::string_view tool, const Json& result) {
    if (member(result, "agents")) return std::nullopt; // each report speaks for itself
    // Lowered once for all comparisons below, as the signs are written in lower case. The test for
    // "not performed:" relies on it too, since such a sentence may begin with a capital.
    const std::string text = lower_case(tool_result_text(result));
    if (text.starts_with("not performed:")) return std::nullopt; // it says itself what to do
    // The three lambdas build on each other: a part occurs, all parts of a sign occur, one of a
    // row's signs occurs. With "ENOENT: no such file, open '/app/package.json'" the signs "missing
    // script" and "could not read package.json" fail, but "enoent&package.json" has both its
    // parts, so that row fits.
    const auto says = [&](std::string_view part) { return text.contains(part); };
    const auto shows = [&](std::string_view sign) { return std::ranges::all_of(split(sign, "&"), says); };
    const auto fits = [&](const Hint& hint) { return std::ranges::any_of(split(hint.signs, "|"), shows); };
    // What the result holds decides here, not the tool's name: whichever tool hands on printed
    // output is read like a command.
    const bool is_printed = member(result, "stdout") || member(result, "stderr") || member(result, "output");
    using Hints = std::span<const Hint>;
    // The order of the tables matters, because their signs overlap. "permission denied
    // (publickey)" from a command also fits "permission denied" in the table for files, whose
    // advice on read-only files would mislead; the commands' table comes first and answers with
    // the one about keys. A row without text falls through to the second table.
    for (const Hints hints :
         {is_printed ? Hints(hints_for_commands) : Hints(hints_for_tools), Hints(hints_for_files)})
        if (const auto hint = std::ranges::find_if(hints, fits); hint != hints.end() && hint->text)
            return hint->text;
    // Reached only when neither table gave a text. The tool's name, unused until now, picks the
    // general hint.
    const ToolRecord& record = tool_record(tool);
    if (record.needs_windows && !reach_other_windows()) return std::nullopt; // nor does any other way
    // A note holds back only this general hint. One found in the tables has been returned above,
    // note or not.
    return member(result, "note") ? std::nullopt : record.hint;              // which would say it again
}

} // namespace zizo
