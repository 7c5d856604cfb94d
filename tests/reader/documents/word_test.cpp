#include "reader/document_text.h"
#include "reader/documents/office_files.h"
#include "reader/office/word_output.h"
#include "support/test_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class AWordDocument : public testing::Test {
protected:
    // A document with this body, and other parts.
    DocxPreview preview(std::string_view body, std::vector<ZipContent> parts = {}) {
        parts.push_back(
            {"word/document.xml", fmt::format("<w:document><w:body>{}</w:body></w:document>", body)});
        return doc_read_docx_worker(write_package(folder / "a.docx", parts)).value();
    }
    std::string html(std::string_view body, const std::vector<ZipContent>& parts = {}) {
        return preview(body, parts).html;
    }
    std::string text(std::string_view body, const std::vector<ZipContent>& parts = {}) {
        preview(body, parts);
        const auto package = open_office_zip(folder / "a.docx");
        return docx_blocks_to_text(*docx_parse(*package, Pictures::left_out));
    }
    TestFolder folder;
};

std::string run(std::string_view text, std::string_view format = "") {
    return fmt::format("<w:r><w:rPr>{}</w:rPr><w:t>{}</w:t></w:r>", format, text);
}
std::string paragraph(std::string_view text, std::string_view properties = "") {
    return fmt::format("<w:p><w:pPr>{}</w:pPr>{}</w:p>", properties, run(text));
}
std::string item(std::string_view text, std::string_view number, std::string_view level = "0") {
    return paragraph(
        text, fmt::format("<w:numPr><w:ilvl w:val=\"{}\"/><w:numId w:val=\"{}\"/></w:numPr>", level, number));
}
std::string table(std::string_view rows) { return fmt::format("<w:tbl>{}</w:tbl>", rows); }
std::string cell(std::string_view content) { return fmt::format("<w:tc>{}</w:tc>", content); }

const ZipContent numbering = {
    "word/numbering.xml", "<w:numbering><w:abstractNum w:abstractNumId='2'><w:lvl w:ilvl='0'><w:numFmt "
                          "w:val='bullet'/></w:lvl><w:lvl w:ilvl='1'><w:numFmt w:val='decimal'/></w:lvl>"
                          "</w:abstractNum><w:abstractNum w:abstractNumId='3'><w:lvl w:ilvl='0'><w:numFmt "
                          "w:val='decimal'/></w:lvl></w:abstractNum><w:num w:numId='5'><w:abstractNumId "
                          "w:val='2'/></w:num><w:num w:numId='6'><w:abstractNumId w:val='3'/></w:num>"
                          "</w:numbering>"};

TEST_F(AWordDocument, IsWhatThePackageCallsItsDocument) {
    const std::string path = write_package(
        folder / "a.docx",
        {{"_rels/.rels",
          relationships("<Relationship Id='a' Type='x/officeDocument' Target='word/letter.xml'/>")},
         {"word/letter.xml", "<w:document><w:body>" + paragraph("Dear Sir") + "</w:body></w:document>"}});
    EXPECT_EQ(doc_read_docx_worker(path).value().html, "<p>Dear Sir</p>");
}

TEST_F(AWordDocument, IsReadWithItsLetterheadAndNotes) {
    const auto part = [](std::string_view name, std::string_view text) {
        return ZipContent{fmt::format("word/{}.xml", name), fmt::format("<w:x>{}</w:x>", paragraph(text))};
    };
    const std::string path = write_package(
        folder / "a.docx",
        {part("document", "We charge 900 euros."),
         part("header1", "Invoice 117"),
         part("header2", "Invoice 117"),
         part("footer1", "IBAN DE02"),
         part("footnotes", "Less 2 %"),
         part("comments", "Too much?"),
         {"word/_rels/document.xml.rels",
          relationships("<Relationship Id='a' Type='x/header' Target='header1.xml'/>"
                        "<Relationship Id='b' Type='x/header' Target='header2.xml'/>"
                        "<Relationship Id='c' Type='x/footer' Target='footer1.xml'/>"
                        "<Relationship Id='d' Type='x/footnotes' Target='footnotes.xml'/>"
                        "<Relationship Id='e' Type='x/comments' Target='/word/comments.xml'/>")}});
    EXPECT_EQ(word_text(path).value(),
              "We charge 900 euros.\n\n[Header]\nInvoice 117\n\n[Footer]\nIBAN DE02\n"
              "\n[Footnotes]\nLess 2 %\n\n[Comments]\nToo much?\n");
}

