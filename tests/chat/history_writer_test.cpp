/*
 * Drives HistoryWriter against a scripted backend that plays the history. Answers go in through
 * file, reply_with or file_turn, are posted to /api/agent/log by jobs on Workers, and rest in
 * unfiled.json meanwhile. The tests watch both ends: what reached the backend, and that file,
 * where "[]" means that nothing waits any more. As the posts run beside the test, it waits with
 * eventually before it looks. A second HistoryWriter over the same folder plays the next start of
 * the program.
 */
#include "chat/history_writer.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The pretended history answers out of tasks: what take accepts shows up in the lists and messages
// that the writer reads back. A test that replaces the POST handler without calling take leaves
// tasks empty, so whatever chats it then sees come from the writer itself.
class AnAnswer : public testing::Test {
protected:
    AnAnswer() {
        backend.client.set_session("hers", {.id = "ana"});
        backend.on("POST /api/agent/log", [this](const ServedRequest& request) { return take(request); });
        backend.on("GET /api/history/conversations", [this](const ServedRequest&) {
            return ScriptedBackend::reply(
                filed().empty() ? R"({"conversations":[]})"
                                : R"({"conversations":[{"id":"c1","created_at":"","updated_at":""}]})");
        });
        backend.on("GET /api/history/conversations/c1/messages", [this](const ServedRequest&) {
            Json messages = Json::array();
            // Each task becomes two messages, first the user's, then the assistant's "Did it". The
            // role is compared with a std::string because two const char* would compare addresses.
            for (const std::string& task : filed())
                for (const char* role : {"user", "assistant"})
                    messages.push_back({{"id", ""},
                                        {"role", role},
                                        {"content", role == std::string("user") ? task : "Did it"},
                                        {"created_at", "2999"}});
            return ScriptedBackend::reply(write_json({{"messages", messages}}));
        });
    }

    ServedResponse take(const ServedRequest& request) {
        const std::lock_guard held(lock);
        // The exchange makes a status count for one request: after next_status = 503 the first
        // post is refused and the next one gets 200.
        const int status = next_status.exchange(200);
        // With arrives_nevertheless a refused task is kept too, as when the history took it but
        // its reply went wrong.
        if (status == 200 || arrives_nevertheless)
            tasks.push_back(std::string(*request.header("authorization")) + ": " +
                            parse_json(request.body)->at("task").get<std::string>());
        return ScriptedBackend::reply(R"({"conversationId":"c1"})", status);
    }
    // Takes the lock itself, so it must not be called while the lock is held. It cuts off the
    // sender: in "Bearer hers: Sort" the ": " is found at 11, and the text from 13 on is "Sort".
    std::vector<std::string> filed() const {
        const std::lock_guard held(lock);
        std::vector<std::string> found;
        for (const std::string& task : tasks)
            found.push_back(task.substr(task.find(": ") + 2));
        return found;
    }
    // A file that cannot be read gives "", which differs from "[]", the list that has been
    // emptied.
    std::string kept() const { return read_file(backend.folder() / "unfiled.json").value_or(""); }

    RecordedEvents events;
    HurriedClock clock;
    mutable std::mutex lock;
    std::vector<std::string> tasks; // "Bearer hers: Sort"
    std::atomic<int> next_status = 200;
    std::atomic<bool> arrives_nevertheless = false;
    ScriptedBackend backend; // goes first: it may still be answering out of the others
};

TEST_F(AnAnswer, IsFiledOnceThoughTheHistoryRefusesItOrOnlySeemsTo) {
    // In the first round the 503 is a real refusal and the task has to be posted again. In the
    // second it was taken all the same: a further post would get 200 and put a second "Sort" into
    // tasks, so the writer has to find out that it is there already.
    for (const bool arrives : {false, true}) {
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        tasks.clear();
        arrives_nevertheless = arrives;
        next_status = 503;
        history.file(backend.user(), {.task = "Sort", .result = "Did it"});
        EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
        workers.finish(10s);
        EXPECT_THAT(filed(), ElementsAre("Sort"));
    }
}

