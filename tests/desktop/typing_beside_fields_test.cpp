/*
 * Checks that typed text arrives whole, or that typing ends with an error, in programs where keys
 * do something other than fill a field. Each test starts the same program in a mode given by its
 * argument and reads from its window title what has arrived.
 */
#include "support/accessible_desktop.h"
#include "support/hands.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

// Where keys press buttons, or the first one leads the keyboard to another control.
class BesideFields : public testing::TestWithParam<const char*> {};

TEST_P(BesideFields, a_text_arrives_whole) {
    const AccessibleDesktop desktop;
    Hands hands;
    const OpenProgram program({TEST_CALCULATOR, GetParam()}, "Typed:");
    // The text and the single keys go different ways but must join without a gap: 122+11 and 1221
    // give 122+111221. The repeated digits would reveal a lost or doubled key.
    ASSERT_TRUE(hands.keyboard.type_unicode_text("122+11"));
    ASSERT_TRUE(hands.keyboard.press_keys(split_key_combos("1, 2, 2, 1")));
    EXPECT_TRUE(eventually([&] { return program.title() == "Typed: 122+111221"; })) << program.title();
}

INSTANTIATE_TEST_SUITE_P(, BesideFields, testing::Values("calculator", "drawing"),
                         [](const auto& info) { return info.param; });

TEST(Typing, ends_where_a_letter_has_opened_a_window) {
    const AccessibleDesktop desktop;
    Hands hands;
    const OpenProgram program({TEST_CALCULATOR, "list"}, "Typed:");
    const auto typed = hands.keyboard.type_unicode_text("anna");
    // Typing must not go on into the new window, so it fails, and the error says how far it came.
    ASSERT_FALSE(typed);
    EXPECT_THAT(typed.error().sentence, testing::StartsWith("a key has opened another window after "));
}

// As where it lists the files to open.
TEST(Typing, arrives_whole_in_a_dialog_of_an_editor) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    Hands hands;
    // The copy runs under the name of an editor, so that it is treated as one.
    fs::copy_file(TEST_CALCULATOR, folder / "gedit");
    const OpenProgram program({(folder / "gedit").string(), "dialog"}, "Typed:");
    ASSERT_TRUE(hands.keyboard.type_unicode_text("/home/ann"));
    EXPECT_TRUE(eventually([&] { return program.title() == "Typed: /home/ann"; })) << program.title();
}

} // namespace
} // namespace zizo
