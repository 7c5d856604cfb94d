/*
 * Puts texts and a URI list on a pretended clipboard and checks what the model is told about them,
 * and which file paths are read from the list.
 */
#include "desktop/clipboard_text.h"
#include "support/pretended_desktop.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(ClipboardText, is_told_to_the_model) {
    PretendedClipboard clipboard;
    const std::string nothing = "The clipboard is empty (or holds an image/files, not text).";
    EXPECT_EQ(clipboard_text_for_model(clipboard), nothing);
    EXPECT_EQ(copy_for_model(clipboard, "   "), "Copied 3 characters to the clipboard.");
    EXPECT_EQ(clipboard_text_for_model(clipboard), nothing);
    // The é takes two bytes in UTF-8, so the text has 6 bytes; the 5 shows that characters are
    // counted.
    EXPECT_EQ(copy_for_model(clipboard, "Zoé!\n"), "Copied 5 characters to the clipboard.");
    EXPECT_EQ(clipboard_text_for_model(clipboard), "Zoé!\n");

    ASSERT_TRUE(copy_for_model(clipboard, std::string(25000, 'a')));
    EXPECT_EQ(clipboard_text_for_model(clipboard),
              std::string(20000, 'a') + "\n…[truncated, 25000 chars total]");
    clipboard.broken = true;
    EXPECT_EQ(copy_for_model(clipboard, "a").error().sentence,
              "clipboard error: another program holds the clipboard");
}

TEST(ClipboardText, NamesTheFilesThatWereCopied) {
    PretendedClipboard clipboard;
    EXPECT_TRUE(copied_files(clipboard).empty());
    using namespace std::string_literals;
    // The web address is dropped, "%20" becomes a space and the host "desk" is cut off. The s
    // after the literal keeps its closing zero byte, at which a plain C string would end.
    ASSERT_TRUE(clipboard.set_content(
        {{},
         {{"text/uri-list",
           "file:///home/ann/my%20cat.jpg\r\nhttps://a.example/c\r\nfile://desk/b.png\0"s}}}));
    EXPECT_EQ(copied_files(clipboard), (std::vector<std::string>{"/home/ann/my cat.jpg", "/b.png"}));
}

} // namespace
} // namespace zizo
