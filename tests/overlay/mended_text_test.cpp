/*
 * Checks how a mended text is set against the old one. mended_lines pairs old and new pieces so
 * that just the changed ones need to be shown, and place_in_mended carries the writing place over
 * into the new text.
 */
#include "base/text.h"
#include "overlay/mended_text.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

struct Mending {
    std::string_view text, mended;
    std::vector<std::pair<std::string_view, std::string_view>> changes; // all other lines stay
};

class MendedLines : public testing::TestWithParam<Mending> {};

TEST_P(MendedLines, LeaveOutWhatHasNotChanged) {
    const auto& [text, mended, changes] = GetParam();
    std::vector<std::pair<std::string_view, std::string_view>> found;
    for (const MendedPart& part : mended_lines(text, mended))
        if (part.differs()) found.emplace_back(part.old, part.mended);
    EXPECT_EQ(found, changes);
}

// Added or removed lines are paired with a neighbour, so no change here has an empty side:
// "Thanks!" before "Fine." gives "Fine." and "Thanks!\nFine.".
INSTANTIATE_TEST_SUITE_P(
    , MendedLines,
    testing::Values(Mending{"Hi,\nteh end.\n\nAnn", "Hi,\nthe end.\n\nAnn", {{"teh end.", "the end."}}},
                    Mending{"Teh end\n\nAnn", "A new beginning\n\nAnn", {{"Teh end", "A new beginning"}}},
                    Mending{"Teh end.\n\nAnn\n\nTom wrote:\nI dont know.",
                            "The end.\nThanks!\n\nAnn\n\nTom wrote:\nI don't know.",
                            {{"Teh end.", "The end.\nThanks!"}, {"I dont know.", "I don't know."}}},
                    Mending{"Hi,\nFine.", "Hi,\nFine.\n\nAnn", {{"Fine.", "Fine.\n\nAnn"}}},
                    Mending{"Hi,\n\nFine.", "Hi,\n\nThanks!\nFine.", {{"Fine.", "Thanks!\nFine."}}},
                    Mending{"One.\nTwo.\nThree.", "One.\nThree.", {{"One.\nTwo.", "One."}}}));

TEST(MendedText, KeepsThePlaceWhereOneWrites) {
    struct Case {
        std::string_view before, behind, mended; // with the place in it
    };
    for (const auto& [before, behind, mended] :
         {Case{"I recieved it.", "\n\nAnn", "I received it.|\n\nAnn"},
          Case{"I dont", " know teh end", "I don't| know the end"},
          Case{"Its 🎉 fine.", "", "It's 🎉 fine.\nThanks!|"}, Case{"Fine.", "\n", "It is fine.\nThanks!|\n"},
          Case{"", "teh end", "|the end"}}) {
        const std::size_t place = mended.find('|');
        std::string whole(mended);
        whole.erase(place, 1);
        // find gives a place in bytes, so the expected one is counted in characters too; the emoji
        // takes four bytes in UTF-8.
        EXPECT_EQ(place_in_mended(count_characters(before), std::string(before) + std::string(behind), whole),
                  count_characters(mended.substr(0, place)))
            << mended;
    }
}

} // namespace
} // namespace zizo
