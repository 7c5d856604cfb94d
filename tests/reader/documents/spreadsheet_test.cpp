/*
 * Checks that workbooks in four formats come out as the same rows of text, and how the reader
 * copes with odd spelling, damage, passwords and enormous sheets. The fixture builds small .xlsx
 * and .ods files from XML; the binary formats come from sample files, some of them patched byte by
 * byte first. doc_read_sheet_worker gives one sheet as a window that begins at its first used row
 * and column, and spreadsheet_text gives the whole workbook as text. Rows in the window end at
 * their last filled cell, so the expected rows differ in length.
 */
#include "base/file_text.h"
#include "base/text.h"
#include "reader/document_text.h"
#include "reader/documents/office_files.h"
#include "reader/sheets/spreadsheet.h"
#include "support/test_folder.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

const fs::path files = fs::path(TEST_FILES) / "documents" / "files";

using Row = std::vector<std::string>;

class ASpreadsheet : public testing::Test {
protected:
    // A workbook whose sheets have these rows.
    std::string write(const std::vector<std::string>& sheets, std::vector<ZipContent> parts = {},
                      std::string_view properties = "") {
        // The relationship to the shared texts is written even if parts has no such part, which
        // lets a test leave the texts out.
        std::string list,
            related = "<Relationship Id='texts' Type='x/sharedStrings' Target='sharedStrings.xml'/>";
        for (std::size_t number = 1; number <= sheets.size(); ++number) {
            // Sheet n is named Sheetn, has the relationship rn and lies in xl/worksheets/n.xml,
            // counted from 1.
            list += fmt::format("<sheet name='Sheet{0}' r:id='r{0}'/>", number);
            related += fmt::format("<Relationship Id='r{0}' Target='worksheets/{0}.xml'/>", number);
            parts.push_back({fmt::format("xl/worksheets/{}.xml", number),
                             "<worksheet><sheetData>" + sheets[number - 1] + "</sheetData></worksheet>"});
        }
        parts.push_back(
            {"xl/workbook.xml", fmt::format("<workbook>{}<sheets>{}</sheets></workbook>", properties, list)});
        parts.push_back({"xl/_rels/workbook.xml.rels", relationships(related)});
        return write_package(folder / "a.xlsx", parts);
    }
    SheetWindow window(const std::string& rows, const std::vector<ZipContent>& parts = {}) {
        // Passing no name asks for the first sheet. value() takes success for granted, so tests of
        // a refusal call the reader directly.
        return doc_read_sheet_worker(write({rows}, parts), std::nullopt).value();
    }
    // An .ods file whose sheet has these rows.
    SheetWindow open_document(const std::string& rows) {
        const std::string content = "<office:document-content><table:table table:name='T'>" + rows +
                                    "</table:table></office:document-content>";
        return doc_read_sheet_worker(write_package(folder / "a.ods", {{"content.xml", content}}),
                                     std::nullopt)
            .value();
    }
    TestFolder folder;
};

std::string cell(std::string_view place, std::string_view value = "1") {
    return fmt::format("<c r='{}'><v>{}</v></c>", place, value);
}

// As many cells, without saying where they stand.
std::string grid(int rows, int columns) {
    // A cell without a place stands to the right of the one before it, and a row without a number
    // below the one before.
    std::string row = "<row>";
    for (int column = 0; column < columns; ++column)
        row += "<c><v>1</v></c>";
    row += "</row>";
    std::string all;
    for (int count = 0; count < rows; ++count)
        all += row;
    return all;
}

