/*
 * Follows a user's session through its life: granted by a scripted backend, stored in config.json,
 * sent with requests, refused, cleared and read back. BackendClient holds the token and shares its
 * file with the list of tool servers; Session works on that client and reports changes of user to
 * a callback. The tests change things through either one, often from inside a backend reply to hit
 * the moment when a request is under way. They then check the client, the requests, the file, or a
 * second client on the same folder, which knows only what was saved.
 */
#include "backend/chat.h"
#include "backend/mcp_servers.h"
#include "backend/session.h"
#include "base/files.h"
#include "net/loopback.h"
#include "support/another_user.h"
#include "support/scripted_backend.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <thread>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::Not;

class ASession : public testing::Test {
protected:
    // A missing or unreadable file gives an empty string, so a check that something is absent
    // passes then too.
    std::string config() { return read_file(backend.folder() / "config.json").value_or(""); }
    // Shares the folder and the secrets with the first client but none of its memory, so whatever
    // it knows has been through the file.
    BackendClient after_a_restart() {
        return {backend.http, backend.secrets, backend.url(), backend.folder()};
    }

    ScriptedBackend backend;
    std::vector<std::string> told; // "ana", "nobody"; with "!" when the one before has left
    // Declared after the list because its callback writes there. Ben coming after Ana's session
    // has expired gives "ben!", while Ana coming back gives just "ana".
    Session session{backend.client, [this](const AuthChange& change) {
                        told.push_back((change.user ? change.user->id : "nobody") +
                                       (change.has_left ? "!" : ""));
                    }};
};

// The name ends in half of a surrogate pair, and "new" is a member beyond those the test expects
// back. Neither may spoil the sign-in; the half becomes the replacement character.
constexpr auto granted =
    R"({"success":true,"sessionToken":"secret","user":{"id":"ana","name":"Ana \ud83c"},"new":1})";

TEST_F(ASession, OutlastsTheProgramWithoutItsTokenInTheClear) {
    backend.on("POST /api/auth/google", granted);
    const auto state = session.sign_in_with_token("google-token", {});
    ASSERT_TRUE(state) << state.error().sentence;
    EXPECT_EQ(
        write_record(*state),
        R"({"signed_in":true,"user":{"id":"ana","email":null,"name":"Ana �","picture":null,"plan":null}})");
    EXPECT_EQ(backend.last_request().body, R"({"accessToken":"google-token"})");
    // Nobody is signed in yet, so the exchange has no session token to send along.
    EXPECT_EQ(backend.last_request().header("authorization"), std::nullopt);
    EXPECT_THAT(config(), Not(HasSubstr("secret")));

    const BackendClient restarted = after_a_restart();
    // The restarted client gets the token back through the secrets, though the file does not show
    // it in the clear.
    EXPECT_EQ(restarted.session_token(), "secret");
    EXPECT_TRUE(restarted.has_account());
}

TEST_F(ASession, IsHeldOnlyWhenTheBackendGrantedOne) {
    struct Case {
        const char* reply;
        int status;
        std::string sentence; // empty: no failure, but signed out
    };
    // A session needs both a token and "success":true. Without "success" the reply counts as
    // malformed, and when it occurs twice the last one decides: true, then false, leaves the user
    // signed out.
    const Case cases[] = {
        {R"({"success":true,"user":{"id":"ana"}})", 200, ""},
        {R"({"success":false,"sessionToken":"secret","user":{"id":"ana"}})", 200, ""},
        {R"({"sessionToken":"secret"})", 200, "Failed to parse auth response: error decoding response body"},
        {R"({"success":true,"success":false,"sessionToken":"secret","user":{"id":"ana"}})", 200, ""},
        {R"({"error":"Unknown account"})", 401, "Auth failed (401): Unknown account"},
    };
    for (const Case& the : cases) {
        backend.on("POST /api/auth/google", the.reply, the.status);
        const auto state = session.sign_in_with_token("google-token", {});
        if (the.sentence.empty())
            EXPECT_FALSE(state.value().signed_in) << the.reply;
        else
            EXPECT_EQ(state.error().sentence, the.sentence);
        EXPECT_FALSE(backend.client.is_signed_in()) << the.reply;
    }
}

TEST_F(ASession, EndsWhenTheBackendNoLongerKnowsIt) {
    backend.sign_in();
    // A server error says nothing about the session, so it is kept. Only the 401 below ends it,
    // and that has to reach the file as well.
    backend.on("GET /api/auth/me", "", 500);
    EXPECT_TRUE(session.verify_session({}).signed_in);
    backend.on("GET /api/auth/me", "", 401);
    EXPECT_FALSE(session.verify_session({}).signed_in);
    EXPECT_FALSE(after_a_restart().is_signed_in());
}

