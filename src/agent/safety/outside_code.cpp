/*
 * Finds out whether a command line would run code that came from outside, and where that code came
 * from. A CodeFromOutside object does the whole walk in its constructor: it first notes what the
 * line itself is going to unpack, then follows scripts, programs, imports, settings and build
 * files, and looks up the origin of what they lead to. Origins that may run are passed over, the
 * others are collected as sources. The same walk tells whether Python has to leave out what lies
 * beside the code. Two functions at the end work without it: one finds the origin of what a line
 * takes in, the other the files it writes from its own text.
 */
#include "agent/safety/outside_code.h"

#include "agent/safety/call_reading.h"
#include "agent/safety/commands/program_text.h"
#include "agent/safety/commands/programs.h"
#include "agent/safety/commands/unpacking.h"
#include "agent/shell.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/text.h"
#include "base/text_in_file.h"
#include "net/url.h"
#include "platform/external_programs.h"

#include <algorithm>
#include <map>
#include <set>

namespace zizo {

using namespace std::string_view_literals;

namespace {

// What belongs to a project, and names what its programs are to run.
constexpr std::string_view build_files =
    "Makefile makefile GNUmakefile CMakeLists.txt meson.build SConstruct justfile package.json deno.json "
    "setup.py pyproject.toml tox.ini noxfile.py conftest.py Cargo.toml go.mod build.gradle build.gradle.kts "
    "pom.xml build.xml Rakefile Gemfile mix.exs composer.json Dockerfile compose.yaml docker-compose.yml "
    "requirements.txt";

// Their arguments are text to put out, so an address among them is not fetched.
constexpr std::string_view only_print = "echo printf";

// "https://example.org/a.sh" and "--url=https://example.org", but no sentence that speaks of an address.
std::optional<std::string> address_in(std::string_view word) {
    const std::size_t start = word.starts_with('-') ? word.find('=') + 1 : 0;
    if (!word.substr(start).contains("://")) return std::nullopt;
    const auto url = parse_url(std::string(word.substr(start)));
    // An address on this machine is nothing from outside and counts as none.
    return url && !url->is_this_machine() ? std::optional(url->text) : std::nullopt;
}

// In the code that an interpreter is given.
std::optional<std::string> address_in_code(std::string_view code) {
    const std::size_t start = code.find("http");
    if (start == std::string_view::npos) return std::nullopt;
    code.remove_prefix(start);
    return address_in(code.substr(0, code.find_first_of(" \t\n'\"`)>")));
}

// "curl -o a.sh example.org/a.sh", "aria2c magnet:…": such a program takes much without "https://".
std::optional<std::string> fetched_by(const PlainCommand& command) {
    const auto names = command.operands();
    if (!does(command.program, fetches) || names.empty()) return std::nullopt;
    // The name of the program stands in until something like a host turns up, so a fetch without a
    // readable address still has a source.
    std::string found = command.program;
    for (const std::string& name : names) {
        // parse_url is given a scheme where the word has none, so that "example.org/a.sh" can be
        // read as an address too.
        const auto url = parse_url(name.contains("://") ? name : "http://" + name);
        if (url && url->is_this_machine()) return std::nullopt;
        // Others may belong to an option: a file, or a password, which nobody shall note.
        const bool may_be_host = url && url->host.contains('.') && !url->host.starts_with('.');
        // The first likely host is taken, and a later one replaces it only if it has a slash. With
        // the words "a.sh" and "example.org/a.sh", the first looks like a host because of its dot,
        // and then gives way to the second.
        if (may_be_host && (found == command.program || name.contains('/'))) found = url->text;
    }
    return found;
}

std::optional<std::string> address_named_by(const PlainCommand& command) {
    // A cat that nothing is piped into only passes on files or the text in the line, so addresses
    // there are contents.
    if (is_listed(command.program, only_print) || (command.program == "cat" && command.fed_by.empty()))
        return std::nullopt;
    for (const std::string& argument : command.arguments) {
        if (auto address = address_in(argument)) return address;
        if (runs_other_programs(command.program))
            if (auto address = address_in_code(argument)) return address;
    }
    // An interpreter may get its code through standard input instead of an argument. For other
    // programs the words are read once more, now without asking for "://".
    return runs_other_programs(command.program) ? address_in_code(command.input) : fetched_by(command);
}

bool fetches_project(const PlainCommand& command) {
    // The module counts as well as the program, because a package manager may be started through
    // an interpreter. What such a command brings is marked as allowed to run and never becomes a
    // source.
    return does(command.program, fetches_projects) || does(module_of(command), fetches_projects);
}

// ".hgrc", ".eslintrc.json", "jest.config.js", "Vagrantfile": programs look there by themselves for what to
// do, and much of that is code.
bool is_named_after(std::string_view program, const fs::path& file) {
    std::string name = lower_case(file.filename().string());
    const bool is_hidden = name.starts_with('.');
    // Takes off the dot, if there is one, by using the truth value as a count of 0 or 1.
    name.erase(0, is_hidden);
    // Any name starts with an empty one, so without the first test a command without a program
    // would match every file called "file" or "init".
    if (program.empty() || !name.starts_with(program)) return false;
    name.erase(0, program.size());
    // For "hg", ".hgrc" leaves "rc" and counts. Where nothing is left, only the hidden name
    // counts: ".hg" does, "hg" does not. "jest.config.js" leaves ".config.js", which starts with
    // ".conf".
    return name.empty() ? is_hidden
                        : std::ranges::any_of(split_words("rc file init .conf"),
                                              [&](std::string_view rest) { return name.starts_with(rest); });
}

bool works_on_build_file(const PlainCommand& command) {
    const auto is_build_file = [](const std::string& word) {
        return is_listed(fs::path(word).filename().native(), build_files);
    };
    return std::ranges::any_of(command.arguments, is_build_file) ||
           std::ranges::any_of(command.writes, is_build_file);
}

// By a program that is told nothing of it: "conf.py", ".Rprofile", "Makefile".
bool may_be_looked_for(const fs::path& file) {
    constexpr std::string_view data = ".txt .md .json .xml .log";
    constexpr std::uint64_t enough = 1024;
    const std::string name = file.filename();
    // Has to come before the test of endings, since build files such as CMakeLists.txt and
    // package.json end like mere data.
    if (is_listed(name, build_files)) return true;
    // A hidden name is not taken for data whatever its ending, because settings such as
    // ".eslintrc.json" may name code.
    const bool is_data = !name.starts_with('.') && is_listed(file.extension().native(), data);
    return !is_data && !is_only_data(file) && holds_text(read_file(file, enough).value_or(""));
}

// The walk is over once the constructor returns, and after that the object is only asked for its
// results. It refers to the origins without owning them, so they have to outlive it.
class CodeFromOutside {
public:
    CodeFromOutside(const CommandLine& line, const Origins& origins, bool git_only_looks)
        : origins_(origins), git_only_looks_(git_only_looks) {
        // Has to run before add, because origin_of looks in coming_ for files that are not there
        // yet. If neither a record nor the line tells of anything from outside, there is nothing
        // to find and the walk is spared.
        expect_unpacked(line.commands);
        if (any_is_known()) add(line);
    }
    std::set<std::string> sources;
    bool needs_what_lies_beside = false; // which is the user's or the task's

