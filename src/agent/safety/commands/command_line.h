#pragma once

#include "agent/safety/commands/shell_line.h"
#include "agent/shell.h"

#include <array>
#include <filesystem>
#include <optional>
#include <ranges>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A program that a command line starts in the end, with its arguments as it gets them.
struct PlainCommand {
    std::string program{}; // without its folder
    std::vector<std::string> arguments{};
    std::vector<std::string> settings{};        // "RAILS_ENV=test"
    std::filesystem::path folder{};             // where it works,
    bool folder_is_unseen = false;              // unless a `cd` to a variable has led elsewhere
    std::filesystem::path started_in{};         // the same but for `tar -C`, which finds its archive here
    bool is_elsewhere = false;                  // out of the folder where the line begins
    std::vector<std::string> reads{}, writes{}; // files that it is redirected from and to
    std::vector<std::string> empties{};         // of these, those that the shell empties before it starts
    std::string fed_by{};                       // the program whose output it reads
    std::string input{};                        // what it reads, as far as the line shows it
    std::string program_file{};                 // if it is named by its path
    bool in_loop = false;                       // so it may run many times

    std::string text() const;                         // on one line
    std::vector<std::string> operands() const;        // the arguments that are no options
    bool has_argument(std::string_view wanted) const; // "--dry-run", or "--del…" with whatever end
    // One of the letters, also among others as in "-rf", or the long form.
    bool has_switch(std::string_view letters, std::string_view long_name = {}) const;
};

PlainCommand as_written(const ShellCommand& command); // without what it starts

// What `mv`, `cp` and the like do.
struct Transfer {
    std::vector<std::string> files;
    std::string target;   // the new name, or the folder that takes them
    bool replaces = true; // what has the new name already
};
std::optional<Transfer> read_transfer(const PlainCommand& command);

struct CommandLine {
    std::vector<PlainCommand> commands;
    std::vector<PlainCommand> in_scripts; // what the scripts run that it starts, also `npm run NAME`
    // Whose output becomes part of a command, "$(pgrep node)" and before `xargs`: they only look, so they may
    // be asked before it runs.
    std::vector<std::string> questions{};
    auto all() const { return std::views::join(std::array{std::span(commands), std::span(in_scripts)}); }
    // Something runs that the line does not show: a program whose name is put together on the way, or what
    // another program prints.
    bool runs_unseen_code = false;
    bool runs_downloaded_code = false;            // likewise, and it comes from the network
    std::vector<std::filesystem::path> scripts{}; // files that it runs as code, also one through another
    std::filesystem::path folder{};               // where the next line would run, after any `cd`
    // "sort f > f": the shell empties the file before its program reads it.
    std::optional<std::filesystem::path> emptied_source{};
};

// A command line, and all that is known of it before it runs. It is read once, however many ask, and each
// answer is worked out for the first of them.
class ReadLine {
public:
    ReadLine(std::string text, std::filesystem::path folder, ShellKind shell = ShellKind::bash);

    const std::string& text() const { return text_; }
    const std::filesystem::path& folder() const { return folder_; } // in which it runs
    ShellKind shell() const { return shell_; }                      // that is asked for

    const ShellLine& written() const; // its commands, as they stand there
    // What they start in the end: through quotes, variables, substitutions, `env`, `xargs`, `find -exec`,
    // `sh -c`, here-documents and the like. Whoever tries hard enough can still hide something; what looks
    // hidden is reported as unseen.
    const CommandLine& runs() const;
    bool is_read_only() const; // as programs.h has it

private:
    const std::string text_;
    const std::filesystem::path folder_;
    const ShellKind shell_;
    mutable std::optional<ShellLine> written_;
    mutable std::optional<CommandLine> runs_;
    mutable std::optional<bool> is_read_only_;
};

// Behind a folder among the arguments: some of what lies in it, as `find` hands it on.
inline constexpr std::string_view some_of_it = "/…";

// A shell, an interpreter, or a program that starts others: with arguments it can do anything.
bool runs_other_programs(std::string_view program);

inline bool is_pattern(std::string_view word) { return word.find_first_of("*?[") != word.npos; }
// A path among a command's words.
std::filesystem::path path_in(const std::filesystem::path& folder, std::string_view word);
// What the shell would make of "/home/ann/sec*/key.env", as far as it shows in so many names of files.
std::vector<std::filesystem::path> files_matching(const std::filesystem::path& pattern, int& names_left);

} // namespace zizo
