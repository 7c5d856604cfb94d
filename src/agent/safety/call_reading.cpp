/*
 * Works out what a tool call would touch before it runs: its command line, and every name, path
 * and folder tree that its arguments may stand for. reading_of() makes one reading per call on
 * first demand and stores it in the call; line_of() and other_names() both go through it, the
 * latter filling in its part when first asked. A Collector gathers the names, from the parsed
 * commands where the tool is known and by the look of the values where it isn't. note_typed()
 * replaces the stored reading for lines typed into something already running. The closing
 * functions judge from the effect of the tool and the parsed line whether anything may change.
 */
#include "agent/safety/call_reading.h"

#include "agent/safety/commands/programs.h"
#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/file_names.h"
#include "base/text.h"

#include <algorithm>
#include <climits>
#include <set>

namespace zizo {

namespace {

using Names = std::string_view[];

std::string text_argument(const ToolCall& call, std::string_view key) {
    return text_member(call.args, key).value_or("");
}

// {"command": "rm", "args": ["-rf", "a b"]}: a list has each word by itself.
std::vector<std::string> words_in(const Json& value) {
    // A single text is taken as a command line and left as written, while the words of a list are
    // each made into one shell word, so that "a b" is still one argument after joining. Items that
    // aren't text are left out. An empty result tells lines_for_a_shell() to look inside the value
    // instead.
    if (value.is_string()) return {value.get<std::string>()};
    std::vector<std::string> words;
    if (!value.is_array()) return words;
    for (const Json& word : value)
        if (const auto* text = word.get_ptr<const std::string*>()) words.push_back(as_one_word(*text));
    return words;
}

// For a browser, where a text may stand in what would be a command's quotes.
bool is_javascript(std::string_view text) {
    static constexpr Names signs = {"=>", "const ", "document.", "window.", "return "};
    return std::ranges::any_of(signs, [&](std::string_view sign) { return text.contains(sign); });
}

// A sentence is none.
bool may_be_relative(std::string_view text) {
    if (is_blank(text) || text.size() >= PATH_MAX || text.contains('\n')) return false;
    // "notes.txt" has no space and passes, "my notes.txt" passes by its ending, "read this please"
    // fails. An ending must be longer than its dot, or "All is done." would count as a file.
    return !text.contains(' ') || text.contains('/') || fs::path(text).extension().string().size() > 1;
}

// Whether the command takes the whole of a folder that it is given.
bool works_on_trees(const PlainCommand& command) {
    // tar also takes its switches without a dash, but only as the first argument: "tar czf out.tgz
    // data" creates, "tar xf out.tgz" doesn't.
    if (command.program == "tar")
        return command.has_switch("c", "--create") ||
               (!command.arguments.empty() && !command.arguments[0].starts_with('-') &&
                command.arguments[0].contains('c'));
    return does(command.program, takes_folders) ||
           (does(command.program, takes_folders_with_r) && command.has_switch("rR", "--recursive")) ||
           (command.program == "cp" && command.has_switch("a", "--archive"));
}

// A folder whose name only shows itself later may be any: "~/$name/key.env".
fs::path with_any_unknown_folder(const fs::path& path) {
    fs::path pattern;
    for (const fs::path& name : path.parent_path())
        pattern /= name.native().find_first_of("$`") == std::string::npos ? name : "*";
    return path.has_filename() ? pattern / path.filename() : path;
}

// Gathers everything for one call. Paths and words already met are skipped, and one budget for
// wildcards is shared by all commands of the call, so a Collector must not be used for a second
// one.
class Collector {
public:
    OtherNames found;

    void add_path(const fs::path& path) {
        // Compares the spelling, not the file: two spellings of one file are both kept, as rules
        // may be written for either.
        if (path.empty() || !seen_.insert(path.native()).second) return;
        add_file(path);
        // Where links lead somewhere else, the path as written and the one it leads to are both
        // kept.
        if (const fs::path real = real_path(path); real != path) add_file(real);
    }

    void add_address(std::string_view address) {
        // As a browser reads it: "http:\\ｅvil.com" and "http://%65vil.com" are one address.
        std::string read = replace_all(fold_look_alikes(percent_decode(address)), "\\", "/");
        // The letters are compared as unsigned, since the bytes of non-ASCII text may be negative
        // as plain char and would be erased along with the spaces.
        std::erase_if(read, [](unsigned char letter) { return letter <= ' '; });
        // The cleaned text only decides whether it is a file. The path comes from the address as
        // given, because the cleaning has removed spaces and turned backslashes, which a file name
        // may contain.
        if (read.starts_with("file:")) add_path(resolve_agent_path(trim(address)));
        found.names.push_back(std::move(read));
    }

