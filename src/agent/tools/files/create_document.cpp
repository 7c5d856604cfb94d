#include "agent/tools/files/create_document.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "base/files.h"
#include "base/text.h"
#include "workspace/documents/word_writer.h"

#include <fmt/format.h>

namespace zizo {

namespace {

ToolOutcome create_document_docx(const ToolArguments& arguments, const GuardConfig& config) {
    const std::string markdown = arguments.text("markdown");
    const auto written = arguments.trimmed("path");
    if (!written || is_blank(markdown))
        return tool_error("create_document needs a path and the markdown content");
    fs::path path = resolve_agent_path(*written);
    if (lower_case_ascii(path.extension().native()) != ".docx") path.replace_extension(".docx");
    // The guard has seen the path as it was written.
    if (is_path_denied(config, "create_document", path)) return tool_error(denied_by_a_rule(path));

    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    if (error)
        return tool_error(fmt::format("could not create folder {}: {}", path.parent_path().string(),
                                      system_error_text(error.value())));
    const auto bytes = markdown_to_docx(markdown);
    if (!bytes) return tool_error("could not build the document: " + bytes.error().sentence);
    const bool existed = is_there(path);
    if (const auto saved = replace_file(path, *bytes); !saved)
        return tool_error(fmt::format("could not write {}: {} (is it open in Word?)", path.string(),
                                      saved.error().sentence));

    return {.text = fmt::format("Created {} ({} bytes)", path.string(), bytes->size()),
            .data = {{"result",
                      fmt::format("{} Word document {} ({} bytes on disk). Tell the user this exact path.",
                                  existed ? "Overwrote" : "Created", path.string(), bytes->size())},
                     {"path", path.string()},
                     {"bytes", bytes->size()}},
            .amount = counted(bytes->size(), "byte")};
}

} // namespace

void add_document_tool(ToolSet& tools, const GuardSettings& settings) {
    tools.add("create_document", [&](const ToolCallContext&, const ToolArguments& arguments) {
        return create_document_docx(arguments, settings.load_guard_config());
    });
}

} // namespace zizo
