#include "desktop/keyboard.h"
#include "support/eventually.h"
#include "support/pretended_desktop.h"
#include "support/pretended_focus.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

class KeyboardTest : public testing::Test {
protected:
    KeyboardTest() { windows_.windows = {{.id = 1, .title = "Letter", .program = "soffice.bin"}}; }

    Workers workers_;
    PretendedWindows windows_;
    PretendedClipboard clipboard_;
    PretendedFocus focus_;
    NotedInput input_;
    Keyboard keyboard_{input_, clipboard_, windows_, focus_, workers_};
    std::string last_pasted_;
};

TEST_F(KeyboardTest, presses_combinations) {
    EXPECT_TRUE(keyboard_.press_key_combo("Ctrl+Shift+T"));
    EXPECT_TRUE(keyboard_.press_key_combo("ctrl++"));
    EXPECT_EQ(input_.done, (std::vector<std::string>{"press 3 keys", "press 1 keys"}));
    EXPECT_EQ(keyboard_.press_key_combo(" + ").error().sentence, "empty key combo");

    input_.done.clear();
    const auto combos = split_key_combos("ctrl+a, ,ctrl+foo,delete");
    EXPECT_EQ(combos, (std::vector<std::string>{"ctrl+a", "ctrl+foo", "delete"}));
    EXPECT_EQ(keyboard_.press_keys(combos).error().sentence, "unknown key: foo");
    EXPECT_EQ(input_.done, std::vector<std::string>{"press 2 keys"});
}

TEST_F(KeyboardTest, gives_the_users_picture_back_after_the_last_of_several_pastes) {
    const ClipboardContent picture{std::nullopt, {{"image/png", "PNG"}}};
    ASSERT_TRUE(clipboard_.set_content(picture));
    std::vector<std::string> pasted;
    input_.pressed = [&] { pasted.push_back(*clipboard_.text()); };
    const std::vector<std::string> texts{"one", "two", "three", "four", "five", "six", "seven", "eight"};
    for (const std::string& text : texts)
        ASSERT_TRUE(keyboard_.paste_text(text));
    EXPECT_EQ(pasted, texts);
    EXPECT_TRUE(eventually([&] { return *clipboard_.content() == picture; }, 2s))
        << "and doesn't wait for each of them";
}

TEST_F(KeyboardTest, leaves_what_the_user_copies_after_a_paste) {
    ASSERT_TRUE(clipboard_.set_text("old"));
    ASSERT_TRUE(keyboard_.paste_text("pasted"));
    ASSERT_TRUE(clipboard_.set_text("new"));
    ASSERT_TRUE(keyboard_.paste_text("again"));
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "new"; }));
}

TEST_F(KeyboardTest, gives_the_users_copy_back_although_the_editor_copies_what_it_pastes) {
    ASSERT_TRUE(clipboard_.set_text("the user's"));
    input_.pressed = [&] { ASSERT_TRUE(clipboard_.set_text(*clipboard_.text())); };
    ASSERT_TRUE(keyboard_.paste_text("pasted"));
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "the user's"; }));
}

TEST_F(KeyboardTest, fails_when_nobody_takes_the_text) {
    ASSERT_TRUE(clipboard_.set_text("the user's"));
    clipboard_.is_read = false;
    const auto pasted = keyboard_.paste_or_type("one");
    ASSERT_FALSE(pasted);
    EXPECT_THAT(pasted.error().sentence, testing::StartsWith("Your app didn't take the text"));
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "the user's"; }));
    EXPECT_EQ(input_.done, std::vector<std::string>{"press 2 keys"});
}

TEST_F(KeyboardTest, does_not_pass_a_question_about_the_lines_for_a_paste) {
    windows_.windows = {{.id = 1, .program = "gnumeric", .process = 7},
                        {.id = 2, .program = "gnumeric", .process = 7},
                        {.id = 3, .program = "gedit", .process = 8}};
    const auto pastes_although_then_comes = [&](WindowId window) {
        EXPECT_TRUE(windows_.activate(1));
        input_.pressed = [&] { EXPECT_TRUE(windows_.activate(window)); };
        return keyboard_.paste_text("one\ntwo").has_value();
    };
    EXPECT_FALSE(pastes_although_then_comes(2));
    EXPECT_TRUE(pastes_although_then_comes(3));
}

// Its terminal may have the keyboard, where the usual keys for copying end what runs.
TEST_F(KeyboardTest, copies_by_no_key_in_an_editor_that_hangs) {
    const DesktopWindow editor{.program = "kate"};
    EXPECT_EQ(keyboard_.text_keys_of(editor).copy, "ctrl+c");
    focus_.control.hangs = true;
    EXPECT_EQ(keyboard_.text_keys_of(editor).copy, "");
}

// The program would paste what is there when it goes on.
TEST_F(KeyboardTest, leaves_its_text_to_a_program_that_hangs) {
    ASSERT_TRUE(clipboard_.set_text("the user's"));
    clipboard_.is_read = false;
    input_.program_hangs = true;
    EXPECT_EQ(keyboard_.paste_text("one").error().kind, FailureKind::timed_out);
    EXPECT_EQ(clipboard_.text(), "one");
    clipboard_.is_read = true;
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "the user's"; }));
}

TEST_F(KeyboardTest, types_only_a_single_line_where_the_clipboard_cannot_be_given_back) {
    clipboard_.owner_hangs = true;
    EXPECT_EQ(keyboard_.paste_or_type("one line").value(), Keyboard::Entered::by_keys);
    EXPECT_EQ(keyboard_.paste_or_type("Dear Ann,\nhello").error().sentence,
              "Clipboard unavailable: its owner hangs");
    EXPECT_EQ(input_.done, std::vector<std::string>{"type one line"});
}

TEST_F(KeyboardTest, pastes_into_each_program_in_its_own_way) {
    const auto keys_for = [&](const std::string& program) {
        input_.done.clear();
        windows_.windows[0].program = program;
        const auto pasted = keyboard_.paste_text("ls\033[201~\n");
        return pasted ? input_.done.front() + ": " + last_pasted_ : pasted.error().sentence;
    };
    input_.pressed = [&] { last_pasted_ = *clipboard_.text(); };
    EXPECT_EQ(keys_for("gnome-terminal-server"), "press 3 keys: ls[201~\n");
    EXPECT_EQ(keys_for("xterm"), "press 2 keys: ls[201~\n");
    EXPECT_THAT(keys_for("gvim"), testing::HasSubstr("takes keys for commands"));
}

} // namespace
} // namespace zizo