TEST_F(ASpreadsheet, SaysTheSameInEveryFormat) {
    for (const char* name : {"mixed.xlsx", "mixed.xlsb", "mixed.xls", "mixed.ods"}) {
        const auto shown = doc_read_sheet_worker(files / name, std::nullopt);
        ASSERT_TRUE(shown) << name << ": " << shown.error().sentence;
        const bool is_ods = std::string_view(name).ends_with("ods"); // which holds dates as text
        EXPECT_THAT(shown->sheets, ElementsAre("Data", "Zweites Blatt", "Empty")) << name;
        // Empty rows between filled ones are kept, so that a row's index plus first_row is still
        // its number in the sheet. Columns work the same way: the data begins at B2, so both
        // firsts are 2.
        EXPECT_THAT(shown->rows,
                    ElementsAre(Row{"Größe & Maß", "42", "-3.5", "1234567.891", "0.25"},
                                Row{"2023-03-15", is_ods ? "2023-03-15T12:30:00" : "2023-03-15 12:30",
                                    "36:00:00", "", "Größe & Maß"},
                                Row{}, Row{}, Row{"abc", "#DIV/0!", "true", "42", "日本語 €"}))
            << name;
        EXPECT_EQ(shown->first_row, 2u);
        EXPECT_EQ(shown->first_col, 2u);
        EXPECT_EQ(doc_read_sheet_worker(files / name, "Zweites Blatt")->rows, std::vector<Row>{{"second"}})
            << name;
        const auto empty = doc_read_sheet_worker(files / name, "Empty");
        EXPECT_TRUE(empty->rows.empty());
        // The sum is 1 for a sheet whose first row is 1 and whose totals are both 0.
        EXPECT_EQ(empty->first_row + empty->total_rows + empty->total_cols, 1u);
    }
}

TEST_F(ASpreadsheet, OfOpenDocumentShowsItsTimesLikeTheOthers) {
    const auto read = [&](const std::string& before, const std::string& cells) {
        const std::string path =
            write_package(folder / "a.ods",
                          {{"content.xml", "<office:spreadsheet>" + before + "<table:table table:name='S'>" +
                                               "<table:table-row>" + cells +
                                               "</table:table-row></table:table></office:spreadsheet>"}});
        return doc_read_sheet_worker(path, std::nullopt).value().rows.at(0);
    };
    // Seconds are rounded, so 29:59.99999 becomes 30:00, and a duration may exceed a day, as
    // 152:30:00 does. 1108234 hours and 30 minutes are 46176 days and 10:30, which counted from
    // 1899-12-30 is 3 June 2026. A date on that very day shows only its time, and a string that
    // looks like a duration stays as it is.
    EXPECT_THAT(
        read("", "<table:table-cell office:time-value='PT07H30M00S'/>"
                 "<table:table-cell office:time-value='-PT01H29M59.99999S'/>"
                 "<table:table-cell office:time-value='PT152H30M00S'/>"
                 "<table:table-cell office:time-value='PT1108234H30M00S'/>" // of a day in 2026
                 "<table:table-cell office:date-value='1899-12-30T07:30:00'/>"
                 "<table:table-cell office:string-value='PT07H30M00S'/>"),
        ElementsAre("07:30:00", "-01:30:00", "152:30:00", "2026-06-03 10:30", "07:30:00", "PT07H30M00S"));
    // The day that counts as zero is the file's own: here it is 1904-01-01, so that date shows
    // only its time.
    EXPECT_THAT(read("<table:null-date table:date-value='1904-01-01'/>",
                     "<table:table-cell office:date-value='1904-01-01T07:30:00'/>"),
                ElementsAre("07:30:00"));
}

TEST_F(ASpreadsheet, OfExcel5IsReadInItsCodePage) {
    const std::string written = read_file(files / "mixed-excel-5.xls").value_or("");
    // The new bytes are ö and ß in the Western code page. They replace one underscore each, so the
    // text keeps its 11 bytes and the lengths and offsets in the file still hold. The literal is
    // split because the e would count as a hex digit.
    ASSERT_TRUE(create_file(folder / "a.xls", replace_all(written, "Gr__e & Ma_",
                                                          "Gr\xF6\xDF"
                                                          "e & Ma\xDF")));
    EXPECT_EQ(doc_read_sheet_worker(folder / "a.xls", std::nullopt)->rows.at(0).at(0), "Größe & Maß");
}

