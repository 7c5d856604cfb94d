#include "agent/safety/commands/data_in_line.h"

#include "agent/safety/commands/program_text.h"
#include "agent/safety/commands/programs.h"
#include "agent/shell.h"
#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <map>
#include <ranges>
#include <span>

namespace zizo {

namespace {

using Names = std::string_view[];
using Commands = std::vector<ShellCommand>;

std::string_view word_at(const ShellCommand& command, std::size_t place) {
    return place < command.words.size() ? std::string_view(command.words[place].text) : "";
}

std::span<const ShellWord> arguments_of(const ShellCommand& command) {
    return std::span(command.words).subspan(command.words.empty() ? 0 : 1);
}

bool reads_and_prints(const ShellCommand& command) { return only_prints(as_written(command)); }

// git commit -m MESSAGE, gh pr create --body MESSAGE
bool takes_messages(const ShellCommand& command) {
    const std::string_view program = word_at(command, 0), verb = word_at(command, 1);
    return (program == "git" && is_one_of(verb, Names{"commit", "tag", "stash", "merge", "notes"})) ||
           (program == "gh" && is_one_of(verb, Names{"pr", "issue", "release"}));
}

bool is_message(const ShellCommand& command, std::size_t place) {
    static constexpr Names options = {"--message", "--title", "--body", "--notes"};
    const std::string_view word = word_at(command, place), before = word_at(command, place - 1);
    if (word.contains('=') && is_one_of(word.substr(0, word.find('=')), options)) return true;
    if (word_at(command, 0) == "gh") return is_one_of(before, options) || before == "-t" || before == "-b";
    return word.starts_with("-m") || is_one_of(before, options) ||
           (before.starts_with('-') && !before.starts_with("--") && before.find('m') == before.size() - 1);
}

bool is_python(const ShellCommand& command) {
    const std::string_view program = word_at(command, 0);
    return program.substr(0, program.find_first_of("0123456789")) == "python";
}

bool passes_data_on(const ShellCommand& command) {
    return reads_and_prints(command) || takes_messages(command) || word_at(command, 0) == "tee";
}

// Where a name may have been given another meaning, or a text may go another way than it seems to.
bool is_hard_to_follow(const ReadLine& read) {
    const std::string_view line = read.text();
    const Commands& commands = read.written().commands;
    static constexpr Names redirecting = {"exec", "coproc", "alias", "enable", "hash"},
                           ends = {"fi", "done", "esac", ""};
    const auto is_odd = [](const ShellCommand& command) {
        const std::string_view program = word_at(command, 0);
        return is_one_of(program, redirecting) || (is_one_of(program, ends) && !command.writes.empty()) ||
               (!command.words.empty() && !command.words[0].known) ||
               std::ranges::count(command.words, "<(…)", &ShellWord::text) > 0;
    };
    // A function has its body in a group.
    const bool may_define_functions = std::ranges::any_of(commands, [&](const ShellCommand& command) {
        return word_at(command, 0) == "}" ||
               (command.words.size() == 1 && trim_start(line.substr(command.words[0].end)).starts_with('('));
    });
    const bool reads_otherwise_in_powershell = line.contains("\\\"") && pwsh_path();
    return read.written().is_unfinished || may_define_functions || line.contains("$_") ||
           line.contains("${_") || reads_otherwise_in_powershell || std::ranges::any_of(commands, is_odd);
}

// No program takes commands from it, or only within a container.
bool is_for_reading(const ShellWord& file) {
    static constexpr Names extensions = {".md",  ".txt",  ".rst", ".csv",       ".tsv",
                                         ".log", ".html", ".css", ".dockerfile"};
    const std::filesystem::path path = lower_case(file.text);
    return file.known &&
           (file.text == "/dev/null" || path.stem() == "dockerfile" || path.stem() == "containerfile" ||
            (is_one_of(path.extension().native(), extensions) && path.stem() != "cmakelists"));
}

class Blanking {
public:
    Blanking(std::string_view line, const Commands& commands, WrittenCode written_code)
        : line_(line), commands_(commands), written_code_(written_code) {}

    std::string result() {
        const bool may_run_what_is_printed = std::ranges::any_of(commands_, [&](const ShellCommand& command) {
            return (command.fed_by || command.fed_by_others) && !passes_data_on(command);
        });
        const bool may_write_code =
            written_code_ == WrittenCode::stays &&
            std::ranges::any_of(commands_, [&](const auto& each) { return writes_code(each); });
        for (const ShellCommand& command : commands_) {
            for (const ShellWord& file :
                 command.writes) // `rm -r build > /dev/null` deletes nothing by its path
                if (!written(file).contains('\\')) blank(file);
            if (!command.subshells.empty()) continue; // what it prints may become a command
            if (takes_messages(command)) blank_messages(command);
            if (may_run_what_is_printed || may_write_code) continue;
            if (reads_and_prints(command))
                std::ranges::for_each(arguments_of(command), [&](auto& word) { blank(word); });
            if (passes_data_on(command) && command.input) blank(*command.input);
            if (is_python(command)) blank_in_python(command);
        }
        return rewritten();
    }

private:
    std::string_view written(const ShellWord& word) const {
        return line_.substr(word.begin, word.end - word.begin);
    }