    void add_command(const ReadLine& line) {
        for (const PlainCommand& command : line.runs().all()) {
            // A command that runs somewhere other than where the line started has touched that
            // folder too, as after "cd /data && ls".
            if (command.folder != line.folder()) add_path(command.folder);
            add_plain_command(command);
        }
    }

    // Arguments that nobody has told us the meaning of, and the folders in which they may name something.
    void add_values(const Json& value, const std::vector<fs::path>& folders = {}) {
        // Goes into lists and objects alike, and looks at the values only, not at the keys of an
        // object.
        if (value.is_structured())
            for (const Json& member : value)
                add_values(member, folders);
        if (!value.is_string()) return;
        // The first test that fits decides: JSON, address, path from "/" or "~", then a relative
        // name. A text that starts with a bracket but doesn't parse goes on to the later tests. A
        // relative name is tried in each folder: "x/../n.txt" with /a and /b gives /a/n.txt and
        // /b/n.txt, and without folders it adds nothing.
        const auto& text = value.get_ref<const std::string&>();
        // A list may come as text.
        if (const auto inner = text.starts_with('[') || text.starts_with('{') ? parse_json(text) : fail(""))
            add_values(*inner, folders);
        else if (text.contains("://"))
            add_address(text);
        else if (text.starts_with('/') || text.starts_with('~'))
            add_path(resolve_agent_path(text));
        else if (may_be_relative(text))
            for (const fs::path& folder : folders)
                add_path((folder / text).lexically_normal());
    }

private:
    void add_plain_command(const PlainCommand& command) {
        found.names.push_back(command.text());
        add_word(command.program_file, command.folder);
        for (const auto* words : {&command.arguments, &command.reads, &command.writes})
            for (const std::string& word : *words)
                add_word(word, command.folder);
        add_trees(command);
    }

    // Finds the folders that a command takes with all their contents. A file name alone wouldn't
    // show that "rm -r /data" reaches what lies below /data.
    void add_trees(const PlainCommand& command) {
        constexpr std::string_view searches = "grep egrep rgrep rg ag";
        std::vector<std::string> operands = command.operands();
        if (const auto transfer = read_transfer(command)) {
            // For a transfer only the sources are operands, or the target would count as a folder
            // that is taken. Each file is also added under its name in the target, since that is
            // the path it will be written to.
            operands = transfer->files;
            for (const std::string& file : operands)
                add_path(path_in(command.folder, transfer->target) / fs::path(file).filename());
        }
        // What is looked for comes first, and without a folder they look where they are.
        if (is_listed(command.program, searches) && !operands.empty() &&
            !command.has_switch("ef", "--regexp")) {
            // In "grep -r key" the only operand is the pattern; with it gone, "." stands for the
            // folder of the command. If -e, -f or --regexp gives the pattern, the first operand is
            // already a place to search and stays. A command fed by another one reads its input,
            // so it gets no ".".
            operands.erase(operands.begin());
            if (operands.empty() && command.fed_by.empty()) operands.push_back(".");
        }
        const bool takes_all = works_on_trees(command);
        for (std::string_view operand : operands) {
            // The suffix marks an operand of which only a part is taken. It counts as a tree even
            // for a program that doesn't take whole folders, and if nothing is left after cutting
            // it, the folder is "/".
            const bool takes_some = operand.ends_with(some_of_it);
            if (takes_some) operand.remove_suffix(some_of_it.size());
            if (!takes_all && !takes_some) continue;
            for (const fs::path& path : meanings_of(operand.empty() ? "/" : operand, command.folder))
                found.trees.push_back(real_path(path) / "");
        }
    }

    // The path that a word is, and those that the shell may make of it.
    std::vector<fs::path> meanings_of(std::string_view word, const fs::path& folder) {
        // Returns the literal path last, after what its wildcards match. Only an empty or overlong
        // word gives nothing, so a file that doesn't exist yet is still reported.
        if (word.empty() || word.size() >= PATH_MAX) return {};
        const fs::path path = path_in(folder, word), pattern = with_any_unknown_folder(path);
        auto meanings =
            is_pattern(pattern.native()) ? files_matching(pattern, names_left_) : std::vector<fs::path>();
        // To follow a path costs more than to read a name.
        names_left_ -= 5 * int(meanings.size());
        // Each match costs 5, so 20,000 matches use up the 100,000 by themselves. The matches at
        // hand are then dropped and the flag is set, which a reader of the result has to heed. The
        // budget doesn't refill: later words get their literal path only.
        if (names_left_ <= 0) {
            found.are_too_many = true;
            meanings.clear();
        }
        meanings.push_back(path);
        return meanings;
    }

