/*
 * Keeps the user's conversations in the database and answers chat messages from them. `chat`
 * gathers what was said before, asks the shared Answers and files question and answer through
 * `file`, which `log_run` uses too for work done elsewhere. Filing and deleting each give the
 * conversation a new change number, and `changes` compares those numbers with the last one a
 * program knows, to tell what is new and what is gone. The other endpoints read messages, lists
 * and counts.
 */
#include "backend/chat.h"
#include "backend/written.h"
#include "base/encoding.h"
#include "base/text.h"
#include "local-backend/endpoints.h"
#include "local-backend/personal.h"
#include "models/completion.h"

#include <charconv>
#include <thread>

namespace zizo {

namespace {

constexpr std::string_view gone = "There is no such conversation.";

// A request's "limit"; without one there is none.
std::int64_t limit_of(const Call& call) {
    const std::string given = call.request.query("limit").value_or("");
    // SQLite takes a negative LIMIT as none. `from_chars` leaves the value alone when no number is
    // there, so "abc" means no limit, while "20abc" means 20.
    std::int64_t limit = -1;
    std::from_chars(given.data(), given.data() + given.size(), limit);
    return limit;
}

// ---- What is said is filed

struct Entry {
    std::optional<std::string> conversation; // none, or one that is gone: a new one
    std::string asked, answered;
    std::optional<std::string> picture{}; // a data URL
    std::string app = "desktop", kind = "chat";
};

// The first line of what the user wrote, or what came without words.
std::string title_of(const Entry& entry) {
    const auto [words, files] = Written::in(without_project_tag(entry.asked));
    // "Buy milk" is the title of "Buy milk" with more lines below it. With files alone it is the
    // name of the first one.
    const auto lines = split_lines(words.empty() && !files.empty() ? files.front().name : words);
    if (lines.empty()) return entry.picture ? "A picture" : "New chat";
    return truncate_ellipsis(trim(lines[0]), 60);
}

// A conversation that is deleted or belongs to another account counts as not there.
Result<bool> exists(const Call& call, const std::string& conversation) {
    const Json found =
        TRY(call.database().run("SELECT id FROM conversation WHERE id = ? AND account = ? AND NOT deleted",
                                {conversation, call.account}));
    return !found.empty();
}

// The change number 0 is only for the moment: `file` gives the real one in the same transaction.
Result<std::string> existing_or_new(const Call& call, const Entry& entry, const std::string& now) {
    if (entry.conversation && TRY(exists(call, *entry.conversation))) return *entry.conversation;
    const std::string id = random_uuid();
    constexpr std::string_view add = R"(
        INSERT INTO conversation (id, account, title, app, kind, created_at, updated_at, change)
        VALUES (?, ?, ?, ?, ?, ?, ?, 0))";
    TRY(call.database().run(add, {id, call.account, title_of(entry), entry.app, entry.kind, now, now}));
    return id;
}

// Every change gets a number, so that a program can ask for what came after the last one that it knows.
constexpr std::string_view change_conversation = R"(
    UPDATE conversation SET updated_at = ?, deleted = ?, change = (SELECT max(change) + 1 FROM conversation)
    WHERE id = ? AND account = ? AND NOT deleted RETURNING id)";

Result<std::string> file(const Call& call, const Entry& entry) {
    // Both messages get the same time, so it can't tell their order. That rests on the rowid, and
    // the question must be inserted before the answer.
    const std::string now = utc_time_text(system_clock().now());
    // Conversation, messages and change number are written together, so that no question stands
    // without its answer.
    const Json id = TRY(call.database().as_a_whole([&] -> Result<Json> {
        const std::string conversation = TRY(existing_or_new(call, entry, now));
        constexpr std::string_view add = R"(
            INSERT INTO message (id, conversation, role, content, picture, created_at) VALUES (?, ?, ?, ?, ?, ?))";
        TRY(call.database().run(add, {random_uuid(), conversation, "user", entry.asked,
                                      entry.picture ? Json(*entry.picture) : Json(), now}));
        TRY(call.database().run(add,
                                {random_uuid(), conversation, "assistant", entry.answered, nullptr, now}));
        TRY(call.database().run(change_conversation, {now, false, conversation, call.account}));
        return conversation;
    }));
    return id.get<std::string>();
}

// ---- Endpoints