TEST_F(ASpreadsheet, OfAMacintoshIsReadInItsCodePage) {
    using namespace std::string_literals;
    const std::string written = read_file(files / "mixed-excel-5.xls").value_or("");
    // The record that names the code page: kind 0x42, then length 2, both with the low byte first.
    // The number itself follows 4 bytes after the start.
    const std::size_t code_page = written.find("\x42\0\x02\0"s);
    ASSERT_NE(code_page, std::string::npos);
    const std::tuple<std::uint16_t, std::string, std::string> pages[] = {
        {10007, "\x8C\xE0\xF0", "Мар"}, {10006, "\xAA\xE1\xF2", "Σαρ"}, {10001, "\x93\xFA", "日"}};
    for (const auto& [page, bytes, text] : pages) {
        std::string file = written;
        // Low byte first: 10007 is 0x2717, so 0x17 is written before 0x27.
        file[code_page + 4] = static_cast<char>(page & 0xFF);
        file[code_page + 5] = static_cast<char>(page >> 8);
        // Filled up to the 11 bytes of the text it replaces, as the length stored in the file
        // isn't changed.
        const std::string padded = bytes + std::string(11 - bytes.size(), '.');
        ASSERT_TRUE(replace_file(folder / "a.xls", replace_all(file, "Gr__e & Ma_", padded)));
        EXPECT_THAT(doc_read_sheet_worker(folder / "a.xls", std::nullopt)->rows.at(0).at(0), StartsWith(text))
            << page;
    }
}

TEST_F(ASpreadsheet, OfExcel97HasTextsThatAreLongerThanARecord) {
    // A record of this format holds at most 8,224 bytes. 語 needs 16 bits per character, so the
    // first text takes 4,201 * 2 = 8,402 bytes; the second takes 8,300 at one byte each. Both must
    // go on in a further record.
    const std::string wide = "語" + std::string(4'200, 'a'), narrow(8'300, 'b');
    EXPECT_THAT(doc_read_sheet_worker(files / "long-texts.xls", std::nullopt)->rows,
                ElementsAre(Row{wide, "after", narrow})); // the last is the result of a formula
}

TEST_F(ASpreadsheet, IsOpenedByItsNameOrItsContent) {
    for (const char* name : {"mixed.xlsx", "mixed.xlsb", "mixed.xls", "mixed.ods"}) {
        // The ending .DATA names no format, so the content has to decide.
        fs::copy_file(files / name, folder / "Book.DATA", fs::copy_options::overwrite_existing);
        EXPECT_TRUE(doc_read_sheet_worker(folder / "Book.DATA", std::nullopt)) << name;
    }
    // An ending that names a format doesn't help a file whose content is something else; it is
    // refused with a reason.
    ASSERT_TRUE(create_file(folder / "data.ods", "text"));
    EXPECT_THAT(doc_read_sheet_worker(folder / "data.ods", std::nullopt).error().sentence,
                StartsWith("Could not open this spreadsheet: "));
    ASSERT_TRUE(create_file(folder / "data", "text"));
    EXPECT_EQ(doc_read_sheet_worker(folder / "data", std::nullopt).error().sentence,
              "Could not open this spreadsheet: Cannot detect file format");
}

TEST_F(ASpreadsheet, ShowsTheSheetThatIsAskedFor) {
    const std::string path = write({cell("A1", "1"), cell("A1", "2")});
    EXPECT_EQ(doc_read_sheet_worker(path, "Sheet2")->rows, std::vector<Row>{{"2"}});
    // Names are compared with their case. One that isn't found gives the first sheet instead of an
    // error, so a caller has to look at the sheet field to learn which one it got.
    EXPECT_EQ(doc_read_sheet_worker(path, "sheet2")->sheet, "Sheet1");
    EXPECT_EQ(doc_read_sheet_worker(write({}), std::nullopt).error().sentence,
              "This workbook has no sheets.");
    EXPECT_THAT(doc_read_sheet_worker(write({"<row></wrong>"}), std::nullopt).error().sentence,
                StartsWith("Could not read sheet \"Sheet1\": "));
}

