/*
 * Works out which paths a call would touch by reading the call and looking at the disk as it is
 * before anything has run. paths_changed_by() has a Reading go through the arguments that the
 * tool's record lists, or through the commands of the line. The words of a command become paths in
 * meanings_of(), and add() merges each path with what was found before. Commands are read in
 * order, because loops, the last `find` and moved files are remembered for the ones that follow.
 */
#include "agent/safety/changed_paths.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/linux_commands.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/process.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace zizo {

namespace {

using How = ChangedPath::How;

constexpr Milliseconds patience = 2s; // with git and find

// Where the variable or the substitution ends that the text begins with.
std::size_t end_of_unknown(std::string_view text) {
    if (text.starts_with('`')) return std::min(text.find('`', 1), text.size() - 1) + 1;
    if (text.size() < 2) return 1;
    if (text[1] == '(' || text[1] == '{') {
        // Both kinds of bracket share one count: in "$(a ${b})c" the "}" only brings it back to 1,
        // and the ")" ends the unknown part at 9. If nothing closes it, the whole text is unknown.
        int open = 0;
        for (std::size_t at = 1; at < text.size(); ++at) {
            if (text[at] == '(' || text[at] == '{') ++open;
            if ((text[at] == ')' || text[at] == '}') && --open == 0) return at + 1;
        }
        return text.size();
    }
    const auto is_letter = [](unsigned char letter) { return std::isalnum(letter) || letter == '_'; };
    // "$i.jpg" ends at 2 and "$name-1" at 5. The lower bound of 2 is for "$?" or "$@": their sign
    // is no letter, and a 1 would leave it standing as part of the name.
    return std::max<std::ptrdiff_t>(std::ranges::find_if_not(text.substr(1), is_letter) - text.begin(), 2);
}

// "trip-$i.jpg" is some "trip-*.jpg". None: nothing of a name in it is known, so it may be anything.
std::optional<std::string> as_pattern(std::string_view word) {
    if (word.find_first_of("$`") == std::string_view::npos) return std::string(word);
    std::string pattern;
    for (std::size_t at; (at = word.find_first_of("$`")) != std::string_view::npos;) {
        pattern.append(word.substr(0, at)).append("*");
        word.remove_prefix(at);
        word.remove_prefix(end_of_unknown(word));
    }
    pattern += word;
    for (const std::string_view name : split(pattern, "/"))
        if (!name.empty() && name.find_first_not_of('*') == std::string_view::npos) return std::nullopt;
    return pattern;
}

// The line holds the text, and not only the program that makes it. `echo "New: $(cat FILE)"` keeps the old
// one.
bool holds_its_text(const PlainCommand& command, const std::string& file) {
    if (command.program == "cat" || command.program == "tee")
        return !command.input.empty() && (command.program == "tee" || command.operands().empty());
    // True for "$(make list)", but not for "$(date) done", where some of the text can be read.
    const auto is_made = [](const std::string& argument) {
        return argument.starts_with("$(") && end_of_unknown(argument) == argument.size();
    };
    const auto keeps_old_text = [&](const std::string& argument) {
        const std::string plain = replace_all(argument, "\"", "");
        return plain.contains("$(cat " + file + ")") || plain.contains("$(<" + file + ")");
    };
    const auto words = command.operands();
    // `echo > a.txt` has no words, and all_of() is true for none, so such a line does not count as
    // holding its text.
    return (command.program == "echo" || command.program == "printf") &&
           !std::ranges::all_of(words, is_made) && std::ranges::none_of(words, keeps_old_text);
}

// zip -m
bool deletes_what_it_packs(const PlainCommand& command) {
    if (command.program == "zip") return command.has_switch("m", "--move");
    if (command.program == "tar") return command.has_argument("--remove-files");
    return is_listed(command.program, "7z 7za 7zr 7zz rar") && command.has_argument("-sdel -df -dr");
}

// Serves one call: add_tool() or add_line() fills found_, then take() hands it out sorted by path.
// The budget of names and the remembered loops are not reset, so each call needs a new one.
class Reading {
public:
    std::vector<ChangedPath> take() {
        std::vector<ChangedPath> paths;
        for (auto& [path, found] : found_)
            paths.push_back({path, found.how, found.is_named});
        return paths;
    }