    bool any_is_known() const { return origins_.are_known() || !coming_.empty(); }
    bool is_a_strangers(const fs::path& file) const {
        const auto arrival = origin_of(file);
        return arrival && !arrival->may_run;
    }

private:
    static constexpr std::size_t most = 2000; // in a folder

    std::optional<Arrival> origin_of(const fs::path& file) const {
        // A file that exists is judged by its record, even if the line is going to unpack
        // something in its place.
        if (coming_.empty() || is_there(file)) return origins_.of(file);
        fs::path place = file.lexically_normal();
        auto coming = coming_.find(place);
        // With "/w/x/" noted, "/w/x/a/b.sh" is looked up as itself, then as "/w/x/a/b.sh/",
        // "/w/x/a/" and "/w/x/", where it is found. The slash at the end keeps a folder that was
        // noted only by its name from answering for all that lies in it.
        for (; coming == coming_.end() && place.has_relative_path(); place = place.parent_path())
            coming = coming_.find(place / "");
        return coming == coming_.end() ? std::nullopt : std::optional(coming->second);
    }

    // What the line unpacks, and then starts, isn't there yet when it is judged.
    void expect_unpacked(const std::vector<PlainCommand>& commands) {
        std::optional<Arrival> fetched;
        for (const PlainCommand& command : commands) {
            if (auto address = address_named_by(command))
                fetched = Arrival{.source = std::move(*address), .may_run = fetches_project(command)};
            if (!unpacks(command)) continue;
            std::optional<Arrival> arrival = fetched;
            // An archive that already has a record is better known by that than by what the line
            // fetched before, so the record replaces it.
            for (const std::string& word : command.arguments)
                if (auto known = origins_.of(path_in(command.started_in, word))) arrival = std::move(known);
            if (!arrival || arrival->may_run) continue;
            const auto files = files_unpacked_by(command);
            // Notes the file and the folders above it up to the first that exists. If a place is
            // noted already, so are those above it, and the loop can stop there. The first entry
            // for a place stays.
            for (const fs::path& file : files)
                for (fs::path place = file.lexically_normal(); !is_there(place); place = place.parent_path())
                    if (!coming_.emplace(place, *arrival).second) break;
            if (files.empty()) // the archive isn't there yet either
                for (const fs::path& folder : destinations_of(command))
                    coming_.emplace(folder / "", *arrival);
        }
    }

