/*
 * Checks what is read from a presentation: the order and numbers of its slides, titles, lines with
 * their levels, pictures and notes. line, shape and slide nest into just enough XML for one part.
 * The fixture zips such parts and passes them to doc_read_pptx_worker, and lines_of flattens a
 * slide into a single string for comparing.
 */
#include "reader/documents/office_files.h"
#include "reader/office/slides.h"
#include "support/test_folder.h"

#include <fmt/format.h>

namespace zizo {
namespace {

std::string line(std::string_view text, std::string_view properties = "") {
    return fmt::format("<a:p><a:pPr {}/><a:r><a:t>{}</a:t></a:r></a:p>", properties, text);
}
// placeholder is the whole p:ph element, or empty for a shape that has none.
std::string shape(std::string_view placeholder, std::string_view lines) {
    return fmt::format("<p:sp>{}<p:txBody>{}</p:txBody></p:sp>", placeholder, lines);
}
std::string slide(std::string_view content) { return fmt::format("<p:sld>{}</p:sld>", content); }

class APresentation : public testing::Test {
protected:
    std::vector<SlideInfo> slides(const std::vector<ZipContent>& parts) {
        // value() takes success for granted, so a test of a refusal calls the reader itself.
        return doc_read_pptx_worker(write_package(folder / "a.pptx", parts)).value();
    }
    SlideInfo one(std::string_view content) {
        return slides({{"ppt/slides/slide1.xml", slide(content)}}).at(0);
    }
    TestFolder folder;
};

std::string lines_of(const SlideInfo& slide) {
    std::string all;
    for (const SlideLine& line : slide.lines)
        all += fmt::format("{}:{}|", line.level, line.text);
    return all;
}

TEST_F(APresentation, HasItsSlidesInTheOrderOfTheList) {
    std::string listed, related;
    // Slide 9 is listed and related but has no part. It is left out, and slide 2 behind it keeps
    // number 4, its place in the list.
    for (int number : {3, 1, 9, 2}) {
        listed += fmt::format("<p:sldId r:id='s{}'/>", number);
        related += fmt::format("<Relationship Id='s{}' Target='slides/slide{}.xml'/>", number, number);
    }
    std::vector<ZipContent> parts = {{"ppt/presentation.xml", "<p>" + listed + "</p>"},
                                     {"ppt/_rels/presentation.xml.rels", relationships(related)}};
    for (int number : {1, 2, 3})
        parts.push_back(
            {fmt::format("ppt/slides/slide{}.xml", number), slide(line(fmt::format("{}", number)))});
    std::string found;
    for (const SlideInfo& slide : slides(parts))
        found += fmt::format("{}={} ", slide.number, lines_of(slide));
    EXPECT_EQ(found, "1=0:3| 2=0:1| 4=0:2| "); // the third is missing and keeps its number

    // Only the list and its relationships remain. That gives no slides but is no error, unlike a
    // package without a list or slides.
    parts.resize(2);
    EXPECT_EQ(slides(parts).size(), 0u);
}

TEST_F(APresentation, IsReadWithoutAListToo) {
    std::vector<ZipContent> parts;
    // Without a list the number in the name decides, so slide10 comes after slide2, and "+3"
    // counts as 3. Names with no number, a minus or letters behind the number are no slides.
    for (const char* name : {"slide10", "slide2", "slide+3", "slide1a", "slide-1", "slide"})
        parts.push_back({fmt::format("ppt/slides/{}.xml", name), slide(line(name))});
    std::string found;
    for (const SlideInfo& slide : slides(parts))
        found += lines_of(slide);
    EXPECT_EQ(found, "0:slide2|0:slide+3|0:slide10|");
    EXPECT_EQ(
        doc_read_pptx_worker(write_package(folder / "b.pptx", {{"word/document.xml", ""}})).error().sentence,
        "This doesn't look like a PowerPoint presentation (no slides found).");
}

TEST_F(APresentation, EndsAfter500Slides) {
    std::vector<ZipContent> parts;
    for (int number = 1; number <= 600; ++number)
        parts.push_back({fmt::format("ppt/slides/slide{}.xml", number), slide(line(std::to_string(number)))});
    // The limit cuts the end off: of 600 slides the first 500 by number stay.
    const std::vector<SlideInfo> found = slides(parts);
    ASSERT_EQ(found.size(), 500u);
    EXPECT_EQ(lines_of(found.back()), "0:500|");
}

TEST_F(APresentation, TellsTitlesFromText) {
    const std::string title = shape("<p:ph type='title'/>", line("Q3") + line(" Results "));
    // A second title becomes an ordinary line, while the footer and the blank line vanish. Levels
    // end at 8, so 12 is lowered, and an unknown entity gives no text. Text in a table counts too,
    // a break is a line feed, and both spellings of an empty p:pic count as a picture.
    const SlideInfo found = one(
        title + shape("<p:ph type='ctrTitle'/>", line("second")) + shape("<p:ph type='ftr'/>", line("page")) +
        shape("<p:ph/>", line("  a &lt; b ", "lvl='2'") + line("  ") + line("&a:t;c", "lvl='12'")) +
        "<a:tbl><a:p><a:r><a:t>cell</a:t></a:r><a:br/></a:p></a:tbl><p:pic/><p:pic></p:pic>");
    EXPECT_EQ(found.title, "Q3 Results");
    EXPECT_EQ(lines_of(found), "0:second|2:  a < b |8:c|0:cell\n|");
    EXPECT_EQ(found.images, 2u);
    EXPECT_EQ(one(shape("", line("a"))).title, std::nullopt);
    // The wrong end tag stops the reading; the first shape stays, and the one still open is
    // dropped.
    EXPECT_EQ(lines_of(one(shape("", line("a")) + "<p:sp>" + line("b") + "</wrong>")), "0:a|");
}

TEST_F(APresentation, HasNotes) {
    // The notes are found through the relationship's type, and their target is resolved from the
    // slide's folder: ppt/slides with ../notes/n.xml gives ppt/notes/n.xml.
    const auto notes = [&](std::string_view content) {
        return slides({{"ppt/slides/slide1.xml", slide("")},
                       {"ppt/slides/_rels/slide1.xml.rels",
                        relationships(
                            "<Relationship Id='1' Type='http://x/notesSlide' Target='../notes/n.xml'/>")},
                       {"ppt/notes/n.xml", slide(content)}})
            .at(0)
            .notes;
    };
    // The slide number isn't part of the notes, and paragraphs are joined by a line feed. Notes of
    // blanks alone count as none.
    EXPECT_EQ(notes(shape("<p:ph type='sldNum'/>", line("1")) + shape("", line("a") + line("b"))), "a\nb");
    EXPECT_EQ(notes(shape("", line(" "))), std::nullopt);
}

} // namespace
} // namespace zizo