    void add_tool(const ToolCall& call) {
        const auto add_all = [&](const std::vector<std::string>& arguments, How how) {
            for (const std::string& argument : arguments)
                if (const std::string written = text_member(call.args, argument).value_or("");
                    !is_blank(written))
                    add(with_ending(resolve_agent_path(written), call.tool->ending), how);
        };
        // Appending keeps the old text, so a tool that otherwise replaces the file only changes it
        // then.
        const bool appends = bool_member(call.args, "append").value_or(false);
        add_all(call.tool->rewrites, appends ? How::changed : How::rewritten);
        // Without this test, add() would turn the change of a missing file into How::created.
        if (call.name != "edit_file" || is_there(resolve_agent_path(call.subject()))) // it makes no new one
            add_all(call.tool->changes, How::changed);
        add_all(call.tool->deletes, How::deleted);
        if (call.tool->effect == Effect::unknown)
            for (const fs::path& path : other_names(call).paths)
                add(path, How::may_change);
    }

    void add_line(const CommandLine& line) {
        for (const auto* commands : {&line.commands, &line.in_scripts})
            for (const PlainCommand& command : *commands) {
                if (command.program == "find") search_ = &command;
                // `for i in 1 2 3` has the arguments i, in, 1, 2 and 3, so its values start at
                // index 2. A loop without values is not remembered, and a later loop over the same
                // name replaces the earlier one.
                if (command.program != "for")
                    add_command(command, commands == &line.in_scripts);
                else if (command.arguments.size() > 2)
                    loops_[command.arguments[0]] = {command.arguments.begin() + 2, command.arguments.end()};
            }
    }

private:
    struct Found {
        How how;
        bool is_named;
    };

    // Every finding passes through here. A path that is not on the disk can only be created:
    // changing or rewriting it becomes that, while deleting, moving or perhaps changing it is
    // dropped.
    void add(const fs::path& path, How how, bool is_named = true) {
        if (path.empty()) return;
        if (!name_is_taken(path)) {
            if (how != How::changed && how != How::rewritten) return;
            how = How::created;
        }
        const auto [place, is_new] = found_.try_emplace(path.lexically_normal(), Found{how, is_named});
        // The stronger finding wins, whichever came first. This compares the enumerators
        // themselves, so their order in How matters. is_named goes along with the finding that
        // won.
        if (!is_new && how > place->second.how) place->second = {how, is_named};
    }

    // ---- Commands

    // A script has many commands, and most only look at what they name.
    void add_command(const PlainCommand& command, bool is_in_script) {
        std::string missing; // a folder, of whose many files none can be there
        for (const fs::path& file : files_unpacked_by(command)) {
            if (--names_left_ <= 0) break;
            // Once a file of a new folder "out" was missed, the others in it are skipped by their
            // prefix, without another look at the disk. The slash that `folder / ""` puts at the
            // end keeps "out-old/a" from matching.
            if (!missing.empty() && file.native().starts_with(missing)) continue;
            if (leads_to_file(file))
                add(file, How::changed, false);
            else if (const fs::path folder = file.parent_path(); !leads_to_folder(folder))
                missing = folder / "";
        }
        for (const std::string& file : command.writes) {
            // The text of a script is not in the line, so a write there counts as How::changed.
            // Outside of scripts, `echo hi > a.txt` rewrites a file that is there, while `sort
            // b.txt > a.txt` changes it.
            const bool is_emptied = !is_in_script && std::ranges::count(command.empties, file) > 0;
            add_word(command, file,
                     is_emptied && holds_its_text(command, file) ? How::rewritten : How::changed);
        }
        // Only the first branch that fits is taken, so `zip -m` is a deletion and nothing else. In
        // a script, the last branch leaves out commands that merely name files, except for
        // "program", the name that command_line.cpp gives to the words of an interpreter's code.
        if (is_listed(command.program, "rm unlink"))
            add_deletion(command, command.has_switch("rR", "--recursive"));
        else if (deletes_what_it_packs(command))
            add_deletion(command, true);
        else if (const auto transfer = read_transfer(command))
            add_transfer(command, *transfer);
        else if (command.program == "tee")
            for (const std::string& file : command.operands())
                add_word(command, file,
                         command.has_switch("a", "--append") || !holds_its_text(command, file)
                             ? How::changed
                             : How::rewritten);
        else if (command.program == "git" || discards_work(command))
            add_git(command);
        else if (is_listed(command.program, "dconf gsettings")) // a service writes it
            add(path_in("/", "~/.config/dconf/user"), How::may_change, false);
        else if (!is_in_script || command.program == "program" || edits_its_files(command))
            add_what_is_named(command);
    }