    void add_file(const fs::path& path) {
        found.paths.push_back(path.lexically_normal());
        // What covers all that lies in a folder covers the folder too.
        if (path.has_filename() && leads_to_folder(path)) found.paths.push_back(path.lexically_normal() / "");
    }

    // "FILE", "@FILE", "-oFILE", "--output=FILE", "f=@FILE" and "FOLDER:/data"
    void add_word(std::string_view word, const fs::path& folder) {
        if (word.contains("://")) return add_address(word);
        // The zero byte can't occur in a path, so a folder and word never look like another pair
        // or like an entry of add_path(). The folder belongs to the key because the same word
        // names another file elsewhere.
        if (word.size() >= PATH_MAX || !seen_.insert(folder.native() + '\0' + std::string(word)).second)
            return;
        // Cuts "@FILE" to "FILE" and "-o/tmp/x" to "/tmp/x". A switch without "/" or "~", such as
        // "-rf", is cut to nothing, which meanings_of() ignores.
        const auto add_piece = [&](std::string_view piece) {
            if (piece.starts_with('@')) piece.remove_prefix(1);
            if (piece.starts_with('-'))
                piece.remove_prefix(std::min(piece.find_first_of("/~"), piece.size()));
            for (const fs::path& path : meanings_of(piece, folder))
                add_path(path);
        };
        if (!word.starts_with("--")) add_piece(word);
        // Tries each part, as any may be a file: "a=b:c" gives the whole word, then "a", "b" and
        // "c". For "--output=FILE" the whole is skipped above, "--output" is cut to nothing, and
        // "FILE" is added as the last part.
        for (std::size_t end; (end = word.find_first_of("=:,")) != std::string_view::npos;) {
            add_piece(word.substr(0, end));
            word.remove_prefix(end + 1);
            if (word.find_first_of("=:,") == std::string_view::npos) add_piece(word);
        }
    }