TEST_F(ASpreadsheet, ReadsEveryKindOfCell) {
    // The second text is put together from its runs, and _x000A_ stands for a line feed. The
    // phonetic text in rPh isn't part of it.
    const std::string texts = "<sst><si><t>a&amp;b</t></si><si><r><t>c</t></r><r><t> d_x000A_</t></r>"
                              "<rPh><t>no</t></rPh></si></sst>";
    // Cells of type s hold an index into the shared texts, from 0; index 9 is past the end and
    // gives an empty cell. The empty cell in the middle keeps its column, but the last of the 12
    // has only a style and isn't counted, hence 11 columns. The 18 digits are more than a double
    // can hold and must survive unchanged.
    const SheetWindow shown = window(
        "<row r='1'><c t='s'><v>1</v></c><c t='s'><v>0</v></c><c t='s'><v>9</v></c><c t='b'><v>0</v></c>"
        "<c t='e'><v>#N/A</v></c><c t='str'><f>A1</f><v>x</v></c><c t='inlineStr'><is><t>y</t></is></c>"
        "<c><v>1.50</v></c><c/><c t='d'><v>2023-03-15</v></c><c><v>123456789012345678</v></c><c "
        "s='3'/></row>",
        {{"xl/sharedStrings.xml", texts}});
    EXPECT_THAT(shown.rows, ElementsAre(Row{"c d\n", "a&b", "", "false", "#N/A", "x", "y", "1.5", "",
                                            "2023-03-15", "123456789012345678"}));
    EXPECT_EQ(shown.total_cols, 11u);
}

TEST_F(ASpreadsheet, KnowsItsDatesFromWhatOnlyLooksLikeThem) {
    // A cell's style is an index into cellXfs alone: 0 leads to the number format 164 and 1 to 14,
    // a built-in date. Counting the xf of cellStyleXfs too would shift both, and taking the 164 of
    // the dxfs would turn the first cell into a year.
    const ZipContent styles = {
        "xl/styles.xml", "<styleSheet><numFmts><numFmt numFmtId='164' formatCode='0.00'/></numFmts>"
                         "<cellStyleXfs><xf numFmtId='14'/></cellStyleXfs><cellXfs><xf numFmtId='164'/><xf "
                         "numFmtId='14'/></cellXfs>"
                         "<dxfs><dxf><numFmt numFmtId='164' formatCode='yyyy'/></dxf></dxfs></styleSheet>"};
    // The x15:workbookPr in the extensions has no date1904 and mustn't undo the real one. Day 1 is
    // then 1904-01-02, since day 0 is the first of January.
    const std::string path = write({"<row><c><v>1</v></c><c s='1'><v>1</v></c></row>"}, {styles},
                                   "<workbookPr date1904='1'/><extLst><x15:workbookPr a='1'/></extLst>");
    EXPECT_THAT(doc_read_sheet_worker(path, std::nullopt)->rows, ElementsAre(Row{"1", "1904-01-02"}));
}

TEST_F(ASpreadsheet, MayComeFromAProgramWithHabitsOfItsOwn) {
    // The elements carry a prefix, the id has an unusual one, and the sheets stand outside a list.
    // The target says sheet.xml where the part is Sheet.xml, and no relationship leads to the
    // shared texts. The second cell names no place and so follows B2 as C2.
    const std::string path = write_package(
        folder / "a.xlsx",
        {{"xl/workbook.xml",
          "<x:workbook><x:sheet name='a\xFF' d3p1:id='1'/><x:sheet name='Module' r:id=''/></x:workbook>"},
         {"xl/_rels/workbook.xml.rels", relationships("<Relationship Id='1' Target='/xl/sheet.xml'/>")},
         {"xl/Sheet.xml", "<x:row><x:c t='s' r='B2'><x:v>0</x:v></x:c>"
                          "<x:c t='inlineStr'><x:is><x:t><![CDATA[a<b]]></x:t></x:is></x:c></x:row>"},
         {"xl/SharedStrings.xml", "<sst><si><t>_xD83D__xDE00__x005F_x0041_</t></si></sst>"}});
    // _xD83D_ and _xDE00_ are the two halves of one character and must be joined. _x005F_ is an
    // escaped underscore, so the x0041_ behind it stays text and doesn't become an A. The sheet
    // with an empty id is listed as an empty one.
    EXPECT_EQ(spreadsheet_text(path).value(), "## Sheet: a\uFFFD (1 rows x 2 columns)\n😀_x0041_\ta<b\n\n"
                                              "## Sheet: Module (0 rows x 0 columns)\n\n");
}

