#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A program that a command line starts in the end, with its arguments as it gets them.
struct PlainCommand {
    std::string program{}; // without its folder
    std::vector<std::string> arguments{};
    std::filesystem::path folder{};             // where it runs
    std::vector<std::string> reads{}, writes{}; // files that it is redirected from and to
    std::string fed_by{};                       // the program whose output it reads

    std::string text() const; // on one line
};

struct CommandLine {
    std::vector<PlainCommand> commands;
    std::vector<PlainCommand> in_scripts; // what the shell scripts run that it starts
    // Something runs that the line does not show: a program whose name is put together on the way, or what
    // another program prints.
    bool runs_unseen_code = false;
    bool runs_downloaded_code = false; // likewise, and it comes from the network
    std::filesystem::path folder{};    // where the next line would run, after any `cd`
};

// Looks through quotes, variables, substitutions, `env`, `xargs`, `find -exec`, `sh -c`, here-documents and
// the like. Whoever tries hard enough can still hide something; what looks hidden is reported as unseen.
CommandLine read_command_line(std::string_view line, const std::filesystem::path& folder);

// A shell, an interpreter, or a program that starts others: with arguments it can do anything.
bool runs_other_programs(std::string_view program);

// A path among a command's words.
std::filesystem::path path_in(const std::filesystem::path& folder, std::string_view word);

} // namespace zizo
