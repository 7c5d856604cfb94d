#include "app/commands.h"

namespace zizo {

void add_commands(CommandTable& table, Services& services) {
    add_window_commands(table, services);
    add_screen_commands(table, services);
    add_agent_commands(table, services);
    add_account_commands(table, services);
    add_update_commands(table, services);
    add_chat_commands(table, services);
    add_lens_commands(table, services);
    add_own_model_commands(table, services);
    add_meeting_commands(table, services);
    add_quill_commands(table, services);
    add_file_commands(table, services);
    add_workspace_commands(table, services);
    add_link_commands(table, services);
}

} // namespace zizo