TEST_F(ASpreadsheet, MaySpellThePartsInItsOwnWay) {
    // Parts are found whatever the case of their names, and with backslashes as separators: the
    // target a.xml leads to xl/A.XML in the first package and to xl\a.xml in the second.
    for (const auto& [workbook, related, sheet] : std::vector<std::array<const char*, 3>>{
             {"xl/WorkBook.xml", "xl/_rels/WorkBook.xml.rels", "xl/A.XML"},
             {"xl\\workbook.xml", "xl\\_rels\\workbook.xml.rels", "xl\\a.xml"}})
        EXPECT_THAT(doc_read_sheet_worker(
                        write_package(folder / "a.xlsx",
                                      {{workbook, "<workbook><sheet name='S' r:id='r'/></workbook>"},
                                       {related, relationships("<Relationship Id='r' Target='a.xml'/>")},
                                       {sheet, "<row>" + cell("A1") + "</row>"}}),
                        std::nullopt)
                        .value()
                        .rows,
                    ElementsAre(Row{"1"}));
}

TEST_F(ASpreadsheet, MaySayAValueTwice) {
    // The inline text wins over the value, whichever comes first. In the second cell the runs "0"
    // and "2." replace the "1." that was already read.
    EXPECT_THAT(window("<row><c t='inlineStr'><is><t>01.</t></is><v>1.</v></c>"
                       "<c t='inlineStr'><v>1.</v><is><r><t>0</t></r><r><t>2.</t></r></is></c></row>")
                    .rows,
                ElementsAre(Row{"01.", "02."}));
    EXPECT_THAT(open_document("<table:table-row><table:table-cell office:boolean-value='1'/>"
                              "<table:table-cell office:boolean-value='false'/></table:table-row>")
                    .rows,
                ElementsAre(Row{"true", "false"}));
}

TEST_F(ASpreadsheet, EndsTheLinesInACellWithLineFeeds) {
    // An escaped carriage return before a line feed ends a line just as a real one does, and the
    // pair becomes a single line feed.
    EXPECT_EQ(window("<row><c t='s'><v>0</v></c><c t='str'><v>d\r\ne</v></c></row>",
                     {{"xl/sharedStrings.xml", "<sst><si><t>a\r\nb_x000D_\nc</t></si></sst>"}})
                  .rows,
              (std::vector<Row>{{"a\nb\nc", "d\ne"}}));
}

TEST_F(ASpreadsheet, MayBeWrittenInUtf16AndLieInAnyFolder) {
    std::string long_text; // the pieces in which it is read end within characters
    for (int i = 0; i < 3000; ++i)
        long_text += "😀ü";
    for (const auto kind : {FileEncoding::Kind::utf16_little, FileEncoding::Kind::utf16_big}) {
        std::vector<ZipContent> parts;
        const auto add = [&](std::string name, const std::string& xml) {
            // The byte order mark goes in front of each part and is encoded along with it, so it
            // shows the byte order to the reader.
            parts.push_back({std::move(name), encode_file_text("\uFEFF" + xml, kind)});
        };
        // The workbook is found only through this relationship, as it isn't in the usual xl
        // folder. Its own targets then count from its folder: 1.xml is b/1.xml.
        add("_rels/.rels",
            relationships("<Relationship Id='a' Type='x/officeDocument' Target='/b/workbook.xml'/>"));
        add("b/workbook.xml", "<workbook><sheet name='Größe' r:id='r'/></workbook>");
        add("b/_rels/workbook.xml.rels", relationships("<Relationship Id='r' Target='1.xml'/>"));
        add("b/1.xml", "<row><c t='str'><v>" + long_text + "</v></c></row>");
        const auto shown = doc_read_sheet_worker(write_package(folder / "a.xlsx", parts), std::nullopt);
        ASSERT_TRUE(shown) << shown.error().sentence;
        EXPECT_EQ(shown->sheet, "Größe");
        EXPECT_EQ(shown->rows, std::vector<Row>{{long_text}});
    }
}

TEST_F(ASpreadsheet, InOpenDocumentFromExcelHasErrorsThatCallThemselvesZero) {
    // The value is 0 in all four cells, so only the shown text tells an error from a number. A #
    // alone isn't enough: "###" still gives 0, and so does a formatted amount.
    std::string cells;
    for (const char* shown : {"#DIV/0!", "#NV", "0,00 €", "###"})
        cells +=
            fmt::format("<table:table-cell office:value='0'><text:p>{}</text:p></table:table-cell>", shown);
    EXPECT_THAT(open_document("<table:table-row>" + cells + "</table:table-row>").rows,
                ElementsAre(Row{"#DIV/0!", "#NV", "0", "0"}));
}

