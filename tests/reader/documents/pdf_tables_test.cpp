/*
 * Checks how texts that merely stand at places on a PDF page become lines again, with tabs between
 * the cells of a table and blanks or separate lines elsewhere. Each test places strings with
 * Pages::at and then calls Pages::text, which assembles a whole PDF, writes it to a test folder
 * and gives it to extract_document_text. No ruling lines are drawn, so a table can be known only
 * by the positions and widths of its texts. A form feed ends each page in the expected texts.
 */
#include "base/files.h"
#include "support/test_folder.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// Puts texts on pages of a PDF, as a program does that prints a sheet: each cell by itself.
class Pages {
public:
    // y counts down from the top, while PDF counts up from the bottom of the 800 high page: 40
    // becomes 760. The text goes unescaped into a PDF string, so it must hold no backslash or
    // unpaired parenthesis. The first call also starts the first page.
    Pages& at(double x, double y, std::string_view text) {
        if (drawn_.empty()) next_page();
        drawn_.back() += fmt::format("BT /F1 10 Tf {} {} Td ({}) Tj ET\n", x, 800 - y, text);
        return *this;
    }
    Pages& next_page() {
        drawn_.emplace_back();
        return *this;
    }

    std::string text() const {
        const TestFolder folder;
        EXPECT_TRUE(replace_file(folder / "a.pdf", file()));
        const auto text = extract_document_text(folder / "a.pdf");
        // A refusal comes back as its sentence, so a failing comparison shows the reason.
        return text ? *text : text.error().sentence;
    }

private:
    std::string file() const {
        // Objects 1 to 3 are the catalog, the page tree and the font. The tree stays empty until
        // the loop has given the pages their numbers.
        std::vector<std::string> objects = {"<</Type/Catalog/Pages 2 0 R>>", "",
                                            "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"};
        std::string pages;
        for (const std::string& drawn : drawn_) {
            // Each page takes two numbers, its own and that of its content: 4 and 5 for the first
            // page, 6 and 7 for the second. Both are worked out before either object is added.
            pages += fmt::format("{} 0 R ", objects.size() + 1);
            objects.push_back(fmt::format("<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents {} 0 R"
                                          "/Resources<</Font<</F1 3 0 R>>>>>>",
                                          objects.size() + 2));
            objects.push_back(fmt::format("<</Length {}>>stream\n{}\nendstream", drawn.size(), drawn));
        }
        objects[1] = fmt::format("<</Type/Pages/Kids[{}]/Count {}>>", pages, drawn_.size());

        // Entries of the cross-reference table must be exactly 20 bytes long, hence the padded
        // numbers and the blank before each line feed. The first one is the free entry 0 that the
        // format demands.
        std::string file = "%PDF-1.4\n", places = "0000000000 65535 f \n";
        for (std::size_t number = 1; number <= objects.size(); ++number) {
            // The offset has to be noted before the object is appended, as it points to the
            // object's first byte.
            places += fmt::format("{:010} 00000 n \n", file.size());
            file += fmt::format("{} 0 obj\n{}\nendobj\n", number, objects[number - 1]);
        }
        // The table follows the last object directly, so file.size() is where it starts. Its count
        // is one above the number of objects because of entry 0.
        return file +
               fmt::format("xref\n0 {0}\n{1}trailer\n<</Size {0}/Root 1 0 R>>\nstartxref\n{2}\n%%EOF\n",
                           objects.size() + 1, places, file.size());
    }

    // The drawing commands of each page; at() adds to the last one.
    std::vector<std::string> drawn_;
};

TEST(ATableInAPdf, KeepsItsRowsAndItsEmptyCells) {
    Pages statement;
    statement.at(40, 40, "Day").at(100, 40, "Text").at(250, 40, "Debit").at(320, 40, "Credit");
    // Amounts are aligned on the right: "980.00" at 263 and "12.40" at 268 both end near 293 in
    // this font. Their starts differ from each other and from the heading at 250, yet they share a
    // column.
    statement.at(40, 53, "01.03.").at(100, 53, "Rent for March").at(263, 53, "980.00");
    statement.at(40, 66, "02.03.").at(100, 66, "Salary").at(330, 66, "2,900.10");
    statement.at(40, 79, "03.03.").at(100, 79, "Coffee beans").at(268, 79, "12.40");
    statement.next_page(); // without headings
    // No debit stands on this page, but its empty cell is expected, so the columns must be carried
    // over from the page before.
    statement.at(40, 40, "04.03.").at(100, 40, "Refund").at(341, 40, "31.00");
    statement.at(40, 53, "05.03.").at(100, 53, "Tax refund").at(336, 53, "410.00");
    EXPECT_EQ(statement.text(), "Day\tText\tDebit\tCredit\n"
                                "01.03.\tRent for March\t980.00\n"
                                "02.03.\tSalary\t\t2,900.10\n"
                                "03.03.\tCoffee beans\t12.40\n\n\f"
                                "04.03.\tRefund\t\t31.00\n"
                                "05.03.\tTax refund\t\t410.00\n\n\f");
}