// The last ones, in the order in which they were said.
Result<Json> messages_of(const Call& call, const std::string& conversation, std::int64_t limit,
                         std::string columns) {
    // The inner query takes the newest `limit` messages, the outer one puts them back in order.
    // `columns` becomes part of the SQL, so it must come from the code and never from a request.
    const std::string last = "SELECT " + columns + R"( FROM (
        SELECT message.*, message.rowid AS place FROM message
        JOIN conversation ON conversation.id = message.conversation
        WHERE conversation.id = ? AND account = ? ORDER BY place DESC LIMIT ?) ORDER BY place)";
    return call.database().run(last, {conversation, call.account, limit});
}

// Helps the answer when a search service is connected and finds something. It learns the question, and
// nothing of the files that came along.
std::string found_on_the_web(const Call& call, std::string_view question) {
    const OutsideService& search = call.services.outside.search;
    // Without words, as when only a file came, there is nothing to search for.
    if (search.url.empty() || question.empty()) return "";
    const auto results =
        search_web(call.services.http, search, std::string(first_characters(question, 300)), call.stop);
    // A failed search adds nothing, and the answer goes on without it.
    return results ? "Web search results:\n" + write_json_pretty(*results) + "\n" : "";
}

// The model sees the last ones alone, and they are large.
const std::string latest_pictures =
    "CASE WHEN row_number() OVER (ORDER BY place DESC) <= 40 THEN picture END AS picture";

Result<Json> chat(const Call& call) {
    const auto request = from_json_value<ChatRequest>(call.body);
    if (!request) return refuse(400, "This is no chat message: " + request.error().sentence);
    // The order matters: the filed messages, then the turns that the history lacks, then the new
    // message, because `Answers::chat` answers the last one.
    Json said = Json::array();
    if (request->conversation_id)
        said = TRY(messages_of(call, *request->conversation_id, -1, "role, content, " + latest_pictures));
    for (const ChatTurn& turn : request->messages) // what the history doesn't have yet
        said.push_back({{"role", turn.role}, {"content", turn.content}});
    said.push_back({{"role", "user"}, {"content", request->user_text}});
    if (request->image_data_url) said.back()["picture"] = *request->image_data_url;

    // The program gives up after 65 seconds. A slow model's beginning is worth more than that failure.
    std::stop_source time_is_up;
    // Started before the lookups below, so their time counts too. `time_is_up` is declared first
    // because the thread refers to it: on return the timer is stopped and joined before it goes.
    const std::jthread timer([&](std::stop_token answered) {
        if (call.services.clock.sleep(60s, answered)) time_is_up.request_stop();
    });
    const std::string_view words = Written::in(request->user_text).words;
    std::string known = TRY(what_is_known(call, words));
    if (request->web_search_needed) known += found_on_the_web(call, words);
    // If this fails, the function ends here and nothing is filed, not even the question.
    std::string answer = TRY(call.services.answers.chat(said, known, time_is_up.get_token(), call.stop));
    const auto filed =
        file(call, {request->conversation_id, request->user_text, answer, request->image_data_url});
    // Only what was filed is learned from. A failure of either step becomes a remark, and the
    // answer still reaches the user.
    const auto kept = filed ? learn_from(call, words) : std::unexpected(filed.error());
    // On a full disk it may be just what tells how to make room.
    if (!kept) answer = with_remark(std::move(answer), "This could not be kept. " + kept.error().sentence);
    // A new conversation's id comes back here, so that the program can go on with it; if filing
    // failed, it gets back the id it sent.
    return to_json_value(
        ChatResponse{true, answer, filed ? std::optional(*filed) : request->conversation_id});
}

// A piece of work that was done elsewhere.
Result<Json> log_run(const Call& call) {
    const auto task = text_member(call.body, "task");
    if (!task) return refuse(400, "The task is missing.");
    // Without a conversation, or with one that is gone, the work gets a conversation of its own,
    // with the task as its title.
    const std::string id = TRY(file(call, {text_member(call.body, "conversationId"), *task,
                                           text_member(call.body, "result").value_or(""), std::nullopt,
                                           text_member(call.body, "app").value_or("desktop"),
                                           text_member(call.body, "kind").value_or("act")}));
    return Json{{"conversationId", id}};
}

