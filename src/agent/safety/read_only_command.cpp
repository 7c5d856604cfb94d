/*
 * Tells whether a shell command does no more than look, so that "no" is the answer for whatever
 * isn't recognised. The text is first cut at its separators, and every piece has to begin with a
 * known program or phrase. Then the line is read into words, and the programs that can also change
 * things have their arguments checked by a function from a table. Both passes have to agree: "git
 * branch -d old" gets through the first by its beginning and fails in the second by "-d".
 */
#include "agent/safety/read_only_command.h"

#include "agent/safety/shell_line.h"
#include "base/text.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

using Names = std::string_view[];
using Arguments = std::span<const std::string>;

constexpr Names looking_programs = {"get-childitem",
                                    "gci",
                                    "ls",
                                    "dir",
                                    "get-content",
                                    "gc",
                                    "cat",
                                    "type",
                                    "test-path",
                                    "get-item",
                                    "select-string",
                                    "get-command",
                                    "where.exe",
                                    "where",
                                    "get-process",
                                    "get-date",
                                    "echo",
                                    "write-output",
                                    "resolve-path",
                                    "get-location",
                                    "pwd",
                                    "whoami",
                                    "hostname",
                                    "systeminfo",
                                    "find",
                                    "grep",
                                    "rg",
                                    "head",
                                    "tail",
                                    "wc",
                                    "which",
                                    "ps",
                                    "date",
                                    "uname",
                                    "df",
                                    "du",
                                    "stat",
                                    "file",
                                    "env",
                                    "printenv",
                                    "id",
                                    "uptime",
                                    "tree",
                                    "less",
                                    "more",
                                    "sw_vers",
                                    "lsb_release"};
// Programs that look only with certain words after them. Their names stand again in
// may_change_something, and one that is added here alone would still be refused there.
constexpr Names looking_beginnings = {"git status",       "git log",     "git diff",       "git show",
                                      "git branch",       "node -v",     "node --version", "npm -v",
                                      "python --version", "py --version"};

// The command must hold at least one word, as front() is taken unasked; the caller skips blank
// pieces. It also has to be in lower case like the lists.
bool is_known_to_look(std::string_view command) {
    const auto words = split_words(command);
    return is_one_of(words.front(), looking_programs) ||
           std::ranges::any_of(looking_beginnings,
                               [&](std::string_view start) { return command.starts_with(start); });
}

// Beginnings are compared because an option may be shortened or carry its value: "--ou" catches
// "--output" as well as "--output=x".
bool any_begins(Arguments arguments, std::span<const std::string_view> starts) {
    return std::ranges::any_of(arguments, [&](std::string_view argument) {
        return std::ranges::any_of(starts,
                                   [&](std::string_view start) { return argument.starts_with(start); });
    });
}

// A switch by its letter, also among others: "-rf".
bool has_switch(Arguments arguments, std::string_view letters) {
    // The whole argument is searched, a value written right behind its switch too, so "-Pfoo"
    // counts as having "o". That errs towards a change.
    return std::ranges::any_of(arguments, [&](std::string_view argument) {
        return argument.starts_with('-') && !argument.starts_with("--") &&
               argument.find_first_of(letters) != std::string_view::npos;
    });
}

bool git_changes(Arguments arguments) {
    static constexpr Names lists = {"-a",        "-r",     "-v",        "-vv",       "-l",
                                    "--all",     "--list", "--remotes", "--verbose", "--show-current",
                                    "--no-color"};
    static constexpr Names lists_some = {"-l", "--list"};
    if (any_begins(arguments, Names{"--ou", "--ext"}))
        return true; // git completes long options: --output, --ext-diff
    if (arguments.empty() || arguments.front() != "branch") return false;
    arguments = arguments.subspan(1);
    // Names are patterns to list by if "-l" or "--list" comes first, and otherwise a new branch.
    // So "branch --list fix" only looks, "branch fix" changes something, and "branch" alone passes
    // because nothing is left to check.
    const bool may_name = !arguments.empty() && is_one_of(arguments.front(), lists_some);
    return !std::ranges::all_of(arguments, [&](const std::string& argument) {
        return is_one_of(argument, lists) || (may_name && !argument.starts_with('-'));
    });
}

bool date_changes(Arguments arguments) {
    return any_begins(arguments, Names{"-s", "-us", "--s"}) ||
           std::ranges::any_of(arguments, [](std::string_view argument) {
               // Digits alone, with or without a dot, are a time to set the clock to. A format
               // such as "+%F" has other letters and passes.
               return argument.find_first_not_of("0123456789.") == std::string_view::npos;
           });
}

