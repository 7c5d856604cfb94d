/*
 * Derives from a tool call the text that it is about, and all names, paths and folders that it may
 * touch. call_subject() picks the argument that describes the call, while other_names() feeds
 * paths, addresses and command lines to a Collector. That reads each command line, splits its
 * words into possible files, follows links and expands wildcards on the disk. Calls to tools of an
 * MCP server take another way in both functions, because nothing is known of their arguments. No
 * result is stored, so each question reads the arguments and the disk again.
 */
#include "agent/safety/call_subjects.h"

#include "agent/safety/command_line.h"
#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/files.h"
#include "base/text.h"

#include <algorithm>
#include <fnmatch.h>
#include <iterator>
#include <span>

namespace zizo {

namespace fs = std::filesystem;

namespace {

using Names = std::string_view[];

std::string text_argument(const ToolCall& call, std::string_view key) {
    return text_member(call.args, key).value_or("");
}

// An empty result means that the tool takes no command line; callers test for that before they use
// it as a key.
std::string_view command_argument(std::string_view tool) {
    if (tool == "run_command" || tool == "job_start") return "command";
    return tool == "job_write" ? "input" : "";
}

// "file:/a", "file:///a" and "file://localhost/a"
fs::path file_of_address(const std::string& address) {
    const std::size_t rest = std::string_view("file:").size();
    const std::size_t path = address.find('/', address.substr(rest, 2) == "//" ? rest + 2 : rest);
    return path == std::string::npos ? fs::path() : fs::path(address.substr(path));
}

// Whether the command takes the whole of a folder that it is given.
bool works_on_trees(const PlainCommand& command) {
    static constexpr Names always = {"mv", "rsync", "zip", "rg"};
    static constexpr Names with_switch = {"rm", "cp", "grep", "scp", "chmod", "chown", "chgrp"};
    // The letters may stand anywhere in a group of short switches, so "-rf" and "-fr" both count.
    // The two long forms count whichever letters are asked for.
    const auto has_switch = [&](std::string_view letters) {
        return std::ranges::any_of(command.arguments, [&](std::string_view argument) {
            return argument == "--recursive" || argument == "--archive" ||
                   (argument.starts_with('-') && !argument.starts_with("--") &&
                    argument.find_first_of(letters) != std::string_view::npos);
        });
    };
    // tar takes its switches with or without a dash, so the start of the first argument is
    // searched for a "c": "czf" and "-czf" fit, "xzf" doesn't.
    if (command.program == "tar")
        return !command.arguments.empty() &&
               (command.arguments[0] == "--create" || command.arguments[0].substr(0, 6).contains('c'));
    return is_one_of(command.program, always) ||
           (is_one_of(command.program, with_switch) && has_switch("rRa"));
}

// Collects for one call. The same path may be added more than once, as nothing here filters out
// repeats.
class Collector {
public:
    OtherNames found;

    void add_path(const fs::path& path) {
        add_file(path);
        std::error_code unknown;
        // weakly_canonical() follows links as far as the path exists and keeps the rest, so a file
        // still to be created is covered too. If it fails, the path as written has already been
        // added.
        if (const fs::path real = fs::weakly_canonical(path, unknown); !unknown && real != path)
            add_file(real);
    }

    void add_address(std::string_view address) {
        // As a browser reads it: "http:\\ｅvil.com" and "http://%65vil.com" are one address.
        std::string read = replace_all(fold_look_alikes(percent_decode(address)), "\\", "/");
        std::erase_if(read, [](unsigned char letter) { return letter <= ' '; });
        // The path is taken from the decoded address and not from the cleaned text, where spaces
        // are gone and backslashes turned, either of which could belong to a file name.
        if (read.starts_with("file:")) add_path(file_of_address(percent_decode(trim(address))));
        found.names.push_back(std::move(read));
    }

    void add_command(std::string_view line, const fs::path& folder) {
        const CommandLine read = read_command_line(line, folder);
        // Commands found inside scripts are treated like those on the line itself, so wrapping a
        // command in "sh -c" doesn't hide its files.
        for (const auto* commands : {&read.commands, &read.in_scripts})
            for (const PlainCommand& command : *commands) {
                if (command.folder != folder) add_path(command.folder);
                add_plain_command(command);
            }
    }

