#pragma once

#include "base/clock.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

// Paths as a language model writes them.
namespace zizo {

// Always gives a path, whatever the text: quotes around it, %NAME%, $env:NAME, $HOME and "~",
// "Documents\a.txt" for the user's real folders. What is still relative then lies in the scratch folder.
std::filesystem::path resolve_agent_path(std::string_view written);

// With the ending of a document that a tool makes, whatever the model calls it; an empty one changes nothing.
std::filesystem::path with_ending(const std::filesystem::path& path, std::string_view ending);

// For the agent's throw-away files; made when it is missing. What a user wants to keep may come to lie there
// by mistake, so it stays for three days.
std::filesystem::path agent_scratch_dir();
void remove_old_scratch_files(const Clock& clock,
                              const std::function<bool(const std::filesystem::path&)>& may_go);
void remove_old_files(const std::filesystem::path& folder, std::chrono::hours kept_for, const Clock& clock);

// Where a path leads, with ".." and links followed as the system does it. Also where nothing lies yet: a file
// that is written through a loose link, or through folders that are made on the way, ends up there.
std::filesystem::path real_path(const std::filesystem::path& path);
// Where the path's own name stands, also that of a link.
std::filesystem::path real_place(const std::filesystem::path& path);

// Whether the path leads into the folder (or to it), with ".." and links followed.
bool path_within_dir(const std::filesystem::path& path, const std::filesystem::path& folder);

// In "/tmp", which is emptied when the system starts.
bool is_temporary(const std::filesystem::path& path);
// Nobody else works there, and nobody looks for his work there, unless a link leads out.
bool is_throw_away(const std::filesystem::path& path);

// What the files are called that belong to a run ("sub:main:1" becomes "sub_main_1").
std::string file_name_of_run(std::string_view run_id);

} // namespace zizo