TEST_F(ASpreadsheet, MayHaveCellsInTheRecordsOfEarlierVersions) {
    using namespace std::string_literals;
    const std::string written = read_file(files / "mixed-excel-5.xls").value();
    const auto rows_of = [&](const std::string& file) {
        EXPECT_TRUE(replace_file(folder / "a.xls", file));
        return doc_read_sheet_worker(folder / "a.xls", std::nullopt).value().rows;
    };
    // The record of a text: kind, length, row, column, style, and two bytes for the text's length.
    const std::size_t text = written.find("Gr__e & Ma_");
    // Six fields of two bytes stand before the text, so its record starts 12 bytes earlier. The
    // kind is 0x0204 with the low byte first.
    ASSERT_EQ(written.substr(text - 12, 2), "\x04\x02");
    // Each string is the kind, then what follows row and column. Kinds 2 to 5 have three bytes of
    // style: after them 39 30 is 0x3039 = 12345, and 07 01 is error 7 with the mark that it is an
    // error. The formula has two bytes of style before its result, the double 3.
    const std::pair<std::string, const char*> records[] = {{"\x04\0\0\0\0\x04"
                                                            "Dawn"s,
                                                            "Dawn"},
                                                           {"\x02\0\0\0\0\x39\x30"s, "12345"},
                                                           {"\x03\0\0\0\0\0\0\0\0\0\0\xE0\x3F"s, "0.5"},
                                                           {"\x05\0\0\0\0\x07\x01"s, "#DIV/0!"},
                                                           {"\x06\x04\0\0\0\0\0\0\0\0\x08\x40"s, "3"}};
    for (const auto& [record, shown] : records) {
        std::string file = written;
        // Length, row and column stay as they were. The new content is shorter than the old, so
        // remains of the old text follow it within the record and must not show.
        file.replace(text - 12, 2, record.substr(0, 2))
            .replace(text - 4, record.size() - 2, record.substr(2));
        EXPECT_EQ(rows_of(file).at(0).at(0), shown);
    }
}

TEST_F(ASpreadsheet, IsNotShownWithoutItsTexts) {
    const auto reason = [&](const std::vector<ZipContent>& parts) {
        const auto shown =
            doc_read_sheet_worker(write({"<row><c t='s'><v>1</v></c></row>"}, parts), std::nullopt);
        return shown ? "" : shown.error().sentence;
    };
    // Without the part of shared texts the sheet is refused, as its cells could only be shown
    // blank. An index past the end of a part that does exist is let through as an empty cell.
    EXPECT_EQ(reason({}), "Could not read sheet \"Sheet1\": xl/sharedStrings.xml is missing or unreadable");
    EXPECT_EQ(reason({{"xl/sharedStrings.xml", "<sst><si><t>a</t></si><si>"}}),
              "Could not read sheet \"Sheet1\": Its XML is damaged");
}

TEST_F(ASpreadsheet, IsNotTakenForWholeWhenASheetBreaksOff) {
    std::string file = read_file(files / "mixed.xls").value();
    // The record that ends a sheet has kind 0x0A and length 0. Searching from the back, with one
    // more zero behind it, finds the last such place, and zeros take away the end of the last
    // sheet.
    const std::string end_of_part("\x0A\0\0\0", 4);
    file.replace(file.rfind(end_of_part + '\0'), end_of_part.size(), std::string(4, '\0'));
    ASSERT_TRUE(create_file(folder / "a.xls", file));
    // The sheet has no cells to lose, but without its end record it can't be told from one that
    // was cut off, so the whole text is refused.
    EXPECT_EQ(spreadsheet_text(folder / "a.xls").error().sentence,
              "Could not read sheet \"Empty\": It ends too early");
}

TEST_F(ASpreadsheet, IsNotOneThatIsEmbeddedInIt) {
    EXPECT_THAT(doc_read_sheet_worker(files / "with-embedded-workbook.xls", std::nullopt)->rows,
                ElementsAre(Row{"outer"}));
}