// The newest change comes first. Numbers begin at 0, so -1 asks for all conversations.
Result<Json> changed_since(const Call& call, std::int64_t change, std::int64_t limit) {
    constexpr std::string_view changed = R"(
        SELECT id, title, app, kind, created_at, updated_at,
               (SELECT count(*) FROM message WHERE conversation = conversation.id) AS message_count
        FROM conversation WHERE account = ? AND change > ? AND NOT deleted ORDER BY change DESC LIMIT ?)";
    return call.database().run(changed, {call.account, change, limit});
}

Result<Json> conversations(const Call& call) {
    const auto changed = TRY(changed_since(call, -1, limit_of(call)));
    return Json{{"conversations", changed}};
}

Result<Json> changes(const Call& call) {
    // Stays -1 when the program has no number yet: it then gets all conversations and no
    // deletions.
    std::int64_t since = -1;
    const std::string given = call.request.query("since").value_or("");
    std::from_chars(given.data(), given.data() + given.size(), since);
    // Number and lists are read together, so that no change falls between them and is missed next
    // time. With `since` at 5, a deletion numbered 6 is told, as 5 lies between 0 and 5, but one
    // numbered 5 is not.
    return call.database().as_a_whole([&] -> Result<Json> {
        const Json last =
            TRY(call.database().run("SELECT coalesce(max(change), 0) AS change FROM conversation"));
        Json deleted = Json::array();
        for (const Json& row : TRY(call.database().run(
                 "SELECT id FROM conversation WHERE account = ? AND ? BETWEEN 0 AND change - 1 AND deleted",
                 {call.account, since}))) // who asks for the first time has nothing to delete
            deleted.push_back(row["id"]);
        const auto changed = TRY(changed_since(call, since, -1));
        return Json{{"now", std::to_string(last[0]["change"].get<std::int64_t>())},
                    {"conversations", changed},
                    {"deleted", deleted}};
    });
}

Result<Json> messages(const Call& call) {
    // Tells a conversation that isn't there from one that has no messages.
    if (!TRY(exists(call, call.argument))) return refuse(404, std::string(gone));
    const auto rows = TRY(messages_of(call, call.argument, limit_of(call), "id, role, content, created_at"));
    return Json{{"messages", rows}};
}

Result<Json> delete_conversation(const Call& call) {
    // The row stays, marked as deleted and with a new change number, so that `changes` can tell
    // other programs; its title and messages go. Deleting it again finds no row and gives the 404.
    const auto answer = call.database().as_a_whole([&] -> Result<Json> {
        const std::string now = utc_time_text(system_clock().now());
        const Json found =
            TRY(call.database().run(change_conversation, {now, true, call.argument, call.account}));
        if (found.empty()) return refuse(404, std::string(gone));
        TRY(call.database().run("UPDATE conversation SET title = '' WHERE id = ?", {call.argument}));
        TRY(call.database().run("DELETE FROM message WHERE conversation = ?", {call.argument}));
        return Json{{"success", true}};
    });
    // Runs only once the transaction is over, whatever came of it.
    call.database().wipe_what_was_deleted();
    return answer;
}

Result<Json> stats(const Call& call) {
    // The join repeats a conversation for each of its messages, hence DISTINCT: two with four
    // messages each make eight rows but count as two. LEFT JOIN keeps those without messages,
    // which add nothing to the second count.
    constexpr std::string_view count = R"(
        SELECT count(DISTINCT conversation.id) AS conversations, count(message.id) AS messages
        FROM conversation LEFT JOIN message ON message.conversation = conversation.id
        WHERE account = ? AND NOT deleted)";
    const auto counted = TRY(call.database().run(count, {call.account}));
    return Json{{"stats", counted[0]}};
}

} // namespace

// What stands at "{}" in a path reaches the handler as `call.argument`.
std::vector<Endpoint> conversation_endpoints() {
    return {
        {"POST", "/api/chat", For::signed_in, chat},
        {"POST", "/api/agent/log", For::signed_in, log_run},
        {"GET", "/api/history/conversations", For::signed_in, conversations},
        {"GET", "/api/history/changes", For::signed_in, changes},
        {"GET", "/api/history/stats", For::signed_in, stats},
        {"GET", "/api/history/conversations/{}/messages", For::signed_in, messages},
        {"DELETE", "/api/history/conversations/{}", For::signed_in, delete_conversation},
    };
}

} // namespace zizo
