/*
 * Uses the lens as a user would, with a real pointer and keyboard over a text editor on a virtual
 * desktop. The set-up signs in, hides the main window and opens the editor, so that the lens is
 * the only window of the program in play. The tests tell by window titles who has the keyboard and
 * what lies under a point, and read from the backend what the lens has sent. Since windows move
 * and come in their own time, nearly every step is tried until it holds.
 */
#include "base/waiting.h"
#include "end-to-end/running_program.h"
#include "support/accessible_desktop.h"
#include "support/agent_at_work.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// The user's own hands, over a real editor.
class LensOnTheDesktop : public testing::Test {
protected:
    void SetUp() override {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
        backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
        backend.on("POST /api/chat", R"({"success":true,"text":"A **letter**.","conversationId":"lens"})");
        // Started only here, when the backend already has its answers. The token is given by a
        // command, which spares the way through the settings.
        program.emplace(RunningProgram::Options{.backend_port = backend.port()});
        program->page("main").run("shell.invoke('sign_in_with_token', { accessToken: 'token' })");
        program->page("main").wait_until("document.hasFocus()");
        program->page("main").run("shell.invoke('plugin:window|hide')");
        // The lens's page must be ready before the pointer moves over the editor.
        lens().wait_until("!!document.querySelector('.pill')");

        ASSERT_TRUE(replace_file(folder / "letter.txt", "Dear Ann"));
        // Without its server the editor stays a process of its own instead of passing the file on
        // to one that already runs.
        editor.emplace(std::vector<std::string>{"mousepad", "--disable-server", folder / "letter.txt"},
                       "letter.txt");
        const Rect place = windows->rect(editor->window()).value();
        // A point well inside the window, below its menu, where the text is.
        text = {place.x + 100, place.y + 150};
    }

    DrivenPage& lens() { return program->page("overlay"); }
    static void by_hand(std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), "xdotool");
        ASSERT_TRUE(run_process({std::move(arguments)})->succeeded());
    }
    static void point_at(Point place) {
        by_hand({"mousemove", std::to_string(place.x), std::to_string(place.y)});
    }
    bool has_keyboard() { return windows->describe(windows->foreground()).title == "Zizo Lens"; }
    bool lens_is_at(Point place) { return windows->describe(windows->at(place)).title == "Zizo Lens"; }
    // The pointer goes to the text first, since the lens takes what is under it when the shortcut
    // comes.
    void ask_by_shortcut() {
        point_at(text);
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_space});
        ASSERT_TRUE(eventually([&] { return has_keyboard(); }));
    }
    std::vector<Json> sent_to(std::string_view path) {
        std::vector<Json> sent;
        for (const ServedRequest& request : backend.requests())
            if (request.path == path) sent.push_back(parse_json(request.body).value());
        return sent;
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    ScriptedBackend backend;
    // Filled during the set-up, in an order that counts: backend answers, program, editor. At the
    // end the editor goes first, then the program, and the backend after both.
    std::optional<RunningProgram> program;
    std::optional<OpenProgram> editor;
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    TestKeyboard keys;
    Point text;
};

TEST_F(LensOnTheDesktop, ComesWhereThePointerRestsAndAnswersAboutWhatIsThere) {
    keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_q});
    lens().wait_until("shell.invoke('get_ai_active')");
    // The pill goes by itself after some seconds, which a busy machine may well take.
    const auto rest_and = [&](const std::function<bool(Point pill)>& go_on) {
        return eventually([&] {
            // Each try has to move the pointer, or it would not come to rest anew. The step goes
            // to and fro: 160 / 60 is 2, even, so 100 follows; 100 / 60 is 1, odd, so it is 160
            // again. Later checks use the last place.
            text.x += text.x / 60 % 2 ? 60 : -60;
            point_at(text);
            // The pill's middle: 12 to the right of the pointer and 16 below it, plus half its
            // width of 54. For a pointer at (100, 150) that is (139, 193).
            const Point pill{text.x + 12 + 27, text.y + 16 + 27};
            const auto has_come = [&] {
                // A corner 25 left and 25 up is about 35 from the middle, outside a circle of
                // radius 27 but inside the square around it.
                return lens_is_at(pill) && !lens_is_at({pill.x - 25, pill.y - 25}) && // it is round
                       lens().run("!!document.querySelector('.pill')?.title.includes('Dear Ann')") == true;
            };
            return eventually(has_come, 3s) && go_on(pill);
        });
    };
    ASSERT_TRUE(rest_and([&](Point pill) {
        point_at({text.x, text.y + 120});
        return eventually([&] { return lens_is_at({pill.x, pill.y + 120}); }, 2s);
    })) << "it glides after the pointer";
    // The pill has come and moved without taking the keyboard from the editor.
    EXPECT_EQ(windows->foreground(), editor->window());

    ASSERT_TRUE(rest_and([&](Point pill) {
        point_at(pill);
        by_hand({"click", "1"});
        return eventually([&] { return has_keyboard(); }, 10s);
    }));
    lens().wait_until("innerWidth === 480");
    // The pill stays where the pointer has caught it, which may be some pixels before the end of its glide.
    EXPECT_TRUE(eventually([&] { return lens_is_at({text.x + 420, text.y + 70}); }))
        << "it opens out of the pill, not at " << lens().run("[screenX, screenY]") << " from " << text.x
        << "," << text.y;
    by_hand({"type", "What is it?\r"});
    EXPECT_EQ(lens().text(".answer strong"), "letter");
    // The first chat request; it must name the program, the window and the text that were under
    // the pointer.
    const Json asked = sent_to("/api/chat").at(0);
    EXPECT_THAT(asked.value("userText", ""),
                testing::ContainsRegex("Application: mousepad\n.*letter.txt.*\n"
                                       "Hovered element: text · Dear Ann.*asks: What is it\\?"));
    EXPECT_THAT(asked.value("imageDataUrl", ""), testing::StartsWith("data:image/png"));

    keys.press({XKB_KEY_Alt_L, XKB_KEY_F4});
    lens().wait_until("!document.querySelector('.lens[data-open]')");
    EXPECT_TRUE(rest_and([](Point) { return true; })) << "closed by the desktop, it comes again";
}

