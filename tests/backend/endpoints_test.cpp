/*
 * Calls the functions that talk to the backend and checks both directions: the request that goes
 * out, often to the byte, and the value or the failure that comes back. A test scripts a reply for
 * a route, calls with client.present_user() and then reads last_request() or counts the requests.
 * The user is asked for anew at each call, since a session can end in between. One table puts many
 * endpoints through the same troubles; the other tests take up what is special to single ones.
 * JSON bodies are compared as text, with their keys in alphabetical order.
 */
#include "backend/account_data.h"
#include "backend/agent_model.h"
#include "backend/chat.h"
#include "backend/failure_texts.h"
#include "backend/history.h"
#include "backend/speech.h"
#include "backend/update_feed.h"
#include "backend/web.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::StartsWith;

constexpr auto trouble =
    "Zizo is having trouble on its side right now. Your account and chats are safe - please try "
    "again in a few minutes.";
constexpr auto not_handled = "Rudi Ruru could not handle that request. Please try again.";

TEST(ARefusal, IsToldInWordsMadeForPeople) {
    struct Case {
        int status;
        std::string body, sentence;
    };
    // Each "é" takes two bytes in UTF-8, so 300 of them are 600 bytes. They are still passed on,
    // while 301 are not: the limit counts characters.
    std::string accents;
    for (int i = 0; i < 300; ++i)
        accents += "é";
    // A short text from "error" or "message", or a plain body, is passed on with its blanks
    // trimmed. Otherwise the status decides: 502 and 402 count as trouble on the other side, 400,
    // 404 and 429 as a request that was not handled. In the fourth row "error" is there but is no
    // text, and then the message beside it is not used either. The two rows about a quota show
    // that the wording counts too.
    const Case cases[] = {
        {429, R"({"error":"Quota exceeded"})", "Quota exceeded"},
        {429, R"({"error":"You exceeded the Quota"})", not_handled},
        {400, R"({"message":"  Too long "})", "Too long"},
        {400, R"({"error":{"code":1},"message":"unseen"})", not_handled},
        {502, "<!DOCTYPE HTML><p>Bad gateway", trouble},
        {402, "", trouble},
        {404, "", not_handled},
        {400, R"(["one","two"])", not_handled},
        {400, accents, accents},
        {400, accents + "é", not_handled},
    };
    for (const Case& the : cases)
        EXPECT_EQ(backend_error_text(the.status, the.body), the.sentence) << the.body;
}

class TheBackend : public testing::Test {
protected:
    TheBackend() { backend.sign_in(); }

    ScriptedBackend backend;
    // Refers to the client inside backend, which therefore has to be declared first.
    BackendClient& client = backend.client;
};

TEST_F(TheBackend, AnswersAChatTurnInItsConversation) {
    backend.on("POST /api/chat", R"({"success":true,"text":"Hi","conversationId":"c1","model":"m"})");
    const auto first = backend_chat(client.present_user(), {.user_text = "Hello", .model = "m"}, {});
    ASSERT_TRUE(first) << first.error().sentence;
    EXPECT_EQ(first->text, "Hi");
    // The empty list of messages and the unset search flag are sent, but a conversation id that is
    // not set is left out altogether.
    EXPECT_EQ(backend.last_request().body,
              R"({"app":"desktop","messages":[],"model":"m","userText":"Hello","webSearchNeeded":false})");
    EXPECT_EQ(backend.last_request().header("authorization"), "Bearer session-token");
    EXPECT_EQ(backend.last_request().header("content-type"), "application/json");

    // Sending the id from the first answer is what keeps the second turn in the same conversation.
    ASSERT_TRUE(backend_chat(client.present_user(),
                             {.user_text = "And?", .conversation_id = first->conversation_id}, {}));
    EXPECT_THAT(backend.last_request().body, testing::HasSubstr(R"("conversationId":"c1")"));
}

// Every endpoint, what it says when something goes wrong, and what its caller's code sees.
struct Endpoint {
    // Method and path as backend.on() takes them, without any query.
    const char* request;
    std::function<Failure(const UserSession&)> call; // an empty sentence when it did not fail
    const char* signed_out;
    const char* refused;    // with 429 and {"error":"Slow down"}
    const char* unreadable; // with "oops"; null: the body is not read
};

