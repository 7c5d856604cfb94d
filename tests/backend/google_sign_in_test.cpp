/*
 * Plays a whole Google sign-in over the loopback interface: GoogleSignIn listens on a local port,
 * a callback stands in for the browser, and a scripted backend answers the exchange of the token.
 * The callback receives the address of the sign-in page, cuts the state from its end and visits
 * the listener with it, as a redirected browser would. start_google_signin returns only when such
 * a visit, a cancel, a stop or a failure has ended the attempt, so visits are made from a second
 * thread. Afterwards the tests compare the result, the session and what reached the backend.
 */
#include "backend/google_sign_in.h"
#include "base/encoding.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

using testing::HasSubstr;

// Port 0 lets the system pick an unused port. The server is a temporary that ends with the return
// statement, so the number can be bound again by the test.
std::uint16_t free_port() {
    return HttpServer::listen(0, [](auto&, auto) { return ServedResponse(); })->port();
}

// Signs in with a browser that does what a test wants with the address of the sign-in page.
class SigningIn : public testing::Test {
protected:
    // The thread is declared before the sign-in object and is therefore joined after that object
    // is gone. No browser callback outlives this call, which keeps the references it captured
    // valid and lets its expectations finish first.
    Result<AuthState> sign_in(std::function<void(std::string state)> browser) {
        std::jthread browsing;
        GoogleSignIn google(session, {.sign_in_page = "https://sign-in.example/auth",
                                      .client_id = "client id",
                                      .open_in_browser =
                                          [&](const std::string& url) {
                                              opened = url;
                                              // A thread of its own lets this callback return
                                              // while the visits wait for their answers. The state
                                              // is what follows the last '=': "...&state=abc"
                                              // gives "abc", which holds as long as state is the
                                              // last parameter.
                                              browsing =
                                                  std::jthread(browser, url.substr(url.rfind('=') + 1));
                                              return Result<>();
                                          },
                                      .browser_done = [&] { ++told; },
                                      .port = port});
        return google.start_google_signin({});
    }
    HttpResponse visit(const std::string& target) {
        HttpRequest request;
        request.url = "http://127.0.0.1:" + std::to_string(port) + target;
        // Cookies are not kept apart by port, so a browser also sends those that other local
        // programs have set. The listener has to take such a long header.
        request.headers = {{"Cookie", std::string(8000, 'x')}}; // of other programs at this address
        return backend.http.send(request).value();
    }

    // Must stay above the session, which is built on its client and has to be destroyed before it.
    ScriptedBackend backend;
    Session session{backend.client, [](const AuthChange&) {}};
    std::uint16_t port = free_port();
    std::string opened;
    int told = 0;
};

TEST_F(SigningIn, TakesTheTokenThatTheBrowserBringsBack) {
    // Browsers keep the part behind '#' to themselves, so the page at /callback/ needs a script
    // that reads location.hash and hands the token on to /finish as a query.
    backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"secret","user":{"id":"ana"}})");
    const auto state = sign_in([&](const std::string& state) {
        EXPECT_THAT(visit("/callback/").body, HasSubstr("location.hash"));
        EXPECT_EQ(visit("/favicon.ico").status, 404);
        // A wrong state gets an answer but does not end the attempt; the visit with the right
        // state below still succeeds.
        EXPECT_THAT(
            visit("/finish?access_token=evil&state=guessed").body,
            testing::AllOf(HasSubstr("sign-in request did not match"), HasSubstr("history.replaceState")));
        // The token arrives percent-encoded: "a%2Bb" has to reach the backend as "a+b", since a
        // bare '+' in a query can mean a space.
        const HttpResponse page = visit("/finish?access_token=a%2Bb&state=" + state);
        EXPECT_THAT(page.body, HasSubstr("Signed in to Zuze Vuvurar"));
        // Together with no-store this keeps the token in the address out of the browser's history
        // and cache.
        EXPECT_THAT(page.body, HasSubstr("history.replaceState"));
        EXPECT_EQ(page.header("cache-control"), "no-store");
    });
    ASSERT_TRUE(state) << state.error().sentence;
    EXPECT_TRUE(state->signed_in);
    // Four pages were visited, but only the one that ended the attempt counts.
    EXPECT_EQ(told, 1);
    EXPECT_EQ(backend.last_request().body, R"({"accessToken":"a+b"})");
    EXPECT_THAT(
        opened,
        HasSubstr("https://sign-in.example/auth?client_id=client%20id&response_type=token&redirect_uri="
                  "http%3A%2F%2F127.0.0.1%3A" +
                  std::to_string(port) +
                  "%2Fcallback%2F&scope=openid%20email%20profile&prompt=select_account&state="));
}

