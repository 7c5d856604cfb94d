/*
 * Brings a model's tool arguments into the form the tools declare before they are used. First,
 * arguments under a familiar other name are moved to the declared one; then strings are converted
 * where the declared type is a number, boolean, array or object. What can't be converted without
 * doubt stays as it came, so this step reports no errors itself.
 */
#include "agent/run/tool_arguments.h"

#include "agent/tools/catalogue.h"
#include "base/text.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <vector>

namespace zizo {

namespace {

using Names = std::vector<std::string_view>;

// The order of the others matters: given both "file_path" and "file", the first is taken for the
// path and "file" stays in the arguments.
struct Aliases {
    std::string_view declared;
    Names others; // the first that is there counts
};

struct ToolAliases {
    Names tools;
    std::vector<Aliases> arguments;
};

const Names file_names = {"file_path", "filepath",    "file",        "filename", "file_name",
                          "pathname",  "target_file", "destination", "dest"};
const Names command_names = {"cmd", "shell_command", "script", "commandline", "command_line"};
const Names folder_names = {"working_directory", "workdir", "working_dir", "current_directory"};

// Built at the first call and kept. The views in it point to string literals, which live as long
// as the program.
const std::vector<ToolAliases>& aliases() {
    static const std::vector<ToolAliases> all = {
        {{"run_command"},
         {{"command", command_names},
          {"cwd", folder_names},
          {"timeout_seconds", {"timeout", "timeout_secs"}}}},
        {{"read_file", "delete_file", "undo_edit"}, {{"path", file_names}}},
        {{"write_file"},
         {{"path", file_names}, {"content", {"text", "contents", "data", "body", "file_content"}}}},
        {{"edit_file"},
         {{"path", file_names},
          {"old_text", {"old_string", "old", "search", "find", "original", "old_content"}},
          {"new_text", {"new_string", "new", "replace", "replacement", "updated", "new_content"}}}},
        {{"create_document"}, {{"path", file_names}, {"content", {"text", "markdown", "body", "contents"}}}},
        {{"download_file"},
         {{"url", {"link", "uri", "href", "source", "download_url"}}, {"path", file_names}}},
        {{"list_directory"},
         {{"path", {"dir", "directory", "folder", "dir_path", "directory_path", "folder_path"}}}},
        {{"inspect_workspace"},
         {{"path", {"dir", "directory", "folder", "project", "project_path", "root", "folder_path"}}}},
        {{"find_files"},
         {{"name_contains", {"name", "pattern", "query", "filename", "file_name"}},
          {"root", {"path", "dir", "directory", "folder"}}}},
        {{"search_in_files"},
         {{"folder", {"path", "dir", "directory", "root", "folder_path"}},
          {"query", {"pattern", "text", "search", "term", "q", "keyword"}},
          {"extension", {"ext", "file_type", "file_extension"}}}},
        {{"web_search"}, {{"query", {"q", "search", "search_query", "keywords", "text"}}}},
        {{"web_fetch", "watch_video", "open_url"},
         {{"url", {"link", "uri", "href", "page_url", "address", "website"}}}},
        {{"web_search_many"}, {{"queries", {"searches", "search_queries", "terms", "keywords"}}}},
        {{"web_fetch_many"}, {{"urls", {"links", "pages", "page_urls", "uris"}}}},
        {{"focus_window"}, {{"title_contains", {"title", "window", "name", "window_title", "window_name"}}}},
        {{"type_text"}, {{"text", {"content", "input", "string", "value", "message"}}}},
        {{"press_key"}, {{"keys", {"key", "shortcut", "combo", "keystroke", "hotkey"}}}},
        {{"open_app"}, {{"target", {"app", "name", "program", "application", "app_name", "path"}}}},
        {{"notify"}, {{"message", {"body", "text", "content"}}, {"title", {"heading", "subject"}}}},
        {{"request_confirmation"}, {{"message", {"question", "prompt", "text", "description"}}}},
        {{"update_plan"},
         {{"plan", {"steps", "tasks", "todo"}}, {"done_when", {"done", "success_criteria", "goal"}}}},
        {{"job_start"},
         {{"command", command_names},
          {"cwd", folder_names},
          {"ready_when", {"ready_text", "wait_for", "ready_line"}}}},
        {{"job_read", "job_stop"}, {{"job_id", {"id", "jobId", "job", "name"}}}},
        {{"job_write"},
         {{"job_id", {"id", "jobId", "job", "name"}},
          {"input", {"text", "data", "line", "stdin", "message", "content"}}}},
        {{"spawn_agents"}, {{"tasks", {"agents", "subtasks", "jobs", "sub_agents", "subagents"}}}},
        {{"remember"}, {{"text", {"fact", "memory", "content", "note", "value"}}}},
        {{"recall"}, {{"query", {"q", "search", "text", "keywords"}}}},
        {{"forget"}, {{"id", {"memory_id", "memoryId"}}}},
        {{"ask_research_model"}, {{"prompt", {"question", "query", "text", "message", "input"}}}},
    };
    return all;
}

// A null counts as not given, so an alias with a real value can replace a declared argument that
// is null.
bool is_given(const Json& args, std::string_view name) {
    const Json* value = member(args, name);
    return value && !value->is_null();
}

// For edit_file, {"file": "a.txt", "old": "x"} becomes {"path": "a.txt", "old_text": "x"}. Tools
// without a row keep their arguments as they are.
void rename_aliases(std::string_view tool, Json& args) {
    for (const ToolAliases& row : aliases()) {
        if (std::ranges::find(row.tools, tool) == row.tools.end()) continue;
        for (const auto& [declared, others] : row.arguments) {
            // The declared name wins; an alias beside it is neither used nor removed.
            if (is_given(args, declared)) continue;
            const auto other = std::ranges::find_if(others, [&](auto name) { return is_given(args, name); });
            if (other == others.end()) continue;
            // Moved out before the erase, which destroys the element.
            Json value = std::move(args[std::string(*other)]);
            args.erase(std::string(*other));
            args[std::string(declared)] = std::move(value);
        }
    }
}

// from_chars takes no leading plus, hence the prefix is removed. The whole text must be a number,
// so "12px" gives nothing, and neither do "inf" and "nan", which from_chars would accept.
std::optional<double> read_number(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number))
        return std::nullopt;
    return number;
}

