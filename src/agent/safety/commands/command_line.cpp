/*
 * Turns a shell line into the list of plain commands that it starts, following wrappers, shells,
 * interpreters, scripts and piped code to what runs in the end. ReadLine parses and unfolds on
 * demand: runs() sets up an Unfolding, whose add_commands walks the parsed commands in order,
 * while add, add_plain and add_what_it_runs lead into one another for what is nested. Files
 * written, folders made, downloads and budgets are remembered on the way, so later commands are
 * judged by what earlier ones did and the order of the walk matters. Where the line itself cannot
 * be followed, or a limit is reached, the result is marked as running unseen code.
 */
#include "agent/safety/commands/command_line.h"

#include "agent/safety/commands/program_text.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/project_scripts.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/folder_entries.h"
#include "base/text.h"
#include "base/trace.h"
#include "platform/folders.h"

#include <algorithm>
#include <array>
#include <climits>
#include <fnmatch.h>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <span>

namespace zizo {

namespace {

using Words = std::span<const ShellWord>;

// A hostile line may nest and multiply without end. What goes beyond this counts as unseen.
constexpr int deepest = 24;
// The line and the scripts that it starts each have a budget of this size, see spend().
constexpr std::size_t most_bytes = 4 * 1024 * 1024; // of all that is read
// Sixteen scripts of this size fill the scripts' budget, even before add_plain charges for the
// commands in them.
constexpr std::uint64_t largest_script = 256 * 1024;

// Programs that start the one that is named behind their own options.
struct Starter {
    // Compared with the name without its folder, so "/usr/bin/env" finds the entry of "env".
    std::string_view name;
    // Must be complete for a starter: without "n" for nice, the 5 in "nice -n 5 make" would be
    // taken for the program.
    std::string_view options_with_value = ""; // single letters
    // timeout has 1, so in "timeout 5 make" the 5 is passed over and make is the program.
    std::size_t operands = 0;                 // before the program's name
};
// clang-format off
constexpr Starter starters[] = {
    {"env", "uCS"}, {"sudo", "ugpCThrRDU"}, {"doas", "uC"}, {"pkexec"}, {"nohup"}, {"setsid"}, {"command"},
    {"builtin"}, {"exec", "a"}, {"nice", "n"}, {"ionice", "cnpPu"}, {"chrt", "TPD", 1}, {"taskset", "", 1},
    {"timeout", "ks", 1}, {"time", "fo"}, {"stdbuf", "ioe"}, {"xargs", "aEILPdns"}, {"flock", "wEc", 1},
    {"chroot", "", 1}, {"unshare", "SGRw"}, {"strace", "eopsSuEabIOPX"}, {"watch", "n"}, {"busybox"},
    {"toybox"}, {"systemd-run", "pEuM"}, {"dbus-run-session"}, {"xvfb-run", "enfspw"},
    {"parallel", "jNnLIaS"}, {"rlwrap"}, {"xterm"}, {"coproc"}, {"npx", "pc"}, {"script", "c", 1},
    {"su", "c", 1}};
// clang-format on

constexpr std::string_view long_options_with_value =
    "--user --group --unset --chdir --signal --kill-after --adjustment --class --output --interval --jobs "
    "--timeout --max-args --max-procs --delimiter --arg-file --unit --property --command --split-string "
    "--file";
// They print settings for the shell, and every guide tells to `eval` them.
constexpr std::string_view environment_setups =
    "ssh-agent pyenv rbenv nodenv fnm mise direnv conda brew opam zoxide dircolors starship";

// Without a slash, rfind gives npos, and npos + 1 wraps to 0, so a bare name comes back whole. A
// path that ends in a slash gives an empty name.
std::string base_name(std::string_view path) { return std::string(path.substr(path.rfind('/') + 1)); }

// Puts a word behind a folder as a shell would. An absolute word replaces the folder, which is how
// fs::path joins. The result is not normalized: path_in and follow_cd treat ".." differently and
// do that themselves.
fs::path joined_path(const fs::path& folder, std::string_view word) {
    // To us, these would be another folder than to the command.
    for (const std::string_view here : {"/proc/self/cwd", "~+"})
        if (word.starts_with(here)) return folder / ("." + std::string(word.substr(here.size())));
    const auto home = user_folder(UserFolder::home);
    // Without a known home, the tilde stays part of an ordinary name below the folder.
    if (!home || !word.starts_with('~')) return folder / word;
    // Appended as text, because joining the path with "/x" would drop the home and leave "/x".
    if (word == "~" || word.starts_with("~/")) return home->native() + std::string(word.substr(1));
    // Other homes are taken to lie beside this one: with the home /home/me, "~guest/x" becomes
    // /home/guest/x.
    return home->parent_path() / word.substr(1);
}

// "$(npm bin)/eslint" is seen well enough.
bool is_put_together(const ShellWord& program) {
    // Only the last part has to be plain: "$DIR/make" is unknown as a whole but still gives
    // "make", while "bin/$TOOL" keeps its "$" and counts as put together.
    const std::string name = base_name(program.text);
    return !program.known && (name.empty() || name.find_first_of("$`({") != std::string::npos);
}

bool has_wildcard(std::string_view name) {
    // "[" is a test, and "[1, 2]" is typed into something else than a shell.
    return !name.starts_with('[') && name != "*" && name != "?" && is_pattern(name);
}

// An option, and the value that stands in it or behind it: "-iu NAME", "-uNAME", "--unset=NAME".
struct Option {
    // "-iu NAME" is kept as "-u", so callers compare with one spelling. A short option without a
    // value letter stays whole, such as "-la".
    std::string name; // of several letters, the last
    std::optional<ShellWord> value{};
};

// Cuts the option off the front of words, and its value too if that is a word of its own. The
// caller must make sure that words is not empty.
Option take_option(Words& words, std::string_view letters_with_value) {
    // Stays valid when words moves on, as a span only views the words.
    const ShellWord& word = words[0];
    words = words.subspan(1);
    const bool is_long = word.text.starts_with("--");
    // The first letter that takes a value ends the search, since the rest of the word is that
    // value: with the letters "uCS", "-uCS" is the option u with the value "CS".
    const std::size_t mark = is_long ? word.text.find('=') : word.text.find_first_of(letters_with_value, 1);
    Option option{is_long || mark == std::string::npos ? word.text.substr(0, mark)
                                                       : "-" + word.text.substr(mark, 1)};
    // A long option with "=" has a value even if nothing follows the sign. A letter at the end of
    // its word, as in "-iu", takes the next word instead.
    if (mark != std::string::npos && (is_long || mark + 1 < word.text.size())) {
        option.value = {word.text.substr(mark + 1), word.known};
    } else if ((mark != std::string::npos || is_listed(word.text, long_options_with_value)) &&
               !words.empty()) {
        option.value = words[0];
        words = words.subspan(1);
    }
    return option;
}

// "$(ssh-agent -s)"
bool sets_up_environment(std::string_view code) {
    // A separator, pipe, redirection, second "$" or line break behind the opening means that more
    // runs than the one program, so the exception does not hold.
    if (!code.starts_with("$(") || code.find_first_of(";&|<>`$\n", 2) != std::string_view::npos) return false;
    const auto words = split_words(code.substr(2));
    return !words.empty() && is_listed(base_name(words.front()), environment_setups);
}

// as_it_says leaves the choice to the script's first line; the other two are for callers that know
// who reads the script.
enum class Language { shell, other, as_it_says };

// By its first line. Bash takes a script without one for its own.
Language language_of(std::string_view script) {
    const std::string_view first_line = script.substr(0, script.find('\n'));
    // Every word of the line is tried, so that "#!/usr/bin/env bash" is recognized by its second
    // word.
    const auto is_shell = [](std::string_view word) { return does(base_name(word), reads_commands); };
    return !first_line.starts_with("#!") || std::ranges::any_of(split_words(first_line.substr(2)), is_shell)
               ? Language::shell
               : Language::other;
}

// Reads what a line runs, and what that runs.
class Unfolding {
public:
    // The slash at the end makes the prefix test in add_plain compare whole names: "/a/work/" does
    // not begin "/a/workshop/".
    explicit Unfolding(const fs::path& begin) : begin_(begin / "") {}
    CommandLine result;

