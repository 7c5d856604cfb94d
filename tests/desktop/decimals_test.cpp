/*
 * Builds a German locale in a folder of its own and checks which copied texts get a note that
 * their decimals are written otherwise in the user's language.
 */
#include "base/process.h"
#include "desktop/decimals.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

TEST(Decimals, are_told_where_a_whole_cell_is_one_that_the_users_language_writes_otherwise) {
    TestHome user;
    const auto german = user / "de_DE.UTF-8";
    ASSERT_TRUE(run_process({{"localedef", "-i", "de_DE", "-f", "UTF-8", german}})->succeeded());
    user.set("LOCPATH", user.path().c_str());
    user.set("LC_ALL", "de_DE.UTF-8");
    const std::pair<const char*, const char*> cases[] = {
        {"2.4", "2,4"},           {"Tea\t-3.50\nMilk\t1,20\n", "-3,50"},
        {"Tea\t3,50\n", nullptr}, {"Version 2.4", nullptr},
        {"2.4 litres", nullptr},  {"2.4.1", nullptr},
        {"24", nullptr},
    };
    for (const auto& [text, advice] : cases) {
        const auto note = note_on_decimals(text);
        EXPECT_EQ(note.has_value(), advice != nullptr) << text;
        // Each string contains the empty one, so where no advice is expected the line above alone
        // decides.
        EXPECT_THAT(note.value_or(""), testing::HasSubstr(advice ? advice : ""));
    }
    // In this locale a point is the decimal sign, so "2.4" needs no note.
    user.set("LC_ALL", "C.UTF-8");
    EXPECT_FALSE(note_on_decimals("2.4"));
}

} // namespace
} // namespace zizo
