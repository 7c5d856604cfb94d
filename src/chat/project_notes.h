#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "chat/saved_notes.h"

#include <filesystem>
#include <string>

// What the user saved for a project, in the project's own folder. The agent reads it when it works there.
namespace zizo {

Result<std::filesystem::path> project_notes_path(const std::string& project);

// Empty when there are none, none that can be read, or a link that leads out of the project.
Result<std::string> project_notes_read(const std::string& project);
// The same without our heading, and apart what the user has saved here.
SavedNotes::Told project_notes_told(const SavedNotes& saved_notes, const std::string& project);

// Adds an entry with a title and the time. Answers the file's path.
Result<std::string> project_notes_append(SavedNotes& saved_notes, const std::string& project,
                                         const std::string& title, const std::string& text,
                                         Clock& clock = system_clock());

} // namespace zizo
