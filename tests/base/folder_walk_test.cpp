/*
 * Checks walk_folders against a plain recursive walk. The callback gets the entries of a folder,
 * names those to enter and returns a report, which is run later; the order of these reports is
 * what must match that of a single thread. A report that returns false ends the walk, as does a
 * stop token.
 */
#include "base/files.h"
#include "base/folder_walk.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

#include <mutex>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::UnorderedElementsAre;

std::string name_of(const std::string& folder) { return fs::path(folder).filename(); }

// What one thread alone reports.
void walk_alone(const fs::path& folder, std::vector<std::string>& order) {
    order.push_back(folder);
    // The inner folders are collected first and then taken from the back, so the last one listed
    // is walked first, with all that is below it, before its neighbour.
    std::vector<fs::path> inner;
    for (const auto& entry : fs::directory_iterator(folder))
        if (entry.is_directory()) inner.push_back(entry.path());
    while (!inner.empty()) {
        walk_alone(inner.back(), order);
        inner.pop_back();
    }
}

// Holds the root folder and a walk that enters every folder and notes the order of the reports.
class FolderWalk : public testing::Test {
protected:
    std::vector<std::string> order_of_walk(std::size_t most = SIZE_MAX, std::stop_token stop = {}) {
        std::vector<std::string> order;
        walk_folders(
            root.path(),
            [&](const std::string& folder, std::span<const FolderEntry> entries,
                std::vector<std::string_view>& enter) -> FolderReport {
                for (const FolderEntry& entry : entries)
                    if (entry.kind == FolderEntry::Kind::folder) enter.push_back(entry.name);
                // The report outlives this call, so it keeps its own copy of the folder's name. It
                // appends without a lock and so relies on reports running one at a time.
                return [&order, folder, most] {
                    order.push_back(folder);
                    // False once the wanted number is reached: with 100 the list ends at exactly
                    // 100 folders.
                    return order.size() < most;
                };
            },
            stop);
        return order;
    }
    TestFolder root;
};

TEST_F(FolderWalk, ReportsInTheOrderOfOneThread) {
    // Makes 825 folders: the root, 7 in it, 31 in each of those and 600 at the lowest level.
    for (int folder = 0; folder < 600; ++folder)
        fs::create_directories(root / std::to_string(folder % 7) / std::to_string(folder % 31) /
                               std::to_string(folder));
    std::vector<std::string> expected;
    walk_alone(root.path(), expected);
    EXPECT_EQ(order_of_walk(), expected);

    expected.resize(100);
    EXPECT_EQ(order_of_walk(100), expected);
}

TEST_F(FolderWalk, TellsKindsAndFollowsNoLinks) {
    fs::create_directories(root / "folder/inner");
    // Following this link would lead back to the root and never end.
    fs::create_symlink(root.path(), root / "folder/loop");
    ASSERT_TRUE(replace_file(root / "folder/file", "x"));
    std::mutex lock;
    std::map<std::string, std::vector<std::string>> seen;
    walk_folders(root.path() / "folder",
                 [&](const std::string& folder, std::span<const FolderEntry> entries,
                     std::vector<std::string_view>& enter) -> FolderReport {
                     // Unlike reports, visits may run on several threads at once.
                     const std::lock_guard held(lock);
                     for (const auto& [name, kind] : entries) {
                         seen[name_of(folder)].push_back(std::string(name) + " " +
                                                         std::to_string(static_cast<int>(kind)));
                         if (kind == FolderEntry::Kind::folder) enter.push_back(name);
                     }
                     return [] { return true; };
                 },
                 {});
    // The folder "inner" is visited too, but has no entries and so adds no key; a followed link
    // would have added some.
    EXPECT_EQ(seen.size(), 1);
    EXPECT_THAT(seen["folder"], UnorderedElementsAre("inner 0", "file 1", "loop 2"));
}

TEST_F(FolderWalk, EndsWhenStoppedAndAtAMissingRoot) {
    fs::create_directories(root / "a/b");
    std::stop_source stop;
    stop.request_stop();
    // The root may or may not be reported before the stop is noticed, but nothing below it.
    EXPECT_LE(order_of_walk(SIZE_MAX, stop.get_token()).size(), 1);
    fs::remove_all(root.path());
    // A root that is missing is still reported, as a folder without entries.
    EXPECT_THAT(order_of_walk(), ElementsAre(root.path().string()));
}

} // namespace
} // namespace zizo
