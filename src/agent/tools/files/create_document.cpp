#include "agent/tools/files/create_document.h"

#include "agent/safety/guard_rules.h"
#include "agent/state/paths.h"
#include "agent/tools/files/document_words.h"
#include "agent/tools/files/undo.h"
#include "base/files.h"
#include "base/text.h"
#include "workspace/documents/word_writer.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// "Meeting 12.03.2026" has no ending, whatever follows its last point.
fs::path with_word_ending(const fs::path& path) {
    static constexpr std::string_view endings[] = {".doc", ".docm", ".dot", ".dotx", ".odt", ".rtf",
                                                   ".txt", ".md",   ".pdf", ".html", ".htm"};
    const std::string ending = lower_case_ascii(path.extension().string());
    if (ending == ".docx") return path;
    return is_one_of(ending, endings) ? fs::path(path).replace_extension(".docx")
                                      : fs::path(path.string() + ".docx");
}

ToolOutcome create_document_docx(const ToolCallContext& context, const ToolArguments& arguments,
                                 const GuardConfig& config, FileHistory& history) {
    const std::string markdown = arguments.text("markdown");
    const auto written = arguments.trimmed("path");
    if (!written || is_blank(markdown))
        return tool_error("create_document needs a path and the markdown content");
    const fs::path path = with_word_ending(resolve_agent_path(*written));
    // The guard has seen the path as it was written.
    if (is_path_denied(config, "create_document", path)) return tool_error(denied_by_a_rule(path));

    std::error_code error;
    fs::create_directories(path.parent_path(), error);
    if (error)
        return tool_error(fmt::format("could not create folder {}: {}", path.parent_path().string(),
                                      system_error_text(error.value())));
    const auto bytes = markdown_to_docx(markdown);
    if (!bytes) return tool_error("could not build the document: " + bytes.error().sentence);
    const auto present = read_file(path);
    const auto own = history.changed_files(context.run_id);
    if (present && is_made_of_markdown(*present) && std::ranges::find(own, path.string()) == own.end())
        return tool_error(
            fmt::format("Not written: {} is there already, and was not made here. Take another name. "
                        "Where the user wants it replaced, delete_file it first.",
                        path.string()));
    if (present && !is_made_of_markdown(*present))
        return tool_error(
            fmt::format("Not written: another program has put more into {} than create_document can write, "
                        "such as pictures "
                        "and styles, and all of that would be lost. Take another name for a new document. {}",
                        path.string(), how_to_change_words(path)));
    const auto undo_warning = copy_for_undo(history, context, "create_document", path);
    const bool existed = is_there(path), is_new = read_file(path) != *bytes;
    if (const auto saved = replace_file(path, *bytes); !saved)
        return tool_error(fmt::format("could not write {}: {}", path.string(), saved.error().sentence));

    ToolOutcome outcome{
        .text = fmt::format("Created {} ({} bytes)", path.string(), bytes->size()),
        .data = {{"result",
                  fmt::format("{} Word document {} ({} bytes on disk). Tell the user this exact path.",
                              existed ? "Overwrote" : "Created", path.string(), bytes->size())},
                 {"path", path.string()},
                 {"bytes", bytes->size()}},
        .changed = is_new,
        .amount = counted(bytes->size(), "byte")};
    if (undo_warning) outcome.data["undo_warning"] = *undo_warning;
    return outcome;
}

} // namespace

void add_document_tool(ToolSet& tools, const GuardSettings& settings, FileHistory& history) {
    tools.add("create_document", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return create_document_docx(context, arguments, settings.load_guard_config(), history);
    });
}

} // namespace zizo
