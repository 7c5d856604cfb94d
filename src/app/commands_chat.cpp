#include "app/commands.h"
#include "backend/history.h"
#include "chat/own_model_turn.h"
#include "chat/project_notes.h"
#include "chat/screen_question.h"
#include "chat/turn.h"

namespace zizo {

namespace {

using OptionalText = const std::optional<std::string>&;

Later<ChatReply> chat_for_page(Services& services, const std::string& text, OptionalText image,
                               std::optional<bool> web_search, OptionalText turn_id) {
    OpenConversation& open = services.open_conversation;
    auto ask = [&, turn = open.begin_turn(services.backend.present_user()),
                message = ChatMessage{text, image, web_search.value_or(false)}](std::stop_token stop) {
        if (services.own_model.config().chat_uses_own_model())
            return send_chat_to_own_model(services.own_model, services.shell, services.history, open, turn,
                                          message, std::move(stop));
        return send_chat(services.history, open, turn, message, std::move(stop));
    };
    return services.chat_turns.begin(turn_id.value_or(""), std::move(ask));
}

Later<ChatReply> analyze_for_page(Services& services, OptionalText question,
                                  std::optional<std::uint32_t> radius, OptionalText turn_id) {
    OpenConversation& open = services.open_conversation;
    auto ask = [&, turn = open.begin_turn(services.backend.present_user()), question,
                radius](std::stop_token stop) -> Result<ChatReply> {
        auto pointed = TRY(services.screen_context.pointed_at(radius.value_or(300)));
        return send_chat(services.history, open, turn, screen_question(std::move(pointed), question),
                         std::move(stop));
    };
    return services.chat_turns.begin(turn_id.value_or(""), std::move(ask));
}

} // namespace

void add_chat_commands(CommandTable& table, Services& services) {
    auto& backend = services.backend;
    auto& history = services.history;
    table.add(
        "chat",
        {
            command("set_conversation_id", Runs::at_once, {"id"},
                    [&](const CallingWindow& caller, OptionalText id) {
                        services.conversation_of(caller.label)
                            .set_conversation_id(id ? std::optional(history.present_id(*id)) : id);
                    }),
            command("new_conversation", Runs::at_once, {},
                    [&](const CallingWindow& caller) {
                        services.conversation_of(caller.label).new_conversation();
                    }),
            command("send_chat", Runs::on_workers, {"text", "imageDataUrl", "webSearch", "turnId"}, services,
                    &chat_for_page),
            command("analyze_at_cursor", Runs::on_workers, {"userQuestion", "radius", "turnId"}, services,
                    &analyze_for_page),
            command("cancel_chat", Runs::at_once, {"turnId"}, services.chat_turns, &CancellableCalls::cancel),
        });
    table.add("conversations",
              {
                  command("get_conversations", Runs::on_workers, {"limit"},
                          in_the_users_name(backend, &HistoryWriter::conversations, history)),
                  command("get_conversation_messages", Runs::on_workers, {"id", "limit"},
                          in_the_users_name(backend, &HistoryWriter::messages, history)),
                  command("get_history_stats", Runs::on_workers, {},
                          in_the_users_name(backend, &backend_history_stats)),
                  command("get_history_changes", Runs::on_workers, {"since"},
                          in_the_users_name(backend, &HistoryWriter::changes, history)),
                  command("delete_conversation", Runs::on_workers, {"id"},
                          in_the_users_name(backend,
                                            [&](const UserSession& user, const std::string& id,
                                                std::stop_token stop) -> Result<> {
                                                TRY(history.delete_conversation(user, id, std::move(stop)));
                                                services.open_conversation.forget(id);
                                                services.lens_conversation.forget(id);
                                                return {};
                                            })),
              });
    table.add("project notes",
              {
                  command("project_notes_read", Runs::on_workers, {"project"}, &project_notes_read),
                  command("project_notes_append", Runs::in_order_of_first, {"project", "title", "text"},
                          [&](const std::string& project, const std::string& title, const std::string& text) {
                              return project_notes_append(services.saved_notes, project, title, text);
                          }),
              });
}

} // namespace zizo