// Plain digits are read as an integer first, because a double is exact only up to 2^53:
// 9007199254740993 would lose its last digit. Only then come other spellings: "3.0" gives 3, "1e3"
// gives 1000, and "2.5" gives nothing.
std::optional<Json> read_integer(std::string_view text) {
    const std::string_view digits = text.starts_with('+') ? text.substr(1) : text;
    std::int64_t integer = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), integer);
    if (error == std::errc() && end == digits.data() + digits.size()) return integer;

    const auto number = read_number(text);
    if (!number || std::trunc(*number) != *number) return std::nullopt;
    // This is 2^63, one more than the largest value, and casting a double outside the range is
    // undefined. So "9223372036854775808", too large for the first attempt, ends as the maximum.
    // The lower bound itself fits, hence the strict comparison there.
    constexpr double limit = 9223372036854775808.0; // of the type
    if (*number >= limit) return std::numeric_limits<std::int64_t>::max();
    if (*number < -limit) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(*number);
}

std::optional<Json> read_boolean(std::string_view text) {
    constexpr std::array<std::string_view, 4> yes = {"true", "1", "yes", "on"},
                                              no = {"false", "0", "no", "off"};
    const std::string word = lower_case(text);
    if (is_one_of(word, yes)) return true;
    if (is_one_of(word, no)) return false;
    return std::nullopt;
}

// The first character settles the kind: text such as "5" is valid JSON but no array, and it stays
// a string.
std::optional<Json> read_structure(std::string_view text, char start) {
    if (!text.starts_with(start)) return std::nullopt;
    auto value = parse_json(text);
    return value ? std::optional(std::move(*value)) : std::nullopt;
}

// Nothing means that the value is left alone, which is also what happens for a declared string or
// a type not named here.
std::optional<Json> convert(std::string_view text, std::string_view type) {
    if (type == "integer") return read_integer(text);
    if (type == "boolean") return read_boolean(text);
    if (type == "array") return read_structure(text, '[');
    if (type == "object") return read_structure(text, '{');
    if (type == "number")
        if (const auto number = read_number(text)) return *number;
    return std::nullopt;
}

} // namespace

// For run_command, {"timeout": "30"} first becomes {"timeout_seconds": "30"}, and then the number
// 30 if an integer is declared. Renaming has to come first, since the type is looked up by the
// declared name.
Json check_tool_args(std::string_view tool, Json args) {
    if (!args.is_object()) return args;
    rename_aliases(tool, args);
    for (auto& [name, value] : args.items()) {
        // Values that already have a JSON type are not touched, even if it differs from the
        // declared one.
        if (!value.is_string()) continue;
        const std::string& text = value.get_ref<const std::string&>();
        // The text refers into the value, so the conversion is complete before the value is
        // overwritten. Only values change in this loop, not keys, which keeps the iteration valid.
        if (auto converted = convert(trim(text), tool_param_type(tool, name))) value = std::move(*converted);
    }
    return args;
}

} // namespace zizo
