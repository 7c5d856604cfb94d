/*
 * Checks that a long text reaches real editors unchanged while a Chinese input method is active.
 * Each case starts an input method and then an editor that uses it, waits until the editor takes
 * keys, types, and reads the document back through the clipboard. The steps build on the selection
 * that the previous one has left.
 */
#include "support/chinese_input.h"
#include "support/hands.h"

namespace zizo {
namespace {

struct Editor {
    std::string name;
    ChineseInput::Method method;
    std::string title;
    // The keys that open it; if empty, the test stays in the first document.
    std::string new_document; // in the same window
};

class ALetter : public testing::TestWithParam<Editor> {};

// It is long, so it doesn't go there key by key. The user writes Chinese.
TEST_P(ALetter, arrives_as_it_is) {
    const AccessibleDesktop desktop;
    const TestFolder folder;
    const auto& [name, method, title, new_document] = GetParam();
    // Has to run before the editor starts, which connects to it.
    const ChineseInput chinese(method);
    // Using env sets the variables for the editor alone and not for the test.
    std::vector<std::string> start{
        "env", method == ChineseInput::Method::ibus ? "GTK_IM_MODULE=ibus" : "GTK_IM_MODULE=fcitx",
        "XDG_DATA_HOME=" + folder.path().string()};
    const std::string page = folder / "page.html";
    ASSERT_TRUE(create_file(page, "<title>Firefox</title><textarea autofocus rows=30 cols=90></textarea>"));
    std::ranges::copy(title == "Writer"    ? office_with(folder, "--writer")
                      : title == "Firefox" ? firefox_with(folder, {"file://" + page})
                                           : std::vector<std::string>{"gnome-text-editor", "--standalone"},
                      std::back_inserter(start));
    Hands hands;
    const OpenProgram editor(start, title);
    // Reads the document by copying it. This leaves the whole text selected, so whatever is typed
    // next replaces it.
    const auto content = [&] {
        EXPECT_TRUE(hands.keyboard.press_key_combo("ctrl+a"));
        EXPECT_TRUE(hands.keyboard.press_key_combo("ctrl+c"));
        return hands.clipboard->text().value_or("");
    };
    // Each attempt types over the selected text of the one before, so the letters don't pile up.
    ASSERT_TRUE(eventually([&] { // it shows its window before it takes keys
        EXPECT_TRUE(hands.keyboard.type_unicode_text("A"));
        return content().ends_with("A");
    }));
    EXPECT_TRUE(new_document.empty() || hands.keyboard.press_key_combo(new_document));
    // Replaces the A from above, or begins the new document. With B selected, the letter has to
    // replace just that, so A remains in front of it.
    ASSERT_TRUE(hands.keyboard.type_unicode_text("AB"));
    ASSERT_TRUE(hands.keyboard.press_key_combo("shift+left"));
    std::string letter;
    // The size counts bytes, and the text mixes umlauts, Chinese, emoji and empty lines.
    while (letter.size() < 600)
        letter += "The quick brown fox, Größe, 你好 🚀 ❤️.\n\n";
    ASSERT_TRUE(hands.keyboard.type_unicode_text(letter + "Yours"));
    // A short text right after the long one must not overtake it.
    ASSERT_TRUE(hands.keyboard.type_unicode_text("!"));
    std::string arrived;
    EXPECT_TRUE(eventually([&] { return (arrived = content()) == "A" + letter + "Yours!"; })) << arrived;
}

INSTANTIATE_TEST_SUITE_P(
    , ALetter,
    testing::Values(Editor{"in_Writer_past_fcitx5", ChineseInput::Method::fcitx5, "Writer", ""},
                    Editor{"in_Writer_past_ibus", ChineseInput::Method::ibus, "Writer", ""},
                    Editor{"in_Firefox_past_ibus", ChineseInput::Method::ibus, "Firefox", ""},
                    Editor{"in_a_second_tab_of_GTK_4_past_fcitx5", ChineseInput::Method::fcitx5,
                           "Text Editor", "ctrl+t"}),
    [](const auto& info) { return info.param.name; });

} // namespace
} // namespace zizo
