#include "agent/tools/commands/exit_codes.h"

#include "agent/safety/commands/read_only_command.h"
#include "agent/safety/commands/shell_line.h"

#include <fmt/format.h>

#include <algorithm>
#include <cctype>
#include <map>
#include <vector>

namespace zizo {

namespace {

constexpr std::string_view any_code = ".*";

// By its words alone: what stands in quotes separates no commands.
bool only_looks(const ShellCommand& command) {
    std::string text = command.text();
    std::ranges::replace_if(
        text,
        [](unsigned char sign) {
            return sign < 0x80 && !std::isalnum(sign) && !std::string_view(" ./-_=+").contains(char(sign));
        },
        '_');
    return is_read_only_command("run_command", {{"command", text}});
}

// The exit codes with which it has not failed, as a regular expression. 141 is the end of one whose reader
// had enough, which curl says in its own way.
std::string good_ends(const ShellCommand& command) {
    if (command.words.empty() || only_looks(command)) return std::string(any_code);
    const std::string& program = command.words.front().text;
    return std::string("0|141") + (answers_no_with_1(program) ? "|1" : "") + (program == "curl" ? "|23" : "");
}

// Of each command before the last of a pipe. A group in brackets counts as one, of which little is known.
std::vector<std::string> good_ends_before(const std::vector<ShellCommand>& commands, std::size_t last) {
    std::vector<std::string> ends;
    for (std::size_t at = last; commands[at].fed_by; at = *commands[at].fed_by) {
        ends.insert(ends.begin(), good_ends(commands[*commands[at].fed_by]));
        if (commands[*commands[at].fed_by].fed_by_others) return {};
    }
    if (commands[last].fed_by_others) {
        const auto before = std::span(commands).first(last);
        ends = {std::ranges::all_of(before, only_looks) ? std::string(any_code) : "0|141"};
    }
    return ends;
}

} // namespace

std::string judge_of_pipes(std::string_view line) {
    const auto commands = read_shell_line(line);
    const auto feeds_another = [&](std::size_t command) {
        return std::ranges::any_of(commands,
                                   [&](const ShellCommand& next) { return next.fed_by == command; });
    };
    // Which pipe was the last to run, bash tells only by its length.
    std::map<std::size_t, std::vector<std::string>> by_length;
    for (std::size_t at = 0; at < commands.size(); ++at) {
        if (feeds_another(at)) continue;
        const auto ends = good_ends_before(commands, at);
        if (ends.empty()) continue;
        auto& known = by_length.try_emplace(ends.size() + 1, ends).first->second;
        for (std::size_t place = 0; place < ends.size(); ++place)
            if (known[place] != ends[place]) known[place] += "|" + ends[place];
    }

    std::string cases;
    for (const auto& [length, ends] : by_length)
        if (std::ranges::any_of(ends, [](const std::string& end) { return !end.contains(any_code); }))
            cases += fmt::format("{}) good=('{}');; ", length, join(ends, "' '"));
    if (cases.empty()) return "";
    return "ends=(\"${PIPESTATUS[@]}\"); good=(); case ${#ends[@]} in " + cases +
           "esac; for at in \"${!good[@]}\"; do [[ ${ends[at]} =~ ^(${good[at]})$ ]] || { "
           "echo \"Exit code ${ends[at]} is that of a command before the pipe.\" >&2; exit \"${ends[at]}\"; "
           "}; "
           "done";
}

} // namespace zizo
