#include "app/services.h"

#include "agent/run/sub_agents.h"
#include "agent/tools/app_status.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/desktop/desktop_tools.h"
#include "agent/tools/desktop/notify.h"
#include "agent/tools/desktop/open_target.h"
#include "agent/tools/files/create_document.h"
#include "agent/tools/files/file_search.h"
#include "agent/tools/files/files.h"
#include "agent/tools/files/inspect_workspace.h"
#include "agent/tools/files/undo.h"
#include "agent/tools/memory_tools.h"
#include "agent/tools/pause.h"
#include "agent/tools/research_model.h"
#include "agent/tools/skill_tools.h"
#include "agent/tools/web/download.h"
#include "agent/tools/web/web.h"
#include "link/browser_tools.h"
#include "meeting/assist/copilot_run.h"

namespace zizo {

Services::Services(Shell& shell, const std::string& backend_url)
    : shell(shell), backend(http, *secrets, backend_url, app_data_dir()) {
    history.when_moved([this](const std::string& earlier, const std::string& now) {
        open_conversation.moved(earlier, now);
        lens_conversation.moved(earlier, now);
        past_tasks.moved(earlier, now);
    });
    add_file_tools(tools);
    add_document_tool(tools);
    add_skill_tools(tools, skills);
    add_file_search_tools(tools, guard_settings);
    add_undo_tool(tools, file_history, past_tasks, guard_settings);
    add_command_tool(tools, guard_settings, [this] { return windows->list(); });
    add_job_tools(tools, jobs, guard_settings);
    add_workspace_tool(tools);
    add_web_tools(tools, guard_settings, shell);
    add_download_tool(tools, http, guard_settings);
    add_notify_tool(tools, *notifications);
    add_open_tools(tools, {open_without_running, start_application}, *windows);
    add_clipboard_tools(tools, *clipboard);
    const AgentDesktop desktop{*windows, *accessibility, capture,       screen_context, *input,
                               keyboard, *clipboard,     confirmations, guard};
    add_screen_tools(tools, desktop);
    add_element_tools(tools, desktop);
    add_input_tools(tools, desktop);
    add_pause_tools(tools, confirmations);
    add_memory_tools(tools, memory, run_files);
    add_research_model_tool(tools, own_model, shell);
    add_sub_agent_tool(tools, run_services);
    add_status_tool(
        tools, {backend, connection, guard_settings, memory, jobs, ZIZO_VERSION, run_services.browser_link});
    add_browser_tools(tools, bridge.delegations);
}

void Services::user_changes(const AuthChange& change) {
    if (change.has_left) {
        open_conversation.new_conversation();
        lens_conversation.new_conversation();
        bridge.handoffs.user_leaves();
        runs.cancel_all_runs(); // with what they have handed to the browser
        bridge.tasks.link_clear_finished();
        quill.user_leaves();
        // The next one would find it in the Pilot bar. A run that is still at work takes its own away.
        checkpoints.delete_run_ledger(copilot_run_id);
    }
    bridge.auth_sync.user_changes(change);
    bridge.user_changes(change.signed_in && change.user ? change.user->id : "");
    shell.emit("auth-changed", change);
    if (!change.has_left) return;
    const auto end_call = [this](std::stop_token stop) { meetings.user_leaves(std::move(stop)); };
    // Signing out waits for the call's last words, which need the session. Nobody who comes waits for them.
    if (change.signed_in)
        workers.run(end_call);
    else
        end_call({});
}

void Services::show_sign_in_page(const std::string& address) {
    shell.show_web_page(address, [this] { google_sign_in.cancel_google_signin(); });
}

} // namespace zizo