    // Each tells in which folder it ends.
    fs::path add_whole(const ReadLine& line) {
        // Uses the parse that the line keeps, while add_line parses text of its own. Both charge
        // the bytes first and leave the folder as it was once the budget is overrun.
        return spend(line.text().size()) ? add_commands(line.written().commands, line.folder())
                                         : line.folder();
    }
    fs::path add_line(std::string_view line, const fs::path& folder) {
        // The parsed line is a temporary that lives until add_commands returns. A Place may refer
        // into it meanwhile, but must not be kept.
        return spend(line.size()) ? add_commands(read_shell_line(line).commands, folder) : folder;
    }

    // Each command is judged in the folder where the ones before it left its subshell. What comes
    // back is the folder of the outermost level, so a `cd` within a subshell does not reach the
    // caller.
    fs::path add_commands(const std::vector<ShellCommand>& commands, const fs::path& folder) {
        std::map<std::vector<std::size_t>, fs::path> folders = {{{}, folder}}; // by subshell
        for (const ShellCommand& command : commands) {
            // Numbers are dropped from the end until a level is found that has a folder: {2, 5},
            // then {2}, then {}. The last is there from the start, so pop_back does not meet an
            // empty list.
            auto outer = command.subshells;
            while (!folders.contains(outer))
                outer.pop_back();
            // A subshell begins where its parent stands when it is first met; its later commands
            // go on where its own `cd` led. The reference holds while others are added, since
            // std::map does not move its entries.
            fs::path& here = folders.try_emplace(command.subshells, folders[outer]).first->second;
            // A charge of nothing tells whether the budget is already overrun.
            if (!spend(0)) break;
            const Place place{commands, command, here};
            if (scripts_open_ == 0) note_emptied_source(place);
            add(place, command.words);
            // Follows add, so that a file written by a command is known to the commands behind it
            // and not to the command itself.
            note_what_is_made(place);
            // `place` refers to this same folder, so it may change only when the steps that use
            // `place` are done.
            if (!command.runs_apart) follow_cd(command.words, here);
            note_question(commands, command);
        }
        return folders[{}];
    }

private:
    // Where a command stands.
    struct Place {
        // The references lead into the parsed line and to a folder that the caller holds; both
        // must outlive the Place.
        const std::vector<ShellCommand>& line;
        const ShellCommand& command;
        const fs::path& folder;

        // The index counts within `line`, so `command` must belong to that very vector. Null if no
        // command feeds this one.
        const ShellCommand* fed_by() const { return command.fed_by ? &line[*command.fed_by] : nullptr; }
    };

    // A long script is read as far as it goes, and takes nothing from the line itself.
    bool spend(std::size_t bytes) {
        std::size_t& spent = scripts_open_ > 0 ? bytes_of_scripts_ : bytes_;
        // Nothing is ever given back: once the limit is passed, all later calls on the same budget
        // fail as well.
        spent += bytes;
        if (spent > most_bytes) add_unseen();
        return spent <= most_bytes;
    }

    // The pipeline that ends with the command.
    void note_question(const std::vector<ShellCommand>& line, const ShellCommand& last) {
        constexpr std::size_t most = 20;
        // Only right if `last` is an element of `line` itself; a copy would give a meaningless
        // index.
        const std::size_t place = &last - line.data();
        // The command that reads what this one prints, if there is one.
        const auto reader = std::ranges::find(line, std::optional(place), &ShellCommand::fed_by);
        const bool feeds_xargs =
            reader != line.end() && !reader->words.empty() && reader->words[0].text == "xargs";
        // Noted are the end of a pipeline within a subshell, and what feeds an xargs. In "find a |
        // xargs rm" the find is noted; in "find a | sort" on the outermost level, neither is.
        if (result.questions.size() == most || (reader != line.end() ? !feeds_xargs : last.subshells.empty()))
            return;
        std::string question;
        // Goes from the last command back to the first source.
        for (const ShellCommand* part = &last; part; part = part->fed_by ? &line[*part->fed_by] : nullptr) {
            // One part that may do more than look drops the whole question, as nothing has been
            // stored yet.
            if (!only_looks_there(*part)) return;
            std::string text;
            for (const ShellWord& word : part->words)
                text += " " + as_typed(word.text);
            for (const ShellWord& file : part->reads)
                text += " < " + as_typed(file.text);
            // Each part goes in front of what is there: 'sort' comes first, then 'find' before it,
            // which makes 'find' | 'sort'.
            question.insert(0, text + (question.empty() ? "" : " |"));
        }
        result.questions.push_back(std::move(question));
    }

