/*
 * Collects directory entries into a vector with one loop, which runs over either the flat or the
 * recursive iterator of the standard library. Opening and stepping report failure through an error
 * code, which ends the loop.
 */
#include "base/folder_entries.h"

namespace zizo {

namespace {

template<class Iterator>
std::vector<std::filesystem::directory_entry> entries(const std::filesystem::path& folder, std::size_t most) {
    std::vector<std::filesystem::directory_entry> found;
    std::error_code unreadable;
    // The limit is tested before an entry is copied, so a `most` of 0 gives an empty list.
    for (Iterator entry(folder, unreadable), end; !unreadable && entry != end && found.size() < most;
         entry.increment(unreadable))
        found.push_back(*entry);
    return found;
}

} // namespace

std::vector<std::filesystem::directory_entry> entries_in(const std::filesystem::path& folder,
                                                         std::size_t most) {
    return entries<std::filesystem::directory_iterator>(folder, most);
}

std::vector<std::filesystem::directory_entry> entries_below(const std::filesystem::path& folder,
                                                            std::size_t most) {
    return entries<std::filesystem::recursive_directory_iterator>(folder, most);
}

} // namespace zizo
