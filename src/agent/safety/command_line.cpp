/*
 * Takes a command line apart into the plain commands it would run, without running any. Unfolding
 * splits a line into commands and records each one. Then it looks at what that command starts: a
 * program behind `sudo`, code behind `sh -c`, a script file, the actions of `find`. Code found
 * that way goes back into add_line(), so one line can unfold through several layers. What cannot
 * be read sets a flag in the result, and commands from script files are kept apart from those of
 * the line itself.
 */
#include "agent/safety/command_line.h"

#include "agent/safety/shell_line.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>
#include <array>
#include <map>
#include <optional>
#include <set>
#include <span>

namespace zizo {

namespace {

using Words = std::span<const ShellWord>;

constexpr int deepest = 12;
constexpr std::uint64_t largest_script = 256 * 1024;

// Programs that start the one that is named behind their own options.
struct Starter {
    std::string_view name;
    std::string_view options_with_value = ""; // single letters
    // The 5 in `timeout 5 rm x` is such an operand.
    std::size_t operands = 0;                 // before the program's name
};
// An option whose letter is missing here is skipped without its value, which is then taken for the
// program: without the "u", `sudo -u ann rm x` would run "ann".
constexpr std::array starters = {
    Starter{"env", "uC"},
    Starter{"sudo", "ugpCThrRDU"},
    Starter{"doas", "uC"},
    Starter{"pkexec"},
    Starter{"nohup"},
    Starter{"setsid"},
    Starter{"command"},
    Starter{"builtin"},
    Starter{"exec", "a"},
    Starter{"nice", "n"},
    Starter{"ionice", "cnpPu"},
    Starter{"chrt", "TPD", 1},
    Starter{"taskset", "", 1},
    Starter{"timeout", "ks", 1},
    Starter{"time", "fo"},
    Starter{"stdbuf", "ioe"},
    Starter{"xargs", "aEILPdns"},
    Starter{"flock", "wE", 1},
    Starter{"chroot", "", 1},
    Starter{"unshare", "SGRw"},
    Starter{"strace", "eopsSuEabIOPX"},
    Starter{"watch", "n"},
    Starter{"busybox"},
    Starter{"toybox"},
    Starter{"systemd-run", "pEuM"},
    Starter{"dbus-run-session"},
    Starter{"xvfb-run", "enfspw"},
    Starter{"parallel", "jNnLIaS"},
    Starter{"rlwrap"},
    Starter{"xterm"},
};

using Names = std::string_view[];
constexpr Names shells = {"sh",   "bash", "dash", "ash",  "zsh",   "ksh",
                          "mksh", "fish", "csh",  "tcsh", "rbash", "pwsh"};
constexpr Names terminals = {
    "xterm",         "x-terminal-emulator", "gnome-terminal", "konsole", "xfce4-terminal",
    "mate-terminal", "lxterminal",          "alacritty",      "kitty",   "foot"};
// Lower case and without version numbers, because is_interpreter() cuts a name at its first digit
// or dot before it compares.
constexpr Names interpreters = {"python", "perl", "ruby", "node",  "nodejs",  "deno",
                                "bun",    "php",  "lua",  "tclsh", "rscript", "awk",
                                "gawk",   "mawk", "vim",  "nvim",  "vi",      "emacs"};
// Compared with the end of a word, so "rmtree" also finds shutil.rmtree.
constexpr Names tree_deletions = {"rmtree", "rm_rf",       "rm_r",           "rmSync",   "fs.rm",
                                  "rimraf", "remove_tree", "remove_dir_all", "RemoveAll"};
constexpr Names downloaders = {"curl", "wget", "fetch", "aria2c"};
// They print settings for the shell, and every guide tells to `eval` them.
constexpr Names environment_setups = {"ssh-agent", "pyenv",     "rbenv",   "nodenv", "fnm",
                                      "mise",      "direnv",    "conda",   "brew",   "opam",
                                      "zoxide",    "dircolors", "starship"};

std::string base_name(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

// "python3.11" is python.
bool is_interpreter(std::string_view program) {
    const std::string name = lower_case_ascii(program);
    return is_one_of(std::string_view(name).substr(0, name.find_first_of("0123456789.")), interpreters);
}

// "$(npm bin)/eslint" is seen well enough.
bool is_unseen(const ShellWord& program) {
    const std::string name = base_name(program.text);
    // A test, or what is typed into something else than a shell: [1, 2]
    if (program.text.starts_with('[') || name == "*" || name == "?") return false;
    // A wildcard in the name hides the program in any case, a "$" only if the word is not fully
    // known. Just the last part of the path counts: "$HOME/bin/tool" is seen as "tool".
    return name.find_first_of("*?[") != std::string::npos ||
           (!program.known && (name.empty() || name.find_first_of("$`({") != std::string::npos));
}

// "$(ssh-agent -s)"
bool sets_up_environment(std::string_view code) {
    // The second search starts behind the "$(", so that "$(ssh-agent -s; rm x)" is refused for its
    // semicolon: more than the one command would run.
    if (!code.starts_with("$(") || code.find_first_of(";&|<>`$\n", 2) != std::string_view::npos) return false;
    const auto words = split_words(code.substr(2));
    return !words.empty() && is_one_of(base_name(words.front()), environment_setups);
}

bool is_for_a_shell(std::string_view script) {
    const std::string_view first_line = script.substr(0, script.find('\n'));
    // Looks at all words of the line, since "#!/usr/bin/env bash" names the shell only in the
    // second.
    return first_line.starts_with("#!") &&
           std::ranges::any_of(split_words(first_line.substr(2)),
                               [](auto word) { return is_one_of(base_name(word), shells); });
}

// Reads what a line runs, and what that runs.
class Unfolding {
public:
    CommandLine result;

    void add_line(std::string_view line, const fs::path& folder) {
        // Twelve lines within each other are read. What lies deeper counts as a program that
        // cannot be seen, so code that keeps starting more code comes to an end.
        if (depth_ >= deepest) return add_unseen_program();
        ++depth_;
        const auto commands = read_shell_line(line);
        std::map<std::size_t, fs::path> folders; // by subshell
        for (const ShellCommand& command : commands) {
            const fs::path& outer = folders.empty() ? folder : folders.begin()->second;
            // A subshell starts in the folder where the outermost one, taken to be the lowest
            // number, stands at that moment, and then keeps its own. In `cd a && (cd b; make) &&
            // ls`, make runs in a/b and ls in a. References into a std::map stay valid when
            // entries are added.
            fs::path& here = folders.try_emplace(command.subshell, outer).first->second;
            // Before follow_cd(), because a `cd` moves only the commands after it and is itself
            // recorded in the old folder.
            add({commands, command, here}, command.words);
            follow_cd(command.words, here);
        }
        // Nested lines set this too, but the outermost line ends last, so its folder is the one
        // that remains.
        result.folder = folders.empty() ? folder : folders.begin()->second;
        --depth_;
    }

private:
    // Where a command stands.
    struct Place {
        // All members are references into the line being read, so a Place must not be kept beyond
        // the add_line() that made it.
        const std::vector<ShellCommand>& line;
        const ShellCommand& command;
        const fs::path& folder;

        const ShellCommand* fed_by() const { return command.fed_by ? &line[*command.fed_by] : nullptr; }
    };

    static void follow_cd(Words words, fs::path& folder) {
        if (words.empty() || (words[0].text != "cd" && words[0].text != "pushd")) return;
        const auto target = std::find_if(words.begin() + 1, words.end(),
                                         [](const ShellWord& word) { return !word.text.starts_with('-'); });
        const fs::path wanted = path_in(folder, target != words.end() ? target->text : "~");
        std::error_code unknown;
        // A folder that is not there now is not entered, and the words that follow are still read
        // from the old one.
        if (fs::is_directory(wanted, unknown)) folder = wanted;
    }

    void add(const Place& place, Words words) {
        // A line may consist of a redirection alone, as in `> a.txt`. It has no program but still
        // writes, so it is recorded.
        if (words.empty()) return add_plain(place, words);
        const std::string program = base_name(words[0].text);
        if (is_unseen(words[0])) add_unseen_program();
        add_plain(place, words);

        // Each branch takes off one layer. `sudo sh -c "rm x"` passes through here three times and
        // leaves three plain commands: sudo, sh and rm, the outer ones first.
        const Words arguments = words.subspan(1);
        if (program.contains(' ')) // as in: watch "rm -rf x"
            add_code(place, words[0]);
        else if (const auto starter = std::ranges::find(starters, program, &Starter::name);
                 starter != starters.end())
            add_started(place, *starter, arguments);
        else if (is_one_of(program, shells))
            add_shell(place, arguments);
        else if (is_interpreter(program))
            add_interpreter(place, arguments);
        else if (program == "eval" && !sets_up_environment(joined(arguments).text))
            add_code(place, joined(arguments));
        else if (program == "trap" && !arguments.empty())
            add_code(place, arguments[0]);
        else if (program == "su" || program == "runuser" || program == "script")
            add_code_option(place, arguments);
        else if (program == "source" || program == ".")
            add_script(place, arguments);
        else if (program == "find")
            add_find(place, arguments);
        else if (words[0].text.contains('/'))
            add_script_file(place, words[0].text, false);
    }

    // Records one command and follows nothing. While a script file is being read, the command goes
    // to in_scripts, otherwise to commands.
    void add_plain(const Place& place, Words words) {
        PlainCommand plain{.folder = place.folder};
        if (!words.empty()) {
            plain.program = base_name(words[0].text);
            words = words.subspan(1);
        }
        if (plain.program == "git") {
            if (words.size() > 1 && words[0].text == "-C")
                plain.folder = path_in(plain.folder, words[1].text);
            words = without_git_options(words);
        }
        for (const ShellWord& word : words)
            plain.arguments.push_back(word.text);
        for (const ShellWord& file : place.command.reads)
            plain.reads.push_back(file.text);
        for (const ShellWord& file : place.command.writes)
            plain.writes.push_back(file.text);
        if (const ShellCommand* source = place.fed_by(); source && !source->words.empty())
            plain.fed_by = base_name(source->words[0].text);
        (scripts_open_ > 0 ? result.in_scripts : result.commands).push_back(std::move(plain));
    }

    // "git -C folder push" is git push.
    static Words without_git_options(Words words) {
        static constexpr Names with_value = {"-C", "-c", "--git-dir", "--work-tree", "--namespace"};
        // `git -c a=b status` loses two words and begins with "status". "--version" stays, since
        // it is all that the command does. The minimum keeps a "-C" at the very end from reaching
        // past the words.
        while (!words.empty() && words[0].text.starts_with('-') && words[0].text != "--version")
            words = words.subspan(
                std::min<std::size_t>(is_one_of(words[0].text, with_value) ? 2 : 1, words.size()));
        return words;
    }

    // env A=b nice -n 5 PROGRAM ...
    void add_started(const Place& place, const Starter& starter, Words words) {
        // In `timeout -k 3 10 rm x`, "-k" takes the 3 with it, the 10 uses up the one operand, and
        // rm is the first word that is neither an option nor an operand, so it is the program.
        std::size_t operands = starter.operands;
        fs::path folder = place.folder;
        while (!words.empty()) {
            const std::string& word = words[0].text;
            if (starter.name == "env" && (word == "-S" || word == "--split-string"))
                return add_code(place, joined(words.subspan(1)));
            const bool is_setting = word.starts_with('-') || (word.contains('=') && starter.name != "xargs");
            if (!is_setting && operands == 0) break;
            if (!is_setting) --operands;
            // Two characters exactly: "-n5" carries its value in itself and must not swallow the
            // next word.
            const bool has_value =
                word.size() == 2 && word[0] == '-' && starter.options_with_value.contains(word[1]);
            const bool changes_folder =
                (starter.name == "env" && word == "-C") || (starter.name == "sudo" && word == "-D");
            if (changes_folder && words.size() > 1) folder = path_in(folder, words[1].text);
            if (word.starts_with("--chdir=")) folder = path_in(folder, word.substr(word.find('=') + 1));
            words = words.subspan(std::min<std::size_t>(has_value ? 2 : 1, words.size()));
        }
        // As with `sudo -v`: nothing is started, and the starter itself has been recorded already.
        if (words.empty()) return;
        if (starter.name != "xargs") return add({place.line, place.command, folder}, words);
        // Without the added word, `xargs rm` would look like an rm that deletes nothing. The
        // vector has to live until add() returns, because Words is only a view of it.
        std::vector<ShellWord> with_input(words.begin(), words.end());
        with_input.push_back(operand_from_input(place));
        add(place, with_input);
    }

    // What `xargs` will hand on.
    static ShellWord operand_from_input(const Place& place) {
        const ShellCommand* source = place.fed_by();
        if (!source || source->words.empty()) return {"$(…)", false};
        if (const auto printed = printed_text(*source)) return {*printed};
        if (source->words[0].text != "find") return {"$(…)", false};
        // `find logs -name x | xargs rm` becomes rm "logs/…", which means some of what lies in
        // logs. Only the first folder of the search is used.
        return {start_folders(Words(source->words).subspan(1)).front().text + "/…", false};
    }

    void add_shell(const Place& place, Words arguments) {
        // Goes first, because behind "-c CODE" the other words are arguments of the code: in `sh
        // -c 'ls' a.sh`, the file a.sh is not run.
        if (add_code_option(place, arguments)) return;
        const auto script = std::ranges::find_if(
            arguments, [](const ShellWord& word) { return !word.text.starts_with('-'); });
        if (script != arguments.end()) return add_script(place, Words(script, arguments.end()));
        for (const ShellWord& file : place.command.reads)
            add_script_file(place, file.text, true);
        add_input(place, [&](const ShellWord& code) { add_code(place, code); });
    }

    // -c CODE, also as -lc
    bool add_code_option(const Place& place, Words arguments) {
        const auto option = std::ranges::find_if(arguments, [](const ShellWord& word) {
            return word.text.starts_with("--") ? word.text == "--command"
                                               : word.text.starts_with('-') && word.text.contains('c');
        });
        if (option == arguments.end()) return false;
        const auto code = std::find_if(option + 1, arguments.end(),
                                       [](const ShellWord& word) { return !word.text.starts_with('-'); });
        if (code != arguments.end()) add_code(place, *code);
        // Also true if no code follows, so that add_shell() does not go on to look for a script.
        return true;
    }

    void add_script(const Place& place, Words arguments) {
        if (arguments.empty()) return;
        const std::string& script = arguments[0].text;
        if (script == "/dev/stdin" || script == "/dev/fd/0" || script == "/proc/self/fd/0")
            add_input(place, [&](const ShellWord& code) { add_code(place, code); });
        else if (script == "<(…)")
            add_unseen(place);
        else
            add_script_file(place, script, true);
    }

    // What a script does counts as well: otherwise, a forbidden command would only have to be written down
    // first.
    void add_script_file(const Place& place, std::string_view script, bool by_a_shell) {
        // Asked before the disk, because a file that has this name now is not the one that will
        // run.
        if (was_downloaded(place, script)) return add_unseen(place);
        const fs::path file = path_in(place.folder, script);
        std::error_code unknown;
        // Each script is read once in the whole line, which also stops scripts that call each
        // other in a circle.
        if (!fs::is_regular_file(file, unknown) || !scripts_.insert(file).second) return;
        const auto text = read_file(file, largest_script);
        if (!text || text->contains('\0') || !(by_a_shell || is_for_a_shell(*text))) return;
        // A count and not a flag, as scripts can start scripts. The folder stays the caller's, for
        // a script runs where it was started and not where it lies.
        ++scripts_open_;
        add_line(*text, place.folder);
        --scripts_open_;
    }

    // By the line itself: curl -O a.b/x.sh && sh x.sh
    static bool was_downloaded(const Place& place, std::string_view script) {
        // Only the last part of the names is compared, so "./x.sh" matches an address that ends in
        // /x.sh as well as the file behind "-o" or ">".
        const auto is_it = [name = base_name(script)](const ShellWord& word) {
            return base_name(word.text) == name;
        };
        return std::ranges::any_of(place.line, [&](const ShellCommand& command) {
            return !command.words.empty() && is_one_of(base_name(command.words[0].text), downloaders) &&
                   (std::ranges::any_of(command.words, is_it) || std::ranges::any_of(command.writes, is_it));
        });
    }

    void add_interpreter(const Place& place, Words arguments) {
        // An argument with a space, bracket, semicolon or line break is read as code and not as
        // the name of a file.
        for (const ShellWord& word : arguments)
            if (word.text.find_first_of(" (\n;") != std::string::npos) add_program_text(place, word.text);
        const auto script = std::ranges::find_if(
            arguments, [](const ShellWord& word) { return !word.text.starts_with('-'); });
        if (script != arguments.end() && was_downloaded(place, script->text)) add_unseen(place);
        // all_of() is true for no arguments as well, so `python3` alone and `python3 -` both take
        // their program from the input.
        const bool reads_program =
            std::ranges::all_of(arguments, [](const ShellWord& word) { return word.text == "-"; });
        if (reads_program)
            add_input(place, [&](const ShellWord& code) { add_program_text(place, code.text); });
    }

    // The program's words say enough: `shutil.rmtree("/home/ann")` is rm -r /home/ann.
    void add_program_text(const Place& place, std::string_view text) {
        const auto separates = [](char letter) {
            return !std::isalnum(static_cast<unsigned char>(letter)) &&
                   !std::string_view("_./~*$-=").contains(letter);
        };
        // The example becomes the words shutil.rmtree and /home/ann. The first ends in one of
        // tree_deletions, so what was gathered as "program" is recorded and an `rm -r` begins,
        // which takes all words up to the next deletion. The signs spared above belong to paths.
        std::string spaced(text);
        std::ranges::replace_if(spaced, separates, ' ');
        std::vector<ShellWord> command = {{"program"}};
        for (const std::string_view word : split_words(spaced)) {
            const bool deletes_trees = std::ranges::any_of(
                tree_deletions, [&](std::string_view deletion) { return word.ends_with(deletion); });
            if (deletes_trees) {
                add_plain(place, command);
                command = {{"rm"}, {"-r"}};
            } else {
                // Path.home and os.homedir turn into "~", which path_in() understands.
                command.push_back(
                    {word.ends_with(".home") || word.ends_with(".homedir") ? "~" : std::string(word)});
            }
        }
        add_plain(place, command);
    }

    // What a program reads as code when it is given none.
    void add_input(const Place& place, const auto& add_text) {
        if (place.command.input) return add_text(*place.command.input);
        // Nothing is fed in, so there is no code to read. If something is, it can be read only
        // where printed_text() knows the output; `curl a.b | sh` counts as unseen.
        if (!place.command.fed_by && !place.command.fed_by_others) return;
        const ShellCommand* source = place.fed_by();
        const auto printed = source ? printed_text(*source) : std::nullopt;
        printed ? add_text(ShellWord{*printed}) : add_unseen(place);
    }

    void add_code(const Place& place, const ShellWord& code) {
        if (!code.known) add_unseen(place);
        // The text is read even when parts of it are unknown, for the commands that do show in it.
        add_line(code.text, place.folder);
    }

    // Hardly a script is without a program in a variable.
    void add_unseen_program() {
        if (scripts_open_ == 0) result.runs_unseen_code = true;
    }

    void add_unseen(const Place& place) {
        if (scripts_open_ > 0) return;
        result.runs_unseen_code = true;
        // One downloader in the same line is enough, wherever it stands in it.
        for (const ShellCommand& command : place.line)
            if (!command.words.empty() && is_one_of(base_name(command.words[0].text), downloaders))
                result.runs_downloaded_code = true;
    }

    static Words start_folders(Words arguments) {
        // Static, because the function returns a view, which would outlive a local vector. The
        // result is never empty: without a folder, `find` starts in ".", and callers take the
        // first one unchecked.
        static const std::vector<ShellWord> here = {{"."}};
        const auto is_test = [](const ShellWord& word) {
            return word.text.starts_with('-') || word.text == "(" || word.text == "!";
        };
        while (!arguments.empty() &&
               (arguments[0].text == "-H" || arguments[0].text == "-L" || arguments[0].text == "-P"))
            arguments = arguments.subspan(1);
        const auto end = std::ranges::find_if(arguments, is_test);
        return end == arguments.begin() ? Words(here) : Words(arguments.begin(), end);
    }

    // `find A -delete` is `rm -r A`; with a test before it, it is that for some of what lies in A.
    void add_find(const Place& place, Words arguments) {
        static constexpr Names no_tests = {"-delete", "-depth", "-d", "-mount", "-xdev", "-print"};
        static constexpr Names runs = {"-exec", "-execdir", "-ok", "-okdir"};
        const Words folders = start_folders(arguments);
        bool takes_all = true;
        for (std::size_t i = 0; i < arguments.size(); ++i) {
            const std::string& word = arguments[i].text;
            // Worked out anew for each word, since only tests in front of an action limit it:
            // `find a -name x -delete` gives rm -r "a/…", but `find a -delete -name x` gives rm -r
            // "a".
            const std::string suffix = takes_all ? "" : "/…";
            if (word == "-delete") {
                std::vector<ShellWord> removal = {{"rm"}, {"-r"}};
                for (const ShellWord& folder : folders)
                    removal.push_back({folder.text + suffix, folder.known});
                add(place, removal);
            } else if (is_one_of(word, runs)) {
                std::vector<ShellWord> started;
                // Moves i on to the ";" or "+", so the options of the started program are not
                // taken for tests of `find`. With no test before it, `find a -exec rm {} ;` is
                // read as rm a.
                while (++i < arguments.size() && arguments[i].text != ";" && arguments[i].text != "+")
                    started.push_back(
                        {replace_all(arguments[i].text, "{}", folders[0].text + suffix), arguments[i].known});
                add(place, started);
            } else if (word.starts_with('-') && !is_one_of(word, no_tests)) {
                takes_all = false;
            }
        }
    }

    static ShellWord joined(Words words) {
        ShellWord all;
        for (const ShellWord& word : words) {
            all.text += (all.text.empty() ? "" : " ") + word.text;
            // One unknown word makes the whole text unknown.
            all.known = all.known && word.known;
        }
        return all;
    }

    // depth_ counts the lines within each other, scripts_open_ only the script files among them.
    int depth_ = 0, scripts_open_ = 0;
    std::set<fs::path> scripts_;
};

} // namespace

std::string PlainCommand::text() const {
    return arguments.empty() ? program : program + " " + join(arguments, " ");
}

CommandLine read_command_line(std::string_view line, const fs::path& folder) {
    Unfolding unfolding;
    unfolding.add_line(line, folder);
    return std::move(unfolding.result);
}

bool runs_other_programs(std::string_view program) {
    // Expects the name without its folder, as PlainCommand::program has it. Versions are cut off
    // for interpreters alone.
    return is_one_of(program, shells) || is_interpreter(program) || is_one_of(program, terminals) ||
           std::ranges::find(starters, program, &Starter::name) != starters.end();
}

fs::path path_in(const fs::path& folder, std::string_view word) {
    const auto home = user_folder(UserFolder::home);
    // For "~" alone the minimum is 1, which leaves an empty rest; substr(2) would throw there.
    if (home && (word == "~" || word.starts_with("~/")))
        return (*home / word.substr(std::min<std::size_t>(2, word.size()))).lexically_normal();
    // "~ann/x" is looked for beside the user's own home: with /home/bob as home it becomes
    // /home/ann/x.
    if (home && word.starts_with('~')) return (home->parent_path() / word.substr(1)).lexically_normal();
    // An absolute word replaces the folder, as the "/" of std::filesystem does. The path is tidied
    // as text only, so it need not exist and links are not followed.
    return (folder / word).lexically_normal();
}

} // namespace zizo