// Some of the programs that look also have ways to change things, or to run another program.
struct Exception {
    std::string_view program;
    bool (*changes)(Arguments);
};
// A program from the lists that is missing here is allowed with whatever arguments it has. The
// interpreters at the end need exactly one argument: with none they would wait for code, and with
// more they might do other things than tell their version.
constexpr Exception exceptions[] = {
    {"find",
     [](Arguments arguments) {
         // The beginnings cover the longer forms too, such as "-execdir", "-okdir" and "-fprintf".
         return any_begins(arguments, Names{"-delete", "-exec", "-ok", "-fprint", "-fls"});
     }},
    {"env", [](Arguments arguments) { return !arguments.empty(); }},
    {"git", git_changes},
    {"date", date_changes},
    {"hostname",
     [](Arguments arguments) {
         // A bare name would set the host's name, so at least one switch is needed, and none that
         // reads the name from a file or sets it at boot.
         return !arguments.empty() && (!any_begins(arguments, Names{"-"}) ||
                                       any_begins(arguments, Names{"-F", "--fil", "-b", "--b"}));
     }},
    {"tree", [](Arguments arguments) { return has_switch(arguments, "o"); }},
    {"less",
     [](Arguments arguments) {
         return has_switch(arguments, "oOk") || any_begins(arguments, Names{"+", "--"});
     }},
    {"more", [](Arguments arguments) { return any_begins(arguments, Names{"+"}); }},
    {"rg",
     [](Arguments arguments) {
         return any_begins(arguments, Names{"--pre", "--hostname-bin"});
     }},
    {"file",
     [](Arguments arguments) { return has_switch(arguments, "C") || any_begins(arguments, Names{"--c"}); }},
    {"node", [](Arguments arguments) { return arguments.size() != 1; }},
    {"npm", [](Arguments arguments) { return arguments.size() != 1; }},
    {"python", [](Arguments arguments) { return arguments.size() != 1; }},
    {"py", [](Arguments arguments) { return arguments.size() != 1; }},
};

bool may_change_something(const ShellCommand& command) {
    // A line that writes to a file changes something, whatever its program, so this comes before
    // the names.
    if (command.words.empty() || !command.writes.empty()) return true;
    const std::string first = lower_case(command.words[0].text);
    if (is_blank(first)) return true;
    const std::string_view program = split_words(first).front();
    if (!is_one_of(program, looking_programs) && program != "git" && program != "node" && program != "npm" &&
        program != "python" && program != "py")
        return true;
    const auto exception = std::ranges::find(exceptions, program, &Exception::program);
    if (exception == std::end(exceptions)) return false;
    std::vector<std::string> arguments;
    for (const ShellWord& word : std::span(command.words).subspan(1)) {
        // A word whose text isn't known before the line runs could turn out to be a forbidden
        // switch.
        if (!word.known) return true;
        arguments.push_back(word.text);
    }
    return exception->changes(arguments);
}

// PowerShell, which is only used where it is asked for, runs what stands in brackets.
bool runs_in_powershell(const Json& args) {
    const std::string shell = lower_case(trim(text_member(args, "shell").value_or("")));
    return shell == "pwsh" || shell == "ps7" || shell.starts_with("powershell");
}

} // namespace

bool is_read_only_command(std::string_view tool, const Json& args) {
    if (tool != "run_command") return false;
    const std::string written = text_member(args, "command").value_or("");
    const std::string command = lower_case(trim(written));
    // These are refused wherever they stand, even within quotes, where they may be harmless.
    if (command.contains('>') || command.contains("$(") || command.find_first_of("`\r") != std::string::npos)
        return false;
    if (runs_in_powershell(args) && command.find_first_of("({") != std::string::npos) return false;

    bool any = false;
    std::string separated = command;
    // Quotes aren't heeded here. "ls && cat a" becomes "ls", a blank piece that is skipped, and
    // "cat a", but a quoted "a|b" after grep is cut in two as well, and its second half is refused
    // as an unknown program.
    std::ranges::replace_if(
        separated, [](char letter) { return std::string_view("|;&").contains(letter); }, '\n');
    for (const std::string_view piece : split(separated, "\n")) {
        if (is_blank(piece)) continue;
        if (!is_known_to_look(trim(piece))) return false;
        any = true;
    }
    // The words are read from the line as written and not from the copy in lower case, because the
    // switches differ by case: hostname's "-f" looks and "-F" sets. A line of nothing but
    // separators leaves "any" false and isn't taken for one that looks.
    return any && std::ranges::none_of(read_shell_line(written), may_change_something);
}

} // namespace zizo