TEST_F(AWordDocument, KeepsTheFormatOfItsText) {
    for (const auto& [body, expected] : std::vector<std::pair<std::string, std::string>>{
             {run("a&lt;b", "<w:b/><w:i w:val='1'/><w:u w:val='single'/>"),
              "<strong><em><u>a&lt;b</u></em></strong>"},
             {run("a", "<w:b w:val='false'/><w:strike/><w:vertAlign w:val='subscript'/>"),
              "<s><sub>a</sub></s>"},
             {run("2", "<w:vertAlign w:val='superscript'/><w:vertAlign w:val='baseline'/>"), "2"},
             {"<w:r><w:br w:type='page'/><w:t>a</w:t><w:br/><w:tab/><w:t>b</w:t></w:r>", "a<br>&emsp;b"},
             {run("&amp;&quot;&#39;&#x3e;"), "&amp;&quot;&#39;&gt;"},
             {"<w:hyperlink r:id='1'>" + run("link") + "</w:hyperlink>",
              "<span class=\"docx-link\">link</span>"},
             {"<w:ins>" + run("new") + "</w:ins><w:del>" + run("old") +
                  "</w:del><w:r><w:instrText>PAGE</w:instrText>"
                  "<![CDATA[no]]></w:r>" +
                  "<w:moveFrom>" + run("2") + "</w:moveFrom>" + run("1") + "<w:moveTo>" + run("2") +
                  "</w:moveTo>",
              "new12"},
         })
        EXPECT_EQ(html("<w:p>" + body + "</w:p>"), "<p>" + expected + "</p>");
}

TEST_F(AWordDocument, ShowsHeadingsAndAlignment) {
    const std::string heading = paragraph("Results", "<w:pStyle w:val='Heading2'/><w:jc w:val='both'/>");
    EXPECT_EQ(html(heading), "<h2 style=\"text-align:justify\">Results</h2>");
    EXPECT_EQ(text(heading), "## Results\n");
    for (const auto& [style, tag] :
         std::vector<std::pair<std::string, std::string>>{{"heading 2", "h2"},
                                                          {"Heading10", "h6"},
                                                          {"Überschrift1", "h1"},
                                                          {"IntenseQuote", "blockquote"},
                                                          {"Title", "h1"},
                                                          {"Subtitle", "h3"},
                                                          {"ListParagraph", "p"},
                                                          {"Heading99999999999", "h1"}})
        EXPECT_EQ(docx_paragraph_tag(style), tag) << style;
}

TEST_F(AWordDocument, NestsItsLists) {
    EXPECT_EQ(html(item("a", "5") + item("b", "5", "1") + item("c", "5"), {numbering}),
              "<ul><li>a</li><ol><li>b</li></ol><li>c</li></ul>");
    EXPECT_EQ(text(item("a", "5") + item("b", "5", "1") + item("c", "6"), {numbering}),
              "- a\n  1. b\n1. c\n");
    EXPECT_EQ(html(item("a", "5") + item("b", "6"), {numbering}), "<ul><li>a</li></ul><ol><li>b</li></ol>");
    EXPECT_EQ(html(item("a", "unknown", "2")), "<ul><ul><ul><li>a</li></ul></ul></ul>");
    EXPECT_EQ(html(item("a", "0") + item("b", "5", "-1") + paragraph(" ") + item("c", "5")),
              "<p>a</p><ul><li>b</li></ul><ul><li>c</li></ul>");
}

TEST_F(AWordDocument, ShowsItsTables) {
    const auto row = [](std::string_view left, std::string_view right) {
        return "<w:tr>" + cell(paragraph(left)) + cell(paragraph(right)) + "</w:tr>";
    };
    const DocxPreview shown = preview(table(row("a", "b") + row("c", "d")));
    EXPECT_EQ(shown.html,
              "<div class=\"docx-table\"><table><tbody><tr><td><p>a</p></td><td><p>b</p></td></tr>"
              "<tr><td><p>c</p></td><td><p>d</p></td></tr></tbody></table></div>");
    EXPECT_EQ(shown.words, 10u);
    EXPECT_EQ(text(table(row("a", "b") + "<w:tr>" + cell(paragraph("x") + paragraph("y")) + "</w:tr>")),
              "| a | b |\n| x y |\n");

    for (const auto& [span, colspan] :
         {std::pair("0", ""), {"3", " colspan=\"3\""}, {"100", " colspan=\"64\""}})
        EXPECT_THAT(html(table(cell("lost") + "<w:tr>" + cell(fmt::format("<w:gridSpan w:val='{}'/>", span)) +
                               "</w:tr>")),
                    HasSubstr(fmt::format("<tr><td{}></td></tr>", colspan)));
}

