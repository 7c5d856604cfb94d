/*
 * Tells from outside whether a file is open in an editor with changes that aren't saved. The signs
 * are window titles with a mark for changes, and the lock files that LibreOffice puts beside its
 * documents. The last function goes the other way, from a window to the file it shows.
 */
#include "agent/run/calls/open_editors.h"

#include "agent/safety/call_reading.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/open_files.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>

namespace zizo {

namespace fs = std::filesystem;

namespace {

constexpr std::array<std::string_view, 3> marks = {"*", "•", "●"};

// Whether a file name would continue with this text. Behind "notes.txt", ".bak" goes on and makes
// it another file, while ". " only ends a sentence.
bool goes_on_as_name(std::string_view text) {
    return !text.empty() && (std::isalnum(static_cast<unsigned char>(text[0])) || text[0] == '-' ||
                             text[0] == '_' || (text[0] == '.' && text.size() > 1 && text[1] != ' '));
}

// A title without a slash names no folder, so it can't speak against the file. For a file in
// Documents under the home folder, "letter.txt (~/Downloads)" holds neither the full path nor
// "~/Documents" and is about another one.
bool tells_another_folder(std::string_view title, const fs::path& folder) {
    if (!title.contains('/')) return false;
    const auto home = user_folder(UserFolder::home);
    const fs::path in_home = home ? folder.lexically_relative(*home) : fs::path();
    return !title.contains(folder.string()) && !title.contains("~/" + in_home.string());
}

// Either may be reached through a link.
bool is_same_file(const fs::path& one, const fs::path& other) {
    std::error_code missing;
    // The plain comparison comes first, since equivalent() gives false for files that don't exist.
    return one == other || fs::equivalent(one, other, missing);
}

// In "*letter.txt (~/Documents) - Text Editor" the name is found at 1, with "*" before it and " ("
// behind. Neither continues the name, and the title starts with a mark, so it counts.
// "*old-letter.txt" is turned down for the "-" before the name.
bool shows_changes(std::string_view title, const fs::path& file) {
    const std::string name = file.filename();
    const std::size_t at = title.find(name);
    if (at == std::string_view::npos || tells_another_folder(title, file.parent_path())) return false;
    const std::string_view before = title.substr(0, at), behind = title.substr(at + name.size());
    if (goes_on_as_name(behind) || (!before.empty() && goes_on_as_name(before.substr(before.size() - 1))))
        return false;
    return std::ranges::any_of(marks, [&](std::string_view mark) {
        return title.starts_with(mark) || trim_end(before).ends_with(mark) ||
               trim_start(behind).starts_with(mark);
    });
}

// "letter.txt (~/Documents) - Text Editor"
fs::path path_in_title(std::string_view title) {
    static const RegularExpression name_and_folder(R"(^(.+) \(([~/].*)\) - )");
    const auto told = name_and_folder.find(title);
    return told ? resolve_agent_path(fmt::format("{}/{}", *told->groups[2], *told->groups[1])) : fs::path();
}

} // namespace

// Our own windows are passed over, because our editor is asked about directly through
// in_our_editor. The words returned are meant to go into a sentence.
std::optional<std::string> editor_with_changes_in(const fs::path& file,
                                                  std::span<const DesktopWindow> windows,
                                                  const std::optional<fs::path>& in_our_editor) {
    if (in_our_editor && is_same_file(file, *in_our_editor)) return "Zizo's own editor";
    for (const DesktopWindow& window : windows)
        if (!window.ours && shows_changes(window.title, file))
            return fmt::format("the window \"{}\"", window.title);
    return std::nullopt;
}

std::optional<std::string> note_of_unsaved_changes(const ToolCall& call, const FileChanges& changes,
                                                   KnownFiles& known) {
    const auto mark_of = [](const fs::path& file) {
        // LibreOffice's lock for "/docs/a.odt" is "/docs/.~lock.a.odt#".
        return file.parent_path() / (".~lock." + file.filename().string() + "#");
    };
    std::set<fs::path> files(other_names(call).paths.begin(), other_names(call).paths.end());
    for (const FileChange& change : changes.files) {
        if (change.copy.empty() || change.was_written_by_others || !is_there(mark_of(change.place())))
            continue;
        // Has to be noted before the loop below asks is_shown_as_before, or a file changed by this
        // very call would be listed as merely open.
        known.changed_while_open(mark_of(change.place()));
        files.insert(change.place());
    }
    std::set<std::string> open, shown_as_before;
    // A path that ends in a slash has no file name and so no lock to look for.
    for (const fs::path& file : files)
        if (file.has_filename() && is_there(mark_of(file)))
            (known.is_shown_as_before(mark_of(file)) ? shown_as_before : open)
                .insert(to_valid_utf8(file.string()));
    std::vector<std::string> notes;
    if (!shown_as_before.empty())
        notes.push_back(fmt::format(
            "Changed while open in LibreOffice: {}. The window still shows the old text, and saving there "
            "would bring that back: File > Reload there shows the new one. If it then asks whether changes "
            "may be dropped, answer no, and tell the user.",
            fmt::join(shown_as_before, ", ")));
    if (!open.empty())
        notes.push_back(
            fmt::format("Open in LibreOffice: {}. Changes that are not saved there may be missing "
                        "- save them first if they matter.",
                        fmt::join(open, ", ")));
    return notes.empty() ? std::nullopt : std::optional(join(notes, " "));
}

// Files that the window's process holds open are tried before the path read from the title. The
// path is empty when the title has no such form; its empty name is part of any title, so
// leads_to_file decides. With no match, an empty identity is returned.
FileIdentity document_open_in(const DesktopWindow& window) {
    auto files = open_files_of(window.process);
    files.push_back(path_in_title(window.title));
    for (const fs::path& file : files)
        if (window.title.contains(file.filename().string()) && leads_to_file(file))
            return identity_of(file, LastLink::is_followed);
    return {};
}

} // namespace zizo