    // First come the scripts and what they import, then each command by itself, and last the pairs
    // in which one command prepares or feeds what another one runs.
    void add(const CommandLine& line) {
        for (const fs::path& script : line.scripts) {
            add_script(script);
            constexpr std::uint64_t longest = 64 * 1024;
            const std::string code = read_file(script, longest).value_or("");
            // The text of the script is searched for what it imports, and this is looked for
            // beside the script, wherever the command runs.
            add_imported(read_program_text(code).words, script.parent_path());
        }
        // cat > own.js <<E ... E; node own.js
        for (const PlainCommand& command : line.commands)
            if (!line.scripts.empty() && !command.writes.empty())
                add_imported(read_program_text(command.text() + " " + command.input).words, command.folder);
        for (const PlainCommand& command : line.all())
            add_command(command);
        // printf 'all:\n\tsh install.sh' > Makefile && make
        if (std::ranges::any_of(line.commands, may_run_what_it_finds))
            for (const PlainCommand& command : line.commands)
                if (works_on_build_file(command))
                    add_named_in(command.text() + " " + command.input, command.folder);
        // cat schema.sql | sqlite3 shop.db
        for (const PlainCommand& reader : line.commands)
            if (!reader.fed_by.empty() && may_run_what_it_finds(reader))
                for (const PlainCommand& command : line.commands)
                    if (command.program == reader.fed_by) add_given(command);
    }

    // for f in *.sh; do bash "$f"; done: where a name is made on the way, any script that lies there may be
    // meant.
    void add_script(const fs::path& script) {
        const std::string name = script.filename();
        const bool is_searched = name == some_of_it.substr(1);
        if (!is_searched && name.find_first_of("*?[$`") == std::string::npos) return add_file(script);
        const fs::path folder = script.parent_path();
        for (const fs::path& file : is_searched ? entries_below(folder, most) : entries_in(folder, most))
            if (would_run(file)) add_file(file);
    }

    void add_command(const PlainCommand& command) {
        // A program given by its path is looked up there. One given by name alone has to be
        // searched for.
        if (!command.program_file.empty())
            add_file(path_in(command.folder, command.program_file));
        else
            add_installed(command.program);
        // Git runs code through its hooks and settings, not through its arguments, so the
        // repository is looked at and the other steps are skipped.
        if (command.program == "git") return git_only_looks_ ? void() : add_repository(command.folder);
        if (only_handles_files(command)) return add_run_on_request(command);
        if (const std::string module = module_of(command); !module.empty())
            add_file(command.folder / (module + ".py"));
        if (command.program == "program") add_imported(command.arguments, command.folder);
        // Comes after the returns for git and for programs that only handle files, so it is done
        // only for those that may run code by themselves.
        add_settings(command);
        if (may_run_what_it_finds(command)) {
            // Such a program uses whatever lies in its folder, which may be the user's own, so
            // python_has_to_pass_by has to answer no.
            needs_what_lies_beside = true;
            add_project(command.folder);
            return add_given(command);
        }
        // Here an argument counts only if it has an origin and would run as a program. The part
        // after an equals sign is taken, so "--config=a.sh" is read as "a.sh", and a word without
        // one is read whole.
        for (const std::string_view word : command.arguments)
            if (const fs::path path = path_in(command.folder, word.substr(word.find('=') + 1));
                origin_of(path) && would_run(path))
                add_file(path);
    }

    // Such a program runs code only where an option says so.
    void add_run_on_request(const PlainCommand& command) {
        for (const std::string& file : files_to_run(command))
            add_file(path_in(command.folder, file));
    }

    void add_given(const PlainCommand& command) {
        for (const auto* words : {&command.arguments, &command.reads})
            for (const std::string_view word : *words) {
                // Cuts off the name of an option here too. The file need not look like a program,
                // since the one that reads it runs what it finds: "schema.sql" counts unless it is
                // only data.
                const fs::path path = path_in(command.folder, word.substr(word.find('=') + 1));
                if (leads_to_folder(path))
                    add_project(path);
                else if (origin_of(path) && !is_only_data(path))
                    add_file(path);
            }
    }