    // Arguments that nobody has told us the meaning of.
    void add_values(const Json& value) {
        if (value.is_string()) {
            const auto& text = value.get_ref<const std::string&>();
            // Only texts that clearly name a place are used. A relative name is passed over,
            // because it isn't known in which folder such a tool would look for it.
            if (text.contains("://"))
                add_address(text);
            else if (text.starts_with('/') || text.starts_with('~'))
                add_path(resolve_agent_path(text));
        } else if (value.is_structured()) {
            for (const Json& member : value)
                add_values(member);
        }
    }

private:
    void add_plain_command(const PlainCommand& command) {
        found.names.push_back(command.text());
        for (const auto* words : {&command.arguments, &command.reads, &command.writes})
            for (const std::string& word : *words)
                add_word(word, command.folder);
        add_trees(command);
    }

    void add_trees(const PlainCommand& command) {
        static constexpr Names with_destination = {"mv", "cp", "rsync", "scp"};
        static constexpr std::string_view some_of_it = "/…"; // what `find` hands on
        std::vector<std::string> operands;
        std::ranges::copy_if(command.arguments, std::back_inserter(operands),
                             [](const std::string& argument) { return !argument.starts_with('-'); });
        // The last operand is where things go, so it isn't taken: "mv a b /dst" leaves a and b.
        // With a single operand there is no destination to drop.
        if (is_one_of(command.program, with_destination) && operands.size() > 1) operands.pop_back();
        const bool takes_all = works_on_trees(command),
                   removes = command.program == "rm" || command.program == "mv";
        for (std::string_view operand : operands) {
            const bool takes_some = operand.ends_with(some_of_it);
            if (takes_some) operand.remove_suffix(some_of_it.size());
            // An operand that was nothing but the suffix stood for the contents of the root, hence
            // "/". The empty name at the end adds a slash, which marks the path as a folder.
            const fs::path path = path_in(command.folder, operand.empty() ? "/" : operand) / "";
            if (takes_all || takes_some) found.trees.push_back(path);
            // Independent of the test above: "rm notes" without a recursive switch lists the path
            // as removed but not as a tree. With the suffix only some of the contents go, so the
            // folder itself isn't listed.
            if (removes && !takes_some) found.removed.push_back(path);
        }
    }

    // What the shell would make of "~/sec*/key.env".
    void add_matches(const fs::path& folder, std::span<const std::string> names, int& left) {
        // Every name has been matched, so the folder built up so far is a complete result.
        if (names.empty()) return add_path(folder);
        if (names[0].find_first_of("*?[") == std::string::npos)
            return add_matches(folder / names[0], names.subspan(1), left);
        std::error_code unreadable;
        for (fs::directory_iterator entry(folder, unreadable), end; !unreadable && entry != end && left > 0;
             entry.increment(unreadable), --left)
            if (fnmatch(names[0].c_str(), entry->path().filename().c_str(), FNM_PERIOD) == 0)
                add_matches(entry->path(), names.subspan(1), left);
    }

    void add_file(const fs::path& path) {
        found.paths.push_back(path.lexically_normal());
        std::error_code unknown;
        // What covers all that lies in a folder covers the folder too.
        if (path.has_filename() && fs::is_directory(path, unknown))
            found.paths.push_back(path.lexically_normal() / "");
    }

