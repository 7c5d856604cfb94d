/*
 * Checks how usage events are gathered into batches, stripped of free text, tied to a session and
 * held back while sharing is off. The tests queue events, which go through a scripted backend, and
 * then read the request bodies it has recorded. Time passes only when a test advances the clock,
 * so waits and session limits need no real delay.
 */
#include "backend/usage_events.h"
#include "base/files.h"
#include "settings/window_preferences.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

class UsageStatistics : public testing::Test {
protected:
    UsageStatistics() { backend.on("POST /api/analytics/collect", ""); }
    // This body runs before any member is destroyed, so the workers finish while the objects they
    // use still exist.
    ~UsageStatistics() override { workers.finish(10s); }

    void record(int count) {
        for (int i = 0; i < count; ++i)
            events.analytics_queue_event("event", {{"n", i}});
    }
    // Lets time pass whenever events wait for others, until so many batches are there.
    std::vector<Json> batches(std::size_t expected) {
        EXPECT_TRUE(eventually([&] {
            // Advancing before somebody sleeps would be lost: the wait would then start from the
            // later time.
            if (clock.sleepers() > 0) clock.advance(4s);
            return backend.requests().size() >= expected;
        }));
        std::vector<Json> batches;
        for (const ServedRequest& request : backend.requests())
            batches.push_back(parse_json(request.body).value());
        return batches;
    }
    void share(bool allowed) {
        ASSERT_TRUE(
            preferences.change_window_prefs([&](WindowPrefs& prefs) { prefs.share_usage_stats = allowed; }));
    }

    ScriptedBackend backend;
    RecordedEvents pages;
    RecordedWindows windows;
    WindowPreferences preferences{backend.folder(), pages, windows};
    TestClock clock;
    Workers workers;
    // Comes last because it is built from the members above.
    UsageEvents events{backend.client, preferences, workers, "0.2.26", backend.folder(), clock};
};

TEST_F(UsageStatistics, GoOutTogetherWithoutAnythingThatTheUserWrote) {
    events.analytics_queue_event("opened", {{"word", "main"},
                                            {"text", "two words"},
                                            {"long", std::string(65, 'x')},
                                            {"list", Json::array({1})},
                                            {"none", nullptr},
                                            {"share", 0.5},
                                            {"on", true}});
    // With the event above this makes 45: 40 in the first two batches and 5 in the third.
    record(44);
    const auto sent = batches(3);
    ASSERT_EQ(sent.size(), 3u);
    // The text with a blank, the one of 65 characters, the list and the null are gone, and the
    // keys are sorted.
    EXPECT_EQ(write_json(sent[0]["events"][0]),
              R"({"name":"opened","params":{"on":true,"share":0.5,"word":"main"}})");
    EXPECT_EQ(sent[0]["events"].size() + sent[1]["events"].size(), 40u);
    EXPECT_EQ(sent[2]["events"].size(), 5u);
    EXPECT_EQ(sent[0]["platform"], "linux-x86_64");
    EXPECT_EQ(sent[0]["clientId"], read_file(backend.folder() / "analytics_id").value());
    EXPECT_EQ(backend.last_request().header("authorization"), std::nullopt);
}

TEST_F(UsageStatistics, KeepTheNewestAndBeginASessionAfterAQuietHalfHour) {
    record(250);
    const auto first = batches(10);
    // The events are numbered 0 to 249, so a first one of 50 means that the oldest 50 were dropped
    // and 200 kept.
    EXPECT_EQ(first[0]["events"][0]["params"]["n"], 50);
    clock.advance(1796s); // 1800 since the last event
    record(1);
    const auto second = batches(11);
    EXPECT_EQ(second[10]["sessionId"], first[0]["sessionId"]);
    clock.advance(1801s);
    record(1);
    EXPECT_NE(batches(12)[11]["sessionId"], first[0]["sessionId"]);
}

TEST_F(UsageStatistics, StayHereWhenTheUserDoesNotShareThem) {
    share(false);
    record(1);
    EXPECT_EQ(clock.sleepers(), 0u);
    share(true);
    record(1);
    share(false);
    // The event must already be waiting when the clock moves, as this shows that the preference
    // also counts after the wait.
    ASSERT_TRUE(eventually([&] { return clock.sleepers() == 1; }));
    clock.advance(4s);
    ASSERT_TRUE(eventually([&] { return clock.sleepers() == 0; }));
    workers.finish(10s);
    EXPECT_TRUE(backend.requests().empty());
}

} // namespace
} // namespace zizo
