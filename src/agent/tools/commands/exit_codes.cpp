#include "agent/tools/commands/exit_codes.h"

#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/read_only_command.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <span>
#include <vector>

namespace zizo {

namespace {

constexpr std::string_view any_code = ".*";

bool only_looks(const ShellCommand& command) {
    const PlainCommand plain = as_written(command);
    return only_looks(plain) || only_prints(plain);
}

// The exit codes with which it has not failed, as a regular expression. 141 is the end of one whose reader
// had enough, which curl says in its own way.
std::string good_ends(const ShellCommand& command) {
    if (command.words.empty() || only_looks(command)) return std::string(any_code);
    const std::string& program = command.words.front().text;
    return std::string("0|141") + (does(program, says_no) ? "|1" : "") + (program == "curl" ? "|23" : "");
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

struct Pipe {
    std::size_t last;              // of its commands
    std::vector<std::string> ends; // of those before it
    std::size_t length() const { return ends.size() + 1; }
};

std::vector<Pipe> pipes_of(const std::vector<ShellCommand>& commands) {
    std::vector<Pipe> pipes;
    for (std::size_t at = 0; at < commands.size(); ++at) {
        const auto reads_from_it = [&](const ShellCommand& next) { return next.fed_by == at; };
        if (std::ranges::any_of(commands, reads_from_it)) continue;
        if (auto ends = good_ends_before(commands, at); !ends.empty()) pipes.push_back({at, std::move(ends)});
    }
    return pipes;
}

bool may_fail(const std::string& end) { return !end.contains(any_code); }

// `make | tail -3; echo done`: what comes after it only looks, and can't make good what has failed.
const Pipe* last_work(const std::vector<ShellCommand>& commands, const std::vector<Pipe>& pipes) {
    const auto newest_first = pipes | std::views::reverse;
    const auto works = std::ranges::find_if(
        newest_first, [](const Pipe& pipe) { return std::ranges::any_of(pipe.ends, may_fail); });
    if (works == newest_first.end()) return nullptr;
    const auto later = std::span(commands).subspan(works->last + 1);
    const bool others_only_look = std::ranges::all_of(
        later, [](const ShellCommand& command) { return command.group || only_looks(command); });
    // Bash tells pipes apart only by their length.
    const bool stands_out = std::ranges::none_of(
        newest_first.begin(), works, [&](const Pipe& pipe) { return pipe.length() == works->length(); });
    return !later.empty() && others_only_look && stands_out ? &*works : nullptr;
}

// `img2pdf a.jpg -o a.pdf; ls`: the last one that works, where all behind it only look. None: it is the last
// of all, or bash can't tell its end from that of others.
const ShellCommand* work_before_looks(std::string_view line, const std::vector<ShellCommand>& commands) {
    const auto newest_first = commands | std::views::reverse;
    const auto works = std::ranges::find_if_not(newest_first, only_looks);
    if (works == newest_first.begin() || works == newest_first.end()) return nullptr;
    const ShellCommand &work = *works, &next = *std::prev(works);
    const bool is_plain = !work.words.empty() && !next.words.empty() && work.settings.empty() &&
                          !work.fed_by && !work.fed_by_others && !work.group && work.subshells.empty() &&
                          !work.runs_apart && !work.in_test && !work.in_loop;
    if (!is_plain || next.words.front().begin <= work.words.back().end) return nullptr;
    const std::string_view between =
        line.substr(work.words.back().end, next.words.front().begin - work.words.back().end);
    constexpr std::string_view plain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_-+./";
    const bool is_separate =
        between.find_first_of(";\n") != between.npos && !between.contains("||") && !between.contains("&&");
    return is_separate && work.words.front().text.find_first_not_of(plain) == std::string::npos ? &work
                                                                                                : nullptr;
}

// What runs between two commands must leave "$_" as it is: `mkdir a; cd $_` would lead home.
std::string between_commands(std::string_view noted, std::string_view then) {
    return fmt::format("{} zizo_word=$_; {}; : \"$zizo_word\"", noted, then);
}

PipeJudge judge_of(const ShellCommand& work) {
    const std::string& program = work.words.front().text;
    return {.at_exit =
                fmt::format("[[ ${{zizo_end:-0}} =~ ^({})$ ]] || {{ echo \"Exit code $zizo_end is that of "
                            "{}, before the last commands.\" >&2; exit \"$zizo_end\"; }}",
                            good_ends(work), program),
            .before_each_command = between_commands(
                "zizo_code=$?",
                fmt::format("[[ $zizo_last != '{}'* ]] || zizo_end=$zizo_code; zizo_last=$BASH_COMMAND",
                            program))};
}

} // namespace

PipeJudge judge_of_pipes(const ReadLine& line) {
    const auto& commands = line.written().commands;
    const auto pipes = pipes_of(commands);
    const Pipe* const noted = last_work(commands, pipes);
    std::map<std::size_t, std::vector<std::string>> by_length;
    for (const Pipe& pipe : pipes) {
        if (noted && &pipe != noted) continue;
        auto& known = by_length.try_emplace(pipe.length(), pipe.ends).first->second;
        for (std::size_t place = 0; place < pipe.ends.size(); ++place)
            if (known[place] != pipe.ends[place]) known[place] += "|" + pipe.ends[place];
    }

    std::string cases;
    for (const auto& [length, ends] : by_length)
        if (std::ranges::any_of(ends, may_fail))
            cases += fmt::format("{}) good=('{}');; ", length, join(ends, "' '"));
    if (cases.empty()) {
        const ShellCommand* work = work_before_looks(line.text(), commands);
        return work ? judge_of(*work) : PipeJudge();
    }
    PipeJudge judge{.at_exit =
                        "good=(); case ${#ends[@]} in " + cases +
                        "esac; for at in \"${!good[@]}\"; do [[ ${ends[at]} =~ ^(${good[at]})$ ]] || { "
                        "echo \"Exit code ${ends[at]} is that of a command before the pipe.\" >&2; "
                        "exit \"${ends[at]}\"; }; done"};
    if (noted)
        judge.before_each_command = between_commands(
            "zizo_ends=(\"${PIPESTATUS[@]}\")",
            fmt::format("[[ ${{#zizo_ends[@]}} != {} ]] || zizo_noted=(\"${{zizo_ends[@]}}\")",
                        noted->length()));
    judge.at_exit =
        (noted ? "ends=(\"${zizo_noted[@]}\"); " : "ends=(\"${PIPESTATUS[@]}\"); ") + judge.at_exit;
    return judge;
}

} // namespace zizo