// Drops the value, so that endpoints with different results fit into one table.
template<class T>
Failure failure_of(const Result<T>& result) {
    return result ? Failure{} : result.error();
}

// The refusals differ, and each is fixed here word for word: some end with the status, others add
// the backend's own text, and the one for a video is that text alone. Only the agent's step writes
// the time to wait into its sentence. Deleting a conversation has no unreadable reply, as it needs
// nothing from the body.
const Endpoint endpoints[] = {
    {"POST /api/chat", [](auto& user) { return failure_of(backend_chat(user, {.user_text = "x"}, {})); },
     "Not signed in - open the Zuze Vuvurar window (tray icon) and sign in first.",
     "Chat failed (429): Slow down", "Failed to parse chat response: error decoding response body"},
    {"GET /api/history/conversations/c/messages",
     [](auto& user) { return failure_of(backend_conversation_messages(user, "c", 3, {})); }, "Not signed in",
     "Failed to load conversation (429)", "Failed to parse messages: error decoding response body"},
    {"POST /api/agent/log", [](auto& user) { return failure_of(backend_log_agent_run(user, {}, {})); },
     "Not signed in", "Failed to log agent run (429)",
     "Failed to parse log response: error decoding response body"},
    {"GET /api/history/conversations",
     [](auto& user) { return failure_of(backend_conversations(user, {}, {})); }, "Not signed in",
     "Failed to load conversations (429)", "Failed to parse conversations: error decoding response body"},
    {"DELETE /api/history/conversations/c",
     [](auto& user) { return failure_of(backend_delete_conversation(user, "c", {})); }, "Not signed in",
     "Failed to delete conversation (429)", nullptr},
    {"GET /api/history/stats", [](auto& user) { return failure_of(backend_history_stats(user, {})); },
     "Not signed in", "Failed to load stats (429)", "Failed to parse stats: error decoding response body"},
    {"GET /api/history/changes", [](auto& user) { return failure_of(backend_history_changes(user, "", {})); },
     "Not signed in", "Failed to sync history (429)",
     "Failed to parse history changes: error decoding response body"},
    {"POST /api/agent/step", [](auto& user) { return failure_of(backend_agent_step(user, {}, {})); },
     "Not signed in - open the Zuze Vuvurar window and try again.",
     "Agent step failed (429) [retry-after=30]: Slow down",
     "Failed to parse agent step response: invalid JSON at byte 0"},
    {"POST /api/agent/stream",
     [](auto& user) { return failure_of(backend_agent_stream(user, "", {}, {}, [](auto) {}, {})); },
     "Not signed in - open the Zuze Vuvurar window and try again.", "Agent step failed (429): Slow down",
     "The AI stream ended without an answer - try again."},
    {"POST /api/agent/search", [](auto& user) { return failure_of(backend_search(user, "x", {})); },
     "Not signed in", "Search failed (429)", "Failed to parse search: invalid JSON at byte 0"},
    {"POST /api/agent/fetch", [](auto& user) { return failure_of(backend_fetch_page(user, "x", 1, {})); },
     "Not signed in", "Fetch failed (429)", "Failed to parse fetch: invalid JSON at byte 0"},
    {"POST /api/agent/live-token", [](auto& user) { return failure_of(backend_live_token(user, {}, {})); },
     "Not signed in", "Live session token failed (429): Slow down",
     "Failed to parse live token: invalid JSON at byte 0"},
    {"POST /api/agent/video",
     [](auto& user) { return failure_of(backend_watch_video(user, {.url = "x"}, {})); }, "Not signed in",
     "Slow down", "Failed to parse video reply: invalid JSON at byte 0"},
    {"PUT /api/profile",
     [](auto& user) { return failure_of(memory_api(user, "PUT", "/api/profile", Json::object(), {})); },
     "Not signed in", "Account sync failed (429)",
     "Failed to parse account response: invalid JSON at byte 0"},
    {"POST /api/meeting/transcribe",
     [](auto& user) { return failure_of(backend_transcribe(user, "", "", {})); }, "Not signed in",
     "Transcription failed (429): Slow down", "Failed to parse transcription: invalid JSON at byte 0"},
    {"POST /api/meeting/stt-token", [](auto& user) { return failure_of(backend_stt_token(user, {})); },
     "Not signed in", "Live transcription token failed (429): Slow down",
     "Failed to parse token: invalid JSON at byte 0"},
    {"POST /api/auth/link/verify",
     [](auto& user) { return failure_of(backend_link_verify(user, "", 1, "", {})); }, "Not signed in",
     "Couldn't check the browser's account (429)", "invalid JSON at byte 0"},
};

