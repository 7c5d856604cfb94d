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
    const std::string fits = repeated("ü", 3000), too_long = fits + "x";
    EXPECT_EQ(cap_output_with_spill("cmd", fits, 3000), fits);
    EXPECT_EQ(spill_large_output("mcp", fits, 3000), fits);

    const std::string capped = cap_output_with_spill("job-42: é and a long name of it", too_long, 3000);
    EXPECT_THAT(capped, StartsWith(repeated("ü", 750) + "\n…[1 chars omitted from the middle]…\nü"));
    const auto begin = capped.find("saved to ") + 9;
    const fs::path file = capped.substr(begin, capped.find(" - read_file it") - begin);
    EXPECT_THAT(file.filename().string(), StartsWith("job42andalongnameofit-"));
    EXPECT_EQ(read_file(file).value_or(""), too_long);
    EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write);

    EXPECT_THAT(spill_large_output("mcp", too_long, 3000),
                StartsWith(fits + "\n…\n[Full output: 3001 chars, saved to "));
}

TEST(LongOutput, IsOnlyCutWhereNothingCanBeWritten) {
    TestHome home;
    home.set("TMPDIR", "/proc/nowhere");
    EXPECT_EQ(cap_output_with_spill("cmd", "12345678", 4), "1\n…[4 chars omitted from the middle]…\n678");
    EXPECT_EQ(spill_large_output("cmd", "12345678", 4), "1234\n…[truncated, 8 chars total]");
}

} // namespace
} // namespace zizo
