/*
 * Decides whether a shell line, or one command of it, can do no more than look at things.
 * is_read_only asks twice and needs both to agree: first of the raw text, cut at its separators
 * and held against lists of known beginnings, then of the commands that were parsed from it,
 * through may_change_something. Two tables let programs in, and the table of exceptions takes back
 * the ways in which some of them can still change something. Doubt counts as a change: an unlisted
 * program, a redirection to a file, or an unknown word given to a program from the exceptions.
 */
#include "agent/safety/commands/read_only_command.h"

#include "agent/safety/commands/command_line.h"
#include "agent/safety/commands/shell_line.h"
#include "base/text.h"

#include <algorithm>
#include <ranges>
#include <span>

namespace zizo {

namespace {

// Lower case with blanks between, as is_listed needs it. A program that can also write, delete or
// start another one needs an entry in `exceptions` as well.
constexpr std::string_view looking_programs =
    "get-childitem gci ls dir get-content gc cat type test-path get-item select-string get-command where.exe "
    "where get-process get-date echo write-output resolve-path get-location pwd whoami hostname systeminfo "
    "find grep rg head tail wc which ps date uname df du stat file env printenv id uptime tree less more "
    "sw_vers lsb_release";
// Programs of which just some uses are let in. They are missing above, so their entry in
// `exceptions` has to answer for all the rest of the line.
constexpr std::string_view looking_beginnings[] = {
    "git status", "git log", "git diff",       "git show",         "git branch",
    "node -v",    "npm -v",  "node --version", "python --version", "py --version"};

bool is_known_to_look(std::string_view command) {
    // The command must not be blank: front() of an empty list is undefined. Callers test for that
    // first.
    const auto words = split_words(command);
    return is_listed(words.front(), looking_programs) ||
           std::ranges::any_of(looking_beginnings,
                               [&](std::string_view start) { return command.starts_with(start); });
}

bool git_changes(const PlainCommand& git) {
    constexpr std::string_view lists =
        "-a -r -v -vv -av -avv --all --remotes --verbose --show-current --no-color";
    // After one of these a plain word is a pattern or a commit: "git branch --list x" shows
    // branches, while "git branch x" makes one.
    constexpr std::string_view lists_some = "-l --list --contains --merged --no-merged";
    // Git completes long options: --output, --ext-diff. The repository may name the program that shows the
    // help.
    if (git.arguments.empty() || git.arguments[0].starts_with("difftool") ||
        git.has_argument("--out… --ext --ext-… --help… --submodule=d…"))
        return true;
    if (git.arguments[0] != "branch") return false;
    // A plain "git branch" has nothing to check and counts as looking. The lambda may use
    // arguments[1], because it runs just when there is one.
    return !std::all_of(git.arguments.begin() + 1, git.arguments.end(), [&](const std::string& argument) {
        return is_listed(argument, lists) || is_listed(argument, lists_some) ||
               argument.starts_with("--sort=") ||
               (!argument.starts_with('-') && is_listed(git.arguments[1], lists_some));
    });
}

bool date_changes(const PlainCommand& date) {
    // Short options can be joined: "-us" sets the clock. What is behind the first of "dfrI" is cut
    // off before the search, so the "s" in "-Iseconds" isn't taken for the option.
    return date.has_argument("--s…") || std::ranges::any_of(date.arguments, [](std::string_view argument) {
               // Behind one of these letters stands its value: "-Iseconds".
               const bool sets = argument.starts_with('-') && !argument.starts_with("--") &&
                                 argument.substr(0, argument.find_first_of("dfrI")).contains('s');
               // A bare number sets the clock, as in "date 01020304". An empty argument has no
               // other letter either and so counts as a change too.
               return sets || argument.find_first_not_of("0123456789.") == std::string_view::npos;
           });
}

bool does_more_than_tell_its_version(const PlainCommand& command) { return command.arguments.size() != 1; }

// Some of the programs that look also have ways to change things, or to run another program.
struct Exception {
    std::string_view program;
    // Gets the arguments without the program's name, and tells whether they go beyond looking.
    bool (*changes)(const PlainCommand&);
};
// An entry here replaces the look into looking_programs, so its function alone decides about the
// program once the beginnings have let it in.
constexpr Exception exceptions[] = {
    {"find",
     [](const PlainCommand& find) { return find.has_argument("-delete… -exec… -ok… -fprint… -fls…"); }},
    {"env", [](const PlainCommand& env) { return !env.arguments.empty(); }},
    {"git", git_changes},
    {"date", date_changes},
    {"hostname",
     [](const PlainCommand& name) {
         // A plain word is a new name for the machine, not something to look up.
         return !name.operands().empty() || name.has_switch("Fb", "--boot") || name.has_argument("--fil…");
     }},
    {"tree", [](const PlainCommand& tree) { return tree.has_switch("oR"); }},
    {"less", [](const PlainCommand& less) { return less.has_switch("oOk") || less.has_argument("+… --…"); }},
    {"more", [](const PlainCommand& more) { return more.has_argument("+…"); }},
    {"rg", [](const PlainCommand& rg) { return rg.has_argument("--pre --pre=… --hostname-bin…"); }},
    {"file", [](const PlainCommand& file) { return file.has_switch("C", "--compile"); }},
    {"node", does_more_than_tell_its_version},
    {"npm", does_more_than_tell_its_version},
    {"python", does_more_than_tell_its_version},
    {"py", does_more_than_tell_its_version},
};

bool may_change_something(std::string_view program, const PlainCommand& command) {
    const auto exception = std::ranges::find(exceptions, program, &Exception::program);
    // Without an exception it is enough to be listed, whatever the arguments are.
    return exception == std::end(exceptions) ? !is_listed(program, looking_programs)
                                             : exception->changes(command);
}

bool may_change_something(const ShellCommand& command) {
    // With no words there is nothing to recognize, and what writes to a file changes something
    // whatever its program is.
    if (command.words.empty() || !command.writes.empty()) return true;
    const std::string first = lower_case(command.words[0].text);
    if (is_blank(first)) return true;
    // The first word can hold blanks when it was quoted, so its first part is taken. The test for
    // a blank word before this keeps front() valid.
    const std::string_view program = split_words(first).front();
    PlainCommand plain;
    bool all_known = true;
    for (const ShellWord& word : std::span(command.words).subspan(1)) {
        all_known = all_known && word.known;
        plain.arguments.push_back(word.text);
    }
    const bool has_ways_to_change =
        std::ranges::find(exceptions, program, &Exception::program) != std::end(exceptions);
    // "ls $x" passes, because no argument matters to a program without an exception. In "find $x"
    // the variable might hold "-delete", so an unknown word counts as a change there.
    return (has_ways_to_change && !all_known) || may_change_something(program, plain);
}

// "${x@P}", "${x:y}" and "$[x]" run the commands in a variable's value, and "${x:=...}" can put them there.
bool evaluates_variables(std::string_view command) {
    // The piece before the first "${" is dropped. In "x}" the first letter that fits no name is
    // the closing bracket, which is fine; in "x:=a}" it is ":", and the line is refused.
    // Lower-case letters are enough, as the caller has lowered the command.
    for (const std::string_view rest : split(command, "${") | std::views::drop(1)) {
        const std::size_t end = rest.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789_");
        if (end == std::string_view::npos || rest[end] != '}') return true;
    }
    return command.contains("$[");
}

} // namespace

bool is_read_only(const ReadLine& line) {
    const std::string command = lower_case(trim(line.text()));
    // The raw text is searched, quotes or not, so `echo "a > b"` is refused too.
    if (command.contains('>') || command.contains("$(") || command.find_first_of("`\r") != std::string::npos)
        return false;
    // A shell drops a backslash with its line break, so "$", such a break and "{x@P}" have to be
    // joined before they can be recognized.
    if (evaluates_variables(replace_all(command, "\\\n", ""))) return false;
    if (line.shell() == ReadLine::Shell::powershell && command.find_first_of("({") != std::string::npos)
        return false;

    bool any = false;
    std::string separated = command;
    // Quotes aren't respected here: `grep "a|b" f` falls into two pieces, and the second, which
    // begins with b", isn't known. The line is refused, though it would only look.
    std::ranges::replace_if(
        separated, [](char letter) { return std::string_view("|;&").contains(letter); }, '\n');
    for (const std::string_view piece : split(separated, "\n")) {
        // "ls && pwd" leaves an empty piece between the two signs.
        if (is_blank(piece)) continue;
        if (!is_known_to_look(trim(piece))) return false;
        any = true;
    }
    // A line without a single command isn't read-only, so a blank or missing command gets no pass.
    return any && std::ranges::none_of(line.written().commands,
                                       [](const ShellCommand& each) { return may_change_something(each); });
}

bool is_read_only_command(std::string_view tool, const Json& args) {
    // Other tools are refused whatever their arguments are. A missing command becomes an empty
    // text, which is refused as well.
    return tool == "run_command" &&
           is_read_only({text_member(args, "command").value_or(""), "/", shell_asked_for(args)});
}

ReadLine::Shell shell_asked_for(const Json& args) {
    const std::string shell = lower_case(trim(text_member(args, "shell").value_or("")));
    // Whatever else is asked for, or nothing at all, counts as bash.
    const bool is_powershell = shell == "pwsh" || shell == "ps7" || shell.starts_with("powershell");
    return is_powershell ? ReadLine::Shell::powershell : ReadLine::Shell::bash;
}

bool only_looks(const PlainCommand& command) {
    const std::string text = lower_case(command.text());
    // The lowered text serves to recognize the program. The command itself is passed on in its own
    // case, as "-o" and "-O" are different options.
    return !is_blank(text) && is_known_to_look(text) &&
           !may_change_something(split_words(text).front(), command);
}

} // namespace zizo
