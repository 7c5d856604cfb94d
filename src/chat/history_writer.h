#pragma once

#include "backend/backend_client.h"
#include "backend/chat.h"
#include "backend/history.h"
#include "base/files.h"
#include "base/workers.h"
#include "chat/open_conversation.h"
#include "chat/turn.h"
#include "platform/events.h"

#include <array>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace zizo {

// Brings what runs and the user's own model have answered into the history of him who asked, and knows until
// then what was said. Question and answer stay on the disk until the history has them: while it is away,
// while he is signed out, and over the end of the program. What it refuses stays there until he deletes its
// chat, and is tried once more at each start. From any thread.
//
// Nobody waits for that: a conversation that the history doesn't have yet goes by an id of ours. When it gets
// its own, when_moved() and the pages ("conversation-moved") hear of it.
class HistoryWriter {
public:
    // No folder: what isn't filed yet is lost with the program.
    HistoryWriter(BackendClient& client, Events& events, Workers& workers,
                  const std::optional<fs::path>& folder, Clock& clock = system_clock());
    // Given before there is a second thread.
    using Moved = std::function<void(const std::string& earlier, const std::string& now)>;
    void when_moved(Moved tell) { moved_ = std::move(tell); }

    void go_on(); // with what the last time has left

    void file(const UserSession& user, AgentLogRequest answer);
    // A turn of an open conversation, which goes on where this one is. Returns that. A new conversation may
    // have its own id within the given time.
    std::string file_turn(OpenConversation& open, const OpenConversation::Turn& turn, AgentLogRequest answer,
                          Milliseconds patience = {});
    ChatReply reply_with(OpenConversation& open, const OpenConversation::Turn& turn, AgentLogRequest answer);
    // A turn that the backend's model answers, and files. It can only go on where the history has the
    // conversation, so it waits for that until the first answer is five seconds old.
    Result<ChatReply> ask_backend(const OpenConversation::Turn& turn, ChatRequest request,
                                  std::stop_token stop);
    void tell_pages(const std::string& earlier, const std::string& now);

    // What was said in a conversation, and the history doesn't have yet.
    std::vector<HistoryMessage> not_filed_yet(const UserSession& user,
                                              const std::optional<std::string>& conversation) const;
    // The last of all that was said there, as far as it can be had.
    std::vector<HistoryMessage> said_in(const UserSession& user,
                                        const std::optional<std::string>& conversation, std::uint32_t most,
                                        std::stop_token stop);

    // As the backend's functions, with what isn't filed yet.
    Result<std::vector<HistoryConversation>>
    conversations(const UserSession& user, std::optional<std::uint32_t> limit, std::stop_token stop);
    Result<HistoryChanges> changes(const UserSession& user, const std::optional<std::string>& since,
                                   std::stop_token stop);
    Result<std::vector<HistoryMessage>> messages(const UserSession& user, const std::string& conversation,
                                                 std::optional<std::uint32_t> limit, std::stop_token stop);
    Result<> delete_conversation(const UserSession& user, const std::string& conversation,
                                 std::stop_token stop);
    std::string present_id(const std::string& conversation) const;

private:
    struct Unfiled {
        std::string id, user;   // no user: nobody had signed in yet
        AgentLogRequest answer; // its conversation may be one of ours
        std::int64_t said_at_ms = 0;
        bool is_refused = false; // later ones don't wait for it

        bool is_in(const std::string& conversation) const { return answer.conversation_id == conversation; }
        std::array<HistoryMessage, 2> messages() const;
        static constexpr auto fields() {
            return record(field("id", &Unfiled::id), field("user", &Unfiled::user),
                          field("answer", &Unfiled::answer),
                          field("said_at_ms", &Unfiled::said_at_ms).or_default(),
                          field("is_refused", &Unfiled::is_refused).or_default());
        }
    };
    // In the calling thread, until the history has it or refuses it for good.
    void write(const std::string& id, UserSession user, bool may_be_there, std::stop_token stop);
    // After the earlier ones of the same conversation. None: that was deleted, or the program ends.
    std::optional<AgentLogRequest> next_try(const std::string& id, const std::stop_token& stop) const;
    void is_done(const std::string& id, const std::string& tried_in, const std::string& place);
    void is_refused(const std::string& id);
    void forget(const std::function<bool(const Unfiled&)>& is_meant);
    // Within that time of its first answer the history's, then ours.
    std::string id_within(Milliseconds patience, const std::string& conversation,
                          const std::stop_token& stop);
    void moves(std::unique_lock<std::mutex> held, const std::string& earlier, const std::string& now);
    std::string id_of(const std::string& conversation) const; // with the lock held
    std::vector<Unfiled> unfiled_in(const UserSession& user, const std::string& conversation) const;
    std::vector<HistoryConversation> unfiled_conversations(const UserSession& user) const;
    void save();

    BackendClient& client_;
    Events& events_;
    Workers& workers_;
    StateFile<std::vector<Unfiled>> file_;
    std::once_flag goes_on_;
    Moved moved_ = [](const auto&...) {};
    mutable std::mutex lock_;
    mutable std::condition_variable_any filed_;
    std::vector<Unfiled> waiting_;              // the file has the same, where the disk takes it
    std::map<std::string, std::string> places_; // of conversations that went by another id
    std::set<std::string> given_out_;           // ids of ours that others know
    std::set<std::string> deleted_; // here: what still runs in such a conversation is filed nowhere
    Clock& clock_;
};

} // namespace zizo