TEST_F(ASession, SurvivesALateRefusalOfTheOneBefore) {
    backend.sign_in("old");
    // The token is replaced while a request with the old one is under way. The 401 then concerns
    // "old", and clearing whatever is current would sign out the new session.
    backend.on("POST /api/chat", [&](const ServedRequest& request) {
        EXPECT_EQ(request.header("authorization"), "Bearer old");
        backend.sign_in("new");
        return ScriptedBackend::reply("", 401);
    });
    const auto answer = backend_chat(backend.user(), {.user_text = "Hello"}, {});
    EXPECT_EQ(answer.error().sentence, "Session expired - please sign in again.");
    EXPECT_EQ(answer.error().status, 401);
    EXPECT_EQ(backend.client.session_token(), "new");

    // The same race on signing out: the session that arrives during the request is not the one
    // being ended, so it stays.
    backend.on("POST /api/auth/signout", [&](const ServedRequest&) {
        backend.sign_in("newest");
        return ScriptedBackend::reply("");
    });
    session.sign_out({});
    EXPECT_EQ(backend.client.session_token(), "newest");
}

TEST_F(ASession, IsNotGivenAwayByARefusalThatQuotesIt) {
    backend.sign_in("long-secret");
    // Error texts from the backend are shown to the user, so a token quoted in them is replaced by
    // "…".
    backend.on("POST /api/chat", R"({"error":"Bearer long-secret may not chat"})", 403);
    EXPECT_EQ(backend_chat(backend.user(), {.user_text = "Hello"}, {}).error().sentence,
              "Chat failed (403): Bearer … may not chat");
}

TEST_F(ASession, OfAGuestEndsAndOthersStay) {
    // Without a session there is nothing to check or to end, hence no request.
    EXPECT_FALSE(session.ensure_session({}).signed_in);
    EXPECT_TRUE(backend.requests().empty());

    backend.client.set_session("token", {.id = "guest"});
    EXPECT_TRUE(session.ensure_session({}).signed_in);
    // "guest" alone is an ordinary id and stays; "guest_42" marks a guest, whose session is ended
    // at the backend too.
    backend.client.set_session("token", {.id = "guest_42"});
    EXPECT_FALSE(session.ensure_session({}).signed_in);
    EXPECT_EQ(backend.last_request().path, "/api/auth/signout");
    EXPECT_EQ(told.back(), "nobody!");
}

TEST_F(ASession, TellsWhetherTheUserIsStillTheSame) {
    using testing::ElementsAre;
    // The token is the same for everyone, so only the user's id can tell one user from another
    // here.
    const auto comes = [&](const char* user) { backend.client.set_session("token", {.id = user}); };
    comes("ana");
    // Expiry does not count as leaving: the user is remembered until someone else comes. That is
    // why Ana returns without a mark and Ben brings "ben!".
    backend.client.clear_session("token"); // it has expired
    comes("ana");
    backend.client.clear_session("token");
    comes("ben");
    EXPECT_THAT(told, ElementsAre("ana", "nobody", "ana", "nobody", "ben!"));
    told.clear();
    // Signing out reports twice, first that nobody is signed in and then that the user has left.
    // Whoever comes next therefore carries no mark.
    session.sign_out({});
    comes("ben");
    EXPECT_THAT(told, ElementsAre("nobody", "nobody!", "ben"));
    told.clear();
    session.sign_out({});
    comes("ana");
    EXPECT_THAT(told, ElementsAre("nobody", "nobody!", "ana")) << "what she has written before is hers";
}

TEST_F(ASession, SendsAsItsUserOrNotAtAll) {
    backend.on("POST /api/chat", R"({"success":true})");
    // Gives "" if the chat fails, which with this scripted reply means it was not sent. Otherwise
    // it gives the authorization header, or "nobody" if there was none.
    const auto sent_as = [&](const UserSession& user) -> std::string {
        if (!backend_chat(user, {.user_text = "I have diabetes"}, {})) return "";
        const ServedRequest sent = backend.last_request();
        return std::string(sent.header("authorization").value_or("nobody"));
    };
    // A handle taken before anyone has signed in goes over to the first user who does.
    const UserSession before = backend.user(); // he has not signed in yet
    backend.client.set_session("hers", {.id = "ana"});
    const UserSession ana = backend.user();
    EXPECT_EQ(sent_as(before), "Bearer hers");

    backend.client.clear_session("hers"); // it has expired
    // An expired session blocks its handle only for a while: once the same user is back, the
    // handle sends with the new token.
    EXPECT_EQ(sent_as(ana), "");
    backend.client.set_session("hers anew", {.id = "ana"});
    EXPECT_EQ(sent_as(ana), "Bearer hers anew");
    EXPECT_FALSE(ana.has_left());

    // Signing out ends the handle for good. It must send neither as Ben nor, later, as Ana
    // herself; only a newly taken handle does.
    session.sign_out({});
    backend.client.set_session("his", {.id = "ben"});
    EXPECT_TRUE(ana.has_left());
    EXPECT_EQ(sent_as(ana), "");
    EXPECT_EQ(sent_as(backend.user()), "Bearer his");
    backend.client.set_session("hers again", {.id = "ana"});
    EXPECT_EQ(sent_as(ana), "") << "that session is over";
}

