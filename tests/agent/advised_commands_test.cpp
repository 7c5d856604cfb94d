/*
 * Follows the advice in the tools' refusals to the letter and checks that it works. A test calls a
 * tool, cuts the command out of its message, runs it in bash and looks at the text of the
 * resulting file. For edit_file the placeholders OLD WORDS and NEW WORDS are filled in first.
 * Inputs in other formats are made by soffice, so the tests need that program, and they depend on
 * the exact wording around each command.
 */
#include "agent/state/paths.h"
#include "agent/tools/files/create_document.h"
#include "agent/tools/files/files.h"
#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "support/test_home.h"
#include "support/tool_calls.h"
#include "workspace/documents/documents.h"
#include "workspace/documents/word_writer.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::HasSubstr;

// What write_file refuses comes with a way. It is gone here as a model would go it.
class AnAdvisedCommand : public testing::Test, protected ToolCalls {
protected:
    AnAdvisedCommand() {
        add_file_tools(tools);
        add_document_tool(tools);
    }

    // Asks write_file for a format it refuses, writes the draft that the refusal names and runs
    // the command that follows. Without a command the refusal itself is returned, so that the
    // failed comparison shows it.
    std::string text_made(const std::string& name, const std::string& draft, const std::string& content) {
        // The space in the folder's name tests that the command quotes its paths.
        const fs::path wanted = home / "My files" / name;
        fs::create_directories(wanted.parent_path());
        const std::string refusal =
            call("write_file", {{"path", wanted}, {"content", content}}).data.value("error", "");
        const std::size_t command = refusal.find("run: ");
        EXPECT_THAT(refusal, HasSubstr(draft));
        if (command == refusal.npos) return refusal;

        const bool is_document = draft.ends_with(".docx"); // which create_document writes so
        EXPECT_TRUE(replace_file(resolve_agent_path(draft),
                                 is_document ? markdown_to_docx(content).value() : content));
        // 5 is the length of "run: "; the command is all that follows.
        return text_after(refusal.substr(command + 5), wanted);
    }

    // Returns the path of the new file: "Letter.docx" with the ending "doc" gives Letter.doc in
    // the same folder.
    fs::path converted(const std::string& name, const std::string& content, const std::string& ending) {
        EXPECT_TRUE(replace_file(home / name, content));
        // A profile of its own keeps soffice away from the user's settings and from an instance
        // that is already running.
        const auto done =
            run_process({{"soffice", "-env:UserInstallation=file://" + (home / "office").string(),
                          "--headless", "--convert-to", ending, "--outdir", home.path(), home / name}},
                        {.limit = 180s});
        EXPECT_TRUE(done && done->succeeded());
        return (home / name).replace_extension(ending);
    }

    std::string text_after(const std::string& command, const fs::path& wanted) {
        const auto done = run_process({{"bash", "-c", command}}, {.limit = 180s});
        EXPECT_TRUE(done && done->succeeded());
        // A missing file becomes a text that no test expects, so the test fails with a readable
        // comparison.
        return extract_document_text(wanted).value_or("(not made)");
    }

    TestHome home;
};

// The comma in quotes must not split its cell: the heading and one article make 2 rows of 3
// columns.
TEST_F(AnAdvisedCommand, MakesASpreadsheet) {
    // A price that is a number has lost its last zero, and the postcode has kept its first.
    EXPECT_EQ(text_made("Prices.xlsx", "Prices.csv", "Article,Price,From\n\"Dübel, groß\",2.50,\"01067\"\n"),
              "## Sheet: Prices (2 rows x 3 columns)\nArticle\tPrice\tFrom\nDübel, groß\t2.5\t01067\n\n");
}

TEST_F(AnAdvisedCommand, MakesAPdf) {
    EXPECT_THAT(text_made("Letter.pdf", "Letter.docx", "Grüße aus Köln"), HasSubstr("Grüße aus Köln"));
}

// Here the command comes in the result and not in an error, as create_document does its part and
// leaves the conversion to the command.
TEST_F(AnAdvisedCommand, MakesThePdfThatCreateDocumentWasAskedFor) {
    const fs::path wanted = home / "Bill.pdf";
    const auto create = [&] {
        return call("create_document", {{"path", wanted}, {"markdown", "Größe: 5 m"}})
            .data.value("result", "");
    };
    const std::string result = create();
    const std::size_t command = result.find("run: ");
    ASSERT_NE(command, result.npos) << result;
    EXPECT_THAT(text_after(result.substr(command + 5), wanted), HasSubstr("Größe: 5 m"));
    // The command has made Bill.pdf by now, so the same call has to say that it would be replaced.
    EXPECT_THAT(create(), HasSubstr("replaces the Bill.pdf that is there"));
}

// A presentation as one flat XML file, with a single slide and text box, so that it can be written
// as plain text.
const std::string slides =
    R"(<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
    xmlns:draw="urn:oasis:names:tc:opendocument:xmlns:drawing:1.0"
    xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0"
    xmlns:svg="urn:oasis:names:tc:opendocument:xmlns:svg-compatible:1.0" office:version="1.2"
    office:mimetype="application/vnd.oasis.opendocument.presentation"><office:body><office:presentation>
