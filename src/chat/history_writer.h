#pragma once

#include "backend/backend_client.h"
#include "backend/history.h"
#include "base/files.h"
#include "base/workers.h"
#include "chat/open_conversation.h"
#include "chat/turn.h"
#include "platform/events.h"

#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

// Brings what runs and the user's own model have answered into the history of him who asked. Question and
// answer stay on the disk until the history has them: while it refuses, while he is signed out, and over the
// end of the program. From any thread.
class HistoryWriter {
public:
    // No folder: what isn't filed yet is lost with the program.
    HistoryWriter(BackendClient& client, Events& events, Workers& workers,
                  const std::optional<fs::path>& folder, Clock& clock = system_clock());

    void go_on(); // with what the last time has left

    // Tells in which conversation it is; none: not for now, and it is told again when it is there.
    using TellPlace = std::function<void(const std::optional<std::string>& conversation)>;
    // What one run id has answered belongs together before it has a conversation.
    void file(UserSession user, AgentLogRequest answer, TellPlace tell = {}, std::string source = {});

    // What was said in a conversation, or before it has one to a run, and the history doesn't have yet.
    std::vector<HistoryMessage> not_filed_yet(const UserSession& user,
                                              const std::optional<std::string>& conversation,
                                              const std::string& source = {}) const;

    // The same for a page that waits for the answer. A new tab learns its conversation from the reply. Where
    // the history takes its time the answer doesn't wait for it, and the place follows as an event.
    ChatReply reply_with(OpenConversation& open, const OpenConversation::Turn& turn, AgentLogRequest answer,
                         std::function<void(const std::string& conversation)> was_filed = {},
                         std::string source = {});
    void tell_page(const std::string& filing, const std::optional<std::string>& conversation);

private:
    struct Unfiled {
        std::string id, user; // no user: nobody had signed in yet
        AgentLogRequest answer;
        std::string source{}; // the next start gives the same id to another run

        bool is_said_in(const std::string& whose, const std::optional<std::string>& conversation,
                        const std::string& run) const {
            return user == whose && answer.conversation_id == conversation &&
                   (conversation || (!run.empty() && source == run));
        }
        static constexpr auto fields() {
            return record(field("id", &Unfiled::id), field("user", &Unfiled::user),
                          field("answer", &Unfiled::answer));
        }
    };
    // In the calling thread, until the history has it or refuses it for good.
    void write(const Unfiled& unfiled, UserSession user, bool may_be_there, TellPlace tell,
               std::stop_token stop);
    // None: an earlier one of the same conversation goes first, and tells where that is.
    std::optional<AgentLogRequest> next_try(const Unfiled& unfiled) const;
    void is_done(const Unfiled& unfiled, const std::optional<std::string>& place);

    BackendClient& client_;
    Events& events_;
    Workers& workers_;
    StateFile<std::vector<Unfiled>> file_;
    std::once_flag goes_on_;
    mutable std::mutex lock_;
    std::vector<Unfiled> waiting_; // the file has the same, where the disk takes it
    Clock& clock_;
};

} // namespace zizo
