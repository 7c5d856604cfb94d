#include "agent/tools/commands/exit_codes.h"

#include "agent/safety/commands/programs.h"
#include "agent/state/file_copies.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/process_tree.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <ranges>
#include <set>
#include <span>

namespace zizo {

namespace {

std::string program_of(const ShellCommand& command) {
    return command.words.empty() ? "" : command.words[0].text;
}

// The words of the shell that lead through loops and groups do nothing themselves.
bool works(const ShellCommand* command) {
    const std::string program = command ? program_of(*command) : "";
    return !program.empty() && !is_listed(program, ends_of_groups) &&
           !is_listed(program, "break continue for select") && !only_looks(as_written(*command));
}

// "mv: cannot move 'old' to a subdirectory of itself, 'old/old'" and "mv: 'a' and 'a' are the same file", in
// any language.
bool lies_there_already(std::string_view error) {
    static const RegularExpression the_same(R"(^(mv|cp): [^'‘]*['‘]([^'’]+)['’][^'‘]*['‘]\2(/[^'’]*)?['’])");
    return !is_blank(error) && std::ranges::all_of(split(trim(error), "\n"), [](std::string_view line) {
        return the_same.found_in(line);
    });
}

// ---- What `cp`, `mv` and `rm` leave out

bool takes_files(std::string_view program) { return is_listed(program, "cp mv rm"); }

struct Taken {
    fs::path name;     // as it is written, so it may be a pattern
    fs::path target{}; // of `rm` there is none
};

std::vector<Taken> taken_by(const ReadLine& line, std::string_view programs) {
    std::vector<Taken> all;
    std::vector<std::string> rounds; // of the loop: `for f in *.jpg *.png`
    for (const PlainCommand& command : line.runs().commands) {
        if (command.program == "for" && command.arguments.size() > 2)
            rounds = {command.arguments.begin() + 2, command.arguments.end()};
        const auto transfer = read_transfer(command);
        if (!is_listed(command.program, programs) || (!transfer && command.program != "rm")) continue;
        const auto words = transfer ? transfer->files : command.operands();
        const fs::path target = transfer ? path_in(command.folder, transfer->target) : fs::path();
        const bool are_unseen = std::ranges::any_of(words, [](auto& word) { return word.contains('$'); });
        for (const std::string& word : are_unseen ? rounds : words)
            all.push_back({path_in(command.folder, word), target});
    }
    return all;
}

std::vector<fs::path> files_named(const fs::path& name) {
    int names_left = 100'000;
    return is_there(name) ? std::vector{name} : files_matching(name, names_left);
}

bool lies_whole(const fs::path& file, const fs::path& copy) {
    constexpr std::uint64_t largest_to_read = 20'000'000;
    const auto size_of = [](const fs::path& path) { return identity_of(path, LastLink::is_followed).size; };
    if (!is_folder(file))
        return is_there(copy) && size_of(file) == size_of(copy) &&
               (size_of(file) > largest_to_read || have_same_content(file, copy));
    return leads_to_folder(copy) && std::ranges::all_of(entries_in(file), [&](const fs::path& entry) {
               return lies_whole(entry, copy / entry.filename());
           });
}

bool is_left_out(const Taken& taken) {
    const auto place_of = [&](const fs::path& file) {
        return leads_to_folder(taken.target) ? taken.target / file.filename() : taken.target;
    };
    const auto left = files_named(taken.name);
    if (left.empty() && !taken.target.empty())
        return !is_pattern(taken.name.native()) && !is_there(place_of(taken.name));
    return std::ranges::any_of(left, [&](const fs::path& file) {
        return !named_within_dir(taken.target, file) && !lies_whole(file, place_of(file));
    });
}

// `mv *.jpg *.png Images/` complains where there is no PNG, and has done its work.
bool misses_only_patterns(const ReadLine& line, std::string_view program) {
    const auto all = taken_by(line, program);
    return std::ranges::any_of(all, [](const Taken& taken) { return is_pattern(taken.name.native()); }) &&
           std::ranges::none_of(all, is_left_out);
}

// As far as one knows before it runs, when other commands may still make something.
bool has_nothing_to_take(const ReadLine& line) {
    const auto makes_no_file = [](const PlainCommand& command) {
        return takes_files(command.program) || only_looks(command) ||
               is_listed(command.program, "done for mkdir");
    };
    return std::ranges::all_of(line.runs().commands, makes_no_file) &&
           std::ranges::all_of(taken_by(line, "cp mv rm"),
                               [](const Taken& taken) { return files_named(taken.name).empty(); });
}

// Which command in a group answers for its exit code; null: it can't have failed. A loop ends with the code
// of its last round, which says nothing about the others.
const ShellCommand* last_work(std::span<const ShellCommand> group) {
    for (const ShellCommand& command : group | std::views::reverse)
        if (works(&command) || program_of(command) == "done") return &command;
    return nullptr;
}

// What the last command of a pipe reads from.
std::vector<const ShellCommand*> piped_into(const std::vector<ShellCommand>& commands, std::size_t last) {
    std::vector<const ShellCommand*> part;
    for (; commands[last].fed_by; last = *commands[last].fed_by)
        part.insert(part.begin(), &commands[*commands[last].fed_by]);
    if (commands[last].fed_by_others)
        part.insert(part.begin(), nullptr);
    else if (part.empty() || !part.front()->words.empty()) // "(…) 2> log" is a command without words
        return part;
    const auto group = commands[last].group || last == 0 ? commands[last].group : commands[last - 1].group;
    part.front() = last_work(std::span(commands).first(last).subspan(group.value_or(0)));
    return part;
}

// What the line itself asks about was foreseen: `cp a b || true; ls`
bool stands_alone(std::string_view line, const ShellCommand& command, const ShellCommand& next) {
    if (command.words.empty() || next.words.empty() || command.in_loop) return false;
    const std::size_t end = command.words.back().end, begin = next.words.front().begin;
    const std::string_view between = line.substr(end, std::max(begin, end) - end);
    return between.find_first_of(";\n") != between.npos && !between.contains("||") && !between.contains("&&");
}

// Each word as it is written: bash tells the name of a variable, and not its value.
std::string as_typed(std::string_view text, const ShellCommand& command) {
    std::string words;
    for (const ShellWord& word : command.words)
        words.append(text.substr(word.begin, word.end - word.begin)).append(" ");
    return words;
}

// `tar czf shop.tgz shop && rm -r shop`
bool is_followed_by_work(const ReadLine& line, std::string_view command) {
    for (const ShellCommand& later : line.written().commands | std::views::reverse) {
        if (as_typed(line.text(), later) == command) return false;
        if (works(&later)) return true;
    }
    return false;
}

} // namespace

ExitCodes::ExitCodes(const ReadLine& line) : line_(&line), had_nothing_to_take_(has_nothing_to_take(line)) {
    const auto& commands = line.written().commands;
    bool is_in_group = false;
    std::set<std::size_t> lengths; // of later pipes, which bash tells apart by nothing else
    for (std::size_t last = commands.size(); last-- > 0 && part_.empty();) {
        const ShellCommand& command = commands[last];
        const std::string program = program_of(command);
        const bool ends_group = is_listed(program, ends_of_groups);
        auto before_pipe = piped_into(commands, ends_group ? command.group.value_or(last) : last);
        const bool is_read = std::ranges::count(commands, std::optional(last), &ShellCommand::fed_by) > 0;
        const bool stands_out = is_read || lengths.insert(before_pipe.size()).second;
        if (std::ranges::any_of(before_pipe, works)) {
            if (!stands_out) break;
            sign_ = fmt::format("{} ", before_pipe.size() + 1);
            part_ = std::move(before_pipe);
        } else if (ends_group) {
            is_in_group = true;
        } else if (works(&command)) {
            const bool is_last = last + 1 == commands.size();
            if (is_last || is_in_group || !before_pipe.empty() || program.contains('\'') ||
                !stands_alone(line.text(), command, commands[last + 1]))
                break;
            sign_ = fmt::format("1 {} ", program);
            part_ = {&command};
        }
    }
    const auto may_say_no = [](const ShellCommand& command) {
        return does(program_of(command), says_no) || takes_files(program_of(command)) ||
               !command.writes.empty();
    };
    int ends[2];
    if ((part_.empty() && (commands.size() < 2 || std::ranges::none_of(commands, may_say_no))) ||
        ::pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    told_ = Descriptor(ends[0]);
    tells_ = Descriptor(ends[1]);
}

void ExitCodes::have_told_by(ProcessSpec& bash) const {
    if (!tells_) return;
    const std::string look = fmt::format(
        R"(zizo_ends=("${{PIPESTATUS[@]}}") zizo_word=$_; [[ "${{#zizo_ends[@]}} $zizo_last " != '{}'* ]] || )"
        R"(zizo_told="${{zizo_ends[@]}}"; )",
        sign_);
    // What runs between two commands must leave "$_" as it is: `mkdir a; cd $_` would lead home. It takes ten
    // times as long as most of them, so a long loop is left alone.
    const std::string between = fmt::format(
        "{{ {}[[ $BASH_COMMAND == exit || $BASH_COMMAND == *{}* ]] || zizo_last=$BASH_COMMAND; "
        "(( ++zizo_count < 10000 )) || {{ trap - DEBUG; zizo_last=; }}; : \"$zizo_word\"; }} 2> /dev/null",
        look, line_variable);
    const std::string at_exit =
        "{ " + look + R"(printf '%s\n%.900s' "${zizo_told-}" "$zizo_last" >&$zizo_tells; } 2> /dev/null)";
    // Opened at once: the line may be left running, and by its end the number is that of another file.
    bash.arguments.back().insert(
        0, fmt::format("exec {{zizo_tells}}> /proc/{}/fd/{}; trap \"$1\" DEBUG; trap \"$2\" EXIT; shift 2; ",
                       ::getpid(), tells_.get()));
    bash.arguments.insert(bash.arguments.end(), {"bash", between, at_exit});
}

bool ExitCodes::has_failed(const ShellCommand* command, int exit_code, std::string_view error) const {
    constexpr int reader_had_enough = 141, as_curl_says_it = 23;
    if (exit_code == 0 || exit_code == reader_had_enough || !works(command)) return false;
    const std::string program = program_of(*command);
    const auto has_done_all = [&] {
        return lies_there_already(error) || (!had_nothing_to_take_ && misses_only_patterns(*line_, program));
    };
    return !(exit_code == 1 && (does(program, says_no) || (takes_files(program) && has_done_all()))) &&
           !(exit_code == as_curl_says_it && program == "curl");
}

bool ExitCodes::has_found_nothing(std::string_view last_command, std::string_view error) const {
    const auto& commands = line_->written().commands;
    // Of what was done last in a subshell or in the rounds of a `while`, bash tells nothing.
    const bool is_told = !commands.empty() && commands.back().subshells.empty() &&
                         !line_->text().contains("while ") && !line_->text().contains("until ");
    const ShellLine told = read_shell_line(is_told ? last_command : "");
    const std::string_view text = told.commands.empty() ? line_->text() : last_command;
    bool finds_nothing = false;
    for (const ShellCommand& command : told.commands.empty() ? commands : told.commands) {
        const std::string program = program_of(command);
        if (has_failed(&command, 1, error)) return false;
        // It asks nothing on which the rest of the line could depend.
        if (program == "tar" && is_followed_by_work(*line_, as_typed(text, command))) return false;
        finds_nothing |= does(program, says_no) || works(&command);
    }
    return finds_nothing;
}

ExitCodes::Verdict ExitCodes::judge(int exit_code, std::string_view error) const {
    char text[2048];
    const ssize_t length = told_ ? ::read(told_.get(), text, sizeof text) : 0;
    const std::string_view told(text, std::size_t(std::max<ssize_t>(length, 0)));
    const std::size_t end_of_codes = std::min(told.find('\n'), told.size());
    const auto ends = split_words(told.substr(0, end_of_codes));
    for (std::size_t place = 0; ends.size() >= part_.size() && place < part_.size(); ++place)
        if (const int end = std::atoi(std::string(ends[place]).c_str()); has_failed(part_[place], end, error))
            return {end, fmt::format("Exit code {} is that of {}.\n", end,
                                     ends.size() > 1 ? "a command before the pipe"
                                                     : program_of(*part_[0]) + ", before the last commands")};
    return {exit_code, "", line_ && exit_code == 1 && has_found_nothing(told.substr(end_of_codes), error)};
}

} // namespace zizo