    // In quotes, but for what a shell makes files of: "~/.cache/*.pid".
    static std::string as_typed(const std::string& word) {
        // The tilde has to stay outside of the quotes, or the shell would take it for an ordinary
        // name.
        const bool is_at_home = word.starts_with("~/");
        // A quote in the word closes the quoted part, stands escaped by itself and opens the next
        // part. This comes before the wildcards, whose own quotes would otherwise be escaped too.
        std::string text = replace_all(word.substr(is_at_home ? 2 : 0), "'", "'\\''");
        // The wildcard ends up between two quoted parts: a*b becomes 'a'*'b'.
        for (const char* wildcard : {"*", "?"})
            text = replace_all(std::move(text), wildcard, std::string("'") + wildcard + "'");
        return (is_at_home ? "~/'" : "'") + text + "'";
    }

    static bool only_looks_there(const ShellCommand& command) {
        const PlainCommand plain = as_written(command);
        // For awk, whose program may itself start commands or write files. The test is coarse: a
        // ">" that merely compares two numbers rules the command out as well.
        const auto acts = [](std::string_view code) { return contains_any(code, "system | >"); };
        // With an unknown word the question could not be written out as it will run, so all of
        // them must be known. Output may go to a file only if that is /dev/null.
        return std::ranges::all_of(command.words, &ShellWord::known) &&
               std::ranges::all_of(command.reads, &ShellWord::known) &&
               (plain.program.ends_with("awk") ? std::ranges::none_of(plain.arguments, acts)
                                               : surely_only_looks(plain)) &&
               std::ranges::all_of(command.writes,
                                   [](const ShellWord& file) { return file.text == "/dev/null"; });
    }

    // Finds a file that is emptied although something before or around the redirection still has
    // to read it: in "sort a > a" the shell cuts the file to nothing before sort opens it. If
    // there are several, the last one found is kept.
    void note_emptied_source(const Place& place) {
        for (const ShellWord& file : place.command.empties) {
            const fs::path emptied = path_in(place.folder, file.text);
            std::error_code missing;
            // An empty file has nothing to lose, and one that cannot be measured is passed over.
            // On failure file_size returns its largest value and not 0, hence the second look at
            // the error.
            if (!file.known || fs::file_size(emptied, missing) == 0 || missing) continue;
            for (const ShellCommand& reader : readers_for(place))
                if (reads(reader, emptied, place.folder)) result.emptied_source = emptied;
        }
    }

    // Whose output a command writes: its own, that of a group, and what stands before a pipe.
    static std::vector<ShellCommand> readers_for(const Place& place) {
        // Begins with the command itself, as it may read the file that it writes, and then goes
        // back along the pipe.
        std::vector<ShellCommand> readers = {place.command};
        for (const ShellCommand* source = place.fed_by(); source;
             source = source->fed_by ? &place.line[*source->fed_by] : nullptr)
            readers.push_back(*source);
        const std::size_t own = &place.command - place.line.data();
        // `group` is the index where the group begins that ends with this command. Without a group
        // the loop starts at its own end and adds nothing.
        for (std::size_t inner = place.command.group.value_or(own); inner < own; ++inner)
            readers.push_back(place.line[inner]);
        return readers;
    }

    static bool reads(const ShellCommand& command, const fs::path& file, const fs::path& folder) {
        // These may name a file without needing its text, so "echo a > a" is no loss. A
        // redirection from the file counts whatever the program is.
        constexpr std::string_view only_name_it =
            "echo printf ls test [ [[ stat touch rm cd for mkdir tee basename";
        // Compared as resolved paths, so that "./a" and "a" are the same file.
        const auto is_it = [&](const ShellWord& word) { return path_in(folder, word.text) == file; };
        if (std::ranges::any_of(command.reads, is_it)) return true;
        return !command.words.empty() && !is_listed(base_name(command.words[0].text), only_name_it) &&
               std::ranges::any_of(command.words | std::views::drop(1), is_it);
    }

    // What is not there yet when the line is judged, but will be when a later command comes to it.
    void note_what_is_made(const Place& place) {
        const ShellCommand& command = place.command;
        const std::string program = command.words.empty() ? "" : base_name(command.words[0].text);
        const bool downloads = does(program, fetches);
        // Stays set for the rest of the walk: from here on, unseen code of the line counts as
        // downloaded.
        downloads_ = downloads_ || downloads;
        const auto note_file = [&](const ShellWord& file, const ShellCommand* source) {
            // Kept without the folder, because add_script asks for the bare name.
            if (downloads) downloaded_.insert(base_name(file.text));
            // An entry without text means that the file gets written, but with contents that
            // cannot be told.
            auto& text = written_[path_in(place.folder, file.text)];
            const auto printed = source ? printed_text(*source) : std::nullopt;
            // Known texts are joined line by line: "a" and then "b" for the same file make a
            // script of two lines.
            text = printed && spend(printed->size()) ? std::optional(text.value_or("") + *printed + "\n")
                                                     : std::nullopt;
        };
        for (const ShellWord& file : command.writes)
            note_file(file, &command);
        for (const ShellWord& word : command.words | std::views::drop(1)) {
            // An argument may be the name to save under or an address whose last part becomes that
            // name, so the last part of each one is noted.
            if (downloads) downloaded_.insert(base_name(word.text));
            // tee writes what it is fed, so the text is that of the command before the pipe and
            // not its own.
            if (program == "tee") note_file(word, place.fed_by());
            // Kept with a slash at the end, the form that follow_cd looks up.
            if (program == "mkdir") made_folders_.insert(path_in(place.folder, word.text) / "");
        }
    }