TEST_F(LensOnTheDesktop, KeepsItsTurnsApartFromThoseOfTheMainWindow) {
    auto& main = program->page("main");
    // The main window has its conversation before the lens asks, so the lens would send "main" if
    // the two shared one.
    main.run("shell.invoke('set_conversation_id', { id: 'main' })");
    ask_by_shortcut();
    by_hand({"type", "Why?\r"});
    // Waits for the answer, so that the lens has its id "lens" before the backend begins to answer
    // with "main".
    lens().text(".answer");
    backend.on("POST /api/chat", R"({"success":true,"text":"So.","conversationId":"main"})");
    main.run("shell.invoke('send_chat', { text: 'Hello' })");
    by_hand({"type", "How?\r"});
    lens().wait_until("document.querySelectorAll('.answer').length === 2");

    std::vector<std::string> conversations;
    for (const Json& asked : sent_to("/api/chat"))
        conversations.push_back(asked.value("conversationId", "new"));
    // The lens begins anew, the main window uses its own id, and the lens then goes on with
    // "lens".
    EXPECT_THAT(conversations, testing::ElementsAre("new", "main", "lens"));
}

TEST_F(LensOnTheDesktop, AsksForApprovalWithoutTakingAHalfTypedText) {
    ScriptedModel model(backend);
    // Holds back the model's first answer until the user has half a sentence in the field.
    OneAnswer<bool> typed;
    model
        .does([&] {
            (void)typed.wait(60s);
            return ScriptedModel::reply(
                {ScriptedModel::call("write_file", {{"file_path", "~/note"}, {"content", "x"}})});
        })
        .calls("write_file", {{"file_path", "~/note"}, {"content", "x"}}) // after what the user typed
        .says("Written.")
        .says("Written.")
        .says("Written.");
    lens().run("shell.invoke('guard_set', { config: { mode: 'approve' } })");
    ask_by_shortcut();
    by_hand({"type", "Write a note\r"});
    // The run is under way from here on, with the model waiting.
    ASSERT_TRUE(eventually([&] { return model.requests().size() == 1; }));

    // Gives the keyboard back to the editor, so that the click into the lens has to fetch it.
    ASSERT_TRUE(windows->activate(editor->window()));
    const auto click_into_field = [&] {
        // Worked out anew at each try, because the field moves. The place in the page plus that of
        // the window gives the place on the screen, rounded to whole pixels.
        const auto field = lens().run("(({ x, y }) => [screenX + x + 40, screenY + y + 10].map(Math.round))"
                                      "(document.querySelector('textarea').getBoundingClientRect())");
        point_at({field[0], field[1]});
        by_hand({"click", "1"});
    };
    ASSERT_TRUE(eventually([&] { // it moves as the answer begins
        click_into_field();
        return has_keyboard();
    })) << "a click into the field gets it also during a run";
    by_hand({"type", "and be"});
    lens().wait_until("document.querySelector('textarea').value === 'and be'");
    typed.sender().send(true);
    lens().text(".approvals .question");
    // Typed without another click: the question has appeared, yet the letters go on in the field,
    // and Enter sends the text.
    by_hand({"type", " brief\r"});
    EXPECT_THAT(lens().text(".told"), HasSubstr("and be brief"));
    // Enter was not taken as a yes to the question, so nothing has been written yet.
    EXPECT_FALSE(is_there(program->home() / "note"));

    // What he has said takes the first question away, and the model asks anew.
    lens().wait_until(
        "(document.querySelector('.question .lit')?.click(), !!document.querySelector('.answer'))");
    EXPECT_THAT(lens().text(".answer"), HasSubstr("Written."));
    EXPECT_TRUE(is_there(program->home() / "note"));
    // The model's second request carries what the user said in between, which is why it asks
    // again.
    EXPECT_THAT(model.requests().at(1).dump(), HasSubstr("and be brief"));
}

} // namespace
} // namespace zizo
