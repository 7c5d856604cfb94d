/*
 * Checks how text is fitted to the program it goes into. The name of a program gives its kind, and
 * the kind, for a browser together with the title of the window, decides whether Markdown is
 * turned into plain text or left as it is. A separate check tells code from prose. Most cases are
 * rows of a table that runs through one parameterised test.
 */
#include "desktop/app_text.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// The bare name is expected: "mousepad" is an editor, but with its path in front it is like any
// unknown name and gives other.
TEST(AppKind, is_told_by_the_programs_name) {
    EXPECT_EQ(app_kind_for_exe("Code"), AppKind::editor);
    EXPECT_EQ(app_kind_for_exe("firefox-esr"), AppKind::browser);
    EXPECT_EQ(app_kind_for_exe("soffice.bin"), AppKind::office);
    EXPECT_EQ(app_kind_for_exe("mousepad"), AppKind::editor);
    EXPECT_EQ(app_kind_for_exe("gnome-terminal-server"), AppKind::terminal);
    EXPECT_EQ(app_kind_for_exe("/usr/bin/mousepad"), AppKind::other);
    EXPECT_EQ(word_for(app_kind_for_exe("anything")), "other");
}

// Leading spaces don't hide an import at the start of a line, while the same word inside a
// sentence doesn't make it code.
TEST(Code, is_recognised) {
    for (const char* code :
         {"const x = 1", "   import os\nprint()", "a => b", "if (x) {\n}", "list:\n    one", "#!/bin/sh"})
        EXPECT_TRUE(looks_like_code(code)) << code;
    for (const char* prose : {"Select a file", "", "An import is a good.", "Dear Ann,\nthank you."})
        EXPECT_FALSE(looks_like_code(prose)) << prose;
}

struct Case {
    const char *markdown, *plain; // null: goes in unchanged
};

class PlainText : public testing::TestWithParam<Case> {};

TEST_P(PlainText, reads_well_without_markdown) {
    // Kind and title are ones that allow the conversion, so the result depends on the text alone.
    // No value means that nothing had to change; a null can't be compared as a string, hence the
    // two branches.
    const auto text = format_text_for_app(GetParam().markdown, AppKind::other, "Letter");
    if (GetParam().plain)
        EXPECT_EQ(text, GetParam().plain);
    else
        EXPECT_EQ(text, std::nullopt);
}

// Lists and rules alone leave a text unchanged, but beside other markup a dash can become "•".
// Numbers are mended only where they repeat: 1, 1, 1 becomes 1, 2, 3 even across a blank line,
// while 24 and 31 before December stay. A link whose text is its own address is written once.
INSTANTIATE_TEST_SUITE_P(
    , PlainText,
    testing::Values(
        Case{"**Hi**", "Hi"}, Case{"**", nullptr}, Case{"- one\n- two", nullptr},
        Case{"nothing special", nullptr}, Case{"- one\n7. two", nullptr},
        Case{"# Title ##\n\n\n---\nText with `code` and ~~old~~ new",
             "Title\n\n\nText with code and old new"},
        Case{"**x**\n1. a\n2. b\n\n5. c\n  6. d", "x\n1. a\n2. b\n\n5. c\n  6. d"},
        Case{"**x**\n* a\n  * b\n\t\t* c", "x\n• a\n  • b\n      • c"},
        Case{"1. a\n  - b\n**c**", "1. a\n  • b\nc"}, Case{"  1. a\n  2. b\n**c**", "  1. a\n  2. b\nc"},
        Case{"| A | B |\n|---|:--:|\n| **1** | 2 |", "A | B\n1 | 2"},
        Case{"before\n```cpp\n**kept**\n\n- as it is\n```\nafter", "before\n**kept**\n\n- as it is\nafter"},
        Case{"```\nopen # end", "open # end"}, Case{"> said **loud**\n>\n> done", "“said loud”\n\n“done”"},
        Case{"[Site](https://a.example/x) ![a cat](cat.png)", "Site (https://a.example/x) a cat"},
        Case{"**b** [https://a.example](https://a.example)", "b https://a.example"},
        Case{"**b** 2*3*4 *word* (*in*) *no*pe snake_case_name _so_.",
             "b 2*3*4 word (in) *no*pe snake_case_name so."},
        Case{"**a**\r\n**b**\r", "a\nb\n"}, Case{"plain\r\nlines", nullptr},
        Case{"**x**\n| half a table", "x\n| half a table"}, Case{"**Ωραία** 🚀 *μέρα*", "Ωραία 🚀 μέρα"},
        // What people write in letters and orders.
        Case{"24. December\n31. December\n- J.", nullptr}, Case{"> quoted\n---\n1. one\n- two", nullptr},
        Case{"**Closed**\n24. December\n31. December\n\n- J.\n",
             "Closed\n24. December\n31. December\n\n- J.\n"},
        Case{"**Where**\n3. floor\n\n\n4) left\n\n", "Where\n3. floor\n\n\n4) left\n\n"},
        Case{"**Steps**\n1. a\n\n2. b\n\n3. c", "Steps\n1. a\n\n2. b\n\n3. c"},
        Case{"**Steps**\n1. a\n\n1. b\n   more\n1. c\n\nEnd\n1. d",
             "Steps\n1. a\n\n2. b\n   more\n3. c\n\nEnd\n1. d"},
        Case{"**a**\n\n---\n\nb", "a\n\nb"}));

// The browser appears twice with the same text, so only the title makes the difference: the GitHub
// page keeps the Markdown, "Mail" gets plain text.
TEST(Markdown, stays_where_it_is_at_home) {
    EXPECT_FALSE(format_text_for_app("# A\n**b**", AppKind::editor, ""));
    EXPECT_FALSE(format_text_for_app("# A\n**b**", AppKind::terminal, ""));
    EXPECT_FALSE(format_text_for_app("# A\n**b**", AppKind::browser, "Issue 5 · GitHub — Chromium"));
    EXPECT_TRUE(format_text_for_app("# A\n**b**", AppKind::browser, "Mail"));
}

} // namespace
} // namespace zizo