    void add_deletion(const PlainCommand& command, bool takes_folders) {
        for (const std::string& operand : command.operands()) {
            for (const auto& [path, is_named] : meanings_of(command, operand))
                if (takes_folders || !leads_to_folder(path)) add(path, How::deleted, is_named);
            // What the line itself has moved there goes with it.
            const fs::path place = path_in(command.folder, operand);
            for (const auto& [target, file] : moved_)
                if (path_within_dir(target, place) ||
                    glob_match(place.native(), (target / file.filename()).native()))
                    add(file, How::deleted, false);
        }
    }

    void add_transfer(const PlainCommand& command, const Transfer& transfer) {
        const auto targets = meanings_of(command, transfer.target);
        for (const std::string& word : transfer.files) {
            const bool takes_content = word.ends_with("/.") || command.program == "rsync"; // of "folder/"
            for (const auto& [found, is_named] : meanings_of(command, word)) {
                // `cp -r photos/ backup` makes backup/photos: "photos/" has no file name, so its
                // parent "photos" is used. With rsync or "photos/." the empty name stays, and the
                // target below is the backup folder itself, where the content goes.
                const fs::path file = found.has_filename() || takes_content ? found : found.parent_path();
                if (command.program == "mv") add(file, How::moved, is_named);
                for (const auto& [target, is_named] : targets) {
                    // Stands before the test of transfer.replaces, because add_deletion() has to
                    // know of a move that overwrites nothing, too.
                    if (command.program == "mv") moved_.emplace_back(target, file);
                    if (!transfer.replaces) continue;
                    add_replaced(file, leads_to_folder(target) ? target / file.filename() : target, is_named);
                }
            }
        }
    }

    // A folder that is copied over another takes the place of its files alone.
    void add_replaced(const fs::path& from, const fs::path& to, bool is_named) {
        if (!leads_to_folder(from)) return leads_to_folder(to) ? void() : add(to, How::changed, is_named);
        if (!leads_to_folder(to)) return;
        // With from /a and to /b, the file /a/x/y.txt is looked for as /b/x/y.txt. A file without
        // a counterpart replaces nothing and is not added.
        for (const fs::path& file : files_in(from))
            if (const fs::path there = to / file.lexically_relative(from);
                leads_to_file(there) && !is_the_same_copy(file, there))
                add(there, How::changed, false);
    }

    // What rsync leaves as it is.
    static bool is_the_same_copy(const fs::path& file, const fs::path& other) {
        std::error_code unknown;
        return fs::file_size(file, unknown) == fs::file_size(other, unknown) &&
               fs::last_write_time(file, unknown) == fs::last_write_time(other, unknown);
    }