    void follow_cd(Words words, fs::path& folder) {
        if (!words.empty() && (words[0].text == "builtin" || words[0].text == "command"))
            words = words.subspan(1);
        // A bare `cd` leads home, which is why "~" stands in for a missing target below.
        if (words.empty() || (words[0].text != "cd" && words[0].text != "pushd")) return;
        const auto target = std::find_if(words.begin() + 1, words.end(),
                                         [](const ShellWord& word) { return !word.text.starts_with('-'); });
        // The walk goes on with the target as it is written, but all commands noted from now on
        // carry the mark, even after a later `cd` to a known folder.
        if (target != words.end() && !target->known && scripts_open_ == 0) folder_is_unseen_ = true;
        // Its ".." leads back the way that it came, whatever links lie on it.
        const fs::path wanted =
            joined_path(folder, target != words.end() ? target->text : "~").lexically_normal();
        // If the folder neither exists nor is made or unpacked by an earlier command, `cd` fails
        // and the shell stays where it is.
        if (leads_to_folder(wanted) || made_folders_.contains(wanted / "") || is_unpacked(wanted))
            folder = wanted;
    }

    // Goes through all commands noted so far, apart from those in scripts. follow_cd asks this
    // last, when its cheaper tests have failed.
    bool is_unpacked(const fs::path& folder) const {
        return std::ranges::any_of(result.commands, [&](const PlainCommand& command) {
            return std::ranges::any_of(files_unpacked_by(command), [&](const fs::path& file) {
                return named_within_dir(file.lexically_normal(), folder);
            });
        });
    }

    // Notes the command as it stands and then what it starts, so "env nice make" leaves three
    // entries: env, nice and make.
    void add(const Place& place, Words words) {
        // Counts nested calls, whatever leads from one to the next: a starter, a script, a
        // substitution handed to a shell. This ends a chain that would otherwise lead back to
        // itself.
        if (depth_ >= deepest) return add_unseen();
        add_plain(place, words);
        if (words.empty() || !spend(0)) return;
        ++depth_;
        // In a test, a "$" or "*" in the first word does not stand for an unseen program.
        if (!place.command.in_test) add_hidden_program(place, words);
        add_what_it_runs(place, words);
        --depth_;
    }

    void add_hidden_program(const Place& place, Words words) {
        if (is_put_together(words[0])) return add_unseen();
        if (!has_wildcard(base_name(words[0].text))) return;
        // names_left_ is drawn down by all wildcards of the walk together, so many small patterns
        // cost as much as a large one.
        const auto files = files_matching(path_in(place.folder, words[0].text), names_left_);
        // "rows[0]" is typed into an interpreter, unless an earlier command may have made such a file.
        if (names_left_ <= 0 || (files.empty() && result.commands.size() > 1)) return add_unseen();
        // Each match takes the place of the first word in turn. Matches with a wildcard in their
        // own name are left out, as add would expand them again.
        std::vector<ShellWord> named(words.begin(), words.end());
        for (const fs::path& file : files) {
            named[0] = {file};
            if (!has_wildcard(file.filename().native())) add(place, named);
        }
    }

    // The first branch that fits takes the command. A path is opened as a script only if its name
    // fits none of the others: "./build" is read as a file, "/usr/bin/env" is treated as env.
    void add_what_it_runs(const Place& place, Words words) {
        const std::string program = base_name(words[0].text);
        const Words arguments = words.subspan(1);
        if (const auto starter = std::ranges::find(starters, program, &Starter::name);
            starter != std::end(starters))
            add_started(place, *starter, arguments);
        else if (does(program, reads_commands))
            add_shell(place, arguments);
        else if (does(program, interprets))
            add_interpreter(place, arguments);
        else if (program == "eval" && !sets_up_environment(joined(arguments).text))
            add_code(place, joined(arguments));
        else if (program == "trap" && !arguments.empty())
            add_code(place, arguments[arguments.size() > 1 && arguments[0].text == "--"]);
        else if ((program == "source" || program == ".") && !arguments.empty())
            add_script(place, arguments[0].text, Language::shell);
        else if (program == "find")
            add_find(place, arguments);
        else if (program == "git")
            add_git_settings(place, arguments);
        else if (program == "sed")
            add_sed_script(place, arguments);
        else if (words[0].text.contains('/'))
            add_script(place, words[0].text, Language::as_it_says);
        // Asked whichever branch was taken. Each pair of file and lines is followed once, which
        // ends scripts that call themselves. The folder given to the new Place is a temporary that
        // lasts until the call returns.
        if (const auto script = project_script(program, arguments, place.folder))
            if (project_scripts_.emplace(script->file, script->lines).second)
                add_script_text({place.line, place.command, script->file.parent_path()}, script->lines,
                                Language::shell);
    }

    void add_plain(const Place& place, Words words) {
        constexpr std::size_t for_a_word = 32; // each is looked for on the disk
        // 512 bytes for the command, and for each word 32, its length and four times that of the
        // folder. "ls -l" in "/tmp" costs 512 + 2 * (32 + 2 + 16) = 612.
        std::size_t bytes = 16 * for_a_word;
        for (const ShellWord& word : words)
            bytes += for_a_word + word.text.size() + 4 * place.folder.native().size();
        // A command over the budget is not noted at all; for the line itself, spend has then
        // marked it as unseen.
        if (!spend(bytes)) return;
        // "-C" may move `folder` further down, while `started_in` stays as the place gives it.
        PlainCommand plain{
            .folder = place.folder, .folder_is_unseen = folder_is_unseen_, .started_in = place.folder};
        if (!words.empty()) {
            plain.program = base_name(words[0].text);
            // Kept as typed, and only with a slash: a bare name says nothing about where the file
            // lies.
            if (words[0].text.contains('/')) plain.program_file = words[0].text;
            words = words.subspan(1);
        }
        const auto other_folder = std::ranges::find(words, "-C", &ShellWord::text);
        // For git it has to be the first argument, because behind the subcommand "-C" means
        // something else, as in "git commit -C HEAD". tar takes it anywhere.
        const bool moves =
            (plain.program == "git" && other_folder == words.begin()) || plain.program == "tar";
        // Needs a word behind "-C". This also covers a command without arguments, where the search
        // ends at once.
        if (moves && words.end() - other_folder > 1)
            plain.folder = path_in(plain.folder, other_folder[1].text);
        // Comes after the search for "-C", which this cuts off. The arguments then begin with the
        // subcommand.
        if (is_listed(plain.program, "git hg")) words = without_git_options(words);
        for (const ShellWord& word : words)
            plain.arguments.push_back(word.text);
        plain.settings = place.command.settings;
        // Taken from the whole command and not from `words`: when PROGRAM is added, the settings
        // before it have been cut off. Other words with "=" get in too, such as "if=a" of dd.
        for (const ShellWord& word : place.command.words) // env NAME=value PROGRAM
            if (word.text.contains('=') && !word.text.starts_with('-')) plain.settings.push_back(word.text);
        for (const ShellWord& file : place.command.reads)
            plain.reads.push_back(file.text);
        for (const ShellWord& file : place.command.writes)
            plain.writes.push_back(file.text);
        for (const ShellWord& file : place.command.empties)
            plain.empties.push_back(file.text);
        plain.in_loop = place.command.in_loop;
        if (const ShellCommand* source = place.fed_by(); source && !source->words.empty())
            plain.fed_by = base_name(source->words[0].text);
        // No input and input that cannot be told look the same here.
        plain.input = text_read_by(place).value_or("");
        const std::string here = plain.folder / "";
        // Both sides end in a slash. If the line began in the home folder, everything but that
        // folder itself is elsewhere, even what lies below it.
        plain.is_elsewhere = !here.starts_with(begin_.native()) || (begins_at_home_ && here != begin_);
        (scripts_open_ > 0 ? result.in_scripts : result.commands).push_back(std::move(plain));
    }

