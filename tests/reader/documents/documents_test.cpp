/*
 * Puts small documents into a temporary folder, or takes prepared ones, and compares what text
 * extraction and previews make of them. The fixture's text() stores content under a name and
 * passes the path to text_of(), which returns either the text or the sentence of the failure, so
 * one comparison serves both. The name matters, as its ending decides how the content is read.
 * Tests with damaged input accept any answer but "(it may be damaged)", the sentence for a reader
 * that ends without an answer of its own.
 */
#include "base/sanitizers.h"
#include "base/text.h"
#include "reader/document_text.h"
#include "reader/documents/office_files.h"
#include "support/test_folder.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include <random>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

const fs::path files = fs::path(TEST_FILES) / "documents" / "files";

// A PDF of one page with this text. Its font says that "~" is NUL.
std::string pdf(std::string_view text) {
    // Empty text leaves the content stream empty, which gives a page without a text layer.
    const std::string drawn = text.empty() ? "" : fmt::format("BT /F1 12 Tf 72 720 Td ({}) Tj ET", text);
    const std::string mapping = "1 beginbfchar <7E> <0000> endbfchar";
    // An object's number is its place in this list, from 1. References such as "4 0 R" depend on
    // the order.
    const std::vector<std::string> objects = {
        "<</Type/Catalog/Pages 2 0 R>>",
        "<</Type/Pages/Kids[3 0 R]/Count 1>>",
        "<</Type/Page/Parent 2 0 R/MediaBox[0 0 612 792]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>",
        fmt::format("<</Length {}>>stream\n{}\nendstream", drawn.size(), drawn),
        "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/ToUnicode 6 0 R>>",
        fmt::format("<</Length {}>>stream\n{}\nendstream", mapping.size(), mapping)};
    std::string file = "%PDF-1.4\n", places = "0000000000 65535 f \n";
    for (std::size_t number = 1; number <= objects.size(); ++number) {
        // Taken before the object is appended, so it is the offset of its first byte: 9 for object
        // 1, right after "%PDF-1.4" and its line break. An entry has to be exactly 20 bytes long,
        // hence the space before the line break.
        places += fmt::format("{:010} 00000 n \n", file.size());
        file += fmt::format("{} 0 obj\n{}\nendobj\n", number, objects[number - 1]);
    }
    // Both sevens count the six objects and the free entry 0, so they change with the list. The
    // size of the body is where the table begins.
    return file + fmt::format("xref\n0 7\n{}trailer\n<</Size 7/Root 1 0 R>>\nstartxref\n{}\n%%EOF\n", places,
                              file.size());
}

class AnAttachedFile : public testing::Test {
protected:
    std::string text(const std::string& name, std::string_view content) {
        EXPECT_TRUE(replace_file(folder / name, content, Access::as_it_was, SafeFrom::crashes));
        return text_of(folder / name);
    }
    // The text, or the sentence in its place.
    static std::string text_of(const std::string& path) {
        const auto found = extract_document_text(path);
        return found ? *found : found.error().sentence;
    }
    TestFolder folder;
};

TEST_F(AnAttachedFile, IsPlainTextUnlessItsNameSaysOtherwise) {
    EXPECT_EQ(text("Makefile", ""), "");
    // The byte FC is no valid UTF-8 here and is read as the Latin-1 letter.
    EXPECT_EQ(text(".env", "M\xFCller"), "Müller");
    // FF FE marks UTF-16 with the low byte first. The length is given because the literal holds
    // NULs and would otherwise end at the first.
    EXPECT_EQ(text("excel.txt", std::string("\xFF\xFE\xFC\0;\0", 6)), "ü;");
    EXPECT_EQ(text("a.txt", std::string("a\0b", 3)), "It's a binary file, so there's no text to share.");
    // A NUL at offset 8192 no longer makes a file binary, while the one at offset 1 above does.
    EXPECT_EQ(text("b.txt", std::string(8192, 'a') + '\0').size(), 8193u);
    EXPECT_THAT(text("Report.DOCX", "text"), StartsWith("This isn't a readable Office document"));
    const std::string missing = folder / "missing";
    EXPECT_EQ(text_of(missing), "Could not open " + missing + ": No such file or directory");
    EXPECT_THAT(text_of(folder.path()), StartsWith("Could not read " + folder.path().string()));
    // The link names itself, so following it never reaches a file.
    fs::create_symlink("circle", folder / "circle");
    EXPECT_THAT(text_of(folder / "circle"), testing::EndsWith("circle: Too many levels of symbolic links"));
}

