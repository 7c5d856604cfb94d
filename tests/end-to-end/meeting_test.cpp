#include "base/files.h"
#include "end-to-end/running_program.h"
#include "platform/global_shortcuts.h"
#include "support/accessible_desktop.h"
#include "support/call_in_a_test.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// The program with a signed-in user, real sound, and a backend that hears tones.
class InACall : public testing::Test {
protected:
    InACall() {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
        backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
        backend.on("POST /api/meeting/transcribe", transcribe_tones);
        program.emplace(RunningProgram::Options{
            .environment = {{"PELKO_AI_GROQ_API_KEY", ""}}, .backend_port = backend.port(), .home = &home});
        main().run("shell.invoke('sign_in_with_token', { accessToken: 'google-token' })");
        bar().wait_until("!!document.querySelector('.pilot')");
    }

    DrivenPage& main() { return program->page("main"); }
    DrivenPage& bar() { return program->page("copilot"); }
    void start_call() {
        main().run(
            "shell.invoke('meeting_start', { mode: 'meeting', captureMic: true, captureSystem: true })");
    }
    // Not with the mouse: the bar changes its size with every line.
    void press_in_bar(std::string_view selector) {
        bar().wait_until(
            fmt::format("(key => (key?.click(), !!key))(document.querySelector({}))", write_json(selector)));
    }
    static void shows(DrivenPage& page, std::string_view selector, std::string_view words) {
        page.wait_until(
            fmt::format("[...document.querySelectorAll('{}')].some(one => one.innerText.includes({}))",
                        selector, write_json(words)));
    }

    std::optional<Rect> bar_on_screen() {
        for (const DesktopWindow& window : windows->list())
            if (window.title == "Zizo Pilot") return windows->rect(window.id);
        return std::nullopt;
    }
    std::string saved_calls() {
        std::string all;
        std::error_code none;
        for (const auto& file : fs::directory_iterator(program->settings_folder() / "sessions", none))
            if (file.path().extension() == ".json") all += read_file(file.path()).value_or("");
        return all;
    }

    AccessibleDesktop desktop{VirtualDesktop::Manager::openbox_without_keys};
    SoundServer sound;
    TestFolder home;
    ScriptedBackend backend;
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    TestKeyboard keys;
    std::optional<RunningProgram> program;
};

TEST_F(InACall, BothSidesAreHeardAndTheAnswerGoesIntoTheUsersProgram) {
    backend.on("POST /api/agent/stream", "data: {\"delta\":\"**Say:** Two percent is fine.\"}\n\n");
    main().run("shell.emitTo('main', 'open-meeting-view', null)");
    main().click(".call-setup .button.solid");
    shows(bar(), "[role=status]", "Listening");
    sound.play_on_speaker(tone(400, 1.5));
    shows(bar(), ".said", "Call\ntone400");
    sound.say_into_microphone(tone(900, 1.5));
    shows(main(), ".transcript", "You\ntone900");
    EXPECT_EQ(sound.recordings(), 2u);

    main().run("shell.invoke('copilot_hide')");
    const OrderForm form(home);
    ASSERT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_Return});
        return eventually([&] { return bar_on_screen().has_value(); }, 2s);
    }));
    shows(bar(), ".say", "Two percent is fine.");
    shows(main(), ".call-answers", "Two percent is fine.");
    EXPECT_EQ(windows->foreground(), form.window());
    bar().wait_until("innerHeight === document.querySelector('.pilot').offsetHeight + 12");
    press_in_bar(".say .button.solid");
    EXPECT_TRUE(form.comes_to_hold("notes=Two percent is fine.")) << form.content();

    press_in_bar("[aria-label=End]");
    ASSERT_TRUE(eventually([&] { return !bar_on_screen(); }));
    EXPECT_TRUE(eventually([&] { return sound.recordings() == 0; }));
    EXPECT_THAT(saved_calls(), testing::AllOf(HasSubstr("tone400"), HasSubstr("tone900"),
                                              HasSubstr("Two percent"), HasSubstr(R"("ended":true)")));
}