    // The command's own input goes before a pipe. Printed text is charged again for each command
    // that reads it, since each gets a copy.
    std::optional<std::string> text_read_by(const Place& place) {
        if (place.command.input) return place.command.input->text;
        const auto printed = place.fed_by() ? printed_text(*place.fed_by()) : std::nullopt;
        return printed && spend(printed->size()) ? printed : std::nullopt;
    }

    // "git -C folder push" is git push, and "hg --cwd folder up" is hg up.
    static Words without_git_options(Words words) {
        constexpr std::string_view with_value =
            "-C -c --git-dir --work-tree --namespace --cwd -R --repository";
        // "--version" stays, as it is what the command does and not an option before a subcommand.
        // If the last word is an option whose value is missing, the cut stops at the end.
        while (!words.empty() && words[0].text.starts_with('-') && words[0].text != "--version")
            words = words.subspan(
                std::min<std::size_t>(is_listed(words[0].text, with_value) ? 2 : 1, words.size()));
        return words;
    }

    // git -c alias.x='!CODE' x
    void add_git_settings(const Place& place, Words words) {
        // git runs the values of these settings as commands. It takes their names in upper or
        // lower case, so they are listed in lower case and compared that way.
        constexpr std::string_view commands =
            "core.pager core.editor core.sshcommand core.fsmonitor sequence.editor diff.external";
        // Only what stands before the subcommand: a "-c" behind it belongs to the subcommand.
        const std::size_t options = words.size() - without_git_options(words).size();
        for (std::size_t at = 1; at < options; ++at) {
            const ShellWord& setting = words[at];
            const std::size_t equals = setting.text.find('=');
            if (words[at - 1].text != "-c" || equals == std::string::npos) continue;
            // If nothing follows the "=", the index equals the length, where std::string yields a
            // null character, so this may be read.
            const bool is_marked = setting.text[equals + 1] == '!';
            // A "!" is cut off by counting the flag as 1: "alias.x=!ls" gives "ls", and
            // "core.pager=less" gives "less".
            if (is_marked || is_listed(lower_case(setting.text.substr(0, equals)), commands))
                add_code(place, {setting.text.substr(equals + 1 + is_marked), setting.known});
        }
    }

    // env A=b nice -n 5 PROGRAM ...
    void add_started(const Place& place, const Starter& starter, Words words) {
        std::size_t operands = starter.operands;
        // A copy, since options may move the started program but not the starter itself.
        fs::path folder = place.folder;
        const auto is = [&](const Option& option, std::string_view of, std::string_view name) {
            return starter.name == of && option.name == name;
        };
        // Passes options, settings and operands until the program is reached. In "timeout -k 3 5
        // make", "-k" takes the 3, the 5 uses up the one operand, and make ends the loop.
        while (!words.empty()) {
            if (!words[0].text.starts_with('-')) {
                // For watch and parallel, a word with "=" is already part of the line that they
                // run.
                const bool is_setting = words[0].text.contains('=') && !takes_a_line(starter);
                if (!is_setting && operands-- == 0) break;
                words = words.subspan(1);
                continue;
            }
            const Option option = take_option(words, starter.options_with_value);
            if (is(option, "command", "-v") || is(option, "command", "-V"))
                return; // only tells where it lies
            if (!option.value) continue;
            // The name of the starter has to be looked at too, since "-c" is a class for ionice
            // and no code.
            const bool is_code =
                is_listed(starter.name, "flock script su") && is_listed(option.name, "-c --command");
            // env puts the remaining words behind those it splits from the string: "env -S 'nice
            // -n 5' make" is read as "nice -n 5 make".
            if (is_code || is(option, "env", "-S") || is(option, "env", "--split-string"))
                return add_code(place, {option.value->text + " " + joined(words).text, option.value->known});
            if (is(option, "env", "-C") || is(option, "sudo", "-D") || option.name == "--chdir")
                folder = path_in(folder, option.value->text);
        }
        // A starter with nothing behind it, such as a bare `env`, starts nothing.
        if (words.empty()) return;
        // Keeps the line and the command, so redirections and the pipe of the starter count for
        // the started program as well.
        const Place inner{place.line, place.command, folder};
        if (takes_a_line(starter)) return add_code(inner, joined(words));
        std::vector<ShellWord> started(words.begin(), words.end());
        if (starter.name == "xargs") add_input_of_xargs(place, started);
        add(inner, started);
    }

    // watch "ls; date"
    static bool takes_a_line(const Starter& starter) {
        return starter.name == "watch" || starter.name == "parallel";
    }

    // In place of "{}", or else at the end.
    static void add_input_of_xargs(const Place& place, std::vector<ShellWord>& words) {
        const ShellWord input = operand_from_input(place);
        // A "{}" gets the input as one piece, cut to PATH_MAX bytes, so that many of them do not
        // multiply a long text.
        bool has_a_place = false;
        for (ShellWord& word : words) {
            if (!word.text.contains("{}")) continue;
            has_a_place = true;
            word.text = replace_all(word.text, "{}", first_bytes(input.text, PATH_MAX));
        }
        // Without a "{}", the input is split into operands: if it is "a b", then "xargs rm"
        // becomes "rm a b".
        if (has_a_place) return;
        for (const std::string_view operand : split_words(input.text))
            words.push_back({std::string(operand), input.known});
    }