TEST_F(SigningIn, TellsWhyItWasRefusedAndCanBeTriedAgainAtOnce) {
    // Each query is paired with the reason to be shown. Those ending in '=' get the real state
    // appended; "error=no_response" is sent as it stands and is accepted without one.
    const std::pair<std::string, std::string> cases[] = {
        {"error=access_denied&state=", "access_denied"},
        {"error=Call+0900+123&state=", "no token returned"}, // whoever made the browser come here wrote it
        {"state=", "no token returned"},
        {"error=no_response", "no_response"}, // our own page had nothing to hand on
    };
    // All rounds use the same port, so each attempt must have given it back by the time it
    // returns.
    for (const auto& [query, reason] : cases) {
        const auto state = sign_in([&](const std::string& state) {
            // Unlike no_response, this error needs the right state. Otherwise any page could end
            // the user's sign-in.
            EXPECT_THAT(visit("/finish?error=access_denied").body,
                        HasSubstr("sign-in request did not match"));
            EXPECT_THAT(visit("/finish?error=access_denied&state=guessed").body, HasSubstr("did not match"));
            EXPECT_THAT(visit("/finish?" + query + (query.ends_with('=') ? state : "")).body,
                        HasSubstr("<p>" + reason + "</p>"));
        });
        EXPECT_EQ(state.error().sentence, "Google sign-in failed: " + reason);
    }
    EXPECT_EQ(told, 4);
    EXPECT_TRUE(backend.requests().empty());
}

TEST_F(SigningIn, CanBeGivenUpAndBegunAgain) {
    GoogleSignIn* google = nullptr;
    GoogleSignIn::Options options;
    options.port = port;
    // Captures the pointer by reference because the object is built from these options and exists
    // only afterwards. The cancel thus comes while start_google_signin is still running.
    options.open_in_browser = [&](const std::string&) {
        google->cancel_google_signin();
        return Result<>();
    };
    GoogleSignIn signing_in(session, options);
    google = &signing_in;
    // The second round starts on the object that was just cancelled, and on the same port.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_EQ(signing_in.start_google_signin({}).error().kind, FailureKind::stopped);
}

TEST_F(SigningIn, GivenUpWhileTheServerThinksIsNotCarriedOut) {
    GoogleSignIn* google = nullptr;
    GoogleSignIn::Options options;
    std::jthread browsing;
    options.port = port;
    options.open_in_browser = [&](const std::string& url) {
        // The state is copied into the thread, because url is a reference that may be gone when
        // the thread gets to run.
        browsing = std::jthread(
            [&, state = url.substr(url.rfind('=') + 1)] { visit("/finish?access_token=a&state=" + state); });
        return Result<>();
    };
    GoogleSignIn signing_in(session, options);
    google = &signing_in;
    // The cancel falls between the request and its reply. The backend still grants a session, but
    // it must not be taken over.
    backend.on("POST /api/auth/google", [&](const ServedRequest&) {
        google->cancel_google_signin();
        return ScriptedBackend::reply(R"({"success":true,"sessionToken":"hers","user":{"id":"ana"}})");
    });
    EXPECT_EQ(signing_in.start_google_signin({}).error().kind, FailureKind::stopped);
    EXPECT_FALSE(session.get_auth_state().signed_in);
}

TEST_F(SigningIn, ReplacesNobodyWhoHasSignedInMeanwhile) {
    // Ben's session appears while the exchange for Ana is under way, so her grant comes too late
    // and is dropped.
    backend.on("POST /api/auth/google", [&](const ServedRequest&) {
        backend.client.set_session("his", {.id = "ben"});
        return ScriptedBackend::reply(R"({"success":true,"sessionToken":"hers","user":{"id":"ana"}})");
    });
    EXPECT_FALSE(session.sign_in_with_token("a", {}));
    EXPECT_EQ(session.get_auth_state().user->id, "ben");
}

// A browser that died at its start.
TEST_F(SigningIn, TellsThatNoAnswerHasComeYet) {
    GoogleSignIn* google = nullptr;
    GoogleSignIn::Options options;
    std::string opened, waits_for;
    int times = 0; // he is in another window at first
    options.port = port;
    options.open_in_browser = [&](const std::string& url) {
        opened = url;
        return Result<>();
    };
    // So short a patience makes still_waits get called soon, and again after it has returned
    // false.
    options.patience = 1ms;
    options.still_waits = [&](const std::string& url) {
        // The first two calls return false, so the question is put again; the third notes the
        // address and gives up the attempt.
        if (++times < 3) return false;
        waits_for = url;
        google->cancel_google_signin();
        return true;
    };
    GoogleSignIn signing_in(session, options);
    google = &signing_in;
    EXPECT_EQ(signing_in.start_google_signin({}).error().kind, FailureKind::stopped);
    EXPECT_EQ(waits_for, opened);
}

TEST_F(SigningIn, HappensOnceAtATimeAndEndsWithTheProgram) {
    std::stop_source end;
    GoogleSignIn* google = nullptr;
    GoogleSignIn::Options options;
    options.port = port;
    options.open_in_browser = [&](const std::string&) {
        // A second start during the first fails at once instead of waiting for it.
        EXPECT_EQ(google->start_google_signin({}).error().sentence,
                  "A Google sign-in is already in progress - finish it in your browser or wait a moment.");
        // The caller's stop token ends the wait with the same kind of failure as a cancel.
        end.request_stop();
        return Result<>();
    };
    GoogleSignIn signing_in(session, options);
    google = &signing_in;
    EXPECT_EQ(signing_in.start_google_signin(end.get_token()).error().kind, FailureKind::stopped);
}

TEST_F(SigningIn, SaysWhatIsInItsWay) {
    // Kept in a variable so that the port stays taken until the test ends.
    const auto other_program = HttpServer::listen(port, [](auto&, auto) { return ServedResponse(); });
    EXPECT_EQ(sign_in([](const std::string&) {}).error().sentence,
              "Couldn't listen on 127.0.0.1:" + std::to_string(port) +
                  " for the sign-in redirect: Address already in use");
}

} // namespace
} // namespace zizo