    // Its hooks, and whatever its settings name.
    void add_repository(fs::path folder) {
        // Climbs to the folder that holds ".git", or to one that is itself a repository and so
        // holds "HEAD". The root ends the search if there is neither.
        while (!is_there(folder / ".git") && !is_there(folder / "HEAD") && folder.has_relative_path())
            folder = folder.parent_path();
        const fs::path repository = is_there(folder / ".git") ? folder / ".git" : folder;
        // The repository's own folder is looked up too, since its settings may name programs even
        // where it has no hooks.
        add_file(repository);
        for (const fs::path& hook : entries_in(repository / "hooks", most))
            add_file(hook);
    }

    // It may have been put there under another name. These folders count from the next time that the user
    // signs in, and a command line may not wait for that.
    void add_installed(const std::string& program) {
        if (const auto found = program_for_commands(program)) add_file(*found);
        for (const char* folder : {"~/bin", "~/.local/bin"})
            add_file(path_in("/", folder) / program);
    }

    // Of a project that has come from outside, wherever in it the command runs.
    void add_settings(const PlainCommand& command) {
        for (fs::path folder = command.folder;; folder = folder.parent_path()) {
            for (const fs::path& file : entries_in(folder, most))
                if (is_named_after(command.program, file)) add_file(file);
            // The test comes after the folder was read, so the command's own folder is always
            // looked at, and so is the first one above that has no origin. From there on upwards
            // the project has ended.
            if (!origin_of(folder) || !folder.has_relative_path()) return;
        }
    }

    // What the code names lies beside it, or among the packages of a folder above.
    void add_imported(const std::vector<std::string>& words, const fs::path& folder) {
        for (const std::string& name : imported_by(words)) {
            if (is_listed(name, ". ..")) continue;
            // Of "pkg.util" only "pkg" names a file or folder. A name that starts with a dot, such
            // as "./a", is a path and stays whole.
            const std::string module = name.starts_with('.') ? name : name.substr(0, name.find('.'));
            for (const char* ending : {"", ".py", ".js", ".cjs", ".mjs", ".rb", ".lua"})
                if (const fs::path file = folder / (module + ending); is_there(file)) {
                    // A module that is there and is not a stranger's belongs to the user or the
                    // task, and the code would fail without it. Once set, the mark stays set.
                    needs_what_lies_beside = needs_what_lies_beside || !is_a_strangers(file);
                    add_file(file);
                }
            // Node searches the folders upwards for its packages, so the same is done here, with
            // the full name.
            for (fs::path above = folder; above.has_relative_path(); above = above.parent_path())
                add_file(above / "node_modules" / name);
        }
    }

    // It was unpacked there, or the task may have written the build itself, and name a stranger's script in
    // it.
    void add_project(const fs::path& folder) {
        // A folder may be reached through several commands and arguments; it is gone through once.
        if (!projects_.insert(folder).second) return;
        add_unpacked(folder);
        constexpr std::uint64_t longest = 64 * 1024;
        for (const std::string_view name : split_words(build_files)) {
            add_file(folder / name);
            add_named_in(read_file(folder / name, longest).value_or(""), folder);
        }
    }

    // Wherever in it the command runs. Pictures and tables alone are no project.
    void add_unpacked(fs::path folder) {
        // Goes up as long as the folder above has an origin, so that a command in a subfolder is
        // judged by the whole of what was unpacked.
        while (folder.has_relative_path() && origin_of(folder.parent_path()))
            folder = folder.parent_path();
        const bool has_own_folder = origin_of(folder).has_value();
        // Different folders may lead up to the same one, hence a set apart from projects_. A
        // folder without an origin is searched only if everything in it looks unpacked.
        if (!searched_.insert(folder).second || (!has_own_folder && !is_unpacked_into(folder))) return;
        // With an origin of its own the folder is searched in depth, otherwise only its direct
        // entries are. A source that is already known is skipped before may_be_looked_for, which
        // would have to read the file.
        for (const auto& file : has_own_folder ? entries_below(folder, most) : entries_in(folder, most))
            if (const auto arrival = origin_of(file); arrival && !sources.contains(arrival->source) &&
                                                      !leads_to_folder(file) && may_be_looked_for(file))
                add_source(*arrival);
    }

