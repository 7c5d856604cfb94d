#include "base/files.h"
#include "meeting/saved_sessions.h"
#include "meeting/transcript.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

class SavedCalls : public testing::Test {
protected:
    TestFolder folder;
    SavedSessions saved{folder.path()};
};

TEST_F(SavedCalls, HaveIdsThatLeadNowhereElse) {
    for (const std::string& id :
         {std::string(), std::string(65, 'a'), std::string("../x"), std::string("é")}) {
        EXPECT_EQ(saved.write_session_file(id, 1).error().sentence, "Invalid session id.");
        EXPECT_EQ(saved.read_session_file("", id).error().sentence, "Invalid session id.");
        EXPECT_EQ(saved.session_delete_file("", id).error().sentence, "Invalid session id.");
    }
    EXPECT_TRUE(saved.session_delete_file("", std::string(64, '-')));
}

TEST_F(SavedCalls, ArePrivateAndNeverReplacedByOneThatIsTooLarge) {
    ASSERT_TRUE(saved.write_session_file("a", std::string(8 * 1024 * 1024 - 2, 'x')));
    EXPECT_EQ(saved.write_session_file("a", std::string(8 * 1024 * 1024 - 1, 'y')).error().sentence,
              "This session is too large to save.");
    EXPECT_EQ(read_file(folder / "sessions/a.json", 2), "\"x");
    EXPECT_EQ(fs::status(folder / "sessions/a.json").permissions(), fs::perms(0600));
}

TEST_F(SavedCalls, AreListedNewestFirstWhateverTheyHold) {
    ASSERT_TRUE(saved.write_session_file("list", Json::array()));
    ASSERT_TRUE(saved.write_session_file("early", {{"id", "early"}, {"updated_ms", 5}}));
    ASSERT_TRUE(saved.write_session_file("late", Json::parse(R"({"id":"late","updated_ms":9,"ended":false,
        "transcript":[{"speaker":"me","text":"Hi"},{"speaker":"them","text":"Hello"}]})")));
    ASSERT_TRUE(create_file(folder / "sessions/broken.json", "{"));
    const Json list = saved.session_list("").value();
    ASSERT_EQ(list.size(), 3u);
    EXPECT_EQ(write_json(list[0]), R"({"answers":0,"ended":false,"id":"late","lines":2,"mode":"",)"
                                   R"("preview":"Hello","started_ms":null,"title":"","updated_ms":9})");
    EXPECT_EQ(list[1]["id"], "early");
    EXPECT_EQ(list[2]["ended"], true);
}

TEST_F(SavedCalls, AreTheNewestThreeHundred) {
    const auto file = [&](int age) { return folder / "sessions" / (std::to_string(age) + ".json"); };
    ASSERT_TRUE(create_file(folder / "sessions/other.JSON"));
    for (int age = 1; age <= 300; ++age) {
        ASSERT_TRUE(replace_file(file(age), "{}", Access::as_it_was, SafeFrom::crashes));
        fs::last_write_time(file(age), fs::file_time_type::clock::now() - std::chrono::hours(age));
    }
    ASSERT_TRUE(saved.write_session_file("new", Json::object()));
    EXPECT_EQ(saved.session_list("")->size(), 300u);
    EXPECT_FALSE(is_there(file(300)));
    EXPECT_TRUE(is_there(folder / "sessions/other.JSON"));
}

TEST_F(SavedCalls, AreThereForWhoMadeThem) {
    ASSERT_TRUE(saved.write_session_file("old", {{"id", "old"}}));
    ASSERT_TRUE(saved.write_session_file("hers", {{"id", "hers"}, {"user", "ann"}}));
    EXPECT_EQ(saved.session_list("ann")->size(), 2u);
    EXPECT_EQ(saved.session_list("ben")->size(), 1u);
    EXPECT_FALSE(saved.read_session_file("ben", "hers"));
    ASSERT_TRUE(saved.session_delete_file("ben", "hers"));
    for (int call = 0; call < 301; ++call) {
        const std::string id = "his-" + std::to_string(call);
        ASSERT_TRUE(saved.write_session_file(id, {{"id", id}, {"user", "ben"}}));
    }
    EXPECT_EQ(saved.session_list("ben")->size(), 301u);
    EXPECT_TRUE(saved.read_session_file("ann", "hers"));
}

TEST(ATranscript, GivesItsNewestLinesAndATitle) {
    std::vector<TranscriptEntry> lines = {{1, "them", "hel\nlo"}, {2, "me", "ok"}};
    EXPECT_EQ(transcript_tail_text(lines, 20), "THEM: hel lo\nME: ok");
    EXPECT_EQ(transcript_tail_text(lines, 19), "[… earlier transcript omitted]\nME: ok");
    EXPECT_EQ(transcript_tail_text(std::span(lines).first(1), 1), "THEM: hel lo");

    EXPECT_THAT(session_title(lines, 1773576000000), testing::StartsWith("Call · Mar 1"));
    EXPECT_EQ(session_title(lines, INT64_MAX), "Call");
    lines.push_back({3, "them", std::string(55, 'x') + " and more"});
    EXPECT_EQ(session_title(lines, 0), std::string(55, 'x') + "…");
}

} // namespace
} // namespace zizo
