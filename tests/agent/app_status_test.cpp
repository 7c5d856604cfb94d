/*
 * Asks the status tool about an app where nothing works and then about one that does, and compares
 * both the one-line text and the structured data. The second test leaves the tool out and hands
 * made-up link states straight to the functions that write the browser tips and the browser
 * report. A test clock that stands still keeps times and ages exact.
 */
#include "agent/tools/app_status.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

TEST(TheAgent, CanFindOutWhyNothingWorks) {
    TestClock clock;
    ScriptedBackend backend;
    ConnectionHealth connection(backend.folder(), clock);
    GuardSettings guard(backend.folder());
    AgentMemory memory(backend.folder(), clock);
    BackgroundJobs jobs;
    ToolCalls agent;
    add_status_tool(agent.tools, {backend.client, connection, guard, memory, jobs, "0.2.26", {}, clock});
    const auto ask = [&] { return agent.call("app_status"); };

    // No answer is scripted yet, so the health request meets HTTP 404, which counts as
    // unreachable. This one failure is still there as calls_failed 1 after the second call
    // succeeds.
    auto outcome = ask();
    EXPECT_EQ(outcome.text, "backend UNREACHABLE (0 ms), not signed in");
    EXPECT_THAT(outcome.data["backend"]["error"].get<std::string>(), HasSubstr("HTTP 404"));
    EXPECT_EQ(outcome.data["backend"]["last_ok"], "never");
    EXPECT_THAT(
        outcome.data["tips"].get<std::vector<std::string>>(),
        ElementsAre(StartsWith("The backend on this computer did not answer"), StartsWith("Not signed in")));
    EXPECT_FALSE(outcome.data.contains("browser_extension"));

    backend.on("GET /api/health", "{}");
    backend.sign_in();
    agent.user = backend.user();
    // "/shop" and "/Shop" differ only in case and count as two projects. The global fact is an
    // entry but belongs to no project: 3 entries, 2 projects.
    for (const char* scope : {"global", "/shop", "/Shop"})
        ASSERT_TRUE(memory.remember_fact("", scope, "fact", "a fact"));
    outcome = ask();
    EXPECT_EQ(outcome.text, "backend reachable (0 ms)");
    EXPECT_EQ(outcome.data["tips"], Json::array());
    EXPECT_EQ(outcome.data["backend"]["calls_failed"], 1);
    EXPECT_EQ(outcome.data["backend"]["last_ok"], "0s ago");
    EXPECT_EQ(outcome.data["memory"], (Json{{"entries", 3}, {"projects", 2}}));
}

TEST(TheLinkToTheBrowser, IsExplainedWhenItDoesNotWork) {
    TestClock clock;
    const auto ago = [&](Milliseconds age) { return clock.unix_milliseconds() - age.count(); };
    // The expected texts are the beginnings of the tips, in order. A paired link silences an old
    // refusal and a single failure; two failures in a row earn a tip. 899'999 ms is still 14 whole
    // minutes, while at 900'000 ms the exact age gives way to the general wording.
    const std::pair<BrowserLinkStatus, std::vector<std::string>> cases[] = {
        {{.connected = true, .paired = true, .last_link_refusal = "different_account", .failure_streak = 1},
         {}},
        {{.connected = true, .last_link_refusal = "different_account"},
         {"The extension is signed in to a DIFF"}},
        {{.connected = true, .last_link_refusal = "desktop_signed_out"}, {"Zuze Vuvurar is signed out"}},
        {{.connected = true, .last_link_refusal = "x"}, {"A browser is connected but not linked."}},
        {{.last_link_refusal = "different_account"}, {"No browser extension has ever connected"}},
        {{.last_connected_ms = 1, .last_disconnected_ms = ago(899'999ms)},
         {"The extension disconnected 14 min ago"}},
        {{.last_connected_ms = 1, .last_disconnected_ms = ago(900'000ms), .failure_streak = 2},
         {"The browser extension is not connected",
          "The last 2 delegated browser tasks failed (latest: ). "}},
    };
    for (const auto& [link, expected] : cases) {
        const auto tips = browser_link_tips(link, clock);
        // Stops the test on a wrong count, because the loop below uses the index of a tip to reach
        // into expected.
        ASSERT_EQ(tips.size(), expected.size());
        for (std::size_t i = 0; i < tips.size(); ++i)
            EXPECT_THAT(tips[i], StartsWith(expected[i]));
    }
    const auto rate = [&](std::uint64_t done, std::uint64_t failed) {
        return write_json(browser_link_report({.tasks_done = done, .tasks_failed = failed},
                                              clock)["history"]["delegated_tasks"]["success_rate"]);
    };
    // 2 of 3 is 66.67 percent, rounded to a whole number but written as a floating one. With no
    // tasks there is no rate, hence null.
    EXPECT_EQ(rate(2, 1), "67.0");
    EXPECT_EQ(rate(0, 0), "null");
}

} // namespace
} // namespace zizo
