/*
 * Checks which chat is open after an answer, above all after a late one. begin_turn notes the user
 * and the chat; end_turn moves on to where the answer was filed, unless the user or his chat has
 * changed since. send_chat goes through the whole way with the scripted backend, while the last
 * two tests work on OpenConversation directly.
 */
#include "chat/history_writer.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

class AConversation : public testing::Test {
protected:
    AConversation() { backend.sign_in(); }
    Result<ChatReply> say(const std::string& text) {
        return send_chat(history, open, open.begin_turn(backend.user()), {.text = text}, {});
    }
    std::string sent_conversation() {
        return text_member(parse_json(backend.last_request().body).value(), "conversationId")
            .value_or("none");
    }

    ScriptedBackend backend;
    RecordedEvents events;
    Workers workers;
    HistoryWriter history{backend.client, events, workers, {}};
    OpenConversation open;
};

TEST_F(AConversation, GoesOnWhereTheBackendFiledIt) {
    backend.on("POST /api/chat", R"({"success":true,"text":"Hello","conversationId":"c1"})");
    const auto reply = say("Hi");
    ASSERT_TRUE(reply) << reply.error().sentence;
    EXPECT_EQ(write_record(*reply), R"({"text":"Hello","conversation_id":"c1"})");
    EXPECT_EQ(sent_conversation(), "none");

    // A reply without success is still a reply, with empty text and no id; it must not make the
    // open chat forget c1. Neither must the failed request further down.
    backend.on("POST /api/chat", R"({"success":false})");
    EXPECT_EQ(write_record(*say("Again")), R"({"text":"","conversation_id":null})");
    EXPECT_EQ(sent_conversation(), "c1");
    EXPECT_EQ(open.current_conversation(), "c1");

    backend.on("POST /api/chat", "", 500);
    EXPECT_FALSE(say("And again"));
    EXPECT_EQ(open.current_conversation(), "c1");
}

TEST_F(AConversation, IsTheOneThatWasAnsweredLast) {
    backend.on("POST /api/chat", [&](const ServedRequest&) {
        // Another chat is opened while the request runs. Unlike end_turn in the last test,
        // send_chat still goes to the chat of its answer.
        open.set_conversation_id("other");
        return ScriptedBackend::reply(R"({"success":true,"text":"","conversationId":"late"})");
    });
    ASSERT_TRUE(say("Hi"));
    EXPECT_EQ(open.current_conversation(), "late");
}

// An answer may take longer than its user stays.
TEST_F(AConversation, IsNeverTheNextUsers) {
    const auto turn = open.begin_turn(backend.user());
    backend.client.clear_session("session-token"); // it has expired
    // Signing in again after the token has expired leaves the turn valid, so end_turn may still
    // set the chat. For ben both end_turn and go_on_in have to do nothing.
    backend.sign_in("new");
    open.end_turn(turn, "hers");
    EXPECT_EQ(open.current_conversation(), "hers");
    open.new_conversation();
    backend.client.set_session("his", {.id = "ben"});
    open.end_turn(turn, "hers");
    open.go_on_in(turn, "hers");
    EXPECT_EQ(open.current_conversation(), std::nullopt);
}

TEST_F(AConversation, IsNotLeftForARunThatEndsLateInAnother) {
    struct Case {
        const char* what;
        std::function<void()> meanwhile;
        std::optional<std::string> afterwards;
    };
    // What counts is the chat open at the end, not whether it changed in between: going away and
    // coming back to "first" still leads to "late". A new or deleted chat leaves none open, and
    // the late answer must not bring one back.
    const Case cases[] = {
        {"stayed", [] {}, "late"},
        {"went to another", [&] { open.set_conversation_id("other"); }, "other"},
        {"came back to it", [&] { open.new_conversation(), open.set_conversation_id("first"); }, "late"},
        {"began a new one", [&] { open.new_conversation(); }, std::nullopt},
        {"deleted it", [&] { open.forget("first"); }, std::nullopt},
        {"deleted another", [&] { open.forget("third"); }, "late"},
    };
    for (const Case& each : cases) {
        // The case before leaves another chat open or none, so each one has to start from "first"
        // again.
        open.set_conversation_id("first");
        const auto turn = open.begin_turn(backend.user());
        each.meanwhile();
        open.end_turn(turn, "late");
        EXPECT_EQ(open.current_conversation(), each.afterwards) << each.what;
    }
}

} // namespace
} // namespace zizo