    // What it takes back is what nobody has committed.
    void add_git(const PlainCommand& git) {
        if (!discards_work(git) && !git.has_argument("apply am")) return;
        // With -z the names come unquoted and end in a null byte, so spaces and line breaks in
        // them do no harm. Untracked files are not among the modified ones, hence the addition for
        // `git clean`.
        std::vector<std::string> question = {"ls-files", "-z", "--modified"};
        if (git.has_argument("clean")) question.insert(question.end(), {"--others", "--exclude-standard"});
        const auto listed = run_git_text(git.folder, std::move(question), patience, {});
        if (!listed) return;
        for (const std::string_view name : split(*listed, std::string_view("\0", 1)))
            if (!name.empty() && --names_left_ > 0) add(git.folder / name, How::may_change, false);
    }

    // A formatter or a script of the user's may change whatever it is given, also as "of=FILE".
    void add_what_is_named(const PlainCommand& command) {
        const How how = edits_its_files(command) ? How::changed : How::may_change;
        const bool only_leads_there = is_listed(command.program, "cd pushd find");
        for (const std::string& argument : command.arguments) {
            // Without a "=", find() gives npos, and npos + 1 is 0, so the value is the whole
            // argument. "--output=a.txt" is skipped below for its dash, but its value a.txt is
            // still read.
            const std::string_view value = std::string_view(argument).substr(argument.find('=') + 1);
            for (const std::string_view word : {std::string_view(argument), value}) {
                if (word.starts_with('-')) continue;
                for (const auto& [path, is_named] : meanings_of(command, word)) {
                    const bool is_tree = leads_to_folder(path) && !only_leads_there;
                    // Only what is there counts. Otherwise add() would take a subcommand or any
                    // other plain word for a file that an editing program creates.
                    if (leads_to_file(path) || is_tree) add(path, is_tree ? How::may_change : how, is_named);
                }
            }
            add_names_within(command, argument);
        }
    }

    // "-oFILE", and what stands in code that is given as one argument: sed 'w FILE'
    void add_names_within(const PlainCommand& command, std::string_view argument) {
        const bool is_option = argument.starts_with('-') && !argument.starts_with("--");
        if (!is_option && !argument.contains(' ')) return;
        if (is_option) argument.remove_prefix(std::min<std::size_t>(argument.size(), 2));
        for (std::string_view word : split_words(argument)) {
            constexpr std::string_view around = "\"'();,{}";
            // If a word has only such signs, both searches give npos: min() removes all of it
            // here, and npos + 1 is 0 in the next line. An empty word would mean the folder
            // itself, so it is sorted out below.
            word.remove_prefix(std::min(word.find_first_not_of(around), word.size()));
            word = word.substr(0, word.find_last_not_of(around) + 1);
            const fs::path path = path_in(command.folder, word);
            if (!word.empty() && --names_left_ > 0 && leads_to_file(path)) add(path, How::may_change);
        }
    }

    void add_word(const PlainCommand& command, std::string_view word, How how) {
        for (const auto& [path, is_named] : meanings_of(command, word))
            if (!path.native().starts_with("/dev/")) add(path, how, is_named);
    }

    // ---- Names

    struct Meaning {
        fs::path path;
        bool is_named;
    };

    // The order of the tests matters. A path that exists under exactly this name comes first,
    // since a file name may hold "$" or "*". Loops come before as_pattern(), which would make "$i"
    // mean nothing. A word that cannot be resolved gives an empty list.
    std::vector<Meaning> meanings_of(const PlainCommand& command, std::string_view word) {
        if (word.empty() || --names_left_ <= 0) return {};
        if (command.folder_is_unseen && !word.starts_with('/') && !word.starts_with('~')) return {};
        if (word.ends_with(some_of_it)) return some_of(found_by_search(command, word));
        const fs::path path = path_in(command.folder, word);
        if (name_is_taken(path)) return {{path, true}};
        if (word.starts_with('$')) {
            // In "$f.bak" the variable ends at 2, so the loop is looked up as "f" and the rest is
            // ".bak".
            const auto loop = loops_.find(word.substr(1, end_of_unknown(word) - 1));
            const std::string_view rest = word.substr(end_of_unknown(word));
            if (loop != loops_.end()) return in_each_round(command, loop->second, rest);
            // In a loop without known values, a lone variable is taken for what the last `find`
            // gives, as in `find . | while read f; do rm "$f"; done`.
            if (rest.empty() && search_ && command.in_loop) return some_of(found_by_search(command, word));
        }
        const auto pattern = as_pattern(word);
        if (!pattern) return {};
        if (!is_pattern(*pattern)) return {{path, true}};
        return some_of(files_matching(path_in(command.folder, *pattern), names_left_));
    }