TEST_F(AnAnswer, WaitsForWhomItWasGivenAlsoOverTheEndOfTheProgram) {
    {
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        const UserSession ana = backend.client.clear_session();
        // Ana's answer now has no token to be posted with, while ben is signed in with his own. It
        // has to wait for her rather than go out under his.
        backend.client.forget_token(ana);
        backend.client.set_session("his", {.id = "ben"});
        history.file(ana, {.task = "Sort", .result = "Did it"});
        history.file(backend.user(), {.task = "Print", .result = "Did it"});
        // Waits for ben's answer to arrive and to leave the file. "Sort" is still in it, so
        // waiting for "[]" would fail here.
        ASSERT_TRUE(eventually([&] { return !filed().empty() && !kept().contains("Print"); }));
        workers.finish(10s);
    }
    EXPECT_THAT(tasks, ElementsAre("Bearer his: Print"));
    EXPECT_THAT(kept(), testing::HasSubstr("Sort"));

    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    history.go_on();
    // An answer belongs to the user's id and not to a token: ana comes back with another one, and
    // that is the one "Sort" is posted with.
    backend.client.set_session("hers again", {.id = "ana"});
    ASSERT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(tasks, ElementsAre("Bearer his: Print", "Bearer hers again: Sort"));
}

TEST_F(AnAnswer, IsPartOfItsChatAlsoWhereTheHistoryTakesItLate) {
    std::atomic<bool> is_away = true;
    std::vector<std::string> places; // that were asked for
    backend.on("POST /api/agent/log", [&](const ServedRequest& request) {
        // What the first program sent as it ended may arrive only now.
        if (is_away || *request.header("authorization") != "Bearer again")
            return ScriptedBackend::reply("{}", 503);
        const std::lock_guard held(lock);
        // write_json turns a missing id into null and a text into "c1" with its quotes. The first
        // answer therefore goes out without a chat, and the second into the one that the history
        // made for the first.
        places.push_back(write_json(parse_json(request.body)->at("conversationId")));
        return ScriptedBackend::reply(R"({"conversationId":"c1"})");
    });
    std::string id; // before the history gives it one
    // The first round writes two answers that the history refuses, then ends the program. The
    // second starts over the same folder and has to know the chat from the file before it can file
    // it.
    for (const bool is_new_start : {false, true}) {
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        OpenConversation open;
        if (is_new_start) {
            // The same user under a new token; the handler lets just this one through, so a late
            // request of the first round cannot count as filed.
            backend.client.set_session("again", {.id = backend.user().user_id()});
            history.go_on();
        } else {
            for (const char* task : {"What fills my disk?", "Delete that folder"})
                id = history
                         .reply_with(open, open.begin_turn(backend.user()),
                                     {.task = task, .result = "Videos/Lisbon"})
                         .conversation_id.value();
        }
        // is_away is still true here in both rounds, so these messages come from the writer alone:
        // two turns make four, and the one at 1 is the first answer. The chat takes its title from
        // the first task.
        const auto known = history.messages(backend.user(), id, 10, {}).value();
        ASSERT_EQ(known.size(), 4u);
        EXPECT_EQ(known[1].content, "Videos/Lisbon");
        const auto chats = history.conversations(backend.user(), 10, {}).value();
        ASSERT_EQ(chats.size(), 1u);
        EXPECT_EQ(chats[0].id, id);
        EXPECT_EQ(chats[0].title, "What fills my disk?");

        // Stays true in the first round and turns false in the second, which lets the posts
        // through only after the checks above.
        is_away = !is_new_start;
        if (is_away) {
            EXPECT_TRUE(workers.finish(10s)); // the program ends
            continue;
        }
        const std::pair<std::string, std::string> news("conversation-moved",
                                                       fmt::format(R"({{"earlier":"{}","now":"c1"}})", id));
        // Two answers move from the earlier id to c1, but the news of it is told once. The earlier
        // id stays usable through present_id.
        EXPECT_TRUE(eventually([&] { return std::ranges::count(events.told(), news) == 1; }));
        EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
        EXPECT_THAT(history.not_filed_yet(backend.user(), id), IsEmpty());
        EXPECT_EQ(history.present_id(id), "c1");
        workers.finish(10s);
    }
    EXPECT_THAT(places, ElementsAre("null", R"("c1")"));
}