TEST_F(AWordDocument, KeepsWhatItsDeepestTablesSay) {
    std::string begins, ends;
    for (int depth = 0; depth < 100'000; ++depth) {
        begins += "<w:tbl><w:tr><w:tc>";
        ends += "</w:tc></w:tr></w:tbl>";
    }
    const std::string nested = begins + paragraph("deep") + ends;
    EXPECT_THAT(text(nested + paragraph("after")), testing::EndsWith("|\nafter\n"));
    EXPECT_THAT(html(nested), HasSubstr("<p>deep</p>"));

    // Damage in what is skipped lets a cell end in a table that it did not begin in.
    std::string cells, tables;
    for (int depth = 0; depth < 100'000; ++depth) {
        cells += "<w:tc>";
        tables += table("<w:tr><w:del><w:tc><a></b></w:tc></w:del></w:tr>");
    }
    EXPECT_THAT(html(cells + paragraph("deep") + tables), HasSubstr("<p>deep</p>"));
}

TEST_F(AWordDocument, ShowsPicturesUntilTheyAreTooMany) {
    const auto picture = [](std::string_view id) {
        return fmt::format(
            "<w:r><w:t>text</w:t><w:drawing><a:x><pic:blip r:embed='{}'/><w:p/></a:x></w:drawing>"
            "</w:r>",
            id);
    };
    const std::vector<ZipContent> parts = {
        {"word/_rels/document.xml.rels",
         relationships(
             "<Relationship Id='small' Target='media/a.PNG'/><Relationship Id='drawing' Target='a.emf'/>"
             "<Relationship Id='large' Target='large.png'/>"
             "<Relationship Id='web' Target='media/a.PNG' TargetMode='External'/>")},
        {"word/media/a.PNG", "png"},
        {"word/a.emf", "emf"},
        {"word/large.png", std::string(10 * 1024 * 1024, 'x')}};
    const std::string shown = "<img src=\"data:image/png;base64,cG5n\" alt=\"\">text";
    const std::string missing = "<span class=\"docx-missing\">image</span>text";
    EXPECT_EQ(
        html("<w:p>" + picture("small") + picture("drawing") + picture("web") + picture("none") + "</w:p>",
             parts),
        "<p>" + shown + missing + missing + missing + "</p>");
    const std::string many =
        html("<w:p>" + picture("large") + picture("large") + picture("small") + "</w:p>", parts);
    EXPECT_TRUE(many.ends_with(missing + shown + "</p>"));
    EXPECT_EQ(text("<w:p>" + picture("small") + "</w:p>", parts), "text\n");
}

TEST_F(AWordDocument, IsReadUpToDamage) {
    const std::string whole = paragraph("one") + paragraph("two");
    EXPECT_EQ(html(whole + "</w:wrong>" + paragraph("three")), "<p>one</p><p>two</p>");
    EXPECT_EQ(html(table("<w:tr><w:tc>" + whole)), "<p>one</p><p>two</p>");
    EXPECT_EQ(html("<x:p><x:r><x:t>a</x:t></x:r></x:p>"), "");
    EXPECT_EQ(doc_read_docx_worker(write_package(folder / "b.docx", {{"ppt/presentation.xml", ""}}))
                  .error()
                  .sentence,
              "This doesn't look like a Word document (word/document.xml is missing).");
}

TEST_F(AWordDocument, EndsEarlyInThePreviewWhenItIsLong) {
    const std::string long_item = item(std::string(3 * 1024 * 1024, 'a'), "1");
    const DocxPreview cut = preview(long_item + long_item + long_item + item("last", "1"));
    EXPECT_TRUE(cut.truncated);
    EXPECT_EQ(cut.words, 8u);
    EXPECT_THAT(cut.html, StartsWith("<ul><li>"));
    EXPECT_THAT(cut.html, testing::EndsWith("</li></ul>"));
    EXPECT_LT(cut.html.size(), 7u * 1024 * 1024);
}

} // namespace
} // namespace zizo
