#include "base/waiting.h"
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
            for (const std::string& task : filed())
                for (const char* role : {"user", "assistant"})
                    messages.push_back({{"id", ""},
                                        {"role", role},
                                        {"content", role == std::string("user") ? task : "Did it"},
                                        {"created_at", ""}});
            return ScriptedBackend::reply(write_json({{"messages", messages}}));
        });
    }

    ServedResponse take(const ServedRequest& request) {
        const std::lock_guard held(lock);
        const int status = next_status.exchange(200);
        if (status == 200 || arrives_nevertheless)
            tasks.push_back(std::string(*request.header("authorization")) + ": " +
                            parse_json(request.body)->at("task").get<std::string>());
        return ScriptedBackend::reply(R"({"conversationId":"c1"})", status);
    }
    std::vector<std::string> filed() const {
        const std::lock_guard held(lock);
        std::vector<std::string> found;
        for (const std::string& task : tasks)
            found.push_back(task.substr(task.find(": ") + 2));
        return found;
    }
    std::string kept() const { return read_file(backend.folder() / "unfiled.json").value_or(""); }

    ScriptedBackend backend;
    RecordedEvents events;
    HurriedClock clock;
    mutable std::mutex lock;
    std::vector<std::string> tasks; // "Bearer hers: Sort"
    std::atomic<int> next_status = 200;
    std::atomic<bool> arrives_nevertheless = false;
};

TEST_F(AnAnswer, IsFiledOnceThoughTheHistoryRefusesItOrOnlySeemsTo) {
    for (const bool arrives : {false, true}) {
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        tasks.clear();
        arrives_nevertheless = arrives;
        next_status = 503;
        OneAnswer<std::optional<std::string>> place;
        const auto tell = std::make_shared<decltype(place)::Sender>(place.sender());
        history.file(backend.user(), {.task = "Sort", .result = "Did it"},
                     [tell](const auto& found) { tell->send(found); });
        EXPECT_EQ(place.wait(20s).value(), "c1");
        workers.finish(10s);
        EXPECT_THAT(filed(), ElementsAre("Sort"));
        EXPECT_EQ(kept(), "[]");
    }
}

TEST_F(AnAnswer, WaitsForWhomItWasGivenAlsoOverTheEndOfTheProgram) {
    {
        Workers workers;
        HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
        const UserSession ana = backend.client.clear_session();
        backend.client.forget_token(ana);
        backend.client.set_session("his", {.id = "ben"});
        history.file(ana, {.task = "Sort", .result = "Did it"});
        history.file(backend.user(), {.task = "Print", .result = "Did it"});
        ASSERT_TRUE(eventually([&] { return !filed().empty() && !kept().contains("Print"); }));
        workers.finish(10s);
    }
    EXPECT_THAT(tasks, ElementsAre("Bearer his: Print"));
    EXPECT_THAT(kept(), testing::HasSubstr("Sort"));

    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    history.go_on();
    backend.client.set_session("hers again", {.id = "ana"});
    ASSERT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(tasks, ElementsAre("Bearer his: Print", "Bearer hers again: Sort"));
}

// What follows in the same chat is known meanwhile, and comes to lie in the same conversation.
TEST_F(AnAnswer, IsPartOfItsChatAlsoWhereTheHistoryTakesItLate) {
    std::atomic<bool> is_away = true;
    std::vector<std::string> places; // that were asked for
    backend.on("POST /api/agent/log", [&](const ServedRequest& request) {
        if (is_away) return ScriptedBackend::reply("{}", 503);
        const std::lock_guard held(lock);
        places.push_back(write_json(parse_json(request.body)->at("conversationId")));
        return ScriptedBackend::reply(R"({"conversationId":"c1"})");
    });
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    OpenConversation open;
    const auto turn = open.begin_turn(backend.user());
    std::vector<ChatReply> replies;
    for (const char* task : {"What fills my disk?", "Delete that folder"})
        replies.push_back(
            history.reply_with(open, turn, {.task = task, .result = "Videos/Lisbon"}, {}, "main:1"));
    const auto told = [&](const ChatReply& reply, std::string_view place) {
        const std::string news =
            fmt::format(R"({{"filing":"{}","conversation_id":{}}})", *reply.filing, place);
        return eventually([&] {
            return std::ranges::count(events.told(),
                                      std::pair<std::string, std::string>("run-filed", news)) == 1;
        });
    };
    EXPECT_TRUE(told(replies[0], "null"));
    const auto known = history.not_filed_yet(backend.user(), std::nullopt, "main:1");
    ASSERT_EQ(known.size(), 4u);
    EXPECT_EQ(known[1].content, "Videos/Lisbon");
    EXPECT_THAT(history.not_filed_yet(backend.user(), std::nullopt, "main:2"), IsEmpty());

    is_away = false;
    for (const ChatReply& reply : replies)
        EXPECT_TRUE(told(reply, R"("c1")"));
    workers.finish(10s);
    EXPECT_THAT(places, ElementsAre("null", R"("c1")"));
    EXPECT_EQ(open.current_conversation(), "c1");
    EXPECT_THAT(history.not_filed_yet(backend.user(), "c1", "main:1"), IsEmpty());
}

TEST_F(AnAnswer, IsGivenUpWhereItsHistoryWillNeverTakeIt) {
    Workers workers;
    HistoryWriter history(backend.client, events, workers, backend.folder(), clock);
    next_status = 400;
    history.file(backend.user(), {.task = "Sort", .result = "Did it"});
    ASSERT_TRUE(eventually([&] { return kept() == "[]"; }));
    workers.finish(10s);
    EXPECT_THAT(filed(), IsEmpty());
}

} // namespace
} // namespace zizo