    // What `xargs` will hand on.
    static ShellWord operand_from_input(const Place& place) {
        // Printed text is used if it can be told. For find, its first start folder with some_of_it
        // behind it stands in, marked as not known. For all else only an unknown word is left.
        const ShellCommand* source = place.fed_by();
        if (!source || source->words.empty()) return {"$(…)", false};
        if (const auto printed = printed_text(*source)) return {*printed};
        if (source->words[0].text != "find") return {"$(…)", false};
        return {start_folders(Words(source->words).subspan(1)).front().text + std::string(some_of_it), false};
    }

    // sh [OPTIONS] [CODE or SCRIPT] [ARGUMENTS]
    void add_shell(const Place& place, Words words) {
        bool has_code = false, reads_input = false;
        while (!words.empty() && (words[0].text.starts_with('-') || words[0].text.starts_with('+'))) {
            const std::string word = words[0].text;
            const bool is_long = word.starts_with("--");
            // Letters may be joined, so "-lc" announces code as well.
            has_code = has_code || (is_long ? word == "--command" : word.contains('c') || word == "-Command");
            reads_input = reads_input || (!is_long && word.contains('s'));
            // "-o" takes the next word, also at the end of joined letters: in "bash -eo pipefail
            // a.sh" the script is a.sh and not pipefail.
            const bool has_value = is_long ? word == "--rcfile" || word == "--init-file"
                                           : word.ends_with('o') || word.ends_with('O');
            words = words.subspan(std::min<std::size_t>(has_value ? 2 : 1, words.size()));
        }
        // Code goes before a script, and the words behind it are its arguments. If "-c" has
        // nothing behind it, an unknown word is passed on, so that add_code marks the line. "-"
        // leads add_script to the input.
        if (has_code)
            add_code(place, words.empty() ? ShellWord{"", false} : words[0]);
        else
            add_script(place, reads_input || words.empty() ? "-" : words[0].text, Language::shell);
    }

    // python3 -c "print(a[0])", but not python3 "game (1).py"
    bool is_code(const Place& place, std::string_view word) const {
        const fs::path file = path_in(place.folder, word);
        // "a(1).py" counts as code only while no file of that name exists and no earlier command
        // writes one.
        return word.find_first_of("(\n;") != word.npos && !word.contains("$(") && !written_.contains(file) &&
               !is_there(file);
    }

    void add_interpreter(const Place& place, Words arguments) {
        // Any argument with one of these characters is read as program text, wherever it stands,
        // so the options that take code need not be known for each interpreter.
        for (const ShellWord& word : arguments)
            if (word.text.find_first_of(" (\n;") != std::string::npos) add_program_text(place, word.text);
        const auto script = std::ranges::find_if(
            arguments, [](const ShellWord& word) { return word.text == "-" || !word.text.starts_with('-'); });
        // Without arguments an interpreter reads its program from the input, which is what "-"
        // stands for.
        if (arguments.empty()) return add_script(place, "-", Language::other);
        if (script != arguments.end() && !is_code(place, script->text))
            add_script(place, script->text, Language::other);
    }

    // sed -nf SCRIPT, sed --file=SCRIPT
    void add_sed_script(const Place& place, Words words) {
        while (!words.empty()) {
            if (!words[0].text.starts_with('-') || words[0].text == "-") {
                words = words.subspan(1);
                continue;
            }
            // "e" and "l" are listed because they take values too: in "-ef" the f is the script of
            // "-e" and no option. "-nf x" comes back as "-f" with the value "x".
            const Option option = take_option(words, "efl");
            if (option.value && (option.name == "-f" || option.name == "--file"))
                add_script(place, option.value->text, Language::other);
        }
    }

    // What a script does counts as well: otherwise, a forbidden command would only have to be written down
    // first.
    void add_script(const Place& place, std::string_view script, Language language) {
        if (is_listed(script, "- /dev/stdin /dev/fd/0 /proc/self/fd/0")) return add_input(place, language);
        // Comes before any look at the disk: a file of that name may lie there now, but the
        // download will have replaced it when the script runs.
        if (script == "<(…)" || downloaded_.contains(base_name(script))) return add_unseen();
        const fs::path file = path_in(place.folder, script);
        const auto written = written_.find(file);
        // The file will be rewritten before it runs, so what lies on the disk now does not show
        // what it will do.
        if (written != written_.end() && !written->second && language != Language::other) add_unseen();
        // A copy, because commands in the script may write to the same file and replace the text
        // while it is being read.
        if (written != written_.end() && written->second)
            add_script_text(place, std::string(*written->second), language);
        // Each file is read from the disk once, which ends scripts that start one another in a
        // circle. Text written by the line itself is followed each time, within the limits of
        // depth and bytes.
        if (!scripts_.insert(file).second) return;
        // Listed even if it turns out that the file cannot be read.
        result.scripts.push_back(file);
        const auto text = read_file(file, largest_script);
        // A null byte in the first line means a compiled program and no text.
        if (text && !text->substr(0, text->find('\n')).contains('\0'))
            add_script_text(place, *text, language);
    }

    void add_script_text(const Place& place, std::string_view text, Language language) {
        // While this is above zero, commands go to in_scripts, bytes to the scripts' own budget,
        // and add_unseen does nothing. It is a count and not a flag, since scripts start scripts.
        ++scripts_open_;
        if ((language == Language::as_it_says ? language_of(text) : language) == Language::shell) {
            add_line(text, place.folder);
        } else {
            add_program_text(place, text);
        }
        --scripts_open_;
    }