TEST_F(ASession, StaysInItsFileWhileTheKeyRingIsLocked) {
    backend.sign_in("secret");
    // The token is in the file but cannot be read, so this client counts as signed out.
    backend.secrets.can_reveal = false;
    BackendClient locked = after_a_restart();
    EXPECT_FALSE(locked.is_signed_in());
    // Saving the list rewrites the file that also holds the token. The client has to carry over
    // the stored form it could not read, or the user would be signed out for good.
    ASSERT_TRUE(locked.set_mcp_servers(Json::array()));
    backend.secrets.can_reveal = true;
    EXPECT_EQ(after_a_restart().session_token(), "secret");
}

TEST_F(ASession, AndTheServerListAreBothKeptWhenTheyAreSavedAtOnce) {
    // A lost change depends on timing, hence the many rounds. The round's number goes into the
    // list so that one left over from the round before is noticed.
    for (int round = 0; round < 20; ++round) {
        backend.sign_in("secret");
        // Both threads change the same file. Whichever writes last must include the other's
        // change, or the token would come back or the new list would vanish.
        std::jthread signing_out([&] { backend.client.clear_session(); });
        std::jthread saving([&] { ASSERT_TRUE(backend.client.set_mcp_servers(Json::array({round}))); });
        signing_out.join();
        saving.join();
        const BackendClient restarted = after_a_restart();
        EXPECT_FALSE(restarted.is_signed_in());
        EXPECT_EQ(restarted.mcp_servers(), Json::array({round}));
    }
}

TEST_F(ASession, IsNotTakenUpAgainAfterAFullDiskHasKeptItsFile) {
    for (const bool another_comes : {false, true}) {
        backend.sign_in("a long secret");
        // Makes the file longer than the limit of 1000 bytes set below, so that it cannot be
        // written anew with the list in it.
        ASSERT_TRUE(backend.client.set_mcp_servers(Json::array({std::string(4000, 'x')})));
        rlimit before;
        ::getrlimit(RLIMIT_FSIZE, &before);
        // Lowers only the soft limit; the hard one stays, so the old value can be restored without
        // privileges.
        const rlimit small{1000, before.rlim_max};
        // By default this signal kills the process when a write passes the limit. Ignored, it
        // leaves an ordinary write error, as a full disk would.
        const auto signal_before = ::signal(SIGXFSZ, SIG_IGN);
        ::setrlimit(RLIMIT_FSIZE, &small);
        session.sign_out({});
        // Ben's session cannot be saved either. After the restart nobody may be signed in, least
        // of all the user who signed out before him.
        if (another_comes) backend.client.set_session("his", {.id = "ben"});
        ::setrlimit(RLIMIT_FSIZE, &before);
        ::signal(SIGXFSZ, signal_before);
        const BackendClient restarted = after_a_restart();
        EXPECT_FALSE(restarted.is_signed_in());
        // The list must survive, so emptying or deleting the whole file is no way to get rid of
        // the token.
        EXPECT_EQ(restarted.mcp_servers().size(), 1u);
    }
}

TEST_F(ASession, LosesNothingOfWhatTheUserHasInTheFile) {
    const fs::path file = backend.folder() / "config.json";
    ASSERT_TRUE(
        replace_file(file, R"({"session_token":"plain","device_id":"abc","bridge_trusted_origins":["x"]})"));
    // A token stored in the clear is still accepted. The next save, though it concerns only the
    // list, writes it in protected form and keeps the other keys.
    EXPECT_EQ(after_a_restart().session_token(), "plain");
    ASSERT_TRUE(after_a_restart().set_mcp_servers(Json::array()));
    EXPECT_EQ(config(), R"({
  "backend_url": ")" + backend.url() +
                            R"(",
  "session_token": "protected:nialp",
  "user": null,
  "device_id": "abc",
  "mcp_servers": [],
  "bridge_trusted_origins": [
    "x"
  ]
})");

    // Text that cannot be parsed signs nobody in, but it may hold settings the user wants back.
    // The loop accepts it under whatever name it has in the folder.
    ASSERT_TRUE(replace_file(file, R"({"session_token": broken)"));
    EXPECT_FALSE(after_a_restart().is_signed_in());
    bool put_aside = false;
    for (const auto& entry : fs::directory_iterator(backend.folder()))
        put_aside |= read_file(entry.path()).value_or("").ends_with("broken");
    EXPECT_TRUE(put_aside);
}

