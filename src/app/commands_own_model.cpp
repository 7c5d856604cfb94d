#include "app/commands.h"

namespace zizo {

void add_own_model_commands(CommandTable& table, Services& services) {
    auto& model = services.own_model;
    auto& chats = services.direct_chats;
    table.add(
        "own model",
        {
            command("research_config_get", Runs::in_order, {}, model, &OwnModel::research_config_get),
            command("research_config_set", Runs::in_order, {"update"}, model, &OwnModel::research_config_set),
            command("research_start", Runs::on_workers, {}, model, &OwnModel::research_start),
            command("research_status", Runs::on_workers, {}, model, &OwnModel::research_status),
            command("research_stop", Runs::on_workers, {}, model, &OwnModel::research_stop),
            command("research_test", Runs::on_workers, {}, model, &OwnModel::research_test),
            command("research_chat", Runs::on_workers, {"id", "messages", "system", "thinking"}, chats,
                    &DirectChats::research_chat),
            command("research_cancel", Runs::at_once, {"id"}, chats, &DirectChats::research_cancel),
        });
}

} // namespace zizo
