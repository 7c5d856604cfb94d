#include "agent/tools/commands/exit_codes.h"

#include "agent/safety/commands/programs.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <set>
#include <span>

namespace zizo {

namespace {

bool only_looks(const ShellCommand& command) { return zizo::only_looks(as_written(command)); }
bool works(const ShellCommand* command) { return !command || !only_looks(*command); }

bool has_failed(const ShellCommand* command, int exit_code) {
    constexpr int reader_had_enough = 141, as_curl_says_it = 23;
    if (exit_code == 0 || exit_code == reader_had_enough || !works(command)) return false;
    const std::string program = command && !command->words.empty() ? command->words[0].text : "";
    return !(exit_code == 1 && does(program, says_no)) &&
           !(exit_code == as_curl_says_it && program == "curl");
}

// What the last command of a pipe reads from.
std::vector<const ShellCommand*> piped_into(const std::vector<ShellCommand>& commands, std::size_t last) {
    std::vector<const ShellCommand*> part;
    for (; commands[last].fed_by; last = *commands[last].fed_by)
        part.insert(part.begin(), &commands[*commands[last].fed_by]);
    const auto before = std::span(commands).first(last);
    const bool are_harmless = !before.empty() && std::ranges::all_of(before, only_looks);
    if (commands[last].fed_by_others) part.insert(part.begin(), are_harmless ? &before.back() : nullptr);
    return part;
}

// What the line itself asks about was foreseen: `cp a b || true; ls`
bool stands_alone(std::string_view line, const ShellCommand& command, const ShellCommand& next) {
    if (command.words.empty() || next.words.empty() || command.in_loop) return false;
    const std::size_t end = command.words.back().end, begin = next.words.front().begin;
    const std::string_view between = line.substr(end, std::max(begin, end) - end);
    return between.find_first_of(";\n") != between.npos && !between.contains("||") && !between.contains("&&");
}

} // namespace

ExitCodes::ExitCodes(const ReadLine& line) {
    const auto& commands = line.written().commands;
    bool is_in_group = false;
    std::set<std::size_t> lengths; // of later pipes, which bash tells apart by nothing else
    for (std::size_t last = commands.size(); last-- > 0 && part_.empty();) {
        const ShellCommand& command = commands[last];
        const std::string program = command.words.empty() ? "" : command.words[0].text;
        const bool ends_group = is_listed(program, ends_of_groups);
        auto before_pipe = piped_into(commands, ends_group ? command.group.value_or(last) : last);
        const bool is_read = std::ranges::count(commands, std::optional(last), &ShellCommand::fed_by) > 0;
        const bool stands_out = is_read || lengths.insert(before_pipe.size()).second;
        if (std::ranges::any_of(before_pipe, works)) {
            if (!stands_out) return;
            sign_ = fmt::format("{} ", before_pipe.size() + 1);
            part_ = std::move(before_pipe);
        } else if (ends_group) {
            is_in_group = true;
        } else if (works(&command)) {
            const bool is_last = last + 1 == commands.size();
            if (is_last || is_in_group || !before_pipe.empty() || program.contains('\'') ||
                !stands_alone(line.text(), command, commands[last + 1]))
                return;
            sign_ = fmt::format("1 {} ", program);
            part_ = {&command};
        }
    }
    int ends[2];
    if (part_.empty() || ::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return;
    told_ = Descriptor(ends[0]);
    tells_ = Descriptor(ends[1]);
}

void ExitCodes::have_told_by(ProcessSpec& bash) const {
    if (!tells_) return;
    // What runs between two commands must leave "$_" as it is: `mkdir a; cd $_` would lead home.
    const std::string between = fmt::format(
        "{{ zizo_ends=(\"${{PIPESTATUS[@]}}\") zizo_word=$_; [[ \"${{#zizo_ends[@]}} $zizo_last \" "
        "!= '{}'* ]] || "
        "zizo_told=\"${{zizo_ends[@]}}\"; zizo_last=$BASH_COMMAND; : \"$zizo_word\"; }} 2> /dev/null",
        sign_);
    const std::string at_exit = fmt::format("{{ echo \"${{zizo_told-}}\" > /proc/{}/fd/{}; }} 2> /dev/null",
                                            ::getpid(), tells_.get());
    bash.arguments.back().insert(0, "trap \"$1\" DEBUG; trap \"$2\" EXIT; shift 2; ");
    bash.arguments.insert(bash.arguments.end(), {"bash", between, at_exit});
}

ExitCodes::Verdict ExitCodes::judge(int exit_code) const {
    char text[1024];
    const ssize_t length = told_ ? ::read(told_.get(), text, sizeof text) : 0;
    const auto ends = split_words(std::string_view(text, std::size_t(std::max<ssize_t>(length, 0))));
    if (ends.size() < part_.size()) return {exit_code};
    for (std::size_t place = 0; place < part_.size(); ++place)
        if (const int end = std::atoi(std::string(ends[place]).c_str()); has_failed(part_[place], end))
            return {end, fmt::format("Exit code {} is that of {}.\n", end,
                                     ends.size() > 1 || !part_[0]
                                         ? "a command before the pipe"
                                         : part_[0]->words[0].text + ", before the last commands")};
    return {exit_code};
}

} // namespace zizo
