#pragma once

#include "agent/state/keeper.h"
#include "agent/state/known_files.h"
#include "agent/tool.h"
#include "base/file_identity.h"
#include "platform/desktop_windows.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string>

namespace zizo {

// What shows changes in this file that nobody has saved yet: our own editor, which tells its file, or another
// program's window by its title, "*letter.txt - ...". A title that tells another folder means another file.
std::optional<std::string> editor_with_changes_in(const std::filesystem::path& file,
                                                  std::span<const DesktopWindow> windows,
                                                  const std::optional<std::filesystem::path>& in_our_editor);

// LibreOffice marks the documents that are open there. This is for the model, if a call names or has changed
// one.
std::optional<std::string> note_of_unsaved_changes(const ToolCall& call, const FileChanges& changes,
                                                   KnownFiles& known);

// Of the file that the window shows by its title, as it lies on the disk. None where its program doesn't keep
// it open and the title doesn't tell its folder.
FileIdentity document_open_in(const DesktopWindow& window);

} // namespace zizo
