#include "chat/history_writer.h"

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "base/waiting.h"

#include <algorithm>
#include <map>

namespace zizo {

namespace {

struct FiledRun {
    std::string filing;                         // of a failed run: its source
    std::optional<std::string> conversation_id; // none: it could not be filed

    static constexpr auto fields() {
        return record(field("filing", &FiledRun::filing),
                      field("conversation_id", &FiledRun::conversation_id));
    }
};

bool says_the_same(std::string_view filed, std::string_view ours) {
    constexpr std::size_t enough = 500; // a history may shorten
    return first_characters(trim(filed), enough) == first_characters(trim(ours), enough);
}

bool holds(const std::vector<HistoryMessage>& messages, const AgentLogRequest& answer) {
    for (std::size_t i = 1; i < messages.size(); ++i)
        if (says_the_same(messages[i].content, answer.result) &&
            says_the_same(messages[i - 1].content, answer.task))
            return true;
    return false;
}

// An earlier try may have arrived, although nobody has told us.
Result<std::optional<std::string>> find_filed(const UserSession& user, const AgentLogRequest& answer,
                                              const std::stop_token& stop) {
    std::vector<std::string> places;
    if (answer.conversation_id)
        places.push_back(*answer.conversation_id);
    else
        for (HistoryConversation& newest : TRY(backend_conversations(user, 10, stop)))
            places.push_back(std::move(newest.id));
    for (const std::string& place : places) {
        const auto messages = backend_conversation_messages(user, place, 20, stop);
        if (!messages && messages.error().status != 404) return std::unexpected(messages.error());
        if (messages && holds(*messages, answer)) return place;
    }
    return std::nullopt;
}

bool is_for_good(const Failure& refusal) {
    static constexpr int passing[] = {401, 403, 408, 429};
    return refusal.status >= 400 && refusal.status < 500 &&
           std::ranges::find(passing, refusal.status) == std::end(passing);
}

// A history that can't be searched still takes answers.
Result<std::string> file_once(const UserSession& user, const AgentLogRequest& answer,
                              const std::stop_token& stop) {
    auto place = find_filed(user, answer, stop);
    if (!place && !is_for_good(place.error())) return std::unexpected(place.error());
    if (place && *place) return std::move(**place);
    return backend_log_agent_run(user, answer, stop);
}

} // namespace

HistoryWriter::HistoryWriter(BackendClient& client, Events& events, Workers& workers,
                             const std::optional<fs::path>& folder, Clock& clock)
    : client_(client), events_(events), workers_(workers),
      file_(folder ? *folder / "unfiled.json" : fs::path(), SafeFrom::crashes), clock_(clock) {}

void HistoryWriter::go_on() {
    std::call_once(goes_on_, [this] {
        std::map<std::string, std::vector<Unfiled>> left;
        const std::lock_guard held(lock_);
        waiting_ = file_.get();
        for (const Unfiled& unfiled : waiting_)
            left[unfiled.user].push_back(unfiled);
        for (auto& [user, his] : left)
            workers_.run([this, user, his = std::move(his)](std::stop_token stop) {
                const auto back = client_.wait_for_user(user, stop);
                for (const Unfiled& unfiled : his)
                    if (!stop.stop_requested()) write(unfiled, *back, true, {}, stop);
            });
    });
}

void HistoryWriter::file(UserSession user, AgentLogRequest answer, TellPlace tell, std::string source) {
    go_on(); // before this one counts as left by the last time
    const Unfiled unfiled{random_uuid(), user.user_id(), std::move(answer), std::move(source)};
    {
        const std::lock_guard held(lock_);
        waiting_.push_back(unfiled);
        const auto kept = file_.change([&](std::vector<Unfiled>& all) { all = waiting_; });
        if (!kept) log("history", "an answer may not outlast the program: " + kept.error().sentence);
    }
    workers_.run([this, unfiled, user = std::move(user), tell = std::move(tell)](std::stop_token stop) {
        write(unfiled, user, false, tell, std::move(stop));
    });
}

std::vector<HistoryMessage> HistoryWriter::not_filed_yet(const UserSession& user,
                                                         const std::optional<std::string>& conversation,
                                                         const std::string& source) const {
    std::vector<HistoryMessage> said;
    const std::lock_guard held(lock_);
    for (const Unfiled& unfiled : waiting_) {
        if (!unfiled.is_said_in(user.user_id(), conversation, source)) continue;
        said.push_back({.role = "user", .content = unfiled.answer.task});
        said.push_back({.role = "assistant", .content = unfiled.answer.result});
    }
    return said;
}

std::optional<AgentLogRequest> HistoryWriter::next_try(const Unfiled& unfiled) const {
    const std::lock_guard held(lock_);
    const auto own = std::ranges::find(waiting_, unfiled.id, &Unfiled::id);
    const auto goes_first = [&](const Unfiled& other) {
        return other.is_said_in(own->user, own->answer.conversation_id, own->source);
    };
    return std::any_of(waiting_.begin(), own, goes_first) ? std::nullopt : std::optional(own->answer);
}

void HistoryWriter::is_done(const Unfiled& unfiled, const std::optional<std::string>& place) {
    const std::lock_guard held(lock_);
    const auto own = std::ranges::find(waiting_, unfiled.id, &Unfiled::id);
    const Unfiled done = *own;
    waiting_.erase(own);
    for (Unfiled& other : waiting_)
        if (place && other.is_said_in(done.user, done.answer.conversation_id, done.source))
            other.answer.conversation_id = place;
    (void)file_.change([&](std::vector<Unfiled>& all) { all = waiting_; });
}

void HistoryWriter::write(const Unfiled& unfiled, UserSession user, bool may_be_there, TellPlace tell,
                          std::stop_token stop) {
    constexpr Milliseconds first_pause = 1s, longest_pause = 5min, patience_of_pages = 5s;
    bool was_told = false;
    const auto tell_where = [&](const std::optional<std::string>& place) {
        if (tell && (place || !std::exchange(was_told, true))) tell(place);
    };
    for (Milliseconds pause = first_pause;; pause = std::min(2 * pause, longest_pause)) {
        if (const auto answer = next_try(unfiled)) {
            const auto place =
                may_be_there ? file_once(user, *answer, stop) : backend_log_agent_run(user, *answer, stop);
            if (place || is_for_good(place.error())) {
                if (!place) log("history", "an answer was refused: " + place.error().sentence);
                const auto found = place ? std::optional(*place) : std::nullopt;
                is_done(unfiled, found);
                return tell_where(found);
            }
            may_be_there = true;
        }
        if (!user.is_signed_in() || pause > patience_of_pages) tell_where(std::nullopt);
        if (!user.is_signed_in()) {
            const auto back = client_.wait_for_user(unfiled.user, stop);
            if (!back) return;
            user = *back;
        } else if (!clock_.sleep(pause, stop)) {
            return;
        }
    }
}

ChatReply HistoryWriter::reply_with(OpenConversation& open, const OpenConversation::Turn& turn,
                                    AgentLogRequest answer,
                                    std::function<void(const std::string& conversation)> was_filed,
                                    std::string source) {
    constexpr Milliseconds patience = 1s;
    ChatReply reply{answer.result};
    OneAnswer<std::string> filed;
    const std::string filing = random_uuid(); // the next run in this tab may end before the event comes
    // It is called once, but std::function would copy it.
    const auto answered = std::make_shared<decltype(filed)::Sender>(filed.sender());
    const auto tell = [this, &open, turn, filing, answered, was_filed](const auto& place) {
        if (place && was_filed) was_filed(*place);
        if (place) open.end_turn(turn, *place);
        if (!place || !answered->send(*place)) tell_page(filing, place);
    };
    file(turn.user, std::move(answer), tell, std::move(source));
    if (auto place = filed.wait(patience))
        reply.conversation_id = std::move(*place);
    else
        reply.filing = filing;
    return reply;
}

void HistoryWriter::tell_page(const std::string& filing, const std::optional<std::string>& conversation) {
    events_.emit("run-filed", FiledRun{filing, conversation});
}

} // namespace zizo
