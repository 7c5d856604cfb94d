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

namespace fs = std::filesystem;

namespace {

using Processes = std::vector<pid_t>;

std::optional<pid_t> process_number(std::string_view word) {
    pid_t number = 0;
    const auto read = std::from_chars(word.data(), word.data() + word.size(), number);
    return read.ec == std::errc() && read.ptr == word.data() + word.size() && number > 1
               ? std::optional(number)
               : std::nullopt;
}

bool is_the_users(pid_t process) {
    const std::string folder = fmt::format("/proc/{}", process);
    struct stat owner {};
    if (::stat(folder.c_str(), &owner) != 0 || owner.st_uid != ::geteuid()) return false;
    const std::string environment = '\0' + read_file(folder + "/environ").value_or("");
    if (environment.contains('\0' + std::string(task_variable) + "=")) return false;
    const auto running = running_process(process);
    return (running && running->terminal != 0) || traits_of(std::uint32_t(process)).shows_windows;
}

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
        if (word == "-0" || word == "-l") return {}; // only looks whether they are there
        // As the first, it is a signal, and later the group of that process.
        const bool is_group = word.starts_with('-') && word != kill.arguments.front();
        if (const auto process = process_number(word.substr(is_group))) processes.push_back(*process);
        is_found_later = is_found_later || word.find_first_of("$`") != word.npos;
    }
    if (is_found_later)
        for (const std::string& question : line.questions)
            std::ranges::copy(told_by({"bash", "-c", question}, kill.folder), std::back_inserter(processes));
    return processes;
}

// They take the same words as the program that only tells whom they mean.
Processes ended_by_name(const PlainCommand& command) {
    std::vector<std::string> words = command.arguments;
    std::erase_if(words,
                  [](const std::string& word) { return is_signal(word) || is_listed(word, "-e --kill"); });
    if (command.program == "pkill") {
        if (const auto signal = std::ranges::find(words, "--signal"); words.end() - signal > 1)
            words.erase(signal, signal + 2);
        words.insert(words.begin(), "pgrep");
        return told_by(std::move(words), command.folder);
    }
    if (command.program == "fuser") {
        for (std::string& word : words)
            if (word.starts_with('-')) std::erase_if(word, [](char letter) { return letter == 'k'; });
        std::erase(words, "-");
        words.insert(words.begin(), "fuser");
        return told_by(std::move(words), command.folder);
    }
    Processes processes;
    constexpr std::size_t longest_name = 15; // as the kernel keeps it
    for (const std::string& name : command.operands())
        std::ranges::copy(told_by({"pgrep", "-x", "--", name.substr(0, longest_name)}, command.folder),
                          std::back_inserter(processes));
    return processes;
}

// `kill-port 3000`, `fkill :3000`, `fkill 4711 node` and the like, which npx fetches.
Processes ended_by_other_killer(const PlainCommand& command) {
    Processes processes;
    for (const std::string& word : command.operands()) {
        const std::string number = word.substr(word.starts_with(':'));
        const auto meant = process_number(number);
        const bool is_port = word.starts_with(':') || command.program.contains("port");
        if (meant && !is_port)
            processes.push_back(*meant);
        else
            std::ranges::copy(meant ? told_by({"fuser", number + "/tcp"}, command.folder)
                                    : told_by({"pgrep", "-x", "--", word}, command.folder),
                              std::back_inserter(processes));
    }
    return processes;
}

Processes ended_by(const PlainCommand& command, const CommandLine& line) {
    if (command.program == "kill") return ended_by_number(command, line);
    const bool ends_by_name = is_listed(command.program, "pkill killall");
    if (command.program.contains("kill") && !ends_by_name) return ended_by_other_killer(command);
    const bool ends = command.program == "fuser" ? command.has_switch("k", "--kill") : ends_by_name;
    return ends && !command.has_argument("-0") ? ended_by_name(command) : Processes();
}

} // namespace

bool ends_program_of_the_user(const CommandLine& line) {
    return std::ranges::any_of(line.all(), [&](const PlainCommand& command) {
        return std::ranges::any_of(ended_by(command, line), is_the_users);
    });
}

bool is_signal(std::string_view argument) {
    const auto is_digit = [](char letter) { return letter >= '0' && letter <= '9'; };
    const auto is_part = [](char letter) { return letter < 'a' || letter > 'z'; };
    if (argument.size() < 2 || argument[0] != '-' || argument[1] == '-') return false;
    return std::ranges::all_of(argument.substr(1), is_digit) ||
           (argument.size() > 2 && std::ranges::all_of(argument, is_part));
}

} // namespace zizo
