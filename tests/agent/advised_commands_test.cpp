#include "agent/state/paths.h"
#include "agent/tools/files/create_document.h"
#include "agent/tools/files/files.h"
#include "base/files.h"
#include "base/process.h"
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

    std::string text_made(const std::string& name, const std::string& draft, const std::string& content) {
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
        return text_after(refusal.substr(command + 5), wanted);
    }

    std::string text_after(const std::string& command, const fs::path& wanted) {
        const auto done = run_process({{"bash", "-c", command}}, {.limit = 180s});
        EXPECT_TRUE(done && done->succeeded());
        return extract_document_text(wanted).value_or("(not made)");
    }

    TestHome home;
};

TEST_F(AnAdvisedCommand, MakesASpreadsheet) {
    // A price that is a number has lost its last zero, and the postcode has kept its first.
    EXPECT_EQ(text_made("Prices.xlsx", "Prices.csv", "Article,Price,From\n\"Dübel, groß\",2.50,\"01067\"\n"),
              "## Sheet: Prices (2 rows x 3 columns)\nArticle\tPrice\tFrom\nDübel, groß\t2.5\t01067\n\n");
}

TEST_F(AnAdvisedCommand, MakesAPdf) {
    EXPECT_THAT(text_made("Letter.pdf", "Letter.docx", "Grüße aus Köln"), HasSubstr("Grüße aus Köln"));
}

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
    EXPECT_THAT(create(), HasSubstr("replaces the Bill.pdf that is there"));
}

TEST_F(AnAdvisedCommand, MakesSlides) {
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
    EXPECT_THAT(text_made("Talk.pptx", "Talk.fodp", slides), HasSubstr("Größe der Dübel"));
}

} // namespace
} // namespace zizo