<draw:page draw:name="1"><draw:frame svg:x="2cm" svg:y="2cm" svg:width="20cm" svg:height="3cm"><draw:text-box>
<text:p>Größe der Dübel</text:p></draw:text-box></draw:frame></draw:page>
</office:presentation></office:body></office:document>)";

TEST_F(AnAdvisedCommand, MakesSlides) {
    EXPECT_THAT(text_made("Talk.pptx", "Talk.fodp", slides), HasSubstr("Größe der Dübel"));
}

// Covers two kinds of advice: for the doc file a command that prints the text, for the odp file a
// command that makes another file to be read afterwards.
TEST_F(AnAdvisedCommand, ReadsWhatReadFileCannot) {
    const fs::path letter = converted("Letter.docx", markdown_to_docx("Grüße aus Köln").value(), "doc");
    const fs::path talk = converted("Talk.fodp", slides, "odp");
    const auto way_to_read = [&](const fs::path& document) {
        const std::string refusal = call("read_file", {{"path", document}}).data.value("error", "");
        // 12 is the length of "run_command ".
        return refusal.substr(std::min(refusal.size(), refusal.find("run_command ") + 12));
    };
    const auto printed = run_process({{"bash", "-c", way_to_read(letter)}}, {.limit = 180s});
    EXPECT_THAT(printed.value().output.head, HasSubstr("Grüße aus Köln"));

    const std::string way = way_to_read(talk);
    const std::size_t then = way.find(", then read_file ");
    ASSERT_NE(then, way.npos) << way;
    // The command ends where ", then read_file " begins, and after those 17 characters comes the
    // path of the file it makes.
    EXPECT_THAT(text_after(way.substr(0, then), way.substr(then + 17)), HasSubstr("Größe der Dübel"));
}

TEST_F(AnAdvisedCommand, ChangesLinesInACellAsReadFileShowsThem) {
    const fs::path table = converted("Customers.csv", "Meier,\"Ring 1\nDresden\"\n", "xlsx");
    // Takes the 14 characters from "Ring 1" to the end of "Dresden" as read_file shows them,
    // whatever stands there for the line break, since a model would copy just that.
    const std::string shown = call("read_file", {{"path", table}}).data.value("content", ""),
                      address = shown.substr(shown.find("Ring 1"), sizeof "Ring 1\nDresden" - 1);
    std::string command = call("edit_file", {{"path", table}, {"old_text", address}, {"new_text", "-"}})
                              .data.value("error", "");
    // Drops the sentence before the command.
    command.erase(0, command.find("python3"));
    command = replace_all(replace_all(command, "OLD WORDS", address), "NEW WORDS", "Ring 5\nDresden");
    EXPECT_THAT(text_after(command, table), HasSubstr("Ring 5"));
}

// A1 and A2 both hold 6.8 through the repeated row, and A3 is their sum. That makes the old value
// ambiguous and shows whether the formula is calculated anew.
TEST_F(AnAdvisedCommand, ChangesANumberAndWhatIsCalculatedFromIt) {
    const std::string sums =
        R"XML(<?xml version="1.0" encoding="UTF-8"?>
<office:document xmlns:office="urn:oasis:names:tc:opendocument:xmlns:office:1.0"
    xmlns:table="urn:oasis:names:tc:opendocument:xmlns:table:1.0"
    xmlns:text="urn:oasis:names:tc:opendocument:xmlns:text:1.0" office:version="1.2"
    office:mimetype="application/vnd.oasis.opendocument.spreadsheet"><office:body><office:spreadsheet>
<table:table table:name="My sums"><table:table-row table:number-rows-repeated="2">
<table:table-cell office:value-type="float" office:value="6.8"/></table:table-row><table:table-row>
<table:table-cell table:formula="=SUM([.A1:.A2])"/></table:table-row></table:table>
<table:table table:name="Other"><table:table-row><table:table-cell office:value-type="string"><text:p>kept</text:p>
</table:table-cell></table:table-row></table:table></office:spreadsheet></office:body></office:document>)XML";
    for (const char* kind : {"ods", "xlsx"}) {
        const fs::path table = converted("Sums.fods", sums, kind);
        std::string command = call("edit_file", {{"path", table}, {"old_text", "6.8"}, {"new_text", "7"}})
                                  .data.value("error", "");
        command.erase(0, command.find("python3"));
        // 6.80 is written differently from the cell's 6.8, so the command has to compare numbers
        // and not text.
        command = replace_all(replace_all(command, "OLD WORDS", "6.80"), "NEW WORDS", "7");
        // Run directly, because text_after expects success, and this run should only name the two
        // cells that match.
        const auto unclear = run_process({{"bash", "-c", command}}, {.limit = 180s});
        EXPECT_THAT(unclear.value().error.head, HasSubstr("My sums!A1, My sums!A2"));
        // Naming the cell settles it: A2 becomes 7, A1 stays 6.8 and the sum goes from 13.6 to
        // 13.8. The second sheet has to come through unchanged.
        EXPECT_EQ(text_after(command + " 'My sums!A2'", table),
                  "## Sheet: My sums (3 rows x 1 columns)\n6.8\n7\n13.8\n\n"
                  "## Sheet: Other (1 rows x 1 columns)\nkept\n\n")
            << kind;
    }
}

} // namespace
} // namespace zizo