// The backend's model knows of a new chat only what the history has of it.
TEST_F(AnAnswer, HoldsUpOnlyAMessageInANewChatAndForAMoment) {
    // hangs counts the posts that have begun, and goes_on lets them finish. Waiting for hangs == 1
    // makes sure that the post is under way before the next message is asked.
    std::atomic<int> hangs = 0;
    std::atomic<bool> goes_on = false;
    std::vector<std::string> places;
    backend.on("POST /api/agent/log", [&](const ServedRequest& request) {
        ++hangs;
        eventually([&] { return goes_on.load(); });
        const std::lock_guard held(lock);
        places.push_back(write_json(parse_json(request.body)->at("conversationId")));
        return ScriptedBackend::reply(R"({"conversationId":"c1"})");
    });
    Json asked;
    backend.on("POST /api/chat", [&](const ServedRequest& request) {
        asked = parse_json(request.body).value();
        return ScriptedBackend::reply(R"({"success":true,"text":"Yes","conversationId":"c5"})");
    });
    TestClock still;
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), still);
    // In the patient round the history answers while the message waits, so the message goes out
    // with "c1" and needs no earlier messages. In the other round 5s have passed and the post
    // still hangs: the message goes without an id but brings along the two messages of the first
    // turn, the question and its answer.
    for (const bool is_patient : {true, false}) {
        OpenConversation open;
        goes_on = false;
        hangs = 0;
        history.reply_with(open, open.begin_turn(backend.user()), {.task = "Look", .result = "A cat"});
        ASSERT_TRUE(eventually([&] { return hangs == 1; }));
        if (!is_patient) still.advance(5s);
        asked = nullptr;
        // ask_backend blocks this thread, so another one has to let the history answer. In the
        // impatient round it writes false again and changes nothing.
        const std::jthread history_answers([&] { goes_on = is_patient; });
        const auto reply =
            history.ask_backend(open.begin_turn(backend.user()), {.user_text = "Is it black?"}, {});
        EXPECT_EQ(reply->conversation_id, "c5");
        EXPECT_EQ(asked.value("conversationId", "none"), is_patient ? "c1" : "none");
        EXPECT_EQ(asked["messages"].size(), is_patient ? 0u : 2u);
    }
    // The next answer comes to lie where the chat is now.
    OpenConversation open;
    // The second post still hangs at this point. This answer is already in a chat with an id, so
    // it goes out with "c5", whereas both "Look" began new chats and went out with null.
    open.set_conversation_id("c5");
    history.reply_with(open, open.begin_turn(backend.user()), {.task = "Feed it", .result = "Done"});
    goes_on = true;
    EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(places, ElementsAre("null", "null", R"("c5")"));
}

TEST_F(AnAnswer, StaysInItsChatWhereTheHistoryRefusesItAndHoldsUpNoLaterOne) {
    backend.on("POST /api/agent/log", [&](const ServedRequest& request) {
        // "Sort" gets 413 at every try, so it can stay in the program's own file only; other tasks
        // are taken as usual.
        return request.body.contains("Sort") ? ScriptedBackend::reply("{}", 413) : take(request);
    });
    const auto said_in = [&](HistoryWriter& history, const std::string& chat) {
        std::vector<std::string> said;
        for (const HistoryMessage& message : history.said_in(backend.user(), chat, 10, {}))
            said.push_back(message.content);
        return said;
    };
    {
        backend.on("GET /api/history/changes", R"({"now":"1"})");
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        OpenConversation open;
        const auto answer = [&](const char* task) {
            return history.file_turn(open, open.begin_turn(backend.user()),
                                     {.task = task, .result = "Did it"}, 10s);
        };
        const std::string chat = answer("Sort");
        // The backend's reply names no chats, so this one is added by the writer out of what it
        // keeps.
        EXPECT_EQ(history.changes(backend.user(), "0", {})->conversations.at(0).id, chat);
        // The refused "Sort" does not block its successor, which gets the history's id c1. The
        // earlier id still reads the whole chat, with the kept turn in its place before the filed
        // one.
        EXPECT_EQ(answer("Print"), "c1");
        EXPECT_THAT(said_in(history, chat), ElementsAre("Sort", "Did it", "Print", "Did it"));
        workers.finish(10s);
    }
    backend.on("GET /api/history/changes", R"({"now":"2","deleted":["c1"]})");
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    EXPECT_THAT(said_in(history, "c1"), ElementsAre("Sort", "Did it", "Print", "Did it"));
    // Once the history reports c1 as deleted, the turn kept for it goes too. The file is checked
    // without waiting, so it has to be empty when changes returns.
    ASSERT_TRUE(history.changes(backend.user(), "1", {}));
    EXPECT_EQ(kept(), "[]");
    workers.finish(10s);
}

