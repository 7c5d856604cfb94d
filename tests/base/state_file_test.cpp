/*
 * Exercises a record that is kept in a JSON file and altered through change, which saves it and
 * hands back the new state. The tests follow it through a first save, a damaged file, a place that
 * cannot be written and changes from several threads. What get returns and what a fresh object
 * reads from disk have to agree after a successful change.
 */
#include "base/files.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

struct Settings {
    int count = 7;
    std::string name = "none";

    static constexpr auto fields() {
        return record(field("count", &Settings::count).or_default(),
                      field("name", &Settings::name).or_default());
    }
};

TEST(AStateFile, IsThereAfterARestart) {
    const TestFolder folder;
    // Neither opening nor reading creates anything on disk; the missing folder comes with the
    // first change.
    StateFile<Settings> file(folder / "state/settings.json");
    EXPECT_EQ(file.get().count, 7);
    EXPECT_FALSE(fs::exists(folder / "state"));

    const auto changed = file.change([](Settings& settings) { settings.name = "Ann"; });
    ASSERT_TRUE(changed);
    EXPECT_EQ(changed->name, "Ann");
    EXPECT_EQ(read_file(file.path()), "{\n  \"count\": 7,\n  \"name\": \"Ann\"\n}");
    EXPECT_EQ(unsigned(fs::status(file.path()).permissions()), 0600u);
    // A second object knows nothing but the file, as after a restart.
    EXPECT_EQ(StateFile<Settings>(file.path()).get().name, "Ann");
}

TEST(AStateFile, ThatCannotBeReadIsPutAsideBeforeItIsReplaced) {
    const TestFolder folder;
    const std::string damaged = R"({"count": 3, "name": "An)";
    ASSERT_TRUE(create_file(folder / "settings.json", damaged));
    StateFile<Settings> file(folder / "settings.json");
    // The defaults apply as a whole: the 3 that could still be made out is not taken over.
    EXPECT_EQ(file.get().count, 7);
    EXPECT_EQ(read_file(file.path()), damaged);

    ASSERT_TRUE(file.change([](Settings& settings) { settings.count = 8; }));
    // This change finds a file that was written properly, so it must not put a second one aside.
    ASSERT_TRUE(file.change([](Settings& settings) { settings.count = 9; }));
    EXPECT_EQ(StateFile<Settings>(file.path()).get().count, 9);
    int put_aside = 0;
    for (const auto& entry : fs::directory_iterator(folder.path())) {
        if (!entry.path().filename().string().starts_with("settings.json.unreadable-")) continue;
        ++put_aside;
        EXPECT_EQ(read_file(entry.path()), damaged);
    }
    EXPECT_EQ(put_aside, 1);
}

TEST(AStateFile, KeepsTheOldRecordWhenItCannotBeSaved) {
    const TestFolder folder;
    // A plain file in the place of the folder makes saving fail, and then the record in memory
    // must not change either.
    ASSERT_TRUE(create_file(folder / "no folder"));
    StateFile<Settings> file(folder / "no folder/settings.json");
    const auto changed = file.change([](Settings& settings) { settings.count = 8; });
    EXPECT_EQ(changed.error().sentence, "Not a directory");
    EXPECT_EQ(file.get().count, 7);

    StateFile<Settings> nowhere{fs::path()};
    EXPECT_EQ(nowhere.change([](Settings&) {}).error().sentence, "No config directory available");
}

TEST(AStateFile, LosesNoChangeOfSeveralThreads) {
    const TestFolder folder;
    StateFile<Settings> file(folder / "settings.json");
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&] {
                for (int change = 0; change < 25; ++change)
                    EXPECT_TRUE(file.change([](Settings& settings) { ++settings.count; }));
            });
    }
    // 7 plus 4 threads times 25 changes gives 107. The block above has joined the threads, and the
    // equal count on disk shows that no older state was saved last.
    EXPECT_EQ(file.get().count, 107);
    EXPECT_EQ(StateFile<Settings>(file.path()).get().count, 107);
}

} // namespace
} // namespace zizo
