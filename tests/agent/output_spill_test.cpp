/*
 * Checks how long output is shortened while the whole of it stays readable in a file.
 * cap_output_with_spill cuts out the middle, spill_large_output keeps the beginning, and
 * spill_large_reply shortens the long parts inside a JSON reply. Each names the file in what is
 * left.
 */
#include "agent/tools/output_spill.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

std::string repeated(std::string_view text, int times) {
    std::string all;
    while (times-- > 0)
        all += text;
    return all;
}

TEST(LongOutput, StaysWholeInAFileThatTheCutTextNames) {
    const TestHome home;
    // An ü takes two bytes in UTF-8, so this text has 6000 bytes and still fits: the limit counts
    // characters. The added x makes 3001.
    const std::string fits = repeated("ü", 3000), too_long = fits + "x";
    EXPECT_EQ(cap_output_with_spill("cmd", fits, 3000), fits);
    EXPECT_EQ(spill_large_output("mcp", fits, 3000), fits);

    const std::string capped = cap_output_with_spill("job-42: é and a long name of it", too_long, 3000);
    // A quarter of the limit is kept from the beginning, 750 characters, and 2250 from the end,
    // which leaves 1 of 3001 out.
    EXPECT_THAT(capped, StartsWith(repeated("ü", 750) + "\n…[1 chars omitted from the middle]…\nü"));
    const auto begin = capped.find("saved to ") + 9;
    const fs::path file = capped.substr(begin, capped.find(" - read_file it") - begin);
    // Only the plain letters and digits of the label go into the file name.
    EXPECT_THAT(file.filename().string(), StartsWith("job42andalongnameofit-"));
    EXPECT_EQ(read_file(file).value_or(""), too_long);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    EXPECT_THAT(spill_large_output("mcp", too_long, 3000),
                StartsWith(fits + "\n…\n[Full output: 3001 chars, saved to "));
}

// A folder with 9,000 photos, or a tool that nobody has thought of.
TEST(ALongReply, HasABoundAndAWayToTheRest) {
    const TestHome home;
    Json names = Json::array(), found = Json::array();
    for (int i = 0; i < 9000; ++i) {
        names.push_back("IMG_" + std::to_string(i) + "-summer-holidays.jpg");
        found.push_back({{"name", names.back()}, {"size", i}});
    }
    const std::string text = repeated("word ", 20'000);
    // The bulk sits in a list, in a nested list, in two texts side by side and in a text within a
    // list.
    for (const Json& reply : {Json{{"entries", names}, {"count", 9000}}, Json{{"result", {{"found", found}}}},
                              Json{{"stdout", text}, {"stderr", text}},
                              Json{{"pages", {{{"text", text}}, {{"text", "short"}}}}}}) {
        Json cut = reply;
        spill_large_reply("tool", cut);
        const std::string written = write_json(cut);
        EXPECT_LT(written.size(), 40'000u);
        EXPECT_GT(written.size(), 25'000u);
        const auto files = spilled_files_in(written);
        ASSERT_FALSE(files.empty()) << written.substr(0, 200);
        const std::string whole = read_file(files[0]).value_or("");
        EXPECT_TRUE(whole == text || whole.contains("IMG_8999-summer-holidays.jpg"));
    }
    Json usual = {{"entries", {"a.txt", "b.txt"}}, {"count", 2}};
    spill_large_reply("tool", usual);
    EXPECT_EQ(usual, (Json{{"entries", {"a.txt", "b.txt"}}, {"count", 2}}));
}

TEST(LongOutput, IsOnlyCutWhereNothingCanBeWritten) {
    TestHome home;
    home.set("TMPDIR", "/proc/nowhere");
    // With a limit of 4, one character stays in front and three at the end, and no file is named.
    EXPECT_EQ(cap_output_with_spill("cmd", "12345678", 4), "1\n…[4 chars omitted from the middle]…\n678");
    EXPECT_EQ(spill_large_output("cmd", "12345678", 4), "1234\n…[truncated, 8 chars total]");
}

} // namespace
} // namespace zizo
