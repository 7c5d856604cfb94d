/*
 * Feeds ends_with_line_end the plain text and the HTML of one copy and checks when the copy counts
 * as ending in a line end.
 */
#include "overlay/writer_letter.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// As LibreOffice copies them.
TEST(ACopiedLetter, EndsWithALineEndWhereNothingIsInItsLastParagraph) {
    struct Case {
        std::string text, html;
        bool ends = false;
    };
    // The plain text alone cannot decide: "  2. " has no newline, yet its empty list item gives
    // true.
    for (const auto& [text, html, ends] :
         {Case{"Teh sea.\n", "<body><p>\nTeh sea.</p>\n<h1 class=\"western\"></h1>\n</body>", true},
          Case{"Teh sea.", "<body><p>\nTeh sea.</p>\n</body>", false},
          Case{"One\n", "<body><p>\nOne<br/>\n<br/>\n\n</p>\n</body>", true},
          Case{"  1. teh tent\n  2. ", "<ol><li><p>teh tent</p>\n\t<li><p></p>\n</ol>", true},
          Case{"teh tent", "<ol><li><p>teh tent</p>\n</ol>", false},
          Case{"1\t", "<table><tr><td><p>1</p></td><td><p><br/></p></td></tr></table>", false}})
        EXPECT_EQ(ends_with_line_end({text, {{"text/html", html}}}), ends) << html;
}

} // namespace
} // namespace zizo
