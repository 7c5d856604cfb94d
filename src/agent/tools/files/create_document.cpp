/*
 * Builds a Word file from Markdown and reports it to the model. The arguments are checked first,
 * then the folder is made, then the document is built in memory, and the file is replaced last, so
 * a failed build leaves an existing file as it was. When another ending was asked for, the result
 * also holds the command that turns the Word file into that kind.
 */
#include "agent/tools/files/create_document.h"

#include "agent/state/paths.h"
#include "agent/tools/files/how_to_make.h"
#include "base/file_names.h"
#include "base/text.h"
#include "workspace/documents/plain_text.h"
#include "workspace/documents/word_writer.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// A PDF was wanted: it takes one command more.
std::string what_next(const fs::path& document, const fs::path& wanted) {
    // Lower case, so that "Report.PDF" counts as a PDF too.
    const std::string ending = lower_case_ascii(wanted.extension().string());
    if (ending != ".pdf" && ending != ".odt") return "Tell the user this exact path.";
    const std::string name = wanted.filename();
    return fmt::format("The user wants {}, so run: {}{}", name, conversion(document, wanted),
                       name_is_taken(wanted)
                           ? fmt::format("\nThat replaces the {} that is there. Unless it is yours "
                                         "or the user wants that, call again with another name.",
                                         name)
                           : "");
}

ToolOutcome create_document_docx(const ToolCallContext&, const ToolArguments& arguments) {
    const std::string markdown = arguments.text("markdown");
    const auto written = arguments.trimmed("path");
    if (!written || is_blank(markdown))
        return tool_error("create_document needs a path and the markdown content");
    // `wanted` keeps the ending that was asked for, which the check below and what_next need;
    // `path` is the file that gets written.
    const fs::path wanted = resolve_agent_path(*written), path = with_ending(wanted, ".docx");
    // Sheets and slides are turned away before the folder is made, so that a refusal leaves
    // nothing on the disk.
    if (const auto kind = preview_kind(wanted); kind == "sheet" || kind == "pptx")
        return tool_error("Not written: create_document makes Word documents alone.", how_to_make(wanted));

    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    if (error)
        return tool_error(fmt::format("could not create folder {}: {}", path.parent_path().string(),
                                      system_error_text(error.value())));
    const auto bytes = markdown_to_docx(markdown);
    if (!bytes) return tool_error("could not build the document: " + bytes.error().sentence);
    // Both have to be known before the file is replaced: afterwards it would exist in any case and
    // hold these very bytes, and an unchanged document would be told as a change or a new one as
    // overwritten.
    const bool existed = is_there(path), is_new = read_file(path) != *bytes;
    if (const auto saved = replace_file(path, *bytes); !saved)
        return tool_error(fmt::format("could not write {}: {}", path.string(), saved.error().sentence));

    return {.text = fmt::format("Created {} ({} bytes)", path.string(), bytes->size()),
            .data = {{"result", fmt::format("{} Word document {} ({} bytes on disk). {}",
                                            existed ? "Overwrote" : "Created", path.string(), bytes->size(),
                                            what_next(path, wanted))},
                     {"path", path.string()},
                     {"bytes", bytes->size()}},
            .changed = is_new,
            .amount = counted(bytes->size(), "byte")};
}

} // namespace

void add_document_tool(ToolSet& tools) { tools.add("create_document", create_document_docx); }

} // namespace zizo
