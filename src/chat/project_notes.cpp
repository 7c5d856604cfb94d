#include "chat/project_notes.h"

#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::string_view header = "# Zizo notes\n\nThings saved with the Ask Zizo button for this project. "
                                    "The agent reads this file.\n";

} // namespace

Result<fs::path> project_notes_path(const std::string& project) {
    const fs::path folder(trim(project));
    std::error_code none;
    if (folder.empty() || !fs::is_directory(folder, none))
        return fail("Pick a project folder in Zuze Vuvurar first (Projects in the sidebar).");
    return folder / ".vedid-av" / "notes.md";
}

Result<std::string> project_notes_read(const std::string& project) {
    const auto text = read_file(TRY(project_notes_path(project)));
    return text && is_valid_utf8(*text) ? *text : "";
}

Result<std::string> project_notes_append(const std::string& project, const std::string& title,
                                         const std::string& text, Clock& clock) {
    if (is_blank(text)) return fail("Nothing to save.");
    const fs::path path = TRY(project_notes_path(project));
    const std::string_view heading = is_blank(title) ? "Note" : trim(title);
    const std::string entry = fmt::format("\n\n## {} ({})\n\n{}\n", heading,
                                          local_time_text(clock.now(), "%Y-%m-%d %H:%M"), trim(text));
    TRY(append_to_file(path, is_there(path) ? entry : std::string(header) + entry));
    return to_valid_utf8(path.string());
}

} // namespace zizo
