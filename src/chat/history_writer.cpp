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
        for (Unfiled& unfiled : file_.get())
            left[unfiled.user].push_back(std::move(unfiled));
        for (auto& [user, his] : left)
            workers_.run([this, user, his = std::move(his)](std::stop_token stop) {
                const auto back = client_.wait_for_user(user, stop);
                for (const Unfiled& unfiled : his)
                    if (!stop.stop_requested()) write(unfiled, *back, true, {}, stop);
            });
    });
}

void HistoryWriter::file(UserSession user, AgentLogRequest answer, TellPlace tell) {
    go_on(); // before this one counts as left by the last time
    const Unfiled unfiled{random_uuid(), user.user_id(), std::move(answer)};
    const auto kept = file_.change([&](std::vector<Unfiled>& all) { all.push_back(unfiled); });
    if (!kept) log("history", "an answer may not outlast the program: " + kept.error().sentence);
    workers_.run([this, unfiled, user = std::move(user), tell = std::move(tell)](std::stop_token stop) {
        write(unfiled, user, false, tell, std::move(stop));
    });
}

void HistoryWriter::write(const Unfiled& unfiled, UserSession user, bool may_be_there, TellPlace tell,
                          std::stop_token stop) {
    constexpr Milliseconds first_pause = 1s, longest_pause = 5min, patience_of_pages = 5s;
    const auto tell_once = [&](const std::optional<std::string>& place) {
        if (const auto waiting = std::exchange(tell, {})) waiting(place);
    };
    for (Milliseconds pause = first_pause;; pause = std::min(2 * pause, longest_pause)) {
        const auto place = may_be_there ? file_once(user, unfiled.answer, stop)
                                        : backend_log_agent_run(user, unfiled.answer, stop);
        if (place || is_for_good(place.error())) {
            if (!place) log("history", "an answer was refused: " + place.error().sentence);
            (void)file_.change([&](std::vector<Unfiled>& all) {
                std::erase_if(all, [&](const Unfiled& other) { return other.id == unfiled.id; });
            });
            return tell_once(place ? std::optional(*place) : std::nullopt);
        }
        may_be_there = true;
        if (!user.is_signed_in() || pause > patience_of_pages) tell_once(std::nullopt);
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
                                    std::function<void(const std::string& conversation)> was_filed) {
    constexpr Milliseconds patience = 1s;
    ChatReply reply{answer.result};
    OneAnswer<std::optional<std::string>> filed;
    const std::string filing = random_uuid(); // the next run in this tab may end before the event comes
    // It is called once, but std::function would copy it.
    const auto answered = std::make_shared<decltype(filed)::Sender>(filed.sender());
    file(turn.user, std::move(answer), [this, &open, turn, filing, answered, was_filed](const auto& place) {
        if (place && was_filed) was_filed(*place);
        if (place) open.end_turn(turn, *place);
        if (!answered->send(place)) tell_page(filing, place);
    });
    const auto place = filed.wait(patience);
    if (place)
        reply.conversation_id = *place;
    else if (place.error() == decltype(filed)::Missing::timed_out)
        reply.filing = filing;
    return reply;
}

void HistoryWriter::tell_page(const std::string& filing, const std::optional<std::string>& conversation) {
    events_.emit("run-filed", FiledRun{filing, conversation});
}

} // namespace zizo
