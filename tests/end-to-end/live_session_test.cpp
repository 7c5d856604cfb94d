#include "base/encoding.h"
#include "end-to-end/running_program.h"
#include "support/accessible_desktop.h"
#include "support/hands.h"
#include "support/scripted_live_server.h"
#include "support/sound_server.h"
#include "support/test_keyboard.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Field;
using testing::StartsWith;

class LiveOnTheDesktop : public testing::Test {
protected:
    LiveOnTheDesktop() {
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token","user":{"id":"ana"}})");
        backend.on("GET /api/auth/me", R"({"success":true,"user":{"id":"ana"}})");
        // The live server is not behind the proxy that stands for the backend.
        program.emplace(RunningProgram::Options{{{"no_proxy", "localhost"}}, backend.port()});
        page = &program->page("main");
        page->run("shell.invoke('sign_in_with_token', { accessToken: 'token' })");
        page->run("(shell.listen('agent-progress', event => event.kind === 'confirm' &&"
                  " shell.invoke('agent_confirm', { requestId: event.request_id, approved: true })), true)");
    }

    LiveLine start(std::string_view task) {
        page->run(
            fmt::format("void shell.invoke('agent_run', {{ task: '{}', source: 'main:1' }})"
                        ".then(reply => window.answer = reply.text, failure => window.answer = failure)",
                        task));
        LiveLine line = server.next_connection();
        line.accept_setup();
        line.next_text();
        return line;
    }
    std::string answer() {
        page->wait_until("!!window.answer");
        return page->run("answer");
    }

    AccessibleDesktop desktop;
    SoundServer sound;
    ScriptedBackend backend;
    ScriptedLiveServer server{backend};
    std::optional<RunningProgram> program;
    DrivenPage* page = nullptr;
};

TEST_F(LiveOnTheDesktop, FillsInAFormAndGoesOnAfterADrop) {
    const TestFolder folder;
    const OrderForm form(folder);
    LiveLine line = start("/live order for Ann");
    line.call("set_value", {{"name", "Customer"}, {"text", "Ann"}});
    EXPECT_FALSE(line.next_results()[0].contains("error"));
    EXPECT_TRUE(form.comes_to_hold("customer=Ann")) << form.content();
    line.gives_handle("so far");
    line.close();

    LiveLine resumed = server.next_connection();
    EXPECT_EQ(resumed.accept_setup()["sessionResumption"]["handle"], "so far");
    resumed.calls({{"click_element", {{"name", "Send order"}}}, {"task_done", {{"summary", "Ordered."}}}});
    EXPECT_EQ(answer(), "Ordered.");
    EXPECT_TRUE(form.comes_to_hold("orders=1")) << form.content();
    EXPECT_EQ(sound.recordings(), 0u);
}

// It has seen the dialog on the frame that came with the results of its click.
TEST_F(LiveOnTheDesktop, FillsInADialogThatItsClickHasOpened) {
    const OpenProgram editor({"mousepad", "--disable-server"}, "Mousepad");
    LiveLine line = start("/live replace tea by coffee");
    const auto calls = [&](const std::vector<std::pair<std::string, Json>>& tools) {
        line.calls(tools);
        for (const Json& result : line.next_results())
            EXPECT_FALSE(result.contains("error")) << write_json(result);
    };
    calls({{"click_element", {{"name", "Search"}, {"role", "menuitem"}}}});
    calls({{"click_element", {{"name", "Find and Replace…"}}}});
    calls({{"type_text", {{"text", "tea"}}},
           {"press_key", {{"keys", "Tab"}}},
           {"type_text", {{"text", "coffee"}}}});
    const Hands hands;
    const auto fields =
        hands.accessibility->descendants(hands.windows->foreground(), {.types = {ControlType::edit}});
    EXPECT_THAT(fields.value(), AllOf(Contains(Field(&AccessibleNode::value, "tea")),
                                      Contains(Field(&AccessibleNode::value, "coffee"))));
    line.call("task_done", {{"summary", "Ready."}});
    EXPECT_EQ(answer(), "Ready.");
}

TEST_F(LiveOnTheDesktop, ListensInSightSpeaksAndStopsForEscape) {
    page->run("shell.invoke('window_prefs_get').then(prefs =>"
              " shell.invoke('window_prefs_set', { prefs: { ...prefs, working_banner: 'never' } }))");
    LiveLine line = start("/live voice talk to me");
    DrivenPage& banner = program->page("shield");
    banner.wait_until(
        "document.visibilityState === 'visible' && document.body.innerText.includes('Zizo is listening')");
    banner.picture("banner-listening");

    const auto hears_the_user = [&](double hertz) {
        const std::jthread user([&](std::stop_token stop) {
            while (!stop.stop_requested())
                sound.say_into_microphone(tone(hertz, 0.5));
        });
        return eventually([&] {
            const std::string pcm =
                base64_decode(line.next("/realtimeInput/audio/data").get<std::string>()).value();
            return seconds_of_tone(from_pcm16(pcm), hertz) > 0;
        });
    };
    EXPECT_TRUE(hears_the_user(700));

    // The second tone would come after all of the first, were that not thrown away.
    const auto audio = desktop_audio();
    const auto loudspeaker = audio->record(SoundSource::system_audio, 16000, {}).value();
    const auto speaks = [&](double hertz, double seconds) {
        const Json part = {{"inlineData", {{"data", base64_encode(to_pcm16(tone(hertz, seconds, 24000)))}}}};
        line.send({{"serverContent", {{"modelTurn", {{"parts", Json::array({part})}}}}}});
    };
    std::vector<float> played;
    const auto comes_to_play = [&](double hertz) {
        return eventually([&] {
            std::ranges::copy(loudspeaker->take(), std::back_inserter(played));
            return seconds_of_tone(played, hertz) > 0;
        });
    };
    speaks(400, 9);
    ASSERT_TRUE(comes_to_play(400));
    line.send({{"serverContent", {{"interrupted", true}}}});
    speaks(1000, 0.5);
    ASSERT_TRUE(comes_to_play(1000));
    EXPECT_LT(seconds_of_tone(played, 400), 8);
    EXPECT_TRUE(hears_the_user(1300));

    TestKeyboard().press({XKB_KEY_Escape});
    EXPECT_THAT(answer(), StartsWith("Live session stopped."));
    EXPECT_TRUE(eventually([&] { return sound.recordings() == 1; })) << "only our own is left";
    banner.wait_until(
        "!document.body.innerText.includes('listening') || document.visibilityState === 'hidden'");
}

} // namespace
} // namespace zizo
