#pragma once

#include "base/record.h"
#include "base/result.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

// What has changed in a repository since its last commit. The folder may lie anywhere in it; a file is named
// as git_status() lists it.
namespace zizo {

struct GitStatusEntry {
    std::string path; // as git prints it: from the repository's top, perhaps quoted, a rename as "old -> new"
    std::string status;                         // "M", "??", ...
    std::uint32_t additions = 0, deletions = 0; // lines; 0 when unknown

    FIELDS(GitStatusEntry, path, status, additions, deletions)
};

struct GitFileVersions {
    // With line feeds only and no byte-order mark. None: there is no such version, or the file is binary.
    std::optional<std::string> head, working;
    std::string path; // of the working copy
    bool binary = false;

    FIELDS(GitFileVersions, head, working, path, binary)
};

Result<std::vector<GitStatusEntry>> git_status(const std::string& folder, std::stop_token stop);
// What git would add of a folder that is new as a whole, by its names in there; those of folders end in "/".
Result<std::vector<std::string>> git_new_entries(const std::string& folder, std::stop_token stop);
// A unified diff. A file without changes against the last commit shows as added, as a new one does.
Result<std::string> git_diff_file(const std::string& folder, const std::string& file, std::stop_token stop);
Result<GitFileVersions> git_file_versions(const std::string& folder, const std::string& file,
                                          std::stop_token stop);

} // namespace zizo