// The text is as wide as its column, and the number beside it stands at half its height.
TEST(ATableInAPdf, HasAWrappedCellInOneRow) {
    Pages invoice;
    invoice.at(40, 40, "No").at(60, 40, "Article").at(200, 40, "Price");
    // The lines at 60 and 72 have their middle at 66, where the number and price stand. Sorted by
    // height alone, the price would come between the two halves of the text. One blank joins them,
    // whether or not the first half ends in one.
    invoice.at(40, 66, "1").at(60, 60, "Screws of steel ").at(60, 72, "in a box").at(202, 66, "4.20");
    invoice.at(40, 96, "2").at(60, 90, "Glue for wood and").at(60, 102, "paper").at(202, 96, "3.10");
    invoice.at(40, 120, "3").at(60, 120, "Nails").at(202, 120, "1.00");
    EXPECT_EQ(invoice.text(), "No\tArticle\tPrice\n"
                              "1\tScrews of steel in a box\t4.20\n"
                              "2\tGlue for wood and paper\t3.10\n"
                              "3\tNails\t1.00\n\n\f");
}

// Banks say below a booking what it was for, in as many lines as it takes.
TEST(ATableInAPdf, GoesOnAfterALongPurpose) {
    Pages statement;
    statement.at(40, 40, "01.12.").at(100, 40, "Direct debit").at(400, 40, "18.60");
    // The lines stand at 52 to 136 and the next booking at 148, all 12 apart, so no gap shows
    // where a booking ends. Each line fills just the second column and therefore begins with a
    // tab.
    for (int line = 1; line <= 8; ++line)
        statement.at(100, 40 + 12 * line, fmt::format("Reference {}", line));
    statement.at(40, 148, "02.12.").at(100, 148, "Payment").at(395, 148, "150.00");
    EXPECT_THAT(statement.text(), HasSubstr("01.12.\tDirect debit\t18.60\n\tReference 1\n"));
    EXPECT_THAT(statement.text(), HasSubstr("\tReference 8\n02.12.\tPayment\t150.00\n"));
}

TEST(ATableInAPdf, IsReadOnInItsOtherHalf) {
    Pages codes;
    // Both halves share their heights, so "0200" at 40 and "0204" at 300 are on one line of the
    // page. The left half must still come out whole before the right one, with an empty line
    // between.
    for (const int half : {0, 1})
        for (int row = 0; row < 4; ++row)
            codes.at(40 + 260 * half, 40 + 13 * row, fmt::format("020{}", 4 * half + row))
                .at(90 + 260 * half, 40 + 13 * row, fmt::format("Town {}", 4 * half + row));
    EXPECT_EQ(codes.text(), "0200\tTown 0\n0201\tTown 1\n0202\tTown 2\n0203\tTown 3\n\n"
                            "0204\tTown 4\n0205\tTown 5\n0206\tTown 6\n0207\tTown 7\n\n\f");
}

TEST(APdfWithoutTables, KeepsTheLinesOfItsLists) {
    Pages contents;
    // The three texts of a line look like cells, but 70 holds a title in the first line and a
    // number in the others. Blanks instead of tabs show that no table was seen.
    contents.at(40, 40, "1").at(70, 40, "Introduction").at(400, 40, "3");
    contents.at(70, 52, "1.1").at(100, 52, "Coffee . . . . . . . . .").at(400, 52, "4");
    contents.at(70, 64, "1.2").at(100, 64, "Tea . . . . . . . . . . .").at(400, 64, "12");
    EXPECT_EQ(contents.text(), "1 Introduction 3\n"
                               "1.1 Coffee . . . . . . . . . 4\n"
                               "1.2 Tea . . . . . . . . . . . 12\n\n\f");

    Pages program;
    program.at(40, 40, "1").at(70, 40, "for cup in cups:").at(200, 40, "# all of them");
    program.at(40, 52, "2").at(90, 52, "fill[cup]").at(40, 64, "3").at(90, 64, "drink[cup]");
    EXPECT_EQ(program.text(), "1 for cup in cups: # all of them\n2 fill[cup]\n3 drink[cup]\n\n\f");
}

TEST(APdfWithoutTables, IsReadColumnByColumn) {
    Pages paper;
    for (const int x : {40, 300})
        for (int line = 0; line < 8; ++line)
            paper.at(x, 40 + 12 * line, fmt::format("Column {} has line {} of the long report.", x, line));
    EXPECT_THAT(paper.text(), HasSubstr("Column 40 has line 6 of the long report.\n"
                                        "Column 40 has line 7 of the long report.\n"));

    Pages letter;
    letter.at(40, 40, "Anna Miller").at(40, 52, "Main Street 5").at(40, 64, "50667 Cologne");
    letter.at(400, 40, "Phone 4711").at(400, 52, "Fax 4712").at(400, 64, "3 March 2026");
    EXPECT_THAT(letter.text(), HasSubstr("Anna Miller\nMain Street 5\n50667 Cologne\n"));
}

} // namespace
} // namespace zizo
