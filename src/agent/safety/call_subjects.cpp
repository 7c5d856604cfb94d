#include "agent/safety/call_subjects.h"

#include "agent/safety/command_line.h"
#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

namespace {

using Names = std::string_view[];

std::string text_argument(const ToolCall& call, std::string_view key) {
    return text_member(call.args, key).value_or("");
}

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

class Collector {
public:
    OtherNames found;

    void add_path(const fs::path& path) {
        add_file(path);
        std::error_code unknown;
        if (const fs::path real = fs::weakly_canonical(path, unknown); !unknown && real != path)
            add_file(real);
    }

    void add_address(std::string_view address) {
        // As a browser reads it: "http:\\ｅvil.com" and "http://%65vil.com" are one address.
        std::string read = replace_all(fold_look_alikes(percent_decode(address)), "\\", "/");
        std::erase_if(read, [](unsigned char letter) { return letter <= ' '; });
        if (read.starts_with("file:")) add_path(file_of_address(percent_decode(trim(address))));
        found.names.push_back(std::move(read));
    }

    void add_command(std::string_view line, const fs::path& folder) {
        const CommandLine read = read_command_line(line, folder);
        for (const auto* commands : {&read.commands, &read.in_scripts})
            for (const PlainCommand& command : *commands)
                add_plain_command(command);
    }

    // Arguments that nobody has told us the meaning of.
    void add_values(const Json& value) {
        if (value.is_string()) {
            const auto& text = value.get_ref<const std::string&>();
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
        if (word.starts_with('-') || word.starts_with("if=") || word.starts_with("of=")) {
            const std::size_t value = word.find('=');
            if (value == std::string_view::npos) return;
            word.remove_prefix(value + 1);
        }
        if (word.starts_with('@')) word.remove_prefix(1);
        if (!word.empty() && word.size() < 4096) add_path(path_in(folder, word));
    }
};

} // namespace

std::string call_subject(const ToolCall& call, ToolOrigin origin) {
    static constexpr Names with_path = {"read_file",       "write_file",       "edit_file",
                                        "delete_file",     "undo_edit",        "list_directory",
                                        "create_document", "inspect_workspace"};
    static constexpr Names with_url = {"open_url", "web_fetch", "watch_video"};
    if (origin == ToolOrigin::mcp_server) return call.name;
    if (const auto key = command_argument(call.name); !key.empty()) return text_argument(call, key);
    if (is_one_of(call.name, with_path)) return text_argument(call, "path");
    if (is_one_of(call.name, with_url)) return text_argument(call, "url");
    if (call.name == "open_app") return text_argument(call, "target");
    if (call.name == "download_file") return text_argument(call, "url") + " " + text_argument(call, "path");
    return "";
}

fs::path call_folder(const ToolCall& call) {
    const std::string written = text_argument(call, "cwd");
    return is_blank(written) ? agent_scratch_dir() : resolve_agent_path(written);
}

OtherNames other_names(const ToolCall& call, ToolOrigin origin) {
    Collector collector;
    if (origin == ToolOrigin::mcp_server) {
        collector.add_values(call.args);
        return std::move(collector.found);
    }
    for (const char* key : {"path", "folder", "root", "cwd"})
        if (const std::string path = text_argument(call, key); !is_blank(path))
            collector.add_path(resolve_agent_path(path));
    if (const std::string url = text_argument(call, "url"); !url.empty()) collector.add_address(url);
    if (const Json* urls = member(call.args, "urls")) collector.add_values(*urls);
    if (const auto key = command_argument(call.name); !key.empty())
        collector.add_command(text_argument(call, key), call_folder(call));
    if (const std::string target = text_argument(call, "target"); !target.empty()) {
        collector.add_command(target, agent_scratch_dir());
        collector.add_path(resolve_agent_path(target));
    }
    return std::move(collector.found);
}

} // namespace zizo
