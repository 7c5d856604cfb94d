#include "desktop/keyboard.h"
#include "support/eventually.h"
#include "support/pretended_desktop.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

class KeyboardTest : public testing::Test {
protected:
    KeyboardTest() { windows_.windows = {{.id = 1, .title = "Letter", .program = "soffice.bin"}}; }

    Workers workers_;
    PretendedWindows windows_;
    PretendedClipboard clipboard_;
    NotedInput input_;
    Keyboard keyboard_{input_, clipboard_, windows_, workers_};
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

TEST_F(KeyboardTest, gives_the_users_text_back_after_the_last_of_several_pastes) {
    ASSERT_TRUE(clipboard_.set_text("the user's"));
    std::vector<std::string> pasted;
    input_.pressed = [&] { pasted.push_back(*clipboard_.text()); };
    ASSERT_TRUE(keyboard_.paste_text("one"));
    ASSERT_TRUE(keyboard_.paste_text("two"));
    EXPECT_EQ(pasted, (std::vector<std::string>{"one", "two"}));
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "the user's"; }));
}

TEST_F(KeyboardTest, leaves_what_the_user_copies_after_a_paste) {
    ASSERT_TRUE(clipboard_.set_text("old"));
    ASSERT_TRUE(keyboard_.paste_text("pasted"));
    ASSERT_TRUE(clipboard_.set_text("new"));
    ASSERT_TRUE(keyboard_.paste_text("again"));
    EXPECT_TRUE(eventually([&] { return clipboard_.text() == "new"; }));
}

TEST_F(KeyboardTest, lets_a_busy_program_fetch_one_text_before_the_next) {
    clipboard_.is_read = false;
    ASSERT_TRUE(keyboard_.paste_text("one"));
    std::stop_source stop;
    const std::jthread user([&] {
        system_clock().sleep(100ms);
        stop.request_stop();
    });
    EXPECT_FALSE(keyboard_.paste_or_type("two", stop.get_token()));
    EXPECT_EQ(clipboard_.text(), "one");
    EXPECT_EQ(input_.done, std::vector<std::string>{"press 2 keys"});
}

TEST_F(KeyboardTest, says_why_it_cannot_paste) {
    clipboard_.broken = true;
    EXPECT_EQ(keyboard_.paste_text("text").error().sentence,
              "Clipboard unavailable: another program holds the clipboard");
    EXPECT_TRUE(input_.done.empty());
}

TEST_F(KeyboardTest, pastes_into_terminals_in_their_own_way) {
    windows_.windows[0].program = "gnome-terminal-server";
    ASSERT_TRUE(keyboard_.paste_text("ls"));
    windows_.windows[0].program = "xterm";
    ASSERT_TRUE(keyboard_.paste_text("ls"));
    EXPECT_EQ(input_.done, (std::vector<std::string>{"press 3 keys", "type ls"}));
}

} // namespace
} // namespace zizo
