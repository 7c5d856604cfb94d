/*
 * Checks what described finds out about a clipboard content from its plain text and its other
 * forms. One flag tells that the copy holds things which its letters don't carry, such as mentions
 * or links. The other tells that paragraphs are visible in the HTML but have run together in the
 * plain text.
 */
#include "overlay/copied_text.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

ClipboardContent page(std::string text, std::string html) {
    return {std::move(text), {{"text/html", std::move(html)}}};
}

TEST(ACopiedText, HasThingsWhereAPartOfALineMeansMoreThanItsLetters) {
    // Both hold "Press" with two bytes per letter behind four leading bytes. The second has
    // U+FFFC, the object replacement character, between r and e, which makes 16 bytes instead of
    // 14. Its literal is split there because the e would otherwise be read as a further hex digit
    // of \xFF.
    const std::string as_letters("\0\0\0\x1cP\0r\0e\0s\0s\0", 14), with_object("\0\0\0\x1cP\0r\0\xFC\xFF"
                                                                               "e\0s\0s\0",
                                                                               16);
    // Mentions, items and links count as things, while ids, classes and styling don't, nor does
    // "data-id" inside the value of a title. The bytes FC FF count in a text form but not in an
    // image, and the character counts in the plain text too.
    for (
        const auto& [copy, has_things] : std::initializer_list<std::pair<ClipboardContent, bool>>{
            {page("Hi @Tom, teh",
                  R"(<p>Hi <span class="m" data-type="mention" data-id="4">@Tom</span>, teh</p>)"),
             true},
            {page("@Tom: teh", R"(<span itemscope itemid="0">@Tom</span>: teh)"), true},
            {page("Hi Tom", R"(Hi <a href="mailto:tom@example.org">Tom</a>)"), true},
            {page("Teh end",
                  R"(<!--StartFragment--><p id="x">Teh <b class="y"><i title="a data-id">end</i></b></p>)"),
             false},
            {page(
                 "Teh end\nIt",
                 R"(<div data-block="true"><span data-text-of-editor="true">Teh </span><strong data-text-of-editor="true">end)"
                 R"(</strong><span data-zero="1">&nbsp;</span></div><div data-block="true"><span>It</span></div>)"),
             false},
            {{"Press", {{"application/x-units", with_object}}}, true},
            {{"Press", {{"application/x-units", as_letters}, {"image/x-any", "\xFC\xFF"}}}, false},
            {{"Pr\uFFFCess", {}}, true}})
        EXPECT_EQ(described(copy).has_things, has_things) << copy.other_forms.begin()->second;
}

// As LibreOffice copies them, whose text has the signs before the items.
TEST(ACopiedText, HasMoreThanLettersInSeveralItemsOfADocumentsList) {
    ClipboardContent items = page("\u2022 teh tea\n\u2022 milk", "<ul><li>teh tea</li><li>milk</li></ul>"),
                     item = page("teh tea", "<ul><li>teh tea</li></ul>");
    EXPECT_FALSE(described(items).has_things) << "in a page, where each is mended by itself";
    // RTF beside the HTML changes the answer for two items but not for one.
    for (ClipboardContent* copy : {&items, &item})
        copy->other_forms["text/rtf"] = R"({\rtf1 })";
    EXPECT_TRUE(described(items).has_things);
    EXPECT_FALSE(described(item).has_things);
}

TEST(ACopiedText, HasLostItsParagraphsWhereOnlyItsHtmlTellsThem) {
    // A loss needs a plain text that runs on in one line. Where that text has its own breaks, or
    // the HTML adds just an empty paragraph or a title in its head, nothing is lost.
    for (const auto& [copy, has_lost] : std::initializer_list<std::pair<ClipboardContent, bool>>{
             {page("One. Two.", "<p>One.</p> <p class='x'><b>Two.</b></p>"), true},
             {page("One. Two.", "<div>One.</div><div>Two.</div>"), true},
             {page("One. Two.", "<html><body><span style='color: red'>One.\nTwo.</span></body></html>"),
              true},
             {page("One. Two.", "<span style='white-space: normal'>One.\nTwo.</span>"), false},
             {page("One. Two.", "<p>One.\nTwo.</p><p><br></p>"), false},
             {page("One.",
                   "<!DOCTYPE html>\n<html><head><title>Letter</title><style type='a'>p, li { margin: 0 "
                   "}</style></head><body>\n"
                   "<p><!--StartFragment-->One.<!--EndFragment--></p></body></html>"),
              false},
             {page("One.\n\nTwo.", "<p>One.</p><p>Two.</p>"), false}})
        EXPECT_EQ(described(copy).has_lost_paragraphs, has_lost) << copy.other_forms.at("text/html");
}

} // namespace
} // namespace zizo