    int names_left_ = 100'000;
    std::set<std::string> seen_; // paths, and words behind their folder
};

fs::path folder_of(const ToolCall& call) {
    const std::string written = text_argument(call, "cwd");
    return is_blank(written) ? agent_scratch_dir() : resolve_agent_path(written);
}

// What a desktop may run when it opens the starter (a ".desktop" file) that a call names.
std::string command_of_starter(const ToolCall& call) {
    if (call.name != "open_app" && call.name != "open_url") return "";
    const std::string target(trim(text_argument(call, call.name == "open_app" ? "target" : "url")));
    const fs::path file = resolve_agent_path(target);
    // Asks for the ending of the file behind all links, so a link with a harmless-looking name
    // still counts as a starter.
    if (real_path(file).extension() != ".desktop") return "";
    constexpr std::uint64_t longest = 64 * 1024;
    std::string commands;
    const std::string text = read_file(file, longest).value_or("");
    // Takes every line that begins with "Exec", not just the first, since a starter can hold
    // several actions. "Exec=/bin/x %u" gives "/bin/x %u"; without a "=" the min() leads to the
    // end of the line and gives an empty text. The lines are views into "text", which has to
    // outlive the loop.
    for (const std::string_view line : split_lines(text))
        if (line.starts_with("Exec"))
            commands.append(trim(line.substr(std::min(line.find('='), line.size() - 1) + 1))).append("\n");
    return commands;
}

OtherNames collect_names(const ToolCall& call) {
    Collector collector;
    // The argument names of such a tool carry no known meaning, so its values are judged by their
    // look alone and nothing below applies.
    if (call.tool->effect == Effect::unknown) {
        collector.add_values(call.args, call.tool->folders);
        return std::move(collector.found);
    }
    for (const std::string& written : call.paths())
        collector.add_path(with_ending(resolve_agent_path(written), call.tool->ending));
    if (const std::string url = text_argument(call, "url"); !url.empty()) collector.add_address(url);
    if (const Json* urls = member(call.args, "urls")) collector.add_values(*urls);
    // Also right for calls that run no command: the line is then that of an opened starter, or
    // empty.
    const ReadLine& line = line_of(call);
    collector.add_command(line);
    if (runs_commands(call)) {
        if (!text_argument(call, "cwd").empty()) collector.add_path(line.folder()); // a job's, too
        collector.found.are_of_a_command = true;
    }
    // A target may be a program with arguments or a file, so it is read both ways.
    if (const std::string target = text_argument(call, "target"); !target.empty()) {
        collector.add_command({target, agent_scratch_dir()});
        collector.add_path(resolve_agent_path(target));
    }
    return std::move(collector.found);
}

} // namespace

bool runs_commands(const ToolCall& call) {
    return call.tool->effect == Effect::command || call.tool->effect == Effect::process;
}

fs::path call_folder(const ToolCall& call) { return line_of(call).folder(); }

std::vector<std::string> lines_for_a_shell(const Json& args) {
    // Built once from the other names that run_command accepts for its command, plus "command" and
    // "code". Argument names are put in lower case before the comparison, so the entries must be
    // in lower case too.
    static const auto names = [] {
        auto all = tool_record("run_command").aliases.at("command");
        all.insert(all.end(), {"command", "code"});
        return all;
    }();
    std::vector<std::string> lines;
    const auto add_inner = [&](const Json& value) {
        std::ranges::move(lines_for_a_shell(value), std::back_inserter(lines));
    };
    if (args.is_string()) { // where a server takes any object, the model writes it as text
        const auto& text = args.get_ref<const std::string&>();
        if (const auto object = text.starts_with('{') ? parse_json(text) : fail("")) add_inner(*object);
    }
    if (!args.is_structured()) return lines;
    for (const auto& [name, value] : args.items()) {
        auto words =
            std::ranges::count(names, lower_case(name)) > 0 ? words_in(value) : std::vector<std::string>();
        // Reached when the name isn't that of a command, or when its value holds no text, like an
        // object under "command". The search then goes on inside the value.
        if (words.empty()) {
            add_inner(value);
            continue;
        }
        std::ranges::move(words_in(list_member(args, "args")), std::back_inserter(words));
        const std::string line = join(words, " ");
        // In JavaScript a backtick opens a template string, but a shell would run what stands
        // between two of them. Turned into plain quotes, the text isn't read as a command.
        lines.push_back(is_javascript(line) ? replace_all(line, "`", "'") : line);
    }
    return lines;
}

// The reference stays good only as long as the reading does; note_typed() puts a new one in its
// place.
const OtherNames& other_names(const ToolCall& call) {
    auto& names = reading_of(call).names;
    if (!names) names = collect_names(call);
    return *names;
}

// The first question fixes the answer: arguments changed afterwards aren't read again. So whoever
// changes a call must do it before anything here looks at it.
CallReading& reading_of(const ToolCall& call) {
    if (!call.reading) {
        std::string line = runs_commands(call) ? call.subject() : command_of_starter(call);
        call.reading = std::make_shared<CallReading>(std::make_shared<ReadLine>(
            std::move(line), folder_of(call), parse_shell_kind(text_argument(call, "shell"))));
    }
    return *call.reading;
}

const ReadLine& line_of(const ToolCall& call) { return *reading_of(call).line; }

// Replaces the whole reading, so names and changed paths worked out earlier go with it and are
// collected anew from the typed line.
void note_typed(const ToolCall& call, std::string line, std::filesystem::path folder, TypedInto into) {
    call.reading =
        std::make_shared<CallReading>(std::make_shared<ReadLine>(std::move(line), std::move(folder)), into);
}

// The folder goes into the arguments as well as into the reading, because collect_names() looks
// for "cwd" before it adds the folder of the line.
ToolCall typed_line(const std::string& line, TypedInto into, const fs::path& folder) {
    ToolCall call{"job_write", {{"input", line}, {"cwd", folder.string()}}};
    note_typed(call, line, resolve_agent_path(folder.string()), into);
    return call;
}

bool may_change_something(const ToolCall& call) {
    // For all but commands this relies on the order of the Effect values: whatever comes after
    // "own" counts as changing. A new value has to be put on the proper side of it.
    return call.tool->effect == Effect::command ? !line_of(call).is_read_only()
                                                : call.tool->effect > Effect::own;
}

// Output sent to /dev/null is lost and changes nothing, so "ls > /dev/null" isn't held to write.
bool does_more_than_look(const PlainCommand& command) {
    const auto is_kept = [](const std::string& file) { return file != "/dev/null"; };
    return std::ranges::any_of(command.writes, is_kept) || !only_looks(command);
}

bool does_more_than_look(const ToolCall& call) {
    if (call.tool->effect != Effect::command) return call.tool->effect != Effect::none;
    const auto does_more = [](const PlainCommand& command) { return does_more_than_look(command); };
    const ReadLine& line = line_of(call);
    // Anything that can't be fully seen counts as doing more: code that isn't visible, a line in
    // which no command was found, or commands inside scripts. Only a line known to be read-only
    // gets past these tests.
    return !line.is_read_only() &&
           (line.runs().runs_unseen_code || line.runs().commands.empty() ||
            std::ranges::any_of(line.runs().commands, does_more) || !line.runs().in_scripts.empty());
}

} // namespace zizo