TEST_F(TheBackend, FailsInPlainSentencesAndByKind) {
    for (const Endpoint& the : endpoints) {
        SCOPED_TRACE(the.request);
        // Each endpoint goes through three rounds: a refusal with 429, a reply with status 200
        // that is no JSON, and a call without a session.
        backend.on(the.request, [](const ServedRequest&) {
            ServedResponse slow_down = ScriptedBackend::reply(R"({"error":"Slow down"})", 429);
            slow_down.headers = {{"Retry-After", "30"}};
            return slow_down;
        });
        const Failure refused = the.call(client.present_user());
        EXPECT_EQ(refused.sentence, the.refused);
        EXPECT_EQ(refused.kind, FailureKind::http_status);
        EXPECT_EQ(refused.status, 429);
        // The time to wait reaches the caller for each endpoint in the table, even where the
        // sentence does not show it.
        EXPECT_EQ(refused.retry_after, 30s);

        backend.on(the.request, "oops");
        // Where the body is not read, "oops" does no harm: the call succeeds and the sentence is
        // empty.
        EXPECT_EQ(the.call(client.present_user()).sentence, the.unreadable ? the.unreadable : "");

        // Without a session the call has to fail before anything is sent, so the number of
        // requests stays the same.
        const auto asked = backend.requests().size();
        client.clear_session();
        EXPECT_EQ(the.call(client.present_user()).sentence, the.signed_out);
        EXPECT_EQ(backend.requests().size(), asked);
        // The next endpoint in the table needs a session again.
        backend.sign_in();
    }
}

TEST(ABackendThatIsNotThere, IsCalledUnreachable) {
    HttpClient http;
    ReadableSecrets secrets;
    // Nothing is expected to listen on port 1 of this computer, so no connection comes about.
    BackendClient client(http, secrets, "http://127.0.0.1:1", std::nullopt);
    client.set_session("token", {.id = "ana"});
    const Failure failure = failure_of(backend_chat(client.present_user(), {.user_text = "Hello"}, {}));
    // The address is that of this computer, and the sentence says so. The same failure, told with
    // false as the second argument, speaks of the internet connection instead.
    EXPECT_THAT(failure.sentence, testing::HasSubstr("the backend on this computer isn't running"));
    EXPECT_EQ(backend_network_error_text(failure, false),
              "Can't reach Rudi Ruru. Check your internet connection and try again.");
    EXPECT_EQ(failure.kind, FailureKind::unreachable);
    // The line break would end the authorization header and begin another one. Such a token must
    // lead to a failure and not to a request with an extra header.
    client.set_session("a\r\nX-Evil: 1", {.id = "ana"});
    EXPECT_THAT(failure_of(backend_chat(client.present_user(), {.user_text = "Hello"}, {})).sentence,
                StartsWith("Network error: "));
}

