#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Whether a name stands in a list of words: "cp mv rm", or "--del…" for all that begin so.
bool is_listed(std::string_view name, std::string_view words);
bool contains_any(std::string_view text, std::string_view words);
constexpr std::string_view ends_of_groups = "} fi done esac";

// A word as the shell hands it to a program: quotes and escapes are gone, and variables that the line itself
// or the environment sets have their values.
struct ShellWord {
    std::string text;
    // False: part of it only shows itself when the command runs, and stands here as it is written.
    bool known = true;
    std::size_t begin = 0, end = 0; // where it is written in the line; 0 within backquotes and the like
};

struct ShellCommand {
    std::vector<ShellWord> words{};           // the program first
    std::vector<std::string> settings{};      // "NAME=value", which the line sets for it; long ones are cut
    std::vector<ShellWord> reads{}, writes{}; // files that it is redirected from and to
    std::vector<ShellWord> empties{};         // of these, those that the shell empties before it starts
    std::optional<ShellWord> input{};         // what the line itself gives it to read
    std::optional<std::size_t> fed_by{};      // the command whose output it reads, if it is one alone
    bool fed_by_others = false;
    // It ends a group, as "}" and "done" do, or stands behind one in brackets: the first command in that.
    std::optional<std::size_t> group{};
    // The subshells that it runs in, the outermost first. What one changes stays within it.
    std::vector<std::size_t> subshells{};
    bool runs_apart = false; // in a pipe or in the background, which is a subshell for it alone
    bool in_test = false;    // between [[ and ]], where it is most likely no command at all
    bool in_loop = false;    // so it may run many times

    std::string text() const; // its words on one line
};

// A bash line as bash would read it.
struct ShellLine {
    std::vector<ShellCommand> commands; // those in substitutions and subshells too
    bool is_unfinished = false; // bash would wait for more: within quotes, behind a backslash or a pipe
};
// Never fails: of what bash refuses it gives what can be read.
ShellLine read_shell_line(std::string_view line);

// As bash reads it as this one word.
std::string as_one_word(const std::string& text);

// What `mktemp -d` prints, as far as anybody can know: a folder that nobody else has anything in.
inline constexpr std::string_view new_folder = "/tmp/tmp.XXXXXXXXXX";
// What that, `echo`, `printf`, `pwd`, `which`, or `cat` with a here-document would print; none for all other
// commands, and when it only shows itself later.
std::optional<std::string> printed_text(const ShellCommand& command);

} // namespace zizo
