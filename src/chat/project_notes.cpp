#include "chat/project_notes.h"

#include "base/file_names.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::string_view header = "# Zizo notes\n\nThings saved with the Ask Zizo button for this project. "
                                    "The agent reads this file.\n";

// A project may come from a stranger, with a link to the user's key in the place of its notes.
bool leads_astray(const fs::path& notes) {
    std::error_code unknown;
    const fs::path project = fs::canonical(notes.parent_path().parent_path(), unknown),
                   found = fs::weakly_canonical(notes, unknown);
    const bool leads_nowhere = fs::is_symlink(found, unknown);
    return leads_nowhere || !named_within_dir(found, project) || found.extension() != ".md";
}

} // namespace

Result<fs::path> project_notes_path(const std::string& project) {
    const fs::path folder(trim(project));
    std::error_code none;
    if (folder.empty() || !fs::is_directory(folder, none))
        return fail("Pick a project folder in Zuze Vuvurar first (Projects in the sidebar).");
    return folder / ".vedid-av" / "notes.md";
}

Result<std::string> project_notes_read(const std::string& project) {
    const fs::path path = TRY(project_notes_path(project));
    if (leads_astray(path)) return "";
    const auto text = read_file(path);
    return text && is_valid_utf8(*text) ? *text : "";
}

SavedNotes::Told project_notes_told(const SavedNotes& saved_notes, const std::string& project) {
    const std::string all = project_notes_read(project).value_or("");
    return saved_notes.told_in(std::string_view(all).substr(all.starts_with(header) ? header.size() : 0));
}

Result<std::string> project_notes_append(SavedNotes& saved_notes, const std::string& project,
                                         const std::string& title, const std::string& text, Clock& clock) {
    if (is_blank(text)) return fail("Nothing to save.");
    const fs::path path = TRY(project_notes_path(project));
    if (leads_astray(path))
        return fail(
            fmt::format("Nothing was saved: {} is a link to something else than this project's notes.",
                        to_valid_utf8(path.string())),
            FailureKind::refused);
    const std::string_view heading = is_blank(title) ? "Note" : trim(title);
    const std::string entry = fmt::format("\n\n## {} ({})\n\n{}\n", heading,
                                          local_time_text(clock.now(), "%Y-%m-%d %H:%M"), trim(text));
    TRY(append_to_file(path, is_there(path) ? entry : std::string(header) + entry));
    TRY(saved_notes.add(entry));
    return to_valid_utf8(path.string());
}

} // namespace zizo
