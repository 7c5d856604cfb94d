#include "app/commands.h"

#include <fmt/format.h>

namespace zizo {

namespace {

struct Missing {
    std::string name;
    std::vector<std::string> parameters; // as the pages' types write them
};

// The commands whose features are still to come. This list only gets shorter.
const std::vector<Missing>& missing_commands() {
    static const std::vector<Missing> missing = {
        // Pilot bar and writing
        {"copilot_agent_run", {"task: string", "project?: string"}},
        {"copilot_focus", {}},
        {"copilot_hide", {}},
        {"copilot_insert", {"text: string", "mode: string"}},
        {"copilot_insert_cancel", {}},
        {"copilot_resize", {"width: number", "height: number"}},
        {"copilot_show", {}},
        {"quill_apply", {"text: string"}},
        {"quill_hide", {}},
        {"quill_pending", {}},
        // Meetings
        {"meeting_add_entry", {"speaker: string", "text: string"}},
        {"meeting_assist",
         {"action: string", "question?: string", "includeScreen?: boolean", "requestId?: string"}},
        {"meeting_clear", {}},
        {"meeting_context_append", {"field: string", "text: string"}},
        {"meeting_get_profile", {}},
        {"meeting_research", {"urls: string[]"}},
        {"meeting_restore", {"id: string"}},
        {"meeting_save_notes", {"notes: string", "includeTranscript: boolean"}},
        {"meeting_set_profile", {"profile: MeetingProfile"}},
        {"meeting_start",
         {"mode: string", "captureMic: boolean", "captureSystem: boolean", "showBar?: boolean",
          "resume?: boolean"}},
        {"meeting_status", {}},
        {"meeting_stop", {}},
        {"meeting_transcript", {}},
        {"session_delete", {"id: string"}},
        {"session_get", {"id: string"}},
        {"session_list", {}},
        {"session_save", {"id: string", "session: unknown"}},
    };
    return missing;
}

std::vector<Command> not_yet() {
    std::vector<Command> commands;
    for (const auto& [name, parameters] : missing_commands()) {
        const auto refusal = fail(fmt::format("\"{}\" is not available in this version yet.", name));
        const auto refuse = [refusal](Arguments&) -> Result<std::string> { return refusal; };
        commands.push_back({name, Runs::at_once, parameters, refuse, {}});
    }
    return commands;
}

} // namespace

void add_commands(CommandTable& table, Services& services) {
    add_window_commands(table, services);
    add_screen_commands(table, services);
    add_agent_commands(table, services);
    add_account_commands(table, services);
    add_update_commands(table, services);
    add_chat_commands(table, services);
    add_lens_commands(table, services);
    add_own_model_commands(table, services);
    add_file_commands(table, services);
    add_workspace_commands(table, services);
    add_link_commands(table, services);
    table.add("not yet", not_yet());
}

} // namespace zizo
