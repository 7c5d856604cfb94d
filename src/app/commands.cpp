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
        // Writing
        {"quill_apply", {"text: string"}},
        {"quill_hide", {}},
        {"quill_pending", {}},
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
    add_meeting_commands(table, services);
    add_file_commands(table, services);
    add_workspace_commands(table, services);
    add_link_commands(table, services);
    table.add("not yet", not_yet());
}

} // namespace zizo