    // What a program reads as code when it is given none.
    void add_input(const Place& place, Language language) {
        for (const ShellWord& file : place.command.reads)
            if (!file.text.starts_with("/dev/") && !file.text.starts_with("/proc/") && file.text != "-")
                add_script(place, file.text, language);
        // What is given with the command itself comes first; only without that does the pipe
        // matter.
        std::optional<ShellWord> code = place.command.input;
        // If just fed_by_others is set, there is no single command to ask, so no text is found and
        // the line is marked as unseen.
        if (!code && (place.command.fed_by || place.command.fed_by_others)) {
            const auto printed = place.fed_by() ? printed_text(*place.fed_by()) : std::nullopt;
            if (!printed) return add_unseen();
            code = {*printed};
        }
        if (code) language == Language::other ? add_program_text(place, code->text) : add_code(place, *code);
    }

    void add_program_text(const Place& place, std::string_view text) {
        if (!spend(text.size())) return;
        const ProgramText program = read_program_text(text);
        std::vector<ShellWord> mentions = {{"program"}};
        // Among the many words of a whole file, only a whole path is sure to mean something.
        for (const std::string& word : program.words)
            if (scripts_open_ == 0 || (word.size() > 2 && (word.starts_with('/') || word.starts_with("~/"))))
                mentions.push_back({word});
        add_plain(place, mentions);
        // What the code deletes by its own means is noted as the `rm` that would do the same, so
        // callers need to know only one form.
        for (const std::string& tree : program.deleted_trees)
            add_plain(place, std::vector<ShellWord>{{"rm"}, {"-r"}, {tree}});
        for (const std::string& files : program.deleted_files)
            add_plain(place, std::vector<ShellWord>{{"rm"}, {files}});
        // Lines that the code hands to a shell are followed like typed ones, in the folder of the
        // interpreter.
        for (const std::string& line : program.shell_lines)
            add_line(line, place.folder);
    }

    void add_code(const Place& place, const ShellWord& code) {
        // The mark does not end the reading: the parts that can be seen are still listed.
        if (!code.known) add_unseen();
        add_line(code.text, place.folder);
    }

    // Hardly a script is without a program in a variable.
    void add_unseen() {
        if (scripts_open_ > 0) return;
        result.runs_unseen_code = true;
        // In a pipe the downloading command stands before its reader and has been noted by then,
        // so the flag is already set when the reader is reached.
        result.runs_downloaded_code = result.runs_downloaded_code || downloads_;
    }

    static Words start_folders(Words arguments) {
        // Static, because the span that is returned refers to it. A find without a folder starts
        // in ".", so the result has at least one entry, which callers rely on.
        static const std::vector<ShellWord> here = {{"."}};
        const auto is_test = [](const ShellWord& word) {
            return word.text.starts_with('-') || word.text == "(" || word.text == "!";
        };
        // These three may stand before the folders and would otherwise pass for the first test.
        while (!arguments.empty() &&
               (arguments[0].text == "-H" || arguments[0].text == "-L" || arguments[0].text == "-P"))
            arguments = arguments.subspan(1);
        const auto end = std::ranges::find_if(arguments, is_test);
        return end == arguments.begin() ? Words(here) : Words(arguments.begin(), end);
    }

    // `find A -delete` is `rm -r A`; with a test before it, it is that for some of what lies in A.
    void add_find(const Place& place, Words arguments) {
        const Words folders = start_folders(arguments);
        // Looks back from `end` for "-type d" without a negation. In "a -type d -empty -delete" it
        // starts at 4, steps over "-empty" to 3, finds the pair at 1 and 2, and sees at 0 that
        // nothing negates it.
        const auto finds_only_folders = [&](std::size_t end) {
            while (end > 0 && is_listed(arguments[end - 1].text, "-empty -print"))
                --end;
            return end >= 2 && arguments[end - 2].text == "-type" && arguments[end - 1].text == "d" &&
                   (end == 2 || !is_listed(arguments[end - 3].text, "! -not"));
        };
        // find works from left to right, so only tests before an action narrow it: "find a -delete
        // -name x" deletes all of a, and is noted as "rm -r a".
        bool takes_all = true;
        for (std::size_t i = 0; i < arguments.size() && spend(0); ++i) {
            const std::string& word = arguments[i].text;
            const std::string suffix = std::string(takes_all ? "" : some_of_it);
            if (word == "-delete") {
                if (finds_only_folders(i)) continue; // of these it takes the empty ones
                std::vector<ShellWord> removal = {{"rm"}, {"-r"}};
                for (const ShellWord& folder : folders)
                    removal.push_back({folder.text + suffix, folder.known});
                add(place, removal);
            } else if (is_listed(word, "-exec -execdir -ok -okdir")) {
                std::vector<ShellWord> started;
                // Moves the outer index along, so that options of the started command are not
                // taken for tests of find.
                while (++i < arguments.size() && arguments[i].text != ";" && arguments[i].text != "+")
                    started.push_back(
                        {replace_all(arguments[i].text, "{}", folders[0].text.substr(0, PATH_MAX) + suffix),
                         arguments[i].known});
                add(place, started);
            } else if (word.starts_with('-') && !is_listed(word, "-delete -depth -d -mount -xdev -print")) {
                // Any other option counts as a test, which errs towards "some of it".
                takes_all = false;
            }
        }
    }

    // One unknown word makes the whole unknown. The words have lost their quotes by now, so
    // reading the result may split them again, as `eval` does.
    static ShellWord joined(Words words) {
        ShellWord all;
        for (const ShellWord& word : words) {
            all.text += (all.text.empty() ? "" : " ") + word.text;
            all.known = all.known && word.known;
        }
        return all;
    }