TEST_F(AnAnswer, BeginsANewChatWhereItsOwnIsGone) {
    backend.on("POST /api/agent/log", [&](const ServedRequest& request) {
        // A post that names a chat gets 404; one with a null id is taken. "Sort" thus fails for
        // c0, is posted again without an id and lands in c1, to which present_id then leads from
        // c0.
        const bool is_gone = parse_json(request.body)->at("conversationId").is_string();
        return is_gone ? ScriptedBackend::reply("{}", 404) : take(request);
    });
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    history.file(backend.user(), {.conversation_id = "c0", .task = "Sort", .result = "Did it"});
    EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(filed(), ElementsAre("Sort"));
    EXPECT_EQ(history.present_id("c0"), "c1");
}

TEST_F(AnAnswer, IsFiledNowhereOnceItsChatIsDeletedHere) {
    backend.on("DELETE /api/history/conversations/c1", "{}");
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    OpenConversation open;
    const std::string chat =
        history.reply_with(open, open.begin_turn(backend.user()), {.task = "Sort"}).conversation_id.value();
    EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
    // This turn begins before the chat is deleted and is answered afterwards. Its "Print" must be
    // dropped, as filing it would bring the deleted chat back, while "Copy" belongs to a turn
    // begun later and is filed.
    const auto still_runs = open.begin_turn(backend.user());
    ASSERT_TRUE(history.delete_conversation(backend.user(), chat, {}));
    open.forget(chat);
    history.reply_with(open, still_runs, {.task = "Print"});
    history.reply_with(open, open.begin_turn(backend.user()), {.task = "Copy"});
    EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(filed(), ElementsAre("Sort", "Copy"));
}

// The backend then files it in a new one.
TEST_F(AnAnswer, BeginsNoNewChatWhereItsOwnIsDeletedMeanwhile) {
    backend.on("DELETE /api/history/conversations/c1", "{}");
    backend.on("DELETE /api/history/conversations/c2", "{}");
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    OpenConversation open;
    const std::string chat =
        history.reply_with(open, open.begin_turn(backend.user()), {.task = "Sort"}).conversation_id.value();
    EXPECT_TRUE(eventually([&] { return kept() == "[]"; }));
    backend.on("POST /api/chat", [&](const ServedRequest&) {
        // The chat is deleted while ask_backend waits for this very reply, which then names c2.
        // The answer still comes back, but without an id, and the last request shows that the
        // writer went on to c2 itself.
        EXPECT_TRUE(history.delete_conversation(backend.user(), chat, {}));
        return ScriptedBackend::reply(R"({"success":true,"text":"Yes","conversationId":"c2"})");
    });
    const auto answer =
        history.ask_backend(open.begin_turn(backend.user()), {.user_text = "Is it done?"}, {});
    ASSERT_TRUE(answer) << answer.error().sentence;
    EXPECT_EQ(answer->conversation_id, std::nullopt);
    EXPECT_EQ(backend.last_request().path, "/api/history/conversations/c2");
}

TEST_F(AnAnswer, IsForgottenWithItsChat) {
    // The history refuses each post, so the chat exists in the program alone. No DELETE is
    // scripted, yet deleting it has to succeed and to empty the file at once.
    backend.on("POST /api/agent/log", "{}", 503);
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    OpenConversation open;
    const auto reply = history.reply_with(open, open.begin_turn(backend.user()), {.task = "Sort"});
    EXPECT_TRUE(history.delete_conversation(backend.user(), reply.conversation_id.value(), {}));
    EXPECT_EQ(kept(), "[]");
    // From here on a post would succeed. An answer that had survived its chat could be filed now
    // and show up again in the list.
    backend.on("POST /api/agent/log", R"({"conversationId":"c1"})");
    workers.finish(10s);
    EXPECT_THAT(history.conversations(backend.user(), 10, {}).value(), IsEmpty());
}

} // namespace
} // namespace zizo
