#include "end-to-end/barriers.h"
#include "end-to-end/user_with_tasks.h"
#include "platform/desktop_windows.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

class AWholeDay : public testing::Test, protected UserWithTasks {
protected:
    AWholeDay() { backend.on("GET /api/history/conversations", R"({"conversations":[]})"); }

    void look_at(const std::string& name) {
        EXPECT_EQ(barriers_in(page), "") << name;
        page.picture("day-" + name);
    }
    void new_chat() {
        const Json before = page.run("document.querySelectorAll('.tab').length");
        page.click(".side-top .item");
        page.wait_until("document.querySelectorAll('.tab').length > " + write_json(before));
    }
    void press(std::string_view name) {
        page.wait_until(fmt::format(
            "(button => button && (button.click(), true))([...document.querySelectorAll('button')]"
            ".find(each => each.offsetParent && each.innerText.startsWith('{}')))",
            name));
    }
    void sees(std::string_view text) {
        page.wait_until(fmt::format("document.body.innerText.includes('{}')", text));
    }

    RunningProgram program{{.backend_port = backend.port()}};
    DrivenPage& page = program.page("main");
};

TEST_F(AWholeDay, KeepsEveryJobInSightAmongTenTabs) {
    sees("Sign in to talk");
    look_at("first-minute");
    model.calls("update_plan", {{"plan", {"Convert the letters", "Print them", "File them"}}})
        .calls("run_command", {{"command", "touch ~/letters"}})
        .calls("run_command", {{"command", "no-such-converter letters"}});
    for (int answer = 0; answer < 2; ++answer) // the first one is sent back to be checked
        model.says(
            "I could not convert them.\n\n- [x] Written\n- [ ] Printed\n\n| What | Sum |\n|---|---|\n| Paper "
            "| 8,400 € |\n\n"
            "```diff\n@@ letter @@\n Dear Ann,\n-we owe you\n+you owe us\n```\n\n```mermaid\ngraph LR\n"
            "A[Read the invoices]-->B[Find the suppliers]-->C[Write the letters]-->D[Convert them]-->E[Print "
            "them]-->F[Sign them]-->G[File them]\n```");
    give_task(page, "Convert the letters to the suppliers");
    EXPECT_THAT(page.text(".run-done"), testing::StartsWith("Not finished after"));
    page.wait_until("document.querySelector('.diagram img')?.complete");
    look_at("fell-short");

    ASSERT_TRUE(replace_file(program.home() / "old/letter.txt", "Dear Ann"));
    const std::pair<const char*, const char*> jobs[] = {{"Back up the laptop", "sleep 200"},
                                                        {"Rename 400 holiday photos", "sleep 201"},
                                                        {"Tidy up the old folder", "rm -r ~/old"}};
    for (const auto& [task, command] : jobs) {
        model.calls("run_command", {{"command", command}, {"timeout_seconds", 300}});
        new_chat();
        say(page, task);
        sees(command);
    }
    sees("Run this command?");
    look_at("asks");
    for (int tab = 4; tab < 10; ++tab)
        new_chat();
    page.click(".all-tabs");
    EXPECT_EQ(page.run("document.querySelectorAll('.menu .lamp').length"), 3);
    EXPECT_EQ(page.run("document.querySelectorAll('.side .lamp').length"), 3);
    look_at("ten-tabs");
    page.press("Escape");

    press("Agents");
    sees("Stop all");
    look_at("agents");
    press("Stop all");
    page.wait_until("shell.invoke('agent_active_runs').then(runs => runs.length === 0)");
}

TEST_F(AWholeDay, HasNoBarrierInAnyViewOrSetting) {
    sign_in(page);
    page.run("shell.invoke('set_mcp_servers', { json: JSON.stringify([{ name: 'files', command: 'npx', args: "
             "['-y', 'files-mcp'] }, { name: 'shop', url: 'https://shop.example/mcp' }]) })");
    page.run("shell.invoke('skill_save', { name: 'weekly', description: 'On Fridays', body: '1. Sum up the "
             "work of the week' })");
    const auto visit_each = [&](const std::string& items, const std::string& kind) {
        page.wait_until(fmt::format("document.querySelector('{}')", items) + " !== null");
        for (const std::string name : page.run(fmt::format(
                 "[...document.querySelectorAll('{} .label')].map(each => each.innerText)", items))) {
            press(name);
            page.wait_until("!!document.querySelector('.panel:not([hidden]) :is(h1, h2, textarea)')");
            look_at(kind + "-" + name);
        }
    };
    visit_each(".side-foot .item", "view"); // the last one is the settings
    visit_each(".side-list .item", "settings");
    for (const char* window : {"overlay", "copilot", "quill", "shield"})
        EXPECT_EQ(barriers_in(program.page(window)), "") << window;
}

TEST_F(AWholeDay, AnApprovalLeavesTheKeyboardWhereTheUserTypes) {
    const auto windows = desktop_windows();
    const auto terminal =
        ChildProcess::start(VirtualDesktop::dies_with_us({"xterm", "-T", "Elsewhere", "-e", "cat"}));
    std::optional<WindowId> elsewhere;
    ASSERT_TRUE(eventually([&] {
        for (const DesktopWindow& window : windows->list())
            if (window.title == "Elsewhere") elsewhere = window.id;
        return elsewhere.has_value();
    }));
    sign_in(page);
    page.run("document.querySelector('.composer input[type=radio]:not(:checked)').click()"); // Agent
    for (const char* away : {"close", "minimize"}) {
        const fs::path go = program.home() / away;
        model.calls("run_command",
                    {{"command", fmt::format("until [ -e {} ]; do sleep 0.05; done", go.string())},
                     {"timeout_seconds", 300}});
        model.calls("request_confirmation", {{"message", "Send it?"}});
        say(page, "Wait, then ask");
        sees("until");
        page.run(fmt::format("shell.invoke('plugin:window|{}')", away));
        page.wait_until("document.hidden");
        ASSERT_TRUE(eventually(
            [&] { return (void)windows->activate(*elsewhere), windows->foreground() == elsewhere; }));

        ASSERT_TRUE(create_file(go));
        page.wait_until("!document.hidden && !!document.querySelector('.question')");
        page.run("new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))");
        EXPECT_EQ(windows->foreground(), elsewhere) << away;
        page.run("shell.invoke('show_main_window')");
        EXPECT_TRUE(eventually([&] {
            return windows->describe(windows->foreground()).title == "Zuze Vuvurar";
        })) << "nor ever";
        page.click(".composer .stop");
        page.wait_until("!document.querySelector('.composer .stop')");
    }
}

} // namespace
} // namespace zizo
