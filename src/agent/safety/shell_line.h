#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A word as the shell hands it to a program: quotes and escapes are gone, and variables that the line itself
// or the environment sets have their values.
struct ShellWord {
    std::string text;
    bool known =
        true; // false: part of it only shows itself when the command runs, and stands here as it is written
};

struct ShellCommand {
    std::vector<ShellWord> words{};           // the program first
    std::vector<ShellWord> reads{}, writes{}; // files that it is redirected from and to
    std::optional<ShellWord> input{};         // what the line itself gives it to read
    std::optional<std::size_t> fed_by{};      // the command whose output it reads, if it is one alone
    bool fed_by_others = false;
    std::size_t subshell = 0; // those with the same number share a working folder

    std::string text() const; // its words on one line
};

// The commands of a bash line as bash would read it, those in substitutions and subshells too. Never fails:
// of what bash refuses it gives what can be read.
std::vector<ShellCommand> read_shell_line(std::string_view line);

// What an echo, a printf or a `which` would print; none for all other commands, and when it only shows itself
// later.
std::optional<std::string> printed_text(const ShellCommand& command);

} // namespace zizo
