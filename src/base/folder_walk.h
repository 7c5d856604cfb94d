#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

struct FolderEntry {
    enum class Kind : std::uint8_t { folder, file, link, other };
    std::string_view name;
    Kind kind;
};

// Looks at a folder and all below it, with many threads, and reports as one alone would who goes depth first:
// a folder, then the last of its sub-folders with all below it, then the one before, and hidden folders after
// all others: caches lie there. Links are not followed; folders that cannot be read are passed over.
//
//  - `look` sees the entries of a folder, in any thread, and names in `enter` the sub-folders to go on with;
//  - what it returns is called in the calling thread, in the order of the walk. False ends the walk.
using FolderReport = std::move_only_function<bool()>;
using LookAtFolder = std::function<FolderReport(
    const std::string& folder, std::span<const FolderEntry> entries, std::vector<std::string_view>& enter)>;
void walk_folders(const std::filesystem::path& root, const LookAtFolder& look, std::stop_token stop);

} // namespace zizo