TEST_F(TheBackend, KeepsConversationsUnderTheirIds) {
    // The reply has a field that the record does not know and lacks three that it does. The
    // unknown one is ignored, and title, app and kind come out as null.
    backend.on("GET /api/history/conversations", R"({"conversations":[
        {"id":"a","created_at":"1","updated_at":"2","message_count":3,"extra":null}]})");
    EXPECT_EQ(
        write_record(backend_conversations(client.present_user(), 0, {}).value()),
        R"([{"id":"a","title":null,"created_at":"1","updated_at":"2","message_count":3,"app":null,"kind":null}])");
    // A limit of 0 is sent as it is and not taken for a missing one.
    EXPECT_EQ(backend.last_request().target, "/api/history/conversations?limit=0");
    // An id is enough: the times and the count may be null or absent, and the conversation is
    // still listed.
    backend.on("GET /api/history/conversations", R"({"conversations":[{"id":"a","updated_at":null}]})");
    EXPECT_EQ(backend_conversations(client.present_user(), {}, {}).value().size(), 1);
    // These are failures and not empty lists: no list at all, an array in place of the object,
    // null for the list, and a count of 3.0, which is not written as a whole number.
    for (const auto* unreadable :
         {"{}", "[]", R"({"conversations":null})",
          R"({"conversations":[{"id":"a","created_at":"1","updated_at":"2","message_count":3.0}]})"}) {
        backend.on("GET /api/history/conversations", unreadable);
        EXPECT_FALSE(backend_conversations(client.present_user(), {}, {})) << unreadable;
    }

    // Slash, question mark and hash are encoded, so the whole id remains one part of the path and
    // cannot reach another route. The empty reply with 204 is a success.
    backend.on("DELETE /api/history/conversations/a%2F..%3F%23", "", 204);
    EXPECT_TRUE(backend_delete_conversation(client.present_user(), "a/..?#", {}));
    const auto asked = backend.requests().size();
    // Encoding does not help with these: an empty id would leave the path of the list itself, and
    // "." and ".." are steps within a path. They are answered as not found without a request,
    // which the count below confirms.
    for (const auto* id : {"", ".", ".."}) {
        EXPECT_EQ(backend_delete_conversation(client.present_user(), id, {}).error().sentence,
                  "That conversation could not be found - it may already be deleted.");
        EXPECT_EQ(backend_conversation_messages(client.present_user(), id, {}, {}).error().sentence,
                  "That conversation could not be found - it may have been deleted.");
    }
    EXPECT_EQ(backend.requests().size(), asked);

    // Lists that the reply leaves out become empty ones.
    backend.on("GET /api/history/changes", R"({"now":"n"})");
    EXPECT_EQ(write_record(backend_history_changes(client.present_user(), "2026-01-31T08:15 x", {}).value()),
              R"({"now":"n","conversations":[],"deleted":[]})");
    // In a query the colon becomes %3A and the blank a plus sign.
    EXPECT_EQ(backend.last_request().target, "/api/history/changes?since=2026-01-31T08%3A15+x");
    backend.on("GET /api/history/stats", R"({"stats":null})");
    // A null is handed on as a value and is not a failure.
    EXPECT_EQ(backend_history_stats(client.present_user(), {}).value(), Json());
    backend.on("POST /api/agent/log", R"({"conversationId":"c9"})");
    EXPECT_EQ(backend_log_agent_run(client.present_user(), {.task = "t", .result = "r"}, {}).value(), "c9");
    // Here a missing conversation id is sent as null, while a chat turn leaves it out. The status
    // is "done" unless the caller sets another.
    EXPECT_EQ(
        backend.last_request().body,
        R"({"app":"desktop","conversationId":null,"kind":"act","result":"r","status":"done","task":"t"})");
}

TEST_F(TheBackend, TakesAnAgentStepAsTheCallerHoldsIt) {
    backend.on("POST /api/agent/step", R"({"parts":[{"text":"ok"}]})");
    AgentStepRequest step;
    step.system = "s";
    // The pieces are JSON only when put together: they are joined as they are into one array. A
    // caller has to supply the brackets, and commas between several entries.
    step.contents = {"[", R"({"role":"user"})", "]"};
    EXPECT_EQ(write_json(backend_agent_step(client.present_user(), step, {}).value()),
              R"({"parts":[{"text":"ok"}]})");
    // The caller has set neither model nor tools, so a default model and an empty list go out.
    EXPECT_EQ(backend.last_request().body,
              R"({"contents":[{"role":"user"}],"model":"gemini-flash-latest","system":"s","tools":[]})");

    // A 401 does more than fail the call: it also ends the client's session, so the next call
    // finds nobody signed in.
    backend.on("POST /api/agent/step", "", 401);
    EXPECT_EQ(backend_agent_step(client.present_user(), step, {}).error().sentence,
              "Session expired - please try again.");
    EXPECT_FALSE(client.is_signed_in());
}

