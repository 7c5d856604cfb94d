/*
 * Runs the whole program against a scripted backend and checks both what the page shows and what
 * was sent with each turn. The fixture registers default answers before a program starts; a test
 * then signs in through the settings, types a turn and waits for the bold echo in the answer. The
 * backend's list of requests and the home folder outlive each program, so a test can start a
 * second one and see what survived a quit or a crash.
 */
#include "base/files.h"
#include "end-to-end/running_program.h"
#include "support/scripted_backend.h"
#include "support/test_windows.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <ranges>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Members are built in the order they are declared, so the backend is there before the constructor
// registers answers. A program is a local of its test and thus ends before the home and the
// backend it uses.
class Chat : public testing::Test {
protected:
    Chat() {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"secret-token",)" + user + "}");
        backend.on("GET /api/profile", R"({"profile":null})");
        backend.on("GET /api/memory", R"({"memories":[]})");
        backend.on("GET /api/memory-settings", R"({"enabled":true})");
        backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
        // This list stays empty, so the id "c1" that a restarted program uses cannot come from
        // here; it must have been kept in the home folder.
        backend.on("GET /api/history/conversations", R"({"conversations":[]})");
        backend.on("GET /api/history/changes", R"({"now":"1"})");
        // The text comes back in bold so that one turn's answer can be told from the next: "hello"
        // gives "You said **hello**", whose bold part is what wait_for_answer looks for. Each
        // answer names the conversation "c1".
        backend.on("POST /api/chat", [](const ServedRequest& request) {
            const Json asked = parse_json(request.body).value();
            return ScriptedBackend::reply(
                write_json({{"success", true},
                            {"text", "You said **" + asked["userText"].get<std::string>() + "**"},
                            {"conversationId", "c1"}}));
        });
    }

    RunningProgram::Options options() { return {.backend_port = backend.port(), .home = &home}; }

    static void sign_in(DrivenPage& page) {
        page.wait_until("!!document.querySelector('.sign-in')");
        page.picture("chat-signed-out");
        // The click is part of the polled expression: the length is 0 while no item has exactly
        // this text, so the wait tries again, and it ends with the click itself.
        for (const char* name : {"Settings", "Account"})
            page.wait_until(fmt::format("[...document.querySelectorAll('.item')]"
                                        ".filter(item => item.textContent === '{}')"
                                        ".map(item => item.click()).length",
                                        name));
        page.click("[aria-label='Access token']");
        page.type("google-token");
        page.press("Enter");
        page.wait_until("document.body.innerText.includes('Sign out')");
        page.picture("account");
        page.press("Escape");
    }

    // Keys go to whatever has the focus, so typing before the text field has it would lose
    // letters.
    static void say(DrivenPage& page, std::string_view text) {
        page.wait_until("document.activeElement.matches('textarea')");
        page.type(text);
        page.press("Enter");
    }
    // Compares the last bold text of all answers. While there is none, the expression is undefined
    // and the wait goes on. The text is put between single quotes, so it must not contain one.
    static void wait_for_answer(DrivenPage& page, std::string_view bold) {
        page.wait_until(
            fmt::format("[...document.querySelectorAll('.answer strong')].at(-1)?.innerText === '{}'", bold));
    }

    // What was sent with each turn; null: it began a conversation.
    std::vector<Json> conversations() {
        std::vector<Json> sent;
        for (const ServedRequest& request : backend.requests())
            if (request.path == "/api/chat")
                sent.push_back(parse_json(request.body)->value("conversationId", Json()));
        return sent;
    }

    VirtualDesktop desktop;
    TestFolder home;
    ScriptedBackend backend;
};

TEST_F(Chat, GoesOnAfterARestart) {
    {
        // The braces end this program before the next one starts on the same home.
        RunningProgram program(options());
        auto& page = program.page("main");
        sign_in(page);
        say(page, "hello");
        wait_for_answer(page, "hello");
        say(page, "again");
        wait_for_answer(page, "again");
        page.picture("chat");
        ASSERT_EQ(program.quit(), 0);
        // The scripted sign-in hands out this session token; it must not reach the log.
        EXPECT_THAT(program.log(), Not(HasSubstr("secret-token")));
    }
    EXPECT_THAT(conversations(), ElementsAre(Json(), Json("c1")));

    // The word "kept" was in no answer of the first run, so seeing it after the restart proves
    // that the messages were fetched from the backend.
    backend.on(
        "GET /api/history/conversations/c1/messages",
        R"({"messages":[{"id":"1","role":"user","content":"hello","created_at":"2026-01-01T10:00:00Z"},)"
        R"({"id":"2","role":"assistant","content":"**kept**","created_at":"2026-01-01T10:00:01Z"}]})");
    RunningProgram program(options());
    auto& page = program.page("main");
    EXPECT_EQ(page.text(".tab[aria-selected=true]"), "hello");
    wait_for_answer(page, "kept");
    say(page, "still there");
    wait_for_answer(page, "still there");
    // The backend has seen both programs, so the list goes on: null for the first turn, then "c1"
    // before and after the restart.
    EXPECT_THAT(conversations(), ElementsAre(Json(), Json("c1"), Json("c1")));
}