    std::vector<Meaning> in_each_round(const PlainCommand& command, const std::vector<std::string>& values,
                                       std::string_view rest) {
        std::vector<Meaning> all;
        for (const std::string& value : values) {
            // A value that begins with "$" would lead meanings_of() back here, and without end for
            // `for i in $i`. Other values are joined with the rest: a and ".jpg" make a.jpg.
            if (value.starts_with('$')) continue;
            std::ranges::move(meanings_of(command, value + std::string(rest)), std::back_inserter(all));
        }
        return all;
    }

    static std::vector<Meaning> some_of(std::vector<fs::path> paths) {
        std::vector<Meaning> all;
        for (fs::path& path : paths)
            all.push_back({std::move(path), false});
        return all;
    }

    // What `find` tells of itself, without what it would do.
    std::vector<fs::path> found_by_search(const PlainCommand& command, std::string_view word) {
        constexpr std::string_view acts = "-delete -exec… -ok… -print… -fls -fprint… -ls -quit";
        if (!search_ || search_->folder_is_unseen) {
            const fs::path folder = path_in(command.folder, word.substr(0, word.rfind(some_of_it)));
            return leads_to_folder(folder) ? files_in(folder) : std::vector<fs::path>();
        }
        std::vector<std::string> arguments = {"find"};
        // Copying stops before the first action, or asking would itself delete or run something:
        // `find . -name x -delete` is asked as `find . -name x -print0`. Tests behind the cut are
        // lost, so the answer may hold more than the command would take.
        for (const std::string& argument : search_->arguments)
            if (is_listed(argument, acts) || argument.contains('$'))
                break;
            else
                arguments.push_back(argument);
        arguments.push_back("-print0");
        const auto told = run_process({.arguments = std::move(arguments), .folder = search_->folder},
                                      {.limit = patience, .keep_head = 4 << 20, .keep_tail = 0});
        std::vector<fs::path> found;
        if (!told) return found;
        for (const std::string_view name : split(told->output.head, std::string_view("\0", 1)))
            if (!name.empty() && --names_left_ > 0) found.push_back(path_in(search_->folder, name));
        return found;
    }

    std::vector<fs::path> files_in(const fs::path& folder) {
        std::vector<fs::path> files;
        // The budget can fall below zero, and a negative number turned into std::size_t would be a
        // huge limit. Folders are charged as well, though only files are returned.
        const auto entries = entries_below(folder, std::size_t(std::max(names_left_, 0)));
        names_left_ -= int(entries.size());
        std::ranges::copy_if(entries, std::back_inserter(files), leads_to_file);
        return files;
    }

    // One budget for the whole call, spent by words, unpacked files and listed names alike. Once
    // it is used up, further words mean nothing, and the result can be incomplete.
    int names_left_ = 20'000;
    const PlainCommand* search_ = nullptr;                               // the last `find` in it
    std::map<std::string, std::vector<std::string>, std::less<>> loops_; // what they go through
    std::vector<std::pair<fs::path, fs::path>> moved_;                   // where to, and the file
    std::map<fs::path, Found> found_;
};

} // namespace

const std::vector<ChangedPath>& paths_changed_by(const ToolCall& call) {
    // Empty until the first question. After that the same list is returned, even if the disk has
    // changed since, and the reference points into what is kept for the call.
    auto& paths = reading_of(call).changed_paths;
    if (!paths) {
        Reading reading;
        if (!runs_commands(call))
            reading.add_tool(call);
        else if (may_change_something(call))
            reading.add_line(line_of(call).runs());
        paths = reading.take();
    }
    return *paths;
}

} // namespace zizo