TEST_F(TheBackend, StreamsAnAnswerPieceByPiece) {
    struct Case {
        const char* stream;
        std::vector<std::string> pieces;
        const char* answer; // or the failure
    };
    // The first row mixes line ends, an "event" line and a missing blank after "data:"; the "!"
    // after done is not read. In the second, [DONE] does not end the stream, and the text that
    // comes with done replaces the pieces. A stream that just stops gives its pieces joined, but a
    // last line without a line end does not count. An error within the stream fails like a
    // refusal, with status 500 when it names none.
    const Case cases[] = {
        {"data: {\"delta\":\"one \"}\n\nevent: x\ndata:{\"delta\":\"two\"}\r\ndata: {\"done\":true}\ndata: "
         "{\"delta\":\"!\"}\n",
         {"one ", "two"},
         "one two"},
        {"data: {\"delta\":\"one\"}\ndata: [DONE]\ndata: {\"done\":true,\"text\":\"whole\"}\n",
         {"one"},
         "whole"},
        {"data: {\"delta\":\"one\"}\n", {"one"}, "one"},
        {"data: {\"delta\":\"unfinished line\"}", {}, "The AI stream ended without an answer - try again."},
        {"data: {\"error\":\"Busy\",\"status\":429}\n", {}, "Agent step failed (429): Busy"},
        {"data: {\"error\":\"Broken\"}\n", {}, "Agent step failed (500): Broken"},
    };
    for (const Case& the : cases) {
        backend.on("POST /api/agent/stream", [&](const ServedRequest&) {
            ServedResponse response;
            // Sent byte by byte, so the reader has to put lines together itself and cannot rely on
            // getting a whole one at a time.
            response.stream = [&](const auto& send, std::stop_token) {
                for (const char* byte = the.stream; *byte; ++byte)
                    send({byte, 1}); // lines come in any pieces
            };
            return response;
        });
        std::vector<std::string> pieces;
        const auto on_piece = [&](std::string_view piece) { pieces.emplace_back(piece); };
        const auto answer = backend_agent_stream(client.present_user(), "s", Json::array(), {}, on_piece, {});
        // A success holds an optional text, hence the second step to the value; a failure is
        // compared by its sentence.
        EXPECT_EQ(answer ? answer->value() : answer.error().sentence, the.answer);
        // Pieces that came before the end are handed over even where the final answer differs from
        // them.
        EXPECT_EQ(pieces, the.pieces);
    }
    EXPECT_EQ(backend.last_request().header("accept"), "text/event-stream");
}

TEST_F(TheBackend, SaysWhatItDoesNotHave) {
    // Both statuses mean that the backend does not offer the service. That is a success without a
    // value, so a caller can tell it from a failure and need not read a sentence.
    for (const int status : {404, 503}) {
        backend.on("POST /api/agent/live-token", "", status);
        backend.on("POST /api/meeting/transcribe", "", status);
        backend.on("POST /api/meeting/stt-token", "", status);
        EXPECT_EQ(backend_live_token(client.present_user(), {}, {}).value().has_value(), false);
        EXPECT_EQ(backend_transcribe(client.present_user(), "wav", "", {}).value(), std::nullopt);
        EXPECT_EQ(backend_stt_token(client.present_user(), {}).value().has_value(), false);
    }
    // No reply is scripted for the stream, and the 404 that follows counts as not offered too.
    EXPECT_EQ(backend_agent_stream(client.present_user(), "", Json::array(), {}, [](auto) {}, {}).value(),
              std::nullopt);
    // A token without the rest of what a live session needs is treated as if none were offered.
    backend.on("POST /api/agent/live-token", R"({"token":"t"})");
    EXPECT_EQ(backend_live_token(client.present_user(), {}, {}).value().has_value(), false);
    // A provider that is missing is filled in with a default, while a model that is given as empty
    // text stays empty.
    backend.on("POST /api/meeting/stt-token", R"({"token":"t","model":""})");
    const auto token = backend_stt_token(client.present_user(), {}).value();
    EXPECT_EQ(token->provider, "deepgram");
    EXPECT_EQ(token->model, "");
    // A recording without words gives an empty text, which is not the same as the missing value
    // above.
    backend.on("POST /api/meeting/transcribe", R"({"text":" \n"})");
    EXPECT_EQ(backend_transcribe(client.present_user(), "wav", "Ana", {}).value(), "");
    // The sound is sent in Base64: "wav" becomes "d2F2".
    EXPECT_EQ(backend.last_request().body, R"({"audio":"d2F2","mimeType":"audio/wav","prompt":"Ana"})");
}