    bool writes_code(const ShellCommand& command) const {
        const auto is_code = [&](const ShellWord& file) { return !is_for_reading(file) || is_used(file); };
        const auto is_option = [](const ShellWord& word) { return word.text.starts_with('-'); };
        if (word_at(command, 0) == "tee" && std::ranges::any_of(arguments_of(command), [&](auto& word) {
                return !is_option(word) && is_code(word);
            }))
            return true;
        return (passes_data_on(command) || is_python(command)) &&
               std::ranges::any_of(command.writes, is_code);
    }

    // By a program that may run it, whatever it is called.
    bool is_used(const ShellWord& file) const {
        const auto name_in = [](const ShellWord& word) { return word.text.substr(word.text.rfind('/') + 1); };
        const auto names_it = [&](const ShellWord& word) {
            return word.text.ends_with(file.text) ||
                   fnmatch(name_in(word).c_str(), name_in(file).c_str(), 0) == 0;
        };
        return file.text != "/dev/null" && std::ranges::any_of(commands_, [&](const ShellCommand& command) {
                   return !passes_data_on(command) &&
                          !is_one_of(word_at(command, 0), Names{"docker", "podman", "git"}) &&
                          (std::ranges::any_of(command.words, names_it) ||
                           std::ranges::any_of(command.reads, names_it));
               });
    }

    // Not what runs or sets something on its way to becoming a word.
    bool is_plain(const ShellWord& word) const {
        const std::string_view text = written(word);
        const bool has_effects =
            text.contains("$(") || text.contains("${") || text.contains("$[") || text.contains('`');
        return !text.empty() && (!has_effects || (word.known && !text.contains(":=") && !writes_within()));
    }
    bool writes_within() const {
        return std::ranges::any_of(
            commands_, [](auto& each) { return !each.subshells.empty() && !each.writes.empty(); });
    }

    void blank(const ShellWord& word) {
        if (is_plain(word)) changes_[word.begin] = {word.end, written(word).ends_with('\n') ? "_\n" : "_"};
    }

    void blank_messages(const ShellCommand& command) {
        for (std::size_t place = 2; place < command.words.size(); ++place)
            if (is_message(command, place)) blank(command.words[place]);
    }

    void blank_in_python(const ShellCommand& command) {
        const bool keeps_what_it_writes = written_code_ == WrittenCode::stays;
        if (word_at(command, 1) == "-c" && command.words.size() > 2) {
            const ShellWord& code = command.words[2];
            const std::string left = python_without_data(code.text, keeps_what_it_writes);
            if (is_plain(code))
                changes_[code.begin] = {code.end, "'" + replace_all(left, "'", "'\\''") + "'"};
        } else if (command.input && (command.words.size() == 1 || word_at(command, 1) == "-")) {
            const ShellWord& code = *command.input;
            if (is_plain(code) && written(code) == code.text)
                changes_[code.begin] = {code.end, python_without_data(code.text, keeps_what_it_writes)};
        }
    }

    std::string rewritten() const {
        std::string line;
        std::size_t at = 0;
        for (const auto& [begin, change] : changes_) {
            if (begin < at) continue; // within a word that has gone
            line.append(line_.substr(at, begin - at)).append(change.text);
            at = change.end;
        }
        return line.append(line_.substr(at));
    }

    struct Change {
        std::size_t end;
        std::string text;
    };
    std::string_view line_;
    const Commands& commands_;
    WrittenCode written_code_;
    std::map<std::size_t, Change> changes_; // by where they begin
};

} // namespace

std::string without_data(const ReadLine& line, WrittenCode written_code) {
    constexpr std::size_t most_commands = 200; // each is held against all others
    const Commands& commands = line.written().commands;
    if (commands.size() > most_commands || is_hard_to_follow(line)) return line.text();
    return Blanking(line.text(), commands, written_code).result();
}

bool only_reads_and_prints(const ReadLine& line) {
    const Commands& commands = line.written().commands;
    const auto writes_unseen = [](const ShellCommand& command) {
        return !std::ranges::all_of(command.writes, &ShellWord::known);
    };
    return !is_hard_to_follow(line) && std::ranges::all_of(commands, reads_and_prints) &&
           std::ranges::none_of(commands, writes_unseen);
}

} // namespace zizo