TEST_F(Chat, ExplainsWhatIsUnderThePointerAlsoWhereOurWindowHasComeUp) {
    // The window spans 600 to 1400 across and 300 to 800 down, so the pointer at (960, 540) is
    // over it.
    OtherProgram other({{.title = "Invoice 2041", .place = {600, 300, 800, 500}, .colour = 0xff0000}});
    RunningProgram program(options());
    auto& page = program.page("main");
    sign_in(page);
    say(page, "hello");
    wait_for_answer(page, "hello");
    // One call moves the pointer and then presses the shortcut, so the pointer is in place when
    // the program asks where it is.
    ASSERT_TRUE(run_process({.arguments = {"xdotool", "mousemove", "960", "540", "key", "ctrl+shift+s"}}));
    page.wait_until("document.querySelector('.tab[aria-selected=true]').innerText.startsWith('Explain')");
    page.wait_until("!!document.querySelector('.panel:not([hidden]) .answer')");

    // The explanation is a conversation of its own: its turn carries no id although the first tab
    // already has "c1".
    EXPECT_THAT(conversations(), ElementsAre(Json(), Json()));
    // Kept in a variable because the search below returns an iterator into it, which must not
    // outlive the list. Searching backwards finds the latest chat request.
    const auto requests = backend.requests();
    const auto last = std::ranges::find(requests | std::views::reverse, "/api/chat", &ServedRequest::path);
    const Json asked = parse_json(last->body).value();
    EXPECT_THAT(asked.value("userText", ""),
                HasSubstr("\nWindow: Invoice 2041\nCursor position: (960, 540)\n\nAnalyze what is shown"));
    EXPECT_THAT(asked.value("imageDataUrl", ""), testing::StartsWith("data:image/png;base64,"));
}

TEST_F(Chat, KeepsWhatIsTypedThroughACrash) {
    {
        RunningProgram program(options());
        auto& page = program.page("main");
        page.wait_until("document.activeElement.matches('textarea')");
        // Two pieces, each awaited in the store: the second shows that later changes are stored
        // too, not just the first.
        for (const char* text : {"Half", " a thought"}) {
            page.type(text);
            ASSERT_TRUE(eventually([&] { return program.has_stored(text); }));
        }
        // Killed rather than quit, so the program has no chance to store anything on its way out.
        program.kill();
    }
    RunningProgram program(options());
    program.page("main").wait_until("document.querySelector('textarea')?.value === 'Half a thought'");
}

TEST_F(Chat, SaysInOneSentenceWhatWentWrongAndKeepsTheText) {
    RunningProgram program(options());
    auto& page = program.page("main");
    sign_in(page);
    const auto answer = [](std::string body, int status) {
        // Captures by value, since the body and the status are gone once the outer function has
        // returned.
        return [=](const ServedRequest&) { return ScriptedBackend::reply(body, status); };
    };
    // The order matters: the 401 ends the session and brings back the sign-in, so it has to come
    // last.
    const std::pair<ScriptedBackend::Answer, std::string> failures[] = {
        {answer("<html>garbage", 200), "Failed to parse chat response: error decoding response body"},
        {answer(R"({"error":"Slow down"})", 429), "Slow down"},
        {answer("", 401), "Session expired - please sign in again."},
    };
    say(page, "Why?");
    wait_for_answer(page, "Why?");
    // Typed just once. Each round only presses Enter, so a round can succeed only if the failure
    // before it left the text in the field.
    page.type("And how?");
    for (const auto& [failure, sentence] : failures) {
        backend.on("POST /api/chat", failure);
        page.press("Enter");
        // The sentence is written as JSON to be a valid JavaScript string. As the sentences
        // differ, an alert left from the round before cannot satisfy the wait.
        page.wait_until(fmt::format("document.querySelector('.turn [role=alert]')?.innerText === {}",
                                    write_json(Json(sentence))));
        EXPECT_EQ(page.run("document.querySelector('textarea').value"), "And how?") << sentence;
    }
    page.wait_until("!!document.querySelector('.sign-in')");
    page.picture("chat-expired");
}

} // namespace
} // namespace zizo
