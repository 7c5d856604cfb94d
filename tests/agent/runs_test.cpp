/*
 * Checks the shared bookkeeping around agent runs, and the masking of credentials in text. A run
 * is registered under an id; stops and user texts sent to that id reach it through the registry,
 * and are also offered to the browser through two callbacks. The input lease reads the same
 * registry to learn whether its last holder still runs. Time moves only when a test advances the
 * clock, so the limits are exact.
 */
#include "agent/progress.h"
#include "agent/state/input_lease.h"
#include "agent/state/registries.h"
#include "support/test_clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {

namespace {

using testing::ElementsAre;

TEST(RunRegistries, StopTheRunsThatAreAsked) {
    RunRegistries runs;
    std::vector<std::string> cancelled_in_browser;
    runs.connect(
        {.cancel = [&](std::string_view id) { cancelled_in_browser.emplace_back(id); }, .steer = {}});
    EXPECT_EQ(runs.cancel_all_runs(), 0u);
    // Nothing is registered yet, so this request reaches the browser callback alone and must not
    // stick to the run that takes the id next.
    runs.cancel_run("main");
    const auto main = runs.register_active_run("main");
    const auto copilot = runs.register_active_run("copilot");
    EXPECT_FALSE(main.stop_requested()) << "stopped by a request from before";
    EXPECT_THAT(runs.agent_active_runs(), ElementsAre("copilot", "main"));

    runs.cancel_run("main");
    EXPECT_TRUE(main.stop_requested());
    EXPECT_FALSE(copilot.stop_requested());
    EXPECT_EQ(runs.cancel_all_runs(), 2u);
    EXPECT_TRUE(copilot.stop_requested());
    // One entry each from the two cancel_run calls, then "copilot" and "main" from
    // cancel_all_runs, which counts and forwards a run even if it was stopped before.
    EXPECT_THAT(cancelled_in_browser, ElementsAre("main", "main", "copilot", "main"));

    runs.unregister_run("main");
    EXPECT_FALSE(runs.register_active_run("main").stop_requested());
}

TEST(RunRegistries, HandOnWhatTheUserAdds) {
    RunRegistries runs;
    std::string told_the_browser;
    runs.connect({.cancel = {}, .steer = [&](std::string_view id, std::string_view text) {
                      told_the_browser = text;
                      return id == "browsing";
                  }});
    // A text is accepted if the run is registered or the browser callback returns true; here
    // neither holds.
    EXPECT_FALSE(runs.agent_steer("main", "too early"));
    EXPECT_TRUE(runs.agent_steer("browsing", " look there "));
    EXPECT_EQ(told_the_browser, "look there");
    runs.register_active_run("main");
    EXPECT_FALSE(runs.agent_steer("main", " \n"));
    EXPECT_TRUE(runs.agent_steer("main", " first "));
    EXPECT_TRUE(runs.agent_steer("main", "second"));
    EXPECT_THAT(runs.take_user_updates("main"), ElementsAre("first", "second"));
    EXPECT_THAT(runs.take_user_updates("main"), ElementsAre());
    runs.agent_steer("main", "at the last moment");
    // Taking the last updates also closes the run to further texts, so a later steer returns false
    // instead of queueing something nobody would read. Registering the id again opens it with an
    // empty queue.
    EXPECT_THAT(runs.take_last_updates("main"), ElementsAre("at the last moment"));
    EXPECT_THAT(runs.take_last_updates("main"), ElementsAre());
    EXPECT_FALSE(runs.agent_steer("main", "too late"));
    runs.unregister_run("main");
    runs.register_active_run("main");
    EXPECT_THAT(runs.take_user_updates("main"), ElementsAre());
}

TEST(TheLeaseOfMouseAndKeyboard, GoesToOneRunAtATime) {
    TestClock clock;
    RunRegistries runs;
    InputLease lease(runs, clock);
    runs.register_active_run("main:1");
    EXPECT_EQ(lease.current_input_holder(), std::nullopt);
    {
        // The named hold keeps the lease until the block ends, however much time passes. From then
        // on the holder keeps a claim for 4 s: at 3999 ms others are refused, at 4000 ms it is
        // free.
        const auto hold = lease.try_acquire_input("main:1");
        clock.advance(60s);
        EXPECT_FALSE(lease.try_acquire_input("copilot")) << "taken from a run in the middle of its action";
        EXPECT_TRUE(lease.try_acquire_input("main:1"));
    }
    EXPECT_EQ(lease.current_input_holder(), "main:1");
    clock.advance(3999ms);
    EXPECT_FALSE(lease.try_acquire_input("copilot"));
    clock.advance(1ms);
    EXPECT_EQ(lease.current_input_holder(), std::nullopt);
    EXPECT_TRUE(lease.try_acquire_input("copilot"));
    // "copilot" was never registered as an active run, so its claim lapses without the 4 s wait.
    EXPECT_TRUE(lease.try_acquire_input("main:1")) << "its last holder has ended";
    lease.release("main:1");
    {
        // Both waits last until the block ends. The same request succeeds right after it with the
        // clock unmoved, so the waits alone caused the refusal.
        const InputLease::Waiting waiting(lease, "main:1"), browser_waits(lease, "browser:2");
        EXPECT_FALSE(lease.try_acquire_input("browser:1")) << "it has to stand back";
    }
    EXPECT_TRUE(lease.try_acquire_input("browser:1"));
}

TEST(Progress, MasksCredentials) {
    const std::string amazon = "AKIA" + std::string(16, 'X'), git = "ghp_" + std::string(36, 'a');
    // The first six characters stay readable. A key lacking its first letter, or one standing
    // where a URL has its scheme, is left as it is, while one before the @ of a URL is masked.
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},
        {"Größe 🙂 of sk-short", "Größe 🙂 of sk-short"},
        {"key " + amazon + " here", "key AKIAXX…[redacted] here"},
        {amazon.substr(1), amazon.substr(1)},
        {amazon + "," + git, "AKIAXX…[redacted],ghp_aa…[redacted]"},
        {"TOKEN=" + git, "TOKEN=ghp_aa…[redacted]"},
        {"\"token\":" + git, "\"token\":ghp_aa…[redacted]"},
        {"https://" + git + "@a.b", "https://ghp_aa…[redacted]@a.b"},
        {git + "://x", git + "://x"},
    };
    for (const auto& [text, masked] : cases)
        EXPECT_EQ(redact_secrets(text), masked);
}

} // namespace

} // namespace zizo
