/*
 * Plays three agent runs on the real main page against scripted model replies: one that has to ask
 * first, one that is told something and then stopped, one cut off by a kill. Replies are laid down
 * on `model` before the program needs them, then a task is typed, and the outcome is read from
 * three places: the page, the home folder and the requests the model got. Files in the home folder
 * also serve as signals between the test and the commands the agent runs.
 */
#include "end-to-end/user_with_tasks.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

class AgentInItsTab : public testing::Test, protected UserWithTasks {};

TEST_F(AgentInItsTab, AsksBeforeWhatIsRiskyAndGoesOnAfterTheAnswer) {
    // Two of these five calls act on the machine, run_command and write_file, while update_plan
    // just moves the plan on. That is why the summary expected further down reads "2 steps, 2
    // actions".
    model.calls("update_plan", {{"plan", {"Take the old folder away", "Write a note"}}})
        .calls("run_command", {{"command", "rm -r \"$HOME/old\""}})
        .calls("update_plan", {{"completed", 1}})
        .calls("write_file", {{"path", "Desktop/note.txt"}, {"content", "gone"}})
        .calls("update_plan", {{"completed", 2}})
        .says("The old folder is **gone**.");
    RunningProgram program({.backend_port = backend.port()});
    std::filesystem::create_directories(program.home() / "old");
    // With a file in it the folder can't be removed by a plain rmdir, so its absence later means
    // that the recursive command really ran.
    ASSERT_TRUE(create_file(program.home() / "old" / "letter.txt", "Dear Ann"));
    auto& page = program.page("main");
    give_task(page, "Tidy up");

    EXPECT_EQ(page.text(".question code"), "rm -r \"$HOME/old\"");
    EXPECT_EQ(page.text(".tab .lamp[data-state=asks] + .clip"), "Tidy up");
    page.picture("agent-asks");
    page.run("window.shell.invoke('plugin:window|close')"); // the question is for later, and stays
    page.run("window.shell.invoke('show_main_window')");
    // Closing and showing the window must not count as a yes: the command is still waiting, so the
    // folder is untouched.
    EXPECT_TRUE(std::filesystem::exists(program.home() / "old"));
    page.run("new Promise(ready => setTimeout(ready, 600))"); // until then it takes no answer
    page.click(".question .lit");
    EXPECT_EQ(page.text(".turn .answer strong"), "gone");
    EXPECT_FALSE(std::filesystem::exists(program.home() / "old"));
    EXPECT_TRUE(page.text(".run-done").contains("2 steps, 2 actions"));
    page.picture("agent-done");
}

TEST_F(AgentInItsTab, IsToldSomethingAndStopped) {
    // The first command loops until ~/told exists, which holds the run in this step for as long as
    // the test needs to type. The second sleeps for a minute, so that Escape meets a command still
    // running.
    model.calls("run_command", {{"command", "until [ -e ~/told ]; do sleep 0.05; done"}})
        .calls("run_command", {{"command", "sleep 60"}});
    RunningProgram program({.backend_port = backend.port()});
    auto& page = program.page("main");
    give_task(page, "Wait for me");
    page.wait_until("document.querySelector('.step')?.innerText.includes('until')");
    page.type("and be quick");
    page.press("Enter");
    page.run("window.shell.invoke('agent_active_runs')"); // what was sent before it has arrived
    // Created after the message has arrived, so the step can't end before there is something to
    // read.
    ASSERT_TRUE(create_file(program.home() / "told"));
    page.wait_until("document.querySelector('.told')?.innerText.trim() === 'and be quick'"); // has been read
    page.wait_until("document.querySelector('.step[data-state=now]')?.innerText.includes('sleep 60')");
    page.press("Escape");
    page.wait_until("document.querySelector('.run-done')?.innerText.startsWith('Stopped after')");
    page.picture("agent-stopped");
}

TEST_F(AgentInItsTab, GoesOnThereAfterTheProgramWasKilled) {
    // Declared outside the inner block because both programs use it: the second one finds the
    // stored run of the first there.
    const TestFolder home;
    const RunningProgram::Options options{.backend_port = backend.port(), .home = &home};
    model.calls("update_plan", {{"plan", {"Post the list"}}})
        .calls("run_command", {{"command", "touch ~/sending; sleep 60"}});
    {
        RunningProgram program(options);
        give_task(program.page("main"), "Send my list");
        // Both are needed before the kill: the file shows that the command has begun, the stored
        // plan that the next start has something to go on from.
        ASSERT_TRUE(
            eventually([&] { return is_there(home / "sending") && program.has_stored("Post the list"); }));
        program.kill();
    }

    model.says("Your list is on its way.").says("All of the plan is done."); // which it has not ticked off
    RunningProgram program(options);
    auto& page = program.page("main");
    EXPECT_EQ(page.text(".step[data-state=failed] .title"), "Post the list");
    page.picture("agent-interrupted");
    say(page, "continue");
    page.wait_until("document.body.innerText.includes('Your list is on its way.')");
    // The request is compared as JSON text, where a line break is a backslash and an n, hence the
    // doubled backslashes.
    EXPECT_TRUE(write_json(model.requests().back()).contains("[TASK]\\nSend my list\\n\\n[RESUMING]"));
}

} // namespace
} // namespace zizo
