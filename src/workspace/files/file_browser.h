#pragma once

#include "base/json.h"
#include "base/result.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

// What the file tree and the previews of the workspace read. A path is used as it comes, as far as the user's
// own rights reach.
namespace zizo {

struct DirEntryInfo {
    std::string name, path;
    bool is_dir = false; // also for a link to a folder

    static constexpr auto fields() {
        return record(field("name", &DirEntryInfo::name), field("path", &DirEntryInfo::path),
                      field("is_dir", &DirEntryInfo::is_dir));
    }
};

struct FileInfo {
    std::uint64_t size = 0;
    std::string kind;  // "image", "pdf", "docx", "pptx", "sheet", "audio", "video", "text" or "binary"
    bool crlf = false; // of a text: its lines end as on Windows

    static constexpr auto fields() {
        return record(field("size", &FileInfo::size), field("kind", &FileInfo::kind),
                      field("crlf", &FileInfo::crlf));
    }
};

Result<std::string> fs_home_dir();
std::optional<std::string> fs_parent_dir(const std::string& path);

// Folders first, each by name. Without what tools keep for themselves (node_modules, .git, ...).
Result<std::vector<DirEntryInfo>> fs_list_dir(const std::string& path);
// What has the query in its name, at most `limit` (30, never more than 100). Gives up on huge trees.
std::vector<DirEntryInfo> fs_search_files(const std::string& root, const std::string& query,
                                          std::optional<std::uint32_t> limit, std::stop_token stop);

Result<FileInfo> fs_file_info(const std::string& path);
Result<std::string> fs_read_text_file(const std::string& path);
Result<std::string> fs_read_data_url(const std::string& path); // for pictures and PDF

} // namespace zizo