TEST_F(InACall, TypingEndsWhenTheUserGoesElsewhere) {
    const OrderForm form(home);
    const auto type = [&](std::string_view text) {
        bar().run(
            fmt::format("void shell.invoke('copilot_insert', {{ text: '{}', mode: 'type' }})"
                        ".then(end => window.end = end, failure => window.end = failure), window.end = null",
                        text));
    };
    const auto end = [&] {
        bar().wait_until("window.end");
        return bar().run("window.end");
    };
    type("Zoë 🧀");
    EXPECT_EQ(end(), (Json{{"completed", true}}));
    EXPECT_TRUE(form.comes_to_hold("notes=Zoë 🧀")) << form.content();

    type(std::string(5000, 'x'));
    ASSERT_TRUE(eventually([&] { return form.content().contains("xxx"); }));
    EXPECT_EQ(
        bar().run("shell.invoke('copilot_insert', { text: 'y', mode: 'paste' }).catch(failure => failure)"),
        "Already inserting - stop it first.");
    main().run("shell.invoke('show_main_window')");
    EXPECT_EQ(end(), (Json{{"completed", false}}));

    type(std::string(5000, 'z'));
    ASSERT_TRUE(eventually([&] { return form.content().contains("zzz"); }));
    bar().run("shell.invoke('copilot_insert_cancel')");
    EXPECT_EQ(end(), (Json{{"completed", false}}));
}

TEST_F(InACall, TheBarHasTheArrowKeysOnlyWhileItIsShown) {
    ASSERT_TRUE(eventually([&] {
        keys.press({XKB_KEY_Control_L, XKB_KEY_Shift_L, XKB_KEY_backslash});
        return eventually([&] { return bar_on_screen().has_value(); }, 5s);
    }));
    EXPECT_TRUE(
        eventually([&] { return bar_on_screen() && bar_on_screen()->x == 620 && bar_on_screen()->y == 12; }));
    bar().run("shell.invoke('copilot_show')"); // returns when the keys are taken
    keys.press({XKB_KEY_Control_L, XKB_KEY_Alt_L, XKB_KEY_Down});
    EXPECT_TRUE(eventually([&] { return bar_on_screen() && bar_on_screen()->y == 60; }));

    const auto other_program = desktop_shortcuts();
    const auto is_free = [&] {
        return other_program->grab({.control = true, .alt = true, .key = "Down"}, [] {}).has_value();
    };
    EXPECT_FALSE(is_free());
    bar().run("shell.invoke('plugin:window|close')");
    EXPECT_TRUE(eventually(is_free));
}

TEST_F(InACall, AnOpenMicrophoneStaysInSightAndQuittingLosesNoLine) {
    start_call();
    main().run("shell.invoke('plugin:window|close').then(() => shell.invoke('copilot_hide'))");
    ASSERT_TRUE(eventually([&] { return bar_on_screen() && bar_on_screen()->width == 320; }));
    shows(bar(), "[data-folded] > header", "Listening");

    sound.unplug_microphones();
    press_in_bar("[aria-label='Show the bar']");
    shows(bar(), "[role=alert]", "Your microphone is gone");
    for (const char* text : {"first", "last"})
        bar().run(fmt::format("shell.invoke('meeting_add_entry', {{ speaker: 'me', text: '{}' }})", text));
    EXPECT_EQ(program->quit(), 0);
    EXPECT_THAT(saved_calls(), HasSubstr("last"));
}

TEST_F(InACall, TheAgentIsToldWhatWasSaid) {
    backend.on("POST /api/agent/step", R"({"parts":[{"text":"The port was taken."}]})");
    backend.on("POST /api/agent/log", R"({"conversationId":"c1"})");
    start_call();
    bar().run("shell.invoke('meeting_add_entry', { speaker: 'them', text: 'It shows an error' })");
    press_in_bar("[aria-label=More]");
    press_in_bar(".pilot-ask .button");
    shows(bar(), "[aria-label=Task]", "The port was taken.");

    const auto was_sent = [&](std::string_view words) {
        return std::ranges::any_of(backend.requests(),
                                   [&](const auto& sent) { return sent.body.contains(words); });
    };
    EXPECT_TRUE(
        was_sent(R"(context only]\nTHEM: It shows an error\n\n[REQUEST]\nSomething just went wrong)"));
    EXPECT_TRUE(eventually([&] { return was_sent("Zizo Pilot: fix my demo"); }));
}

} // namespace
} // namespace zizo