TEST_F(ASpreadsheet, SaysThatItNeedsAPassword) {
    for (const char* name : {"locked.xlsx", "locked.xls", "locked.ods"})
        EXPECT_EQ(doc_read_sheet_worker(files / name, std::nullopt).error().sentence,
                  "Could not open this spreadsheet: It is protected by a password")
            << name;
}

TEST_F(ASpreadsheet, IsCutToAWindow) {
    const auto size = [&](int rows, int columns) {
        const SheetWindow shown = window(grid(rows, columns));
        EXPECT_EQ(shown.total_rows, static_cast<unsigned>(rows));
        EXPECT_EQ(shown.total_cols, static_cast<unsigned>(columns));
        return fmt::format("{}x{}{}", shown.rows.size(), shown.rows[0].size(), shown.truncated ? " cut" : "");
    };
    // Three limits work together: 5,000 rows, 200 columns and 400,000 cells. 200 columns leave
    // 400,000 / 200 = 2,000 rows and 100 columns leave 4,000; with 4 columns the limit on rows
    // comes first. The totals still tell the full size.
    EXPECT_EQ(size(6000, 4), "5000x4 cut");
    EXPECT_EQ(size(3000, 250), "2000x200 cut");
    EXPECT_EQ(size(4500, 100), "4000x100 cut");
    EXPECT_EQ(size(10, 200), "10x200");
}