    // Single files that were downloaded lie in many folders.
    bool is_unpacked_into(const fs::path& folder) {
        const auto entries = entries_in(folder, most);
        // An empty folder passes the first test, as all_of holds for nothing, but fails the
        // second, which asks for at least one folder.
        return std::ranges::all_of(entries, [&](auto& entry) { return origin_of(entry).has_value(); }) &&
               std::ranges::any_of(entries, [](auto& entry) { return leads_to_folder(entry); });
    }

    void add_named_in(std::string text, const fs::path& folder) {
        // Turns the signs that may touch a file name into blanks: "SH=a.sh;" becomes the words
        // "SH" and "a.sh". The text is taken by value because it is changed here.
        std::ranges::replace_if(text, [](char sign) { return "\"'`;&|()=:,\\"sv.contains(sign); }, ' ');
        for (const std::string_view word : split_words(text))
            if (const auto arrival = origin_of(folder / word); arrival && would_run(folder / word))
                add_source(*arrival);
    }

    void add_file(const fs::path& file) {
        if (const auto arrival = origin_of(file)) add_source(*arrival);
    }

    void add_source(const Arrival& arrival) {
        // The one place where sources are added, so an arrival that may run is kept out whichever
        // way it was found.
        if (!arrival.may_run) sources.insert(arrival.source);
    }

    const Origins& origins_;
    const bool git_only_looks_; // with settings that keep it from running anything
    std::set<fs::path> projects_, searched_;
    std::map<fs::path, Arrival> coming_; // a folder with all that will lie there ends in "/"
};

} // namespace

std::vector<std::string> sources_of_code_in(const ToolCall& call, const Origins& origins) {
    if (!runs_commands(call)) return {};
    // If the call can't change anything, git is taken to run only with settings that keep its
    // hooks still, and the repository is left out. The set behind the result makes it sorted and
    // free of duplicates.
    const CodeFromOutside code(line_of(call).runs(), origins, !may_change_something(call));
    return {code.sources.begin(), code.sources.end()};
}

bool python_has_to_pass_by(const ReadLine& read, const Origins& origins) {
    if (read.is_read_only()) return false;
    const CommandLine& line = read.runs();
    // Git's repository is skipped here, which makes no difference: it would add only to the
    // sources, and those are not asked for.
    const CodeFromOutside code(line, origins, true);
    // If the code needs a module from its own folder, or may use what it finds there, passing by
    // that folder would break it.
    if (code.needs_what_lies_beside || !code.any_is_known()) return false;
    std::set<fs::path> folders;
    for (const PlainCommand& command : line.all())
        folders.insert(command.folder);
    // Python looks for modules beside the script first, which need not be the folder that the
    // command runs in.
    for (const fs::path& script : line.scripts)
        folders.insert(script.parent_path());
    // One file from a stranger is enough, even if the code doesn't name it, as its name may be
    // that of a module that Python loads.
    return std::ranges::any_of(folders, [&](const fs::path& folder) {
        return code.is_a_strangers(folder) ||
               std::ranges::any_of(entries_in(folder, 2000),
                                   [&](const fs::path& file) { return code.is_a_strangers(file); });
    });
}

std::optional<Arrival> arrival_by_command(const CommandLine& line, const Origins& origins) {
    std::optional<Arrival> found;
    const auto add = [&](std::optional<Arrival> arrival) {
        // The first arrival found stays, unless it may run and a later one is found. Any later one
        // then takes its place, so one that may not run is never replaced.
        if (arrival && (!found || found->may_run)) found = std::move(arrival);
    };
    for (const PlainCommand& command : line.all()) {
        if (auto address = address_named_by(command))
            add(Arrival{.source = std::move(*address), .may_run = fetches_project(command)});
        // Files that the line reads pass on their origin: with a record for "a.sh", "cp a.sh b.sh"
        // gives the arrival of "a.sh".
        for (const auto* words : {&command.arguments, &command.reads})
            for (const std::string& word : *words)
                add(origins.of(path_in(command.folder, word)));
    }
    return found;
}

std::vector<fs::path> files_written_in(const CommandLine& line) {
    std::vector<fs::path> files;
    // Counts only where the text stands in the line itself: with echo and printf in the arguments,
    // with cat in the input it is given there. "cat a > b" has no such input and is left out.
    for (const PlainCommand& command : line.commands)
        if (is_listed(command.program, only_print) || (command.program == "cat" && !command.input.empty()))
            for (const std::string& file : command.writes)
                files.push_back(path_in(command.folder, file));
    return files;
}

} // namespace zizo