    const fs::path begin_;
    // Has to be declared behind begin_, as members are set up in the order of their declaration.
    const bool begins_at_home_ = begin_ == user_folder(UserFolder::home).value_or("") / ""; // no project
    int depth_ = 0, scripts_open_ = 0;
    std::size_t bytes_ = 0, bytes_of_scripts_ = 0;
    // Shared by all wildcards; when it is used up, a pattern in a program's name counts as unseen.
    int names_left_ = 20'000;
    std::set<fs::path> scripts_, made_folders_;
    std::set<std::pair<fs::path, std::string>> project_scripts_; // by their file
    // The keys come from path_in, and a lookup must use it too, or the same file would be missed
    // under another spelling.
    std::map<fs::path, std::optional<std::string>> written_; // by the line itself, with what it shows of them
    std::set<std::string> downloaded_;                       // names of files
    bool downloads_ = false, folder_is_unseen_ = false;
};

} // namespace

// Joined without quotes, so the arguments cannot be told apart again from this text.
std::string PlainCommand::text() const {
    return arguments.empty() ? program : program + " " + join(arguments, " ");
}

// Values of options stay in, as it is not known which options take one: "-n 5 a" gives "5" and
// "a".
std::vector<std::string> PlainCommand::operands() const {
    std::vector<std::string> found = arguments;
    std::erase_if(found, [](const std::string& argument) { return argument.starts_with('-'); });
    return found;
}

// `wanted` may hold several words with spaces between them; an argument has to equal one of them
// as a whole.
bool PlainCommand::has_argument(std::string_view wanted) const {
    return std::ranges::any_of(arguments,
                               [&](const std::string& argument) { return is_listed(argument, wanted); });
}

// Any one of the letters is enough. A bare "--" is left out, since every long name begins with it.
bool PlainCommand::has_switch(std::string_view letters, std::string_view long_name) const {
    return std::ranges::any_of(arguments, [&](std::string_view argument) {
        // A long one may be cut short: "--rec".
        if (argument.starts_with("--")) return argument.size() > 2 && long_name.starts_with(argument);
        // The letter may stand anywhere in the word: with "bn", "-vn" fits, and so does "-name".
        return argument.starts_with('-') && argument.find_first_of(letters) != std::string_view::npos;
    });
}

std::optional<Transfer> read_transfer(const PlainCommand& command) {
    constexpr std::string_view target_option = "--target-directory=";
    if (!is_listed(command.program, "mv cp install ln rsync scp")) return std::nullopt;
    // Only for mv and cp do "-b" and "-n" keep what is there; for ln, "-n" is about links.
    const bool is_careful = is_listed(command.program, "mv cp"),
               has_t = !is_listed(command.program, "rsync scp");
    Transfer transfer{.replaces = !is_careful || !command.has_switch("bn", "--no-clobber")};
    // Where "-t" names the target, it may end joined letters: "cp -vt out a b" gives the target
    // out and the files a and b. For rsync the same letter keeps times, so there it takes no
    // value.
    for (auto argument = command.arguments.begin(); argument != command.arguments.end(); ++argument) {
        if (argument->starts_with(target_option))
            transfer.target = argument->substr(target_option.size());
        else if (!argument->starts_with('-'))
            transfer.files.push_back(*argument);
        else if (has_t && !argument->starts_with("--") && argument->ends_with('t') &&
                 argument + 1 != command.arguments.end())
            transfer.target = *++argument;
    }
    // Without an option for it, the last of several names is the target: "mv a b c" moves a and b
    // to c. A single name leaves no target, and nothing is returned.
    if (transfer.target.empty() && transfer.files.size() > 1) {
        transfer.target = transfer.files.back();
        transfer.files.pop_back();
    }
    return transfer.target.empty() ? std::nullopt : std::optional(transfer);
}

// Unlike add_plain, this keeps the folder in the program's name and leaves out redirections,
// settings and the place where it runs.
PlainCommand as_written(const ShellCommand& command) {
    PlainCommand plain;
    // The first word is told by its address, so a later word with the same text still becomes an
    // argument.
    for (const ShellWord& word : command.words)
        if (&word == &command.words.front())
            plain.program = word.text;
        else
            plain.arguments.push_back(word.text);
    return plain;
}

ReadLine::ReadLine(std::string text, fs::path folder, ShellKind shell)
    : text_(std::move(text)), folder_(std::move(folder)), shell_(shell) {}

const ShellLine& ReadLine::written() const {
    // Parsed at the first call and kept, so the reference stays good as long as this object does.
    if (!written_) {
        trace("a line of {} bytes is read", text_.size());
        written_ = read_shell_line(text_);
    }
    return *written_;
}

const CommandLine& ReadLine::runs() const {
    // Unfolding looks at the disk, so the kept answer shows files and folders as they were at the
    // first call.
    if (!runs_) {
        Unfolding unfolding(folder_);
        const fs::path end = unfolding.add_whole(*this);
        runs_ = std::move(unfolding.result);
        // Set after the move, which replaces the whole result.
        runs_->folder = end;
    }
    return *runs_;
}

bool ReadLine::is_read_only() const {
    // The namespace is needed: within the class, the bare name means this method.
    if (!is_read_only_) is_read_only_ = zizo::is_read_only(*this);
    return *is_read_only_;
}

// Judged by the name alone, so a starter counts even if it is given nothing to start.
bool runs_other_programs(std::string_view program) {
    return does(program, reads_commands | shows_shell | interprets) ||
           std::ranges::find(starters, program, &Starter::name) != std::end(starters);
}

fs::path path_in(const fs::path& folder, std::string_view word) {
    // PATH_MAX includes the closing null byte, so a word of this length is no longer a usable
    // path; the result is then empty.
    if (word.size() >= PATH_MAX) return {};
    const fs::path path = joined_path(folder, word);
    // Behind a link, ".." leads somewhere else than it seems to.
    const std::size_t back = path.native().rfind("/..");
    if (back == std::string::npos) return path.lexically_normal();
    return (real_path(path.native().substr(0, back + 1)) / path.native().substr(back + 1)).lexically_normal();
}

// Goes through the pattern name by name and keeps the paths that fit so far. names_left belongs to
// the caller and goes down for each folder tried and each entry seen; if it reaches zero, the
// result is incomplete and the caller has to check for that.
std::vector<fs::path> files_matching(const fs::path& pattern, int& names_left) {
    std::vector<fs::path> found = {pattern.root_path()};
    for (const fs::path& name : pattern.relative_path()) {
        std::vector<fs::path> inner;
        for (const fs::path& folder : found) {
            if (--names_left <= 0) break;
            // A plain name is looked up directly and costs one, however many entries its folder
            // has.
            if (!is_pattern(name.native())) {
                if (name_is_taken(folder / name)) inner.push_back(folder / name);
                continue;
            }
            // As in a shell, FNM_PERIOD lets a name that begins with a dot match only if the
            // pattern has that dot too.
            for (const fs::path& entry : entries_in(folder, std::size_t(names_left)))
                if (--names_left > 0 && fnmatch(name.c_str(), entry.filename().c_str(), FNM_PERIOD) == 0)
                    inner.push_back(entry);
        }
        found = std::move(inner);
    }
    return found;
}

} // namespace zizo
