/*
 * Replaces parts of a command line that can't run with "_", so that rules which search its text
 * don't stumble over them. without_data hands the text back unchanged when there are more than 200
 * commands or is_hard_to_follow finds something it can't trace. Otherwise Blanking goes through
 * the commands, notes each change by its offsets in the original line, and builds the new line
 * from these notes at the end. One command may run what another prints or writes, so the line is
 * judged as a whole before its words are. In doubt a word stays.
 */
#include "agent/safety/commands/data_in_line.h"

#include "agent/safety/commands/program_text.h"
#include "agent/safety/commands/programs.h"
#include "base/text.h"

#include <algorithm>
#include <filesystem>
#include <fnmatch.h>
#include <map>

namespace zizo {

namespace {

using Commands = std::vector<ShellCommand>;

std::string_view word_at(const ShellCommand& command, std::size_t place) {
    return place < command.words.size() ? std::string_view(command.words[place].text) : "";
}

// git commit -m MESSAGE, gh pr create --body MESSAGE
bool takes_messages(const PlainCommand& command) {
    const std::string_view verb = command.arguments.empty() ? "" : std::string_view(command.arguments[0]);
    return (command.program == "git" && is_listed(verb, "commit tag stash merge notes")) ||
           (command.program == "gh" && is_listed(verb, "pr issue release"));
}

bool is_python(const ShellCommand& command) {
    const std::string_view program = word_at(command, 0);
    // The version is cut off at the first digit: "python3.11" gives "python". With a path before
    // it, as in "/usr/bin/python3", the word doesn't match here.
    return program.substr(0, program.find_first_of("0123456789")) == "python";
}

// What it reads, it prints, or takes for a message.
bool passes_data_on(const ShellCommand& command) {
    const PlainCommand plain = as_written(command);
    return surely_only_looks(plain) || takes_messages(plain) || plain.program == "tee";
}

// Where a name may have been given another meaning, or a text may go another way than it seems to.
bool is_hard_to_follow(const ReadLine& read) {
    const std::string_view line = read.text();
    const Commands& commands = read.written().commands;
    const auto is_odd = [](const ShellCommand& command) {
        const std::string_view program = word_at(command, 0);
        // After `exec > run.sh` or `alias cat=sh` later commands no longer do what their words
        // say. A file written behind `done` takes in the output of commands that don't name it
        // themselves, and a program whose name isn't known could be a shell.
        return is_listed(program, "exec coproc alias enable hash") ||
               ((program.empty() || is_listed(program, "fi done esac")) && !command.writes.empty()) ||
               (!command.words.empty() && !command.words[0].known) ||
               std::ranges::count(command.words, "<(…)", &ShellWord::text) > 0;
    };
    // A function has its body in a group.
    const bool may_define_functions = std::ranges::any_of(commands, [&](const ShellCommand& command) {
        // `f() { …; }` shows in two ways: as a single word with "(" behind it, and as a "}" in the
        // place of a program. A plain group ends in "}" too, so such a line is given up as well.
        return word_at(command, 0) == "}" ||
               (command.words.size() == 1 && trim_start(line.substr(command.words[0].end)).starts_with('('));
    });
    // PowerShell doesn't escape a quote with a backslash, so `\"` ends a string there that goes on
    // in bash, and the words would have other borders.
    const bool reads_otherwise_in_powershell = line.contains("\\\"") && read.shell() == ShellKind::pwsh;
    // In bash `$_` repeats the last argument of the command before, so a word that looks like data
    // could come back as a command.
    return read.written().is_unfinished || may_define_functions || line.contains("$_") ||
           line.contains("${_") || reads_otherwise_in_powershell || std::ranges::any_of(commands, is_odd);
}

// No program takes commands from it, or only within a container.
bool is_for_reading(const ShellWord& file) {
    // Stem and extension are both tried: "Dockerfile.dev" has the stem "dockerfile",
    // "app.dockerfile" the extension. CMakeLists.txt ends in .txt, but cmake runs it, so it is
    // taken out again.
    const std::filesystem::path path = lower_case(file.text);
    return file.known &&
           (file.text == "/dev/null" || is_listed(path.stem().native(), "dockerfile containerfile") ||
            (is_listed(path.extension().native(), ".md .txt .rst .csv .tsv .log .html .css .dockerfile") &&
             path.stem() != "cmakelists"));
}

// Holds a view of the line and a reference to its commands, so both must outlive it. All offsets
// count from the start of the original line, which isn't altered.
class Blanking {
public:
    Blanking(std::string_view line, const Commands& commands, WrittenCode written_code)
        : line_(line), commands_(commands), keeps_what_it_writes_(written_code == WrittenCode::stays) {}

    std::string result() {
        // One answer for the whole line. In `cat notes | sh` the shell is fed by another command
        // and doesn't just pass data on, so what is merely printed has to stay, whichever command
        // prints it. Messages and the names of written files may still go.
        const bool may_run_what_is_printed = std::ranges::any_of(commands_, [&](const ShellCommand& command) {
            return ((command.fed_by || command.fed_by_others) && !passes_data_on(command)) ||
                   (keeps_what_it_writes_ && writes_code(command));
        });
        for (const ShellCommand& command : commands_) {
            for (const ShellWord& file : command.writes) // `rm -r a > /dev/null` deletes nothing by its path
                if (!written(file).contains('\\')) replace(file, "_");
            if (!command.subshells.empty()) continue; // what it prints may become a command
            const PlainCommand plain = as_written(command);
            const bool is_all_data = !may_run_what_is_printed && surely_only_looks(plain);
            // Arguments are counted without the program and words with it, so argument 0 is word
            // 1.
            for (std::size_t place = 0; place < plain.arguments.size(); ++place)
                if (is_all_data || is_message(plain, place)) replace(command.words[place + 1], "_");
            if (may_run_what_is_printed) continue;
            const ShellWord* code = is_python(command) ? code_for(command) : nullptr;
            // Python code can start programs itself, so it isn't dropped whole: the texts it may
            // run take its place.
            if (code) replace(*code, texts_that_python_may_run(code->text, keeps_what_it_writes_));
            if (command.input && passes_data_on(command)) replace(*command.input, "_");
        }
        return rewritten();
    }

private:
    std::string_view written(const ShellWord& word) const {
        return line_.substr(word.begin, word.end - word.begin);
    }

