/*
 * Finds out which running processes a command line would end, and whether one of them is the
 * user's own. ended_by picks a way to read each command: by number, by search or by name. The last
 * two, and numbers that the shell has yet to work out, are settled by running a program that
 * merely lists processes or the line's own questions. is_the_users then looks at each number in
 * /proc. The answer holds for the moment of asking, so it has to be got before the line runs.
 */
#include "agent/safety/commands/ended_programs.h"

#include "base/files.h"
#include "base/process.h"
#include "base/running_process.h"
#include "base/text.h"
#include "platform/program_traits.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <ranges>
#include <unistd.h>

namespace zizo {

namespace {

using Processes = std::vector<pid_t>;

std::optional<pid_t> process_number(std::string_view word) {
    pid_t number = 0;
    const auto read = std::from_chars(word.data(), word.data() + word.size(), number);
    // The whole word must be a number: "12a" stops before its end, and one too large for pid_t
    // gives an error. Above 1 leaves out negative numbers, 0, which kill takes for its own process
    // group, and 1, the init process.
    return read.ec == std::errc() && read.ptr == word.data() + word.size() && number > 1
               ? std::optional(number)
               : std::nullopt;
}

bool is_the_users(pid_t process) {
    const std::string folder = fmt::format("/proc/{}", process);
    struct stat owner{};
    // stat also fails when the process has ended by now, and then it is nobody's.
    if (::stat(folder.c_str(), &owner) != 0 || owner.st_uid != ::geteuid()) return false;
    // The entries of environ are divided by zero bytes. One more in front lets the first entry be
    // found like the others, and a name that just ends in task_variable doesn't match.
    const std::string environment = '\0' + read_file(folder + "/environ").value_or("");
    if (environment.contains('\0' + std::string(task_variable) + "=")) return false;
    const auto running = running_process(process);
    return (running && running->terminal != 0) || traits_of(std::uint32_t(process)).shows_windows;
}

// Without a result within the limit the list is empty, which counts as ending nothing. Words that
// aren't process numbers are passed over.
Processes told_by(std::vector<std::string> question, const fs::path& folder) {
    const auto told = run_process({.arguments = std::move(question), .folder = folder}, {.limit = 2s});
    Processes processes;
    if (!told) return processes;
    const std::string said = told->output.text();
    for (const std::string_view word : split_words(said))
        if (const auto process = process_number(word)) processes.push_back(*process);
    return processes;
}

Processes ended_by_number(const PlainCommand& kill, const CommandLine& line) {
    Processes processes;
    bool is_found_later = false;
    for (const std::string_view word : kill.arguments) {
        // As the first, it is a signal, and later the group of that process.
        const bool is_group = word.starts_with('-') && word != kill.arguments.front();
        // In `kill -9 -4711` the first word is read as -9 and turned down, and the second loses
        // its dash and gives 4711. Of a group, just the process with that number is looked at.
        if (const auto process = process_number(word.substr(is_group))) processes.push_back(*process);
        is_found_later = is_found_later || word.find_first_of("$`") != word.npos;
    }
    // In `kill $(lsof -t -i:3000)` the number isn't in the words yet. The questions of the whole
    // line are asked, not just those of this command.
    if (is_found_later)
        for (const std::string& question : line.questions)
            std::ranges::copy(told_by({"bash", "-c", question}, kill.folder), std::back_inserter(processes));
    return processes;
}

// They take the same words as the program that only tells whom they mean: `pkill -9 -f vite`, `fuser -ku
// 80/tcp`
Processes ended_by_search(const PlainCommand& command) {
    std::vector<std::string> question = {command.program == "pkill" ? "pgrep" : "fuser"};
    for (std::size_t at = 0; at < command.arguments.size(); ++at) {
        std::string word = command.arguments[at];
        // The signal's name is a word of its own here, so it is skipped too. `word` is a copy and
        // still holds "--signal" for the next check.
        if (word == "--signal") ++at;
        if (is_signal(word) || is_listed(word, "--signal --kill -e -k")) continue;
        // Without this the question would itself end the programs: `fuser -ku 80/tcp` has to
        // become `fuser -u 80/tcp`.
        if (word.starts_with('-') && !word.starts_with("--")) std::erase(word, 'k');
        question.push_back(std::move(word));
    }
    return told_by(std::move(question), command.folder);
}

// `killall node`, `kill-port 3000`, `fkill :3000`, `fkill 4711 node` and the like, which npx fetches.
Processes ended_by_name(const PlainCommand& command) {
    constexpr std::size_t longest_name = 15; // as the kernel keeps it
    Processes processes;
    for (const std::string& word : command.operands()) {
        const std::string number = word.substr(word.starts_with(':'));
        const auto meant = process_number(number);
        // 3000 is a port in `fkill :3000` and `kill-port 3000`, but a process in `fkill 3000`.
        const bool is_port = word.starts_with(':') || command.program.contains("port");
        if (meant && !is_port)
            processes.push_back(*meant);
        else
            std::ranges::copy(
                meant ? told_by({"fuser", number + "/tcp"}, command.folder)
                      : told_by({"pgrep", "-x", "--", word.substr(0, longest_name)}, command.folder),
                std::back_inserter(processes));
    }
    return processes;
}

Processes ended_by(const PlainCommand& command, const CommandLine& line) {
    if (command.has_argument("-0 -l")) return {}; // only looks whether they are there
    if (command.program == "kill") return ended_by_number(command, line);
    if (command.program == "pkill" || (command.program == "fuser" && command.has_switch("k", "--kill")))
        return ended_by_search(command);
    // fuser without its kill switch just tells who uses a file, and falls through to the empty
    // list.
    return command.program.contains("kill") ? ended_by_name(command) : Processes();
}

} // namespace

bool ends_program_of_the_user(const CommandLine& line) {
    return std::ranges::any_of(line.all(), [&](const PlainCommand& command) {
        // Stops at the first hit, so later commands are then not asked about.
        return std::ranges::any_of(ended_by(command, line), is_the_users);
    });
}

bool is_signal(std::string_view argument) {
    const auto is_digit = [](char letter) { return letter >= '0' && letter <= '9'; };
    // Whatever isn't a small letter, so the dash passes as well: "-KILL" and "-SIGTERM" are
    // signals, "-f" isn't. A single capital such as "-P" is left as a switch by the size check
    // below.
    const auto is_part = [](char letter) { return letter < 'a' || letter > 'z'; };
    if (argument.size() < 2 || argument[0] != '-' || argument[1] == '-') return false;
    return std::ranges::all_of(argument.substr(1), is_digit) ||
           (argument.size() > 2 && std::ranges::all_of(argument, is_part));
}

} // namespace zizo