TEST_F(TheBackend, ReadsTheWeb) {
    // The text keeps its blanks. A title that is no text counts as empty and does not spoil the
    // page.
    backend.on("POST /api/agent/fetch", R"({"text":" page ","title":5})");
    const auto page = backend_fetch_page(client.present_user(), "https://example.com", 12000, {}).value();
    EXPECT_EQ(page.title + "|" + page.text, "| page ");
    EXPECT_EQ(backend.last_request().body, R"({"maxChars":12000,"url":"https://example.com"})");
    // A text of nothing but blanks is no page, and the reply's own reason becomes the sentence.
    // Without a reason, as in the next reply, a fixed sentence takes its place.
    backend.on("POST /api/agent/fetch", R"({"text":"  ","error":"Paywall"})");
    EXPECT_EQ(backend_fetch_page(client.present_user(), "x", 1, {}).error().sentence, "Paywall");
    backend.on("POST /api/agent/fetch", "{}");
    EXPECT_EQ(backend_fetch_page(client.present_user(), "x", 1, {}).error().sentence,
              "Nothing readable on that page");

    backend.on("POST /api/agent/video", R"({"text":"notes"})");
    // The mode and the empty question go along although only the address and the start are set.
    EXPECT_EQ(backend_watch_video(client.present_user(), {.url = "v", .start_seconds = 1.5}, {}).value(),
              "notes");
    EXPECT_EQ(backend.last_request().body, R"({"mode":"notes","question":"","startSec":1.5,"url":"v"})");

    backend.on("GET /api/memory/context", R"({"context":" likes tea "})");
    // The question is cut to 600 characters before it is encoded: of 1000 blanks, 600 arrive as
    // plus signs. The context that comes back is trimmed.
    EXPECT_EQ(backend_memory_context(client.present_user(), std::string(1000, ' '), {}), "likes tea");
    EXPECT_EQ(backend.last_request().target, "/api/memory/context?q=" + std::string(600, '+'));
}

TEST_F(TheBackend, GivesPagesTheAccountsDataAndNothingElse) {
    struct Case {
        bool memory;
        const char* path;
        bool accepted;
    };
    // For memory, "/api/memory" may stand alone or go on with a query or with a slash and an id,
    // and "/api/profile" is taken only as it is. For writing, something may follow the slash or
    // not, but a query is refused. Steps upward are refused also when their dots or slash are
    // encoded, as in "%2e%2E" or ".%2e%2f", and so is a plain backslash. An encoded slash inside a
    // word, as in "and%2For%5C", is fine.
    const Case cases[] = {
        {true, "/api/memory", true},
        {true, "/api/memory?q=a", true},
        {true, "/api/memory/42", true},
        {true, "/api/profile", true},
        {true, "/api/memory/", false},
        {true, "/api/profile/x", false},
        {true, "/api/memory-settingsx", false},
        {true, "/api/chat", false},
        {true, "/api/memory/../chat", false},
        {true, "/api/memory/%2e%2E/chat", false},
        {true, "/api/memory/.%2e%2fchat", false},
        {true, "/api/memory/x\\chat", false},
        {false, "/api/writing/", true},
        {false, "/api/writing/dictionary/and%2For%5C", true},
        {false, "/api/writing/prefs?x", false},
        {false, "/api/writing", false},
        {false, "/api/writing/%2e%2e/chat", false},
    };
    for (const Case& the : cases) {
        // Routes are scripted without the query. The refused paths get a reply too, so that a
        // request for one that did go out would succeed and be noticed.
        backend.on("GET " + std::string(the.path).substr(0, std::string(the.path).find('?')), R"({"n":2.0})");
        // Both functions take the same arguments, so the row merely picks which one is called.
        const auto reply =
            (the.memory ? memory_api : writing_api)(client.present_user(), "GET", the.path, std::nullopt, {});
        EXPECT_EQ(reply.has_value(), the.accepted) << the.path;
        if (reply) {
            // An accepted path goes out unchanged, with its query and its encoding.
            EXPECT_EQ(backend.last_request().target, the.path);
            // 2.0 must not turn into 2 on its way through.
            EXPECT_EQ(write_json(*reply), R"({"n":2.0})");
        } else {
            EXPECT_EQ(reply.error().sentence,
                      the.memory ? "Not a memory endpoint" : "Not a writing endpoint");
        }
    }
    // Methods are compared exactly: "get" is not "GET".
    EXPECT_EQ(memory_api(client.present_user(), "get", "/api/memory", std::nullopt, {}).error().sentence,
              "Unsupported method");
}

TEST_F(TheBackend, TellsHowLongAStepShouldWait) {
    // A plus sign is accepted. The second number is the largest that 64 bits hold without a sign;
    // one more is no longer read. Negative numbers and dates are passed over, and the sentence
    // then says nothing of waiting.
    const std::pair<std::string, std::string> cases[] = {
        {"+7", " [retry-after=7]"},
        {"18446744073709551615", " [retry-after=18446744073709551615]"},
        {"18446744073709551616", ""},
        {"-1", ""},
        {"Fri, 31 Dec 1999 23:59:59 GMT", ""},
    };
    for (const auto& [header, told] : cases) {
        backend.on("POST /api/agent/step", [&](const ServedRequest&) {
            ServedResponse refusal = ScriptedBackend::reply("Later", 429);
            refusal.headers = {{"Retry-After", header}};
            return refusal;
        });
        EXPECT_EQ(backend_agent_step(client.present_user(), {}, {}).error().sentence,
                  "Agent step failed (429)" + told + ": Later");
    }
}

TEST_F(TheBackend, HandsPagesThePictureOfTheAccount) {
    // Each call sets a new session, for the address of the picture is part of the user in it.
    const auto picture_at = [&](const std::string& path) {
        client.set_session("session-token", {.id = "ana", .picture = backend.url() + path});
        return account_picture(client, backend.http, {});
    };
    // The user that sign_in() provides has no picture.
    EXPECT_EQ(account_picture(client, backend.http, {}), std::nullopt);
    backend.on("GET /ana", [](const ServedRequest&) { return ServedResponse{200, "PNG", "image/png"}; });
    // The picture comes as a data address that holds the type from the reply and the bytes in
    // Base64: "PNG" becomes "UE5H".
    EXPECT_EQ(picture_at("/ana"), "data:image/png;base64,UE5H");
    // The address of a picture may lie anywhere, so the session's token must not be sent to it.
    EXPECT_EQ(backend.last_request().header("authorization"), std::nullopt);
    // This reply is not an image, and nothing is scripted for the next address. Either way there
    // is simply no picture, and no failure to handle.
    backend.on("GET /text", "{}");
    EXPECT_EQ(picture_at("/text"), std::nullopt);
    EXPECT_EQ(picture_at("/gone"), std::nullopt);
}

TEST_F(TheBackend, KnowsTheNewestRelease) {
    struct Case {
        const char* reply;
        int status;
        const char* answer;
    };
    // All leading letters v are taken off, so "vv1.2" gives "1.2". A version that is a number and
    // not a text counts as missing. A status without a standard name, such as 555, is still told
    // with its number.
    const Case cases[] = {
        {R"({"version":"vv1.2"})", 200, "1.2"},
        {R"({"version":1})", 200, "Release feed has no version"},
        {"", 404, "Release feed answered 404 Not Found"},
        {"", 555, "Release feed answered 555 <unknown status code>"},
    };
    for (const Case& the : cases) {
        backend.on("GET /api/desktop/latest.json", the.reply, the.status);
        const auto version =
            update_feed_version(backend.http, backend.url() + "/api/desktop/latest.json", {});
        EXPECT_EQ(version ? *version : version.error().sentence, the.answer);
    }
    // The feed is asked without the session, although the client is signed in.
    EXPECT_EQ(backend.last_request().header("authorization"), std::nullopt);
}

} // namespace
} // namespace zizo
