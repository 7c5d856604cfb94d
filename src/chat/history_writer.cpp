#include "chat/history_writer.h"

#include "base/encoding.h"
#include "base/log.h"
#include "base/text.h"
#include "base/waiting.h"

#include <algorithm>

namespace zizo {

namespace {

struct MovedConversation {
    std::string earlier, now;

    FIELDS(MovedConversation, earlier, now)
};

constexpr std::string_view ours = "unfiled-";
std::string new_id() { return std::string(ours) + random_uuid(); }
bool is_known_to_backend(const std::string& conversation) { return !conversation.starts_with(ours); }

std::string time_of(std::int64_t unix_ms) {
    return utc_time_text(std::chrono::system_clock::time_point(Milliseconds(unix_ms)));
}

bool says_the_same(std::string_view filed, std::string_view ours) {
    constexpr std::size_t enough = 500; // a history may shorten
    return first_characters(trim(filed), enough) == first_characters(trim(ours), enough);
}

bool holds(const std::vector<HistoryMessage>& messages, std::string_view task, std::string_view result) {
    for (std::size_t i = 1; i < messages.size(); ++i)
        if (says_the_same(messages[i].content, result) && says_the_same(messages[i - 1].content, task))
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
        if (messages && holds(*messages, answer.task, answer.result)) return place;
    }
    return std::nullopt;
}

// Also a 403 may be about what this one answer says.
bool is_for_good(const Failure& refusal) {
    static constexpr int passing[] = {401, 402, 408, 429};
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

std::array<HistoryMessage, 2> HistoryWriter::Unfiled::messages() const {
    const std::string time = time_of(said_at_ms);
    return {{{id, "user", answer.task, time}, {id, "assistant", answer.result, time}}};
}

HistoryWriter::HistoryWriter(BackendClient& client, Events& events, Workers& workers,
                             const std::optional<fs::path>& folder, Clock& clock)
    : client_(client), events_(events), workers_(workers), file_(folder, "unfiled.json", SafeFrom::crashes),
      clock_(clock) {}

void HistoryWriter::go_on() {
    std::call_once(goes_on_, [this] {
        std::map<std::string, std::vector<std::string>> left;
        const std::lock_guard held(lock_);
        waiting_ = file_.get();
        for (Unfiled& unfiled : waiting_) {
            if (!unfiled.answer.conversation_id) unfiled.answer.conversation_id = new_id();
            given_out_.insert(*unfiled.answer.conversation_id);
            left[unfiled.user].push_back(unfiled.id);
        }
        for (auto& [user, his] : left)
            workers_.run([this, user, his = std::move(his)](std::stop_token stop) {
                const auto back = client_.wait_for_user(user, stop);
                for (const std::string& id : his)
                    if (!stop.stop_requested()) write(id, *back, true, stop);
            });
    });
}

// ---- What was answered

void HistoryWriter::file(const UserSession& user, AgentLogRequest answer) {
    go_on(); // before this one counts as left by the last time
    const std::string id = random_uuid();
    if (!answer.conversation_id) answer.conversation_id = new_id();
    {
        const std::lock_guard held(lock_);
        if (deleted_.contains(*answer.conversation_id)) return;
        waiting_.push_back({id, user.user_id(), std::move(answer), clock_.unix_milliseconds()});
        save();
    }
    workers_.run([this, id, user](std::stop_token stop) { write(id, user, false, std::move(stop)); });
}

std::string HistoryWriter::file_turn(OpenConversation& open, const OpenConversation::Turn& turn,
                                     AgentLogRequest answer, Milliseconds patience) {
    const std::string conversation = turn.conversation ? present_id(*turn.conversation) : new_id();
    answer.conversation_id = conversation;
    file(turn.user, std::move(answer));
    std::string id = id_within(patience, conversation, {});
    open.end_turn(turn, id);
    return id;
}

ChatReply HistoryWriter::reply_with(OpenConversation& open, const OpenConversation::Turn& turn,
                                    AgentLogRequest answer) {
    ChatReply reply{answer.result};
    reply.conversation_id = file_turn(open, turn, std::move(answer), 1s);
    return reply;
}

Result<ChatReply> HistoryWriter::ask_backend(const OpenConversation::Turn& turn, ChatRequest request,
                                             std::stop_token stop) {
    request.model = chat_model_name();
    const auto id = turn.conversation ? std::optional(id_within(5s, *turn.conversation, stop)) : std::nullopt;
    if (id && is_known_to_backend(*id)) request.conversation_id = id;
    constexpr std::size_t most = 12'000; // more of it may be just what the history refuses
    for (HistoryMessage& message : not_filed_yet(turn.user, turn.conversation))
        request.messages.push_back({std::move(message.role), shorten_middle(message.content, most)});
    const auto is_deleted = [&] {
        const std::lock_guard held(lock_);
        return id && deleted_.contains(id_of(*id));
    };
    const bool was_deleted = is_deleted(); // and he asks there all the same
    ChatResponse answer = TRY(backend_chat(turn.user, request, std::move(stop)));
    if (!was_deleted && is_deleted() &&
        answer.conversation_id) { // into which the backend has just filed it anew
        (void)backend_delete_conversation(turn.user, *answer.conversation_id, {});
        return ChatReply{std::move(answer.text).value_or("")};
    }
    if (id && answer.conversation_id && id != answer.conversation_id)
        moves(std::unique_lock(lock_), *id, *answer.conversation_id);
    return ChatReply{std::move(answer.text).value_or(""), std::move(answer.conversation_id)};
}

// ---- How it reaches the history

void HistoryWriter::save() {
    const auto kept = file_.change([&](std::vector<Unfiled>& all) { all = waiting_; });
    if (!kept) log("history", "an answer may not outlast the program: " + kept.error().sentence);
}

std::optional<AgentLogRequest> HistoryWriter::next_try(const std::string& id,
                                                       const std::stop_token& stop) const {
    std::unique_lock held(lock_);
    const auto own = [&] { return std::ranges::find(waiting_, id, &Unfiled::id); };
    const auto is_next = [&] {
        const auto end = own();
        return end == waiting_.end() || std::none_of(waiting_.begin(), end, [&](const Unfiled& earlier) {
                   return !earlier.is_refused && earlier.is_in(*end->answer.conversation_id);
               });
    };
    if (!filed_.wait(held, stop, is_next) || own() == waiting_.end()) return std::nullopt;
    return own()->answer;
}

void HistoryWriter::write(const std::string& id, UserSession user, bool may_be_there, std::stop_token stop) {
    constexpr Milliseconds first_pause = 1s, longest_pause = 5min;
    bool is_gone = false; // its conversation, which the user has deleted elsewhere
    for (Milliseconds pause = first_pause;; pause = std::min(2 * pause, longest_pause)) {
        auto answer = next_try(id, stop);
        if (!answer) return;
        const std::string conversation = *answer->conversation_id;
        if (is_gone || !is_known_to_backend(conversation)) answer->conversation_id.reset();
        const auto place =
            may_be_there ? file_once(user, *answer, stop) : backend_log_agent_run(user, *answer, stop);
        if (place) return is_done(id, conversation, *place);
        if (place.error().status == 404 && answer->conversation_id) {
            is_gone = true;
        } else if (is_for_good(place.error())) {
            log("history", "an answer was refused: " + place.error().sentence);
            return is_refused(id);
        }
        may_be_there = true;
        if (!user.is_signed_in()) {
            const auto back = client_.wait_for_user(user.user_id(), stop);
            if (!back) return;
            user = *back;
        } else if (!clock_.sleep(pause, stop)) {
            return;
        }
    }
}

void HistoryWriter::is_done(const std::string& id, const std::string& tried_in, const std::string& place) {
    std::unique_lock held(lock_);
    const auto own = std::ranges::find(waiting_, id, &Unfiled::id);
    if (own == waiting_.end()) return; // its conversation was deleted meanwhile
    const bool has_gone_on = !own->is_in(tried_in);
    waiting_.erase(own);
    moves(std::move(held), tried_in, has_gone_on ? tried_in : place);
}

void HistoryWriter::is_refused(const std::string& id) {
    const std::lock_guard held(lock_);
    const auto own = std::ranges::find(waiting_, id, &Unfiled::id);
    if (own == waiting_.end()) return;
    own->is_refused = true;
    given_out_.insert(*own->answer.conversation_id); // the list of chats has it from now on
    save();
    filed_.notify_all();
}

void HistoryWriter::moves(std::unique_lock<std::mutex> held, const std::string& earlier,
                          const std::string& now) {
    const bool is_known = earlier != now && (given_out_.erase(earlier) > 0 || is_known_to_backend(earlier));
    if (earlier != now) places_[earlier] = now;
    for (Unfiled& other : waiting_)
        if (other.is_in(earlier)) other.answer.conversation_id = now;
    save();
    held.unlock();
    if (is_known) {
        moved_(earlier, now);
        tell_pages(earlier, now);
    }
    filed_.notify_all();
}

void HistoryWriter::tell_pages(const std::string& earlier, const std::string& now) {
    events_.emit("conversation-moved", MovedConversation{earlier, now});
}

// ---- What was said

std::string HistoryWriter::present_id(const std::string& conversation) const {
    const std::lock_guard held(lock_);
    return id_of(conversation);
}

std::string HistoryWriter::id_of(const std::string& conversation) const {
    const auto place = places_.find(conversation);
    return place == places_.end() ? conversation : place->second;
}

std::string HistoryWriter::id_within(Milliseconds patience, const std::string& conversation,
                                     const std::stop_token& stop) {
    std::unique_lock held(lock_);
    const auto first = [&] {
        return std::ranges::find_if(
            waiting_, [&](const auto& each) { return !each.is_refused && each.is_in(conversation); });
    };
    const auto may_move = [&] {
        return !is_known_to_backend(id_of(conversation)) && first() != waiting_.end();
    };
    if (may_move()) {
        const Milliseconds age(clock_.unix_milliseconds() - first()->said_at_ms);
        filed_.wait_for(held, stop, std::clamp(patience - age, Milliseconds(0), patience),
                        [&] { return !may_move(); });
    }
    std::string id = id_of(conversation);
    if (!is_known_to_backend(id)) given_out_.insert(id);
    return id;
}

std::vector<HistoryWriter::Unfiled> HistoryWriter::unfiled_in(const UserSession& user,
                                                              const std::string& conversation) const {
    const std::string his = user.user_id();
    const std::lock_guard held(lock_);
    std::vector<Unfiled> found;
    std::ranges::copy_if(waiting_, std::back_inserter(found), [&](const Unfiled& unfiled) {
        return unfiled.user == his && unfiled.is_in(id_of(conversation));
    });
    return found;
}

std::vector<HistoryMessage>
HistoryWriter::not_filed_yet(const UserSession& user, const std::optional<std::string>& conversation) const {
    std::vector<HistoryMessage> said;
    if (!conversation) return said;
    for (const Unfiled& unfiled : unfiled_in(user, *conversation))
        std::ranges::copy(unfiled.messages(), std::back_inserter(said));
    return said;
}

std::vector<HistoryMessage> HistoryWriter::said_in(const UserSession& user,
                                                   const std::optional<std::string>& conversation,
                                                   std::uint32_t most, std::stop_token stop) {
    if (!conversation) return {};
    return messages(user, *conversation, most, std::move(stop)).value_or(not_filed_yet(user, conversation));
}

Result<std::vector<HistoryMessage>> HistoryWriter::messages(const UserSession& user,
                                                            const std::string& conversation,
                                                            std::optional<std::uint32_t> limit,
                                                            std::stop_token stop) {
    go_on();
    const auto unfiled = unfiled_in(user, conversation); // first: it may be filed meanwhile
    const std::string id = present_id(conversation);
    std::vector<HistoryMessage> messages;
    if (is_known_to_backend(id))
        messages = TRY(backend_conversation_messages(user, id, limit, std::move(stop)));
    for (const Unfiled& each : unfiled) {
        if (holds(messages, each.answer.task, each.answer.result)) continue;
        const auto own = each.messages();
        // Later answers have overtaken one that was refused.
        const auto next = std::ranges::find_if(messages, [&](const HistoryMessage& filed) {
            return each.is_refused && filed.created_at > own[0].created_at;
        });
        messages.insert(next, own.begin(), own.end());
    }
    return messages;
}

std::vector<HistoryConversation> HistoryWriter::unfiled_conversations(const UserSession& user) const {
    const std::string his = user.user_id();
    std::vector<HistoryConversation> all;
    const std::lock_guard held(lock_);
    for (const Unfiled& unfiled : waiting_) {
        const std::string& id = *unfiled.answer.conversation_id;
        if (unfiled.user != his || is_known_to_backend(id) || !given_out_.contains(id)) continue;
        if (std::ranges::find(all, id, &HistoryConversation::id) != all.end()) continue;
        const std::string title(first_characters(unfiled.answer.task, 200)),
            time = time_of(unfiled.said_at_ms);
        all.push_back({.id = id, .title = title, .created_at = time, .updated_at = time});
    }
    return all;
}

Result<std::vector<HistoryConversation>> HistoryWriter::conversations(const UserSession& user,
                                                                      std::optional<std::uint32_t> limit,
                                                                      std::stop_token stop) {
    go_on();
    auto saved = TRY(backend_conversations(user, limit, std::move(stop)));
    std::vector<HistoryConversation> all = unfiled_conversations(user);
    std::ranges::move(saved, std::back_inserter(all));
    return all;
}

Result<HistoryChanges> HistoryWriter::changes(const UserSession& user,
                                              const std::optional<std::string>& since, std::stop_token stop) {
    HistoryChanges changes = TRY(backend_history_changes(user, since, std::move(stop)));
    for (const std::string& deleted : changes.deleted)
        forget([&](const Unfiled& unfiled) { return unfiled.is_refused && unfiled.is_in(deleted); });
    std::ranges::move(unfiled_conversations(user), std::back_inserter(changes.conversations));
    return changes;
}

Result<> HistoryWriter::delete_conversation(const UserSession& user, const std::string& conversation,
                                            std::stop_token stop) {
    const std::string id = present_id(conversation);
    if (is_known_to_backend(id)) TRY(backend_delete_conversation(user, id, std::move(stop)));
    {
        const std::lock_guard held(lock_);
        deleted_.insert(id);
    }
    forget([&](const Unfiled& unfiled) { return unfiled.is_in(id); });
    return {};
}

void HistoryWriter::forget(const std::function<bool(const Unfiled&)>& is_meant) {
    const std::lock_guard held(lock_);
    if (std::erase_if(waiting_, is_meant) > 0) save();
    filed_.notify_all();
}

} // namespace zizo