TEST_F(AnAttachedFile, IsCutAtACharacter) {
    const std::string whole(200'000, 'a');
    EXPECT_EQ(text("a", whole), whole);
    EXPECT_EQ(text("a", whole + "b"), whole + "\n… (truncated)");
    // 199,998 letters and the three bytes of "€" make 200,001, one more than fits. The whole sign
    // is dropped, because a cut inside it would leave broken UTF-8.
    EXPECT_EQ(text("a", whole.substr(2) + "€uro"), whole.substr(2) + "\n… (truncated)");
    // 200,000 letters and 16 bytes of note: a line break, three bytes for "…", a space and the
    // eleven of "(truncated)".
    EXPECT_EQ(text("a", std::string(1'000'000, 'b')).size(), 200'016u);
}

TEST_F(AnAttachedFile, MayBeADocument) {
    EXPECT_THAT(text_of(files / "mixed.xls"),
                StartsWith("## Sheet: Data (5 rows x 5 columns)\nGröße & Maß\t42\t"));

    const std::string slide = "<p:sld><p:sp><p:ph type='title'/><a:p><a:r><a:t>Q3</a:t></a:r></a:p></p:sp>"
                              "<a:p><a:pPr lvl='2'/><a:r><a:t>up<a:br/>down</a:t></a:r></a:p></p:sld>";
    // The title moves into the heading, level 2 becomes four spaces and the line break within a
    // paragraph one space. A slide without text keeps its heading, so the numbering stays true.
    EXPECT_EQ(text_of(write_package(folder / "a.pptx",
                                    {{"ppt/slides/slide1.xml", slide}, {"ppt/slides/slide2.xml", "<a/>"}})),
              "## Slide 1: Q3\n    - up down\n\n## Slide 2\n\n");
    EXPECT_EQ(text_of(write_package(folder / "a.docx",
                                    {{"word/document.xml", "<w:p><w:r><w:t>Dear Sir</w:t></w:r></w:p>"}})),
              "Dear Sir\n");
}

TEST_F(AnAttachedFile, MayBeAPdf) {
    EXPECT_EQ(trim(text("a.pdf", pdf("Dear Sir"))), "Dear Sir");
    // The NUL from the font's mapping comes out as a space and does not cut the text short.
    EXPECT_EQ(trim(text("a.pdf", pdf("Dear Sir~or Madam"))), "Dear Sir or Madam");
    EXPECT_THAT(text("a.pdf", pdf("")), StartsWith("This PDF has no text layer"));
    EXPECT_THAT(text("a.pdf", "%PDF-1.4 and then nothing"), StartsWith("Could not read this PDF: "));
    // Points the page list at an object that does not exist. The length stays the same, so the
    // offsets still hold and only the reference is wrong.
    EXPECT_THAT(text("a.pdf", replace_all(pdf("a"), "Kids[3", "Kids[9")),
                StartsWith("Could not read this PDF: "));
    // Puts five run-length filters before both streams: the drawing has 32 bytes and the mapping
    // 35, so "<</Length 3" matches each.
    EXPECT_THAT(text("a.pdf", replace_all(pdf("a"), "<</Length 3", "<</Filter[/RL/RL/RL/RL/RL]/Length 3")),
                StartsWith("Could not read this PDF: "));
    EXPECT_EQ(text_of(files / "locked.pdf"), "Could not read this PDF: it is protected by a password");
    // Opening a pipe to read can block until somebody writes to it. The answer has to come from
    // the kind of file, not from its content.
    ASSERT_EQ(::mkfifo((folder / "pipe.pdf").c_str(), 0600), 0);
    EXPECT_THAT(text_of(folder / "pipe.pdf"), testing::EndsWith("pipe.pdf: Not a regular file"));
}

TEST_F(AnAttachedFile, MayComeFromLibreOffice) {
    // The second numbered item comes out as "1." again, since items are marked as numbered but not
    // counted.
    EXPECT_EQ(text_of(files / "letter.docx"),
              "# Größe & Maß\nA bold m2\nlink\n1. one\n  - inner\n1. two\n| wide |\n| a | b |\n5 € 😀\n");
    EXPECT_EQ(text_of(files / "talk.pptx"),
              "## Slide 1: Größe & Maß\n- one\n  - inner\nNotes: Speak slowly\n\n## Slide 2\n- cell\n\n");
    EXPECT_THAT(text_of(files / "letter.pdf"), testing::AllOf(StartsWith("Größe & Maß\n"), HasSubstr("😀")));
}

TEST_F(AnAttachedFile, GetsAnAnswerWhenItIsCutOrHasFlippedBits) {
    std::mt19937 random(1);
    for (const char* name :
         {"letter.docx", "talk.pptx", "letter.pdf", "mixed.xlsx", "mixed.xlsb", "mixed.xls", "mixed.ods"})
        for (int round = 0; round < 10; ++round) {
            // Read afresh in each round, so that damage does not add up.
            std::string file = read_file(files / name).value();
            // Even rounds cut the file, possibly down to nothing, and flip no bits, so the
            // division by its size below never meets an empty file. Odd rounds keep the length and
            // flip as many bits as their number: round 3 flips three.
            if (round % 2 == 0) file.resize(random() % file.size());
            for (int flips = round % 2 * round; flips > 0; --flips) {
                const std::size_t bit = random() % (file.size() * 8);
                // Bit 13, for example, is bit 5 of byte 1.
                file[bit / 8] ^= 1 << bit % 8;
            }
            EXPECT_THAT(text(name, file), testing::Not(HasSubstr("(it may be damaged)"))) << name << round;
        }
}

TEST_F(AnAttachedFile, IsTooMuchForTheReaderAlone) {
    if (under_a_sanitizer) GTEST_SKIP() << "The reader has no limit of memory then.";
    // Small in the file, but every paragraph needs memory: more than the reader gets.
    std::string many;
    while (many.size() < 39'000'000)
        many += "<w:p></w:p><w:p></w:p><w:p></w:p>";
    write_package(folder / "a.docx", {{"word/document.xml", "<a>" + many + "</a>"}});
    // The reader reaches its memory limit before it can answer, and the caller supplies this
    // sentence in its place.
    EXPECT_EQ(text_of(folder / "a.docx"), "This document could not be read (it may be damaged).");
}

// Files that readers once hung on or died of.
TEST_F(AnAttachedFile, GetsAnAnswerHoweverDamaged) {
    // Goes through the folder, so a file added there is tested without a change here.
    for (const auto& entry : fs::directory_iterator(files / "damaged"))
        EXPECT_THAT(text_of(entry.path()), testing::Not(HasSubstr("(it may be damaged)"))) << entry.path();
}

TEST_F(AnAttachedFile, IsNotWaitedForAfterAStop) {
    ASSERT_TRUE(replace_file(folder / "a.docx", ""));
    std::stop_source stop;
    // Stopped before the call, so the result does not hang on timing. An empty .docx would fail
    // anyway, and only the kind of failure shows that the stop was heeded.
    stop.request_stop();
    EXPECT_EQ(extract_document_text(folder / "a.docx", stop.get_token()).error().kind, FailureKind::stopped);
}

TEST(ThePreview, ComesAsJson) {
    const std::string sheet = doc_read_sheet(files / "mixed.ods", "Zweites Blatt", {}).value().text;
    EXPECT_EQ(sheet,
              R"({"sheets":["Data","Zweites Blatt","Empty"],"sheet":"Zweites Blatt","rows":[["second"]],)"
              R"("first_row":1,"first_col":1,"total_rows":1,"total_cols":1,"truncated":false})");
    const TestFolder folder;
    const std::string document =
        write_package(folder / "a.docx", {{"word/document.xml", "<w:p><w:r><w:t>a</w:t></w:r></w:p>"}});
    EXPECT_EQ(doc_read_docx(document, {}).value().text, R"({"html":"<p>a</p>","words":1,"truncated":false})");
    // A package that can be read but is of another kind: the preview finds no slides and fails,
    // instead of showing an empty presentation.
    EXPECT_THAT(doc_read_pptx(document, {}).error().sentence, HasSubstr("no slides found"));
}

TEST(ThePreview, IsNotLargerThanAPageCanBear) {
    std::string listed;
    // Seventy entries name the same slide. The package holds its million letters once, but a
    // preview would repeat them to 70 million.
    for (int count = 0; count < 70; ++count)
        listed += "<p:sldId r:id='1'/>";
    const TestFolder folder;
    const std::string path = write_package(
        folder / "a.pptx",
        {{"ppt/presentation.xml", listed},
         {"ppt/_rels/presentation.xml.rels", relationships("<Relationship Id='1' Target='a.xml'/>")},
         {"ppt/a.xml", "<a:p><a:t>" + std::string(1'000'000, 'a') + "</a:t></a:p>"}});
    const auto shown = doc_read_pptx(path, {});
    // The preview is refused as a whole, unlike long text, which is cut and marked.
    ASSERT_FALSE(shown.has_value());
    EXPECT_THAT(shown.error().sentence, StartsWith("It holds too much to preview here"));
}

} // namespace
} // namespace zizo