TEST_F(ASpreadsheet, CanHaveItsCellsFarApart) {
    // The place in a cell counts more than the row element around it: the second cell lies in the
    // last row and column a sheet can have. Width is cut to 200 columns, which leaves 2,000 rows.
    const SheetWindow corners = window("<row>" + cell("A1") + cell("XFD1048576", "2") + "</row>");
    EXPECT_EQ(corners.total_rows, 1'048'576u);
    EXPECT_EQ(corners.total_cols, 16'384u);
    EXPECT_EQ(corners.rows.size(), 2'000u);
    EXPECT_EQ(corners.rows[0], Row{"1"});

    // The cells come last place first and without rows. The window still begins at row 8 and
    // column C, the smallest of each, so D8 has an empty cell before it.
    const SheetWindow backwards = window(cell("XFD1048576") + cell("C9", "2") + cell("D8", "3"));
    EXPECT_EQ(backwards.first_row, 8u);
    EXPECT_EQ(backwards.first_col, 3u);
    EXPECT_EQ(backwards.rows[0], (Row{"", "3"}));
    EXPECT_EQ(backwards.rows[1], Row{"2"});
    // XFE is one column past the last, 1048577 one row past the last, and row 0 lies before the
    // first. Such cells are skipped and don't widen the sheet.
    EXPECT_EQ(window("<row>" + cell("XFE1") + cell("A1048577") + cell("A0") + "</row>").total_cols,
              0u); // nowhere
}

TEST_F(ASpreadsheet, IsMeasuredAlsoBelowItsWindow) {
    // Rows 9000 and 9001 lie below the largest window but count for the measure: A9001 moves the
    // first column to 1 and E9001 makes the width 5. G9002 has a formula without a value and adds
    // neither a row nor a column.
    const SheetWindow xlsx = window(cell("B1") + cell("C9000") + cell("B9000") + cell("A9001") +
                                    cell("E9001") + "<c r='G9002'><f>1</f></c>");
    const std::string one = "<table:table-cell office:value='1'/>", none = "<table:table-cell/>";
    // The same shape with repeats: 1 + 8,999 + 1 = 9,001 rows, and one cell, three empty ones and
    // another make 5 columns. The empty cell at the end adds none.
    const SheetWindow ods = open_document(
        "<table:table-row>" + none + one + one +
        "</table:table-row><table:table-row table:number-rows-repeated='8999'/><table:table-row>" + one +
        "<table:table-cell table:number-columns-repeated='3'/>" + one + none + "</table:table-row>");
    for (const SheetWindow& shown : {xlsx, ods}) {
        EXPECT_EQ(shown.first_col, 1u);
        EXPECT_EQ(shown.total_rows, 9'001u);
        EXPECT_EQ(shown.total_cols, 5u);
        EXPECT_EQ(shown.rows.at(0).at(1), "1");
    }
}

TEST_F(ASpreadsheet, IsWidenedByTheEndOfALateRow) {
    const auto columns = [&](std::string_view end) {
        return window(
                   fmt::format(
                       R"(<row><c r="A1"><v>1</v></c><c r="C1"><v>1</v></c></row><row><c r="A9000"><v>1</v></c>)"
                       R"(<c r="B9000"><v>1</v></c>{}</row>)",
                       end))
            .total_cols;
    };
    EXPECT_EQ(columns(R"(<c r="C9000"><v>1</v></c>)"), 3u);
    // The empty G9000 doesn't count, so the width ends at E.
    EXPECT_EQ(columns(R"(<c r="E9000"><v>1</v></c><c r="G9000"/>)"), 5u);
    // The cell without a place follows C9000 and is therefore D9000.
    EXPECT_EQ(columns(R"(<c r="C9000"><v>1</v></c><c><v>1</v></c>)"), 4u);
    // The end tag inside CDATA is text. Taking it for the end of the row would lose D9000 and give
    // 3.
    EXPECT_EQ(columns(R"(<c r="C9000"><v><![CDATA[</row>]]></v></c><c r="D9000"><v>1</v></c>)"), 4u);
}

TEST_F(ASpreadsheet, InOpenDocumentHasParagraphsInItsCells) {
    // Paragraphs in a cell are separated by a line feed, and text:s stands for as many blanks as
    // it says. A covered cell keeps its column and its text, but a note attached to it is left
    // out.
    const SheetWindow shown =
        open_document("<table:table-row><table:table-cell><text:p>a</text:p><text:p>b<text:s "
                      "text:c='2'/>&amp;</text:p></table:table-cell>"
                      "<table:covered-table-cell><office:annotation><text:p>no</text:p></office:annotation>"
                      "<text:p><text:span>c</text:span><text:tab/>d</text:p></table:covered-table-cell>"
                      "<table:table-cell office:string-value='e&lt;'/></table:table-row>");
    EXPECT_THAT(shown.rows, ElementsAre(Row{"a\nb  &", "c\td", "e<"}));
}

TEST_F(ASpreadsheet, MayRepeatACellAMillionTimes) {
    // 1,048,576 rows of 16,384 cells are over 17 billion, so the repeats must be counted and not
    // carried out. Only the 2,000 rows of 200 cells in the window are filled.
    const SheetWindow shown = open_document(
        "<table:table-row table:number-rows-repeated='1048576'><table:table-cell office:value='7' "
        "office:currency='EUR' table:number-columns-repeated='16384'/></table:table-row>");
    EXPECT_EQ(shown.total_rows, 1'048'576u);
    EXPECT_EQ(shown.total_cols, 16'384u);
    EXPECT_EQ(shown.rows.size(), 2'000u);
    EXPECT_EQ(shown.rows.back(), Row(200, "7"));
}

TEST_F(ASpreadsheet, IsWrittenAsText) {
    // Column A is empty and left out, so B1 begins its line and D1 makes the third column. The
    // empty second row stays as an empty line.
    EXPECT_EQ(
        spreadsheet_text(write({cell("B1") + cell("D1", "2") + cell("B3", "3"), ""})).value_or(""),
        "## Sheet: Sheet1 (3 rows x 3 columns)\n1\t\t2\n\n3\n\n## Sheet: Sheet2 (0 rows x 0 columns)\n\n");
    const std::string long_text = "<row><c t='str'><v>" + std::string(150'000, 'a') + "</v></c></row>";
    // The three texts have 450,000 letters together, but the result stops at 200,016 bytes.
    const auto cut = spreadsheet_text(write({long_text + long_text + long_text, cell("A1")}));
    EXPECT_EQ(cut->size(), 200'016u);
    // A workbook without sheets gives an empty text here, while doc_read_sheet_worker refuses it.
    EXPECT_EQ(spreadsheet_text(write({})).value_or("none"), "");
    // One damaged sheet fails the whole text, although the sheet before it could be read.
    EXPECT_FALSE(spreadsheet_text(write({cell("A1"), "<row></wrong>"})));
}

} // namespace
} // namespace zizo
