#include "end-to-end/user_with_tasks.h"
#include "support/stand_in_internet.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

// Presses the key, the row or the entry of a menu that has this text.
void choose(DrivenPage& page, std::string_view text) {
    page.wait_until(
        fmt::format("(document.querySelector('[data-wanted]')?.removeAttribute('data-wanted'),"
                    " [...document.querySelectorAll('button:enabled')].filter(key => key.offsetWidth"
                    "  && key.textContent === '{}').slice(0, 1).some(key =>"
                    "  (key.scrollIntoView({{ block: 'center' }}), key.dataset.wanted = 'yes')))",
                    text));
    page.click("[data-wanted]");
}

void write_into(DrivenPage& page, std::string_view field, std::string_view text) {
    page.wait_until(fmt::format("!!document.querySelector('{}')", field));
    page.run(fmt::format("document.querySelector('{}').focus()", field));
    page.type(text);
    page.press("Enter");
}

void sees(DrivenPage& page, std::string_view text) {
    page.wait_until(fmt::format("document.body.innerText.includes('{}')", text));
}

TEST(TheOwnModel, IsSetUpStartedAskedAndStopped) {
    UserWithTasks user;
    StandInInternet internet;
    RunningProgram program({.backend_port = user.backend.port()});
    DrivenPage& page = program.page("main");
    user.sign_in(page);
    page.run("(window.told = [], Promise.all(['config', 'progress', 'delta'].map(name =>"
             " shell.listen('research-' + name, event => told.push(event)))), true)");

    choose(page, "Settings");
    choose(page, "My AI model");
    write_into(page, "input[type=password]", StandInInternet::kaggle_token);
    choose(page, "Start");
    sees(page, "kernel started; 2 GPU(s), 30 GB VRAM");
    page.picture("own-model-starting");
    ASSERT_TRUE(eventually([&] { return internet.relayed().contains(StandInInternet::tunnel); }, 120s))
        << internet.logs();
    sees(page, "Ready. research:latest answered in");
    choose(page, "Test connection");
    sees(page, "Connected as ana.");
    page.picture("own-model-ready");

    write_into(page, ".direct-chat input", "Is it you?");
    sees(page, "You said: Is it you?");
    sees(page, "3 tokens");
    page.picture("own-model-chat");

    choose(page, "Back to chatsEsc");
    choose(page, "Gemini");
    page.picture("own-model-choice");
    choose(page, "My AI");
    page.wait_until("document.querySelector('.model-choice').textContent === 'My AI'");
    user.say(page, "And here?");
    sees(page, "You said: And here?");

    page.run("document.querySelector('.composer input[type=radio]:not(:checked)').click()"); // Agent
    user.say(page, "And as the agent?");
    sees(page, "[TASK]");
    EXPECT_TRUE(user.model.requests().empty());

    page.run("shell.invoke('research_stop')");
    EXPECT_TRUE(
        eventually([&] { return internet.relayed().ends_with("LOG: SHUTDOWN stopped from the app\n"); }));

    const std::string script = internet.text_of("script.py"),
                      key = script.substr(script.find("API_KEY = \"") + 11, 64);
    const std::string shown = write_json(page.run("told")) + program.log() + internet.relayed() +
                              read_file(program.settings_folder() / "kaggle_model.json").value();
    EXPECT_THAT(key, testing::MatchesRegex("[0-9a-f]+"));
    EXPECT_FALSE(shown.contains(key) || shown.contains(StandInInternet::kaggle_token));
}

} // namespace
} // namespace zizo