    // "--output=FILE", "FILE" and "@FILE"
    void add_word(std::string_view word, const fs::path& folder) {
        if (word.contains("://")) return add_address(word);
        // A switch names a file only behind its "=", so "-v" is dropped and "--output=a.txt" goes
        // on as "a.txt". "if=" and "of=" are the way dd names its input and output.
        if (word.starts_with('-') || word.starts_with("if=") || word.starts_with("of=")) {
            const std::size_t value = word.find('=');
            if (value == std::string_view::npos) return;
            word.remove_prefix(value + 1);
        }
        if (word.starts_with('@')) word.remove_prefix(1);
        // Also ends the recursion below when nothing follows the last separator, as in "data:".
        if (word.empty() || word.size() >= 4096) return;
        const fs::path path = path_in(folder, word);
        add_path(path);
        if (word.find_first_of("*?[") != std::string_view::npos) {
            // The first element of an absolute path is its root, which is left out because the
            // walk already starts there.
            const std::vector<std::string> names(std::next(path.begin()), path.end());
            int most_looked_at = 2000;
            add_matches(path.root_path(), names, most_looked_at);
        }
        // "f=@FILE" and "FOLDER:/data"
        if (const std::size_t part = word.find_first_of("=:,"); part != std::string_view::npos) {
            if (part > 0) add_path(path_in(folder, word.substr(0, part)));
            // The rest is treated as a word of its own, so "a=b:c" gives the whole, "a", "b:c",
            // "b" and "c". In "f=@FILE" the rest is "@FILE", from which the next round removes the
            // "@".
            add_word(word.substr(part + 1), folder);
        }
    }
};

} // namespace

std::string call_subject(const ToolCall& call, ToolOrigin origin) {
    static constexpr Names with_path = {"read_file",       "write_file",       "edit_file",
                                        "delete_file",     "undo_edit",        "list_directory",
                                        "create_document", "inspect_workspace"};
    static constexpr Names with_url = {"open_url", "web_fetch", "watch_video"};
    // Comes first, because a server's tool may bear the name of a built-in one while its arguments
    // mean something else.
    if (origin == ToolOrigin::mcp_server) return call.name;
    if (const auto key = command_argument(call.name); !key.empty()) return text_argument(call, key);
    if (is_one_of(call.name, with_path)) return text_argument(call, "path");
    if (is_one_of(call.name, with_url)) return text_argument(call, "url");
    if (call.name == "open_app") return text_argument(call, "target");
    // Both parts are given so that a rule can look at the source and at the place where it is
    // saved. The space is there even if one is missing, so this subject is never empty.
    if (call.name == "download_file") return text_argument(call, "url") + " " + text_argument(call, "path");
    return "";
}

fs::path call_folder(const ToolCall& call) {
    const std::string written = text_argument(call, "cwd");
    return is_blank(written) ? agent_scratch_dir() : resolve_agent_path(written);
}

std::string command_of_starter(const ToolCall& call) {
    if (call.name != "open_app" && call.name != "open_url") return "";
    const std::string target(trim(text_argument(call, call.name == "open_app" ? "target" : "url")));
    // An address is decoded before its path is cut out, since "%20" in it stands for a space on
    // the disk. Anything else is taken as a path.
    const fs::path file = lower_case(target).starts_with("file:") ? file_of_address(percent_decode(target))
                                                                  : resolve_agent_path(target);
    std::error_code unknown;
    // The ending is that of the file which links lead to, so a link under another name is
    // recognised too.
    if (fs::weakly_canonical(file, unknown).extension() != ".desktop") return "";
    constexpr std::uint64_t longest = 64 * 1024;
    std::string commands;
    const std::string text = read_file(file, longest).value_or("");
    // Each line that begins with "Exec" adds a command. "Exec=/bin/x" gives "/bin/x"; where "=" is
    // missing, the min() points to the last letter and the rest is empty. An unreadable file has
    // no lines and gives an empty text.
    for (const std::string_view line : split_lines(text))
        if (line.starts_with("Exec"))
            commands.append(trim(line.substr(std::min(line.find('='), line.size() - 1) + 1))).append("\n");
    return commands;
}

OtherNames other_names(const ToolCall& call, ToolOrigin origin) {
    Collector collector;
    // Names such as "path" or "url" can't be relied on here, so every value is judged by its look
    // and the steps below are skipped.
    if (origin == ToolOrigin::mcp_server) {
        collector.add_values(call.args);
        return std::move(collector.found);
    }
    // Tried for every built-in tool whatever its name, so a tool that starts to use one of these
    // arguments is covered without a change here.
    for (const char* key : {"path", "folder", "root", "cwd"})
        if (const std::string path = text_argument(call, key); !is_blank(path))
            collector.add_path(resolve_agent_path(path));
    if (const std::string url = text_argument(call, "url"); !url.empty()) collector.add_address(url);
    if (const Json* urls = member(call.args, "urls")) collector.add_values(*urls);
    if (const auto key = command_argument(call.name); !key.empty())
        collector.add_command(text_argument(call, key), call_folder(call));
    // What is to be opened may be a command with arguments or a file, so both readings are added.
    if (const std::string target = text_argument(call, "target"); !target.empty()) {
        collector.add_command(target, agent_scratch_dir());
        collector.add_path(resolve_agent_path(target));
    }
    // Opening a starter runs what is written in it, so those commands are collected as if the call
    // had given them itself. For other calls the line is empty.
    collector.add_command(command_of_starter(call), agent_scratch_dir());
    return std::move(collector.found);
}

} // namespace zizo
