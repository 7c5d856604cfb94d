#pragma once

#include "chat/history_writer.h"
#include "models/own/own_model.h"

namespace zizo {

// As send_chat(), answered by the user's own model. The backend still keeps what was said, as far as it can
// be reached. While the model wakes up, pages hear of it as "research-delta" of the id "main-chat".
Result<ChatReply> send_chat_to_own_model(OwnModel& model, Events& events, HistoryWriter& history,
                                         OpenConversation& open, const OpenConversation::Turn& turn,
                                         const ChatMessage& message, std::stop_token stop);

} // namespace zizo