TEST_F(ASession, IsNotToldToAnotherUserWhoHasTakenThePortOfTheBackend) {
    // Taking on another user's identity needs rights that not every test run has.
    if (!can_be_another_user()) GTEST_SKIP();
    const std::uint16_t any = 0;
    // Starts as a failure, so value() below cannot succeed unless the bind has really happened.
    Result<int> theirs = fail("");
    // The socket is created under the other identity and so belongs to that user, although this
    // process serves it.
    as_another_user([&] { theirs = LoopbackListener::bind({&any, 1}); });
    // Atomic because the listener's callback may set it from another thread, and declared first so
    // that it outlives the listener.
    std::atomic<bool> was_told = false;
    const LoopbackListener listener(theirs.value(), [&](Socket&, std::stop_token) { was_told = true; });
    BackendClient client(backend.http, backend.secrets, fmt::format("http://127.0.0.1:{}", listener.port()),
                         std::nullopt);
    client.set_session("secret", {.id = "ann"});
    // The health check has to fail before the listener's callback is ever run, so the token cannot
    // have been sent.
    EXPECT_FALSE(backend_health(client, {}));
    EXPECT_FALSE(was_told);
}

TEST_F(ASession, TellsWhetherABackendIsThere) {
    // A success without a body is enough; the answer is then the address that was checked.
    backend.on("GET /api/health", "", 204);
    EXPECT_EQ(backend_health(backend.client, {}).value(), backend.url());
    backend.on("GET /api/health", "", 503);
    EXPECT_EQ(backend_health(backend.client, {}).error().sentence,
              "Backend responded with HTTP 503 - is " + backend.url() + " the right URL?");
}

TEST_F(ASession, KnowsTheToolServersThatTheUserPasted) {
    struct Case {
        const char *json, *answer, *stored;
    };
    // Several shapes are accepted: a plain array, or an object with the servers under a known key.
    // "serverUrl" and "httpUrl" are copied to "url" and kept, and an entry that is no object, like
    // "c":3, is skipped. "mcp" can be a wrapper, but if it holds a "command" itself it is a server
    // of that name.
    const Case cases[] = {
        {" \n", "Saved 0 server(s).", "[]"},
        {R"([{"name":"a","url":"u","x":1}])", "Saved 1 server(s).", R"([{"name":"a","url":"u","x":1}])"},
        {R"([{"command":"run"}])", "Each MCP server needs a \"name\".", nullptr},
        {R"([1])", "Each MCP server needs a \"name\".", nullptr},
        {R"({"mcpServers":{"b":{"command":"run"},"a":{"serverUrl":"u"},"c":3}})", "Saved 2 server(s).",
         R"([{"name":"a","serverUrl":"u","url":"u"},{"command":"run","name":"b"}])"},
        {R"({"mcp":{"inputs":[],"servers":{"a":{"httpUrl":"u"}}}})", "Saved 1 server(s).",
         R"([{"httpUrl":"u","name":"a","url":"u"}])"},
        {R"({"context_servers":{"a":{"command":"run"}}})", "Saved 1 server(s).",
         R"([{"command":"run","name":"a"}])"},
        {R"({"mcp":{"command":"run"}})", "Saved 1 server(s).", R"([{"command":"run","name":"mcp"}])"},
        {R"({"mcpServers":{"a":{"settings":{}}}})",
         "The MCP server \"a\" has neither a \"command\" nor a \"url\".", nullptr},
        {R"({"mcpServers":[]})", "No MCP servers found in that JSON.", nullptr},
        {"3", "MCP servers must be a JSON array or an {\"mcpServers\": {…}} object.", nullptr},
        {"{", "Invalid JSON: invalid JSON at byte 1", nullptr},
    };
    std::string stored = "[]";
    for (const Case& the : cases) {
        const auto answer = set_mcp_servers(backend.client, the.json);
        EXPECT_EQ(answer ? *answer : answer.error().sentence, the.answer);
        // A refused text has no list of its own, so the one accepted last must still be there:
        // after the entry without a name, that is still server "a" with url "u".
        if (the.stored) stored = the.stored;
        EXPECT_EQ(write_json(backend.client.mcp_servers()), stored);
    }
}

TEST_F(ASession, SaysWhenTheToolServersCannotBeSaved) {
    // With no folder there is nowhere to save, and this has to be reported even for an empty list.
    BackendClient homeless(backend.http, backend.secrets, backend.url(), std::nullopt);
    EXPECT_THAT(set_mcp_servers(homeless, "[]").error().sentence, HasSubstr("No config directory available"));
}

} // namespace
} // namespace zizo
