/*
 * Cuts the tool declarations offered for one task down to the ones its wording calls for. The task
 * text is turned into a match key, and each trigger row with a phrase in that key adds its tools
 * to a fixed core set. The declarations are then filtered against that set in their own order,
 * with tools that aren't built in passing through. If too few are left, the whole list goes back
 * unchanged. Nothing is kept between calls except the trigger table.
 */
#include "agent/run/tool_focus.h"

#include "agent/run/phrases.h"
#include "agent/run/project.h"
#include "agent/run/tool_kinds.h"
#include "agent/tools/catalogue.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <vector>

namespace zizo {

namespace {

using Words = std::vector<std::string_view>;

// Wanted for every task, whatever its words. The length of this list is also the threshold in
// focused_tools(), so adding or removing a name shifts the point at which the full list is handed
// back.
constexpr std::string_view core_tools[] = {"update_plan",
                                           "inspect_workspace",
                                           "remember",
                                           "undo_edit",
                                           "run_command",
                                           "read_file",
                                           "write_file",
                                           "edit_file",
                                           "delete_file",
                                           "list_directory",
                                           "find_files",
                                           "search_in_files",
                                           "web_search",
                                           "web_fetch",
                                           "capture_screen",
                                           "get_screen_context",
                                           "list_windows",
                                           "focus_window",
                                           "read_app_content",
                                           "find_elements",
                                           "click_element",
                                           "set_value",
                                           "click",
                                           "double_click",
                                           "type_text",
                                           "press_key",
                                           "scroll",
                                           "wait",
                                           "open_url",
                                           "open_app",
                                           "request_confirmation"};

// One matching phrase is enough to bring in all tools of the row. Both lists hold views, so they
// must point at text that lives as long as the table, as string literals do.
struct Trigger {
    Words tools, words;
};

// Built on the first call and then shared. Rows don't exclude each other, and a phrase may stand
// in several: "youtube" brings in watch_video as well as the two browser tools. The phrases are
// compared with the output of text_match_key() and not with the raw task, so a new one has to be
// spelled the way that function leaves text.
const std::vector<Trigger>& triggers() {
    static const std::vector<Trigger> all = {
        {{"job_start", "job_read", "job_write", "job_stop", "job_list"},
         {"server",    "dev server", "localhost", "port",          "watch",       "watcher",     "background",
          "logs",      "log",        "tail",      "serve",         "running",     "npm run dev", "npm start",
          "dev",       "build",      "install",   "repl",          "interactive", "prompt",      "stop the",
          "start the", "launch",     "terminal",  "keeps running", "long running"}},
        {{"web_search_many", "web_fetch_many"},
         {"research",   "compare",     "comparison", "sources",    "latest",       "find out", "look up",
          "search for", "investigate", "news",       "best",       "alternatives", "versus",   "vs",
          "review",     "reviews",     "pricing",    "price",      "market",       "report",   "learn about",
          "how does",   "what is",     "who is",     "competitors"}},
        {{"ask_research_model"},
         {"my model", "my ai", "my own model", "my llm", "kaggle", "uncensored", "abliterated", "self hosted",
          "local model", "second opinion", "research model", "ask my", "my gpu", "unfiltered"}},
        {{"recall", "forget"},
         {"remember", "recall", "forget", "last time", "earlier", "before", "previous", "learned", "we did",
          "you did", "again", "how did", "what port", "how do i start", "how do we"}},
        {{"create_skill"},
         {"skill", "skills", "playbook", "save this as", "remember how", "teach you", "workflow for"}},
        {{"app_status"},
         {"backend", "connection", "connected", "connect", "sign in", "signed in", "login", "logged in",
          "offline", "not working", "rudi ruru", "mcp", "extension", "status", "health", "why is",
          "keeps failing"}},
        {{"spawn_agents"},
         {"parallel", "in parallel", "research", "compare", "investigate", "audit", "each", "several",
          "multiple", "across", "review all", "analyze all", "analyse all", "every", "all the", "survey",
          "explore", "codebase", "refactor"}},
        {{"watch_video"},
         {"video", "youtube", "youtu be", "watch", "transcript", "transcribe", "clip", "timestamp", "episode",
          "tutorial", "lecture", "summarize this", "what does it say"}},
        {{"download_file"}, {"download", "save from", "installer", "zip", "pdf", "image", "fetch the file"}},
        {{"get_clipboard", "set_clipboard"}, {"clipboard", "copy", "paste", "copied"}},
        {{"notify"}, {"notify", "notification", "let me know", "alert", "when done", "when it finishes"}},
        {{"create_document"},
         {"docx", "word", "document", "report", "letter", "essay", "cv", "resume", "proposal", "memo",
          "write up"}},
        {{"delegate_to_browser", "check_browser_task"},
         {"browser", "website", "site",     "log in",  "login",      "sign in", "form", "online",
          "web app", "http",    "www",      "com",     "order",      "book",    "buy",  "post",
          "email",   "gmail",   "linkedin", "youtube", "search for", "look up"}},
    };
    return all;
}

// The view points into the declaration itself and must not outlive it. A declaration with no name,
// or one that isn't text, gives an empty view instead of an exception.
std::string_view name_of(const Json& declaration) {
    const Json* name = member(declaration, "name");
    return name && name->is_string() ? name->get_ref<const std::string&>() : std::string_view();
}

} // namespace

Json focused_tools(std::string_view task, const Json& declarations) {
    // The tag is taken off before matching, so that nothing written inside it can set off a
    // trigger.
    const std::string key = text_match_key(strip_project_folder_tag(task));
    std::set<std::string_view> wanted(std::begin(core_tools), std::end(core_tools));
    for (const auto& [tools, words] : triggers())
        if (contains_any_phrase(key, words)) wanted.insert(tools.begin(), tools.end());

    Json focused = Json::array();
    for (const Json& declaration : declarations) {
        const std::string_view name = name_of(declaration);
        // Drops only built-in tools that nothing asked for. A new built-in tool that stands in
        // neither core_tools nor a trigger row is therefore missing from every focused list, and
        // shows up only when the full list is returned.
        if (wanted.contains(name) || !is_built_in_tool(name)) focused.push_back(declaration);
    }
    // With 40 declarations and 31 core names the bar is 31: if 28 are left, the caller gets all
    // 40. With 20 declarations the bar is 20, so a short list is returned whole either way.
    const bool enough = focused.size() >= std::min(declarations.size(), std::size(core_tools));
    return enough ? focused : declarations;
}

} // namespace zizo
