/*
 * Writes a small Word document into the program's home and has the page read it through three
 * commands, two that fit the file and one that must refuse it.
 */
#include "base/files.h"
#include "base/zip_archive.h"
#include "end-to-end/running_program.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

// The program that reads documents stands beside the installed one.
TEST(APage, ReadsDocuments) {
    VirtualDesktop desktop;
    RunningProgram program;
    const fs::path letter = program.home() / "letter.docx";
    // A .docx is a zip archive; this one has just the part with the text, a single bold run, hence
    // the strong element below.
    const auto bytes = write_zip(
        std::vector<ZipContent>{{"word/document.xml", "<w:p><w:r><w:b/><w:t>Dear Sir</w:t></w:r></w:p>"}});
    ASSERT_TRUE(bytes && create_file(letter, *bytes));

    const auto ask = [&](std::string_view command) {
        // A refusal becomes an ordinary string, so the last check can compare its sentence.
        return program.page("main").run(
            fmt::format("shell.invoke('{}', {{ path: '{}' }}).catch(String)", command, letter.string()));
    };
    EXPECT_EQ(ask("fs_extract_text"), "Dear Sir\n");
    EXPECT_EQ(ask("doc_read_docx").at("html"), "<p><strong>Dear Sir</strong></p>");
    EXPECT_EQ(ask("doc_read_pptx"), "This doesn't look like a PowerPoint presentation (no slides found).");
}

} // namespace
} // namespace zizo