    // Finds the code in `python -c CODE`, `python <<EOF` and `python - <<EOF`. In `python a.py
    // <<EOF` the input belongs to the script, so the result is null. The pointer leads into the
    // command and is good for as long as that is.
    static const ShellWord* code_for(const ShellCommand& python) {
        if (word_at(python, 1) == "-c" && python.words.size() > 2) return &python.words[2];
        const bool reads_it = python.input && (python.words.size() == 1 || word_at(python, 1) == "-");
        return reads_it ? &*python.input : nullptr;
    }

    bool writes_code(const ShellCommand& command) const {
        // A file is code by its kind, as run.sh is, or by its use: notes.txt becomes code when the
        // same line hands it to a program that may run it.
        const auto is_code = [&](const ShellWord& file) { return !is_for_reading(file) || is_used(file); };
        const bool is_tee = word_at(command, 0) == "tee";
        // tee names its files as arguments, so they are looked at besides the redirections.
        // Skipping the first word is in range, as that word is "tee" itself.
        return (is_tee && std::any_of(command.words.begin() + 1, command.words.end(),
                                      [&](const ShellWord& word) {
                                          return !word.text.starts_with('-') && is_code(word);
                                      })) ||
               ((passes_data_on(command) || is_python(command)) &&
                std::ranges::any_of(command.writes, is_code));
    }

    // By a program that may run it, whatever it is called.
    bool is_used(const ShellWord& file) const {
        const auto name_in = [](const ShellWord& word) { return word.text.substr(word.text.rfind('/') + 1); };
        // A word names the file by its end, as in `--file=notes.txt`, or as a pattern, as in `sh
        // *.txt`. The pattern is held against the last part of the path, whatever the folder.
        // Without a "/" rfind gives npos, and npos + 1 is 0: the whole word.
        const auto names_it = [&](const ShellWord& word) {
            return word.text.ends_with(file.text) ||
                   fnmatch(name_in(word).c_str(), name_in(file).c_str(), 0) == 0;
        };
        return file.text != "/dev/null" && std::ranges::any_of(commands_, [&](const ShellCommand& command) {
                   return !passes_data_on(command) && !is_listed(word_at(command, 0), "docker podman git") &&
                          (std::ranges::any_of(command.words, names_it) ||
                           std::ranges::any_of(command.reads, names_it));
               });
    }

    // But not what runs or sets something on its way to becoming a word.
    void replace(const ShellWord& word, std::string text) {
        const std::string_view before = written(word);
        const bool has_effects =
            before.contains("$(") || before.contains("${") || before.contains("$[") || before.contains('`');
        // A word with one of these expansions may go if its value is known, it doesn't assign with
        // `:=`, and no command of the line has both a subshell and a file it writes to.
        const bool is_plain = !has_effects || (word.known && !before.contains(":=") &&
                                               std::ranges::none_of(commands_, [](const ShellCommand& each) {
                                                   return !each.subshells.empty() && !each.writes.empty();
                                               }));
        if (before.empty() || !is_plain) return;
        // A here-document ends with a line break. Without it the next command would be joined to
        // the "_".
        if (before.ends_with('\n')) text += "\n";
        changes_[word.begin] = {word.end, std::move(text)};
    }

    std::string rewritten() const {
        std::string line;
        std::size_t at = 0;
        for (const auto& [begin, change] : changes_) {
            // In `git commit -m fix` the changes are 11–13 for `-m` and 14–17 for the message:
            // copy 0–11, "_", copy 13–14, "_", which gives `git commit _ _`. The map is sorted by
            // offset, so a change that begins before `at` lies within an earlier one, and `begin -
            // at` would wrap around.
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
    const bool keeps_what_it_writes_;
    std::map<std::size_t, Change> changes_; // by where they begin
};

} // namespace

bool is_message(const PlainCommand& command, std::size_t place) {
    constexpr std::string_view options = "--message --title --body --notes";
    // The word before is read below, so place 0 must be turned away first. It holds the verb
    // anyway.
    if (place == 0 || !takes_messages(command)) return false;
    const std::string_view word = command.arguments[place], before = command.arguments[place - 1];
    if (is_listed(word.substr(0, word.find('=')), options) && word.contains('=')) return true;
    if (command.program == "gh") return is_listed(before, options) || is_listed(before, "-t -b");
    // Takes `-mTEXT`, the word after `--message`, and the word after short switches whose first
    // "m" is their last letter: in `-am` it is at 2, and the size less one is 2. A bare `-m`
    // counts too and goes with its text.
    return word.starts_with("-m") || is_listed(before, options) ||
           (before.starts_with('-') && !before.starts_with("--") && before.find('m') == before.size() - 1);
}

std::string without_data(const ReadLine& line, WrittenCode written_code) {
    constexpr std::size_t most_commands = 200; // each is held against all others
    const Commands& commands = line.written().commands;
    if (commands.size() > most_commands || is_hard_to_follow(line)) return line.text();
    return Blanking(line.text(), commands, written_code).result();
}

} // namespace zizo
