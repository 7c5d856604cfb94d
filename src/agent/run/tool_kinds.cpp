/*
 * Answers what a tool is like from its name alone, and turns a call into a short line to show.
 * Three name lists back the yes-or-no questions, while a table of templates backs step_label(),
 * which fills each "{}" with one argument of the call. The lists and the table know nothing of
 * each other, so a new tool has to be entered in each one that applies to it. A name that is in
 * none of them answers no three times and is shown as it is.
 */
#include "agent/run/tool_kinds.h"

#include "agent/tools/tool.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <variant>

namespace zizo {

namespace {

using Names = std::span<const std::string_view>;

// Not a subset of the state-changing tools: "scroll" and "focus_window" act on the desktop but are
// missing from the next list.
constexpr std::string_view gui_tools[] = {"click",        "scroll",       "open_url",  "open_app",
                                          "type_text",    "press_key",    "set_value", "double_click",
                                          "focus_window", "click_element"};

// A tool may stand here and among the observing ones: "run_command", "spawn_agents",
// "check_browser_task" and "delegate_to_browser" are in both. A yes from one question is therefore
// no reason to skip the other.
constexpr std::string_view state_changing_tools[] = {
    "click",           "open_url",           "open_app",
    "edit_file",       "set_value",          "type_text",
    "press_key",       "job_start",          "job_write",
    "undo_edit",       "write_file",         "delete_file",
    "run_command",     "double_click",       "spawn_agents",
    "download_file",   "click_element",      "set_clipboard",
    "create_document", "check_browser_task", "delegate_to_browser"};

constexpr std::string_view observing_tools[] = {"read_file",          "web_fetch",
                                                "find_files",         "web_search",
                                                "app_status",         "list_directory",
                                                "web_search_many",    "web_fetch_many",
                                                "search_in_files",    "read_app_content",
                                                "get_screen_context", "check_browser_task",
                                                "ask_research_model", "list_windows",
                                                "spawn_agents",       "run_command",
                                                "get_clipboard",      "delegate_to_browser",
                                                "job_read",           "job_list",
                                                "inspect_workspace",  "recall"};

// How the value of an argument gets into a label.
enum class As { text, whole_number, number, count };

// The table fills these fields by position, so their order matters. "most" and "otherwise" count
// only for As::text; the other kinds have fallbacks of their own in shown().
struct LabelArgument {
    std::string_view name;
    std::size_t most = 0; // characters; 0: all of them
    std::string_view otherwise = "";
    As as = As::text;
};

// The arguments fill the "{}" marks from left to right, so there must be as many of one as of the
// other. With an argument too many, find() gives npos and replace() throws; with one too few, a
// bare "{}" stays in the label.
struct Label {
    std::string_view tool, text;
    std::vector<LabelArgument> arguments = {};
};

// Built once and kept for the life of the program, which lets step_label() hold on to an entry
// while it fills in the text. The search goes from the top, so of two rows for one tool only the
// first would count.
const std::vector<Label>& labels() {
    static const std::vector<Label> all = {
        {"read_file", "Reading {}", {{"path"}}},
        {"edit_file", "Editing {}", {{"path"}}},
        {"write_file", "Writing {}", {{"path"}}},
        {"delete_file", "Deleting {}", {{"path"}}},
        {"list_directory", "Listing {}", {{"path"}}},
        {"download_file", "Downloading to {}", {{"path"}}},
        {"undo_edit", "Undoing the last change to {}", {{"path", 0, "a file"}}},
        {"create_document", "Creating {}", {{"path", 0, "a Word document"}}},
        {"inspect_workspace", "Inspecting {}", {{"path", 0, "the project"}}},
        {"find_files", "Finding files: {}", {{"name_contains"}}},
        {"search_in_files", "Searching for \"{}\"", {{"query", 60}}},
        {"web_search", "Searching: {}", {{"query"}}},
        {"web_search_many", "Searching {} queries at once", {{"queries", 0, "", As::count}}},
        {"web_fetch", "Fetching {}", {{"url"}}},
        {"web_fetch_many", "Reading {} pages at once", {{"urls", 0, "", As::count}}},
        {"watch_video", "Watching the video: {}", {{"url"}}},
        {"open_url", "Opening {}", {{"url"}}},
        {"open_app", "Opening {}", {{"target"}}},
        {"run_command", "$ {}", {{"command"}}},
        {"job_start", "Starting in background: {}", {{"command", 70}}},
        {"job_read", "Reading output of job {}", {{"job_id"}}},
        {"job_write", "Typing into job {}: {}", {{"job_id"}, {"input", 40}}},
        {"job_stop", "Stopping job {}", {{"job_id"}}},
        {"job_list", "Listing background jobs"},
        {"spawn_agents", "Running {} sub-agent(s) in parallel", {{"tasks", 0, "", As::count}}},
        {"click", "Clicking ({}, {})", {{"x", 0, "", As::whole_number}, {"y", 0, "", As::whole_number}}},
        {"double_click",
         "Double-clicking ({}, {})",
         {{"x", 0, "", As::whole_number}, {"y", 0, "", As::whole_number}}},
        {"scroll", "Scrolling {}", {{"amount", 0, "", As::whole_number}}},
        {"type_text", "Typing: {}", {{"text", 60}}},
        {"press_key", "Pressing {}", {{"keys"}}},
        {"focus_window", "Focusing window: {}", {{"title_contains"}}},
        {"wait", "Waiting {}s", {{"seconds", 0, "", As::number}}},
        {"list_windows", "Listing open windows"},
        {"capture_screen", "Looking at the screen"},
        {"get_screen_context", "Reading screen context"},
        {"read_app_content", "Reading app content"},
        {"get_clipboard", "Reading the clipboard"},
        {"set_clipboard", "Copying to the clipboard"},
        {"notify", "Notifying you"},
        {"remember", "Remembering: {}", {{"text", 60}}},
        {"recall", "Recalling: {}", {{"query", 0, "everything"}}},
        {"forget", "Forgetting a memory"},
        {"use_skill", "Using the {} playbook", {{"name"}}},
        {"app_status", "Checking the connection to Rudi Ruru"},
        {"check_browser_task", "Collecting browser result"},
        {"ask_research_model", "Asking your own model: {}", {{"prompt", 70}}},
        {"delegate_to_browser", "🌐 Browser: {}", {{"instruction", 70}}},
    };
    return all;
}

// Has a text for every case, so a label can be made even from incomplete arguments.
std::string shown(const LabelArgument& argument, const Json& args) {
    switch (argument.as) {
    // A missing number reads as 0: a click without "x" and "y" is shown as "Clicking (0, 0)".
    case As::whole_number:
        return std::to_string(integer_member(args, argument.name).value_or(0));
    case As::number:
        return fmt::format("{}", number_member(args, argument.name).value_or(0));
    // Whatever isn't a list counts as one item, and so does a missing argument; an empty list
    // counts as 0.
    case As::count: {
        const Json* list = member(args, argument.name);
        return std::to_string(list && list->is_array() ? list->size() : 1);
    }
    // Leaves the switch for the shared ending below, the only place where the fallback text and
    // the length limit are applied.
    case As::text:
        break;
    }
    std::string text = text_member(args, argument.name).value_or(std::string(argument.otherwise));
    return argument.most == 0 ? text : truncate_chars_note(text, argument.most);
}

} // namespace

bool is_gui_tool(std::string_view tool) { return is_one_of(tool, gui_tools); }
bool is_state_changing_tool(std::string_view tool) { return is_one_of(tool, state_changing_tools); }
bool is_observing_tool(std::string_view tool) { return is_one_of(tool, observing_tools); }

// Copies the template and replaces its marks one by one, because the number and kind of arguments
// are only known from the table.
std::string step_label(std::string_view tool, const Json& args) {
    const auto label = std::ranges::find(labels(), tool, &Label::tool);
    // Tools without a row, such as those added from elsewhere, appear under their bare name.
    if (label == labels().end()) return std::string(tool);
    std::string text(label->text);
    std::size_t place = 0;
    for (const LabelArgument& argument : label->arguments) {
        const std::string value = shown(argument, args);
        place = text.find("{}", place);
        text.replace(place, 2, value);
        // Moves past the inserted value, so that a "{}" inside it isn't taken for the next mark.
        // In "Typing into job {}: {}" a job_id of "{}" goes in at 16, the search goes on at 18,
        // and the input lands in the second mark instead of overwriting the first. It also keeps
        // the order: for "Clicking ({}, {})" with x = 120 the next search starts at 13, right
        // behind the number.
        place += value.size();
    }
    return text;
}

} // namespace zizo
