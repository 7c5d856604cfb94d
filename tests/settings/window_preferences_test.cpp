#include "settings/window_preferences.h"
#include "support/recorded_shell.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <thread>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::Pair;

constexpr const char* defaults = R"({
  "hide_from_taskbar": false,
  "start_in_background": false,
  "hide_from_screen_share": true,
  "share_usage_stats": true,
  "working_banner": "auto",
  "banner_pos": null,
  "lens_on": false
})";

class SavedPreferences : public testing::Test {
protected:
    void save_file(std::string_view text) { std::ofstream(folder / "window_prefs.json") << text; }
    std::string saved_file() { return read_file(folder / "window_prefs.json").value_or("none"); }
    WindowPreferences preferences() { return WindowPreferences(folder.path(), events, windows); }

    TestFolder folder;
    RecordedEvents events;
    RecordedWindows windows;
};

TEST_F(SavedPreferences, AreReadWholeOrNotAtAll) {
    const std::pair<std::string, std::string> cases[] = {
        // what the file holds, and the preferences that it gives, as an array; without them nothing is shared
        {"[true]", R"([true,false,true,true,"auto",null,false])"},
        {R"({"new": [1], "lens_on": true, "banner_pos": [5, -7]})",
         R"([false,false,true,true,"auto",[5,-7],true])"},
        {R"({"working_banner": " Never "})", R"([false,false,true,true," Never ",null,false])"},
        {R"({"lens_on": true, "lens_on": true})", "defaults"},
        {R"({"share_usage_stats": false, "lens_on": null})", "defaults"},
        {R"({"share_usage_stats": false, "banner_pos": [1]})", "defaults"},
        {R"({"share_usage_stats": false, "banner_pos": [1, 2, 3]})", "defaults"},
        {R"({"share_usage_stats": false, "banner_pos": [1, 2147483648]})", "defaults"},
        {"[true,true,true,true,\"auto\",null,true,true]", "defaults"},
        {"\xEF\xBB\xBF{\"lens_on\": true}", "defaults"},
        {R"({"lens_on": true} x)", "defaults"},
        {"", "defaults"},
    };
    for (const auto& [file, expected] : cases) {
        save_file(file);
        const auto wanted = expected == "defaults" ? WindowPrefs{.share_usage_stats = false}
                                                   : *read_json<WindowPrefs>(expected);
        EXPECT_EQ(write_record(preferences().load_window_prefs()), write_record(wanted)) << file;
    }
}

TEST_F(SavedPreferences, AreWrittenReadably) {
    auto saved = preferences();
    ASSERT_TRUE(saved.set_window_prefs({}));
    EXPECT_EQ(saved_file(), defaults);

    ASSERT_TRUE(saved.set_window_prefs({.banner_pos = {{5, 7}}}));
    EXPECT_THAT(saved_file(), testing::HasSubstr("  \"banner_pos\": [\n    5,\n    7\n  ],\n"));
}

TEST_F(SavedPreferences, KeepWhatAPageCannotChange) {
    save_file(R"({"banner_pos": [100, -20], "lens_on": false})");
    auto saved = preferences();
    const auto changed = saved.set_window_prefs({.working_banner = " Always ", .lens_on = true});
    ASSERT_TRUE(changed);
    EXPECT_EQ(changed->working_banner, "always");
    EXPECT_EQ(changed->banner_pos, std::pair(100, -20));
    EXPECT_FALSE(changed->lens_on);
    EXPECT_THAT(events.told(), ElementsAre(Pair("window-prefs", write_record(*changed))));
}

TEST_F(SavedPreferences, AreFollowedByTheWindows) {
    auto saved = preferences();
    ASSERT_TRUE(saved.set_window_prefs({.hide_from_taskbar = true, .hide_from_screen_share = false}));
    EXPECT_FALSE(windows.in_taskbar["main"]);
    EXPECT_FALSE(saved.stealth_get());
}

// Somebody who refused usage statistics must not find them allowed because a file was damaged.
TEST_F(SavedPreferences, LeaveADamagedFileAside) {
    save_file(R"({"share_usage_stats": false, "lens_o)");
    auto saved = preferences();
    ASSERT_TRUE(saved.save_lens_on(true));
    EXPECT_FALSE(preferences().load_window_prefs().share_usage_stats);
    std::vector<std::string> kept;
    for (const auto& file : fs::directory_iterator(folder.path())) {
        if (file.path().filename() != "window_prefs.json")
            kept.push_back(read_file(file.path()).value_or(""));
    }
    EXPECT_THAT(kept, ElementsAre(R"({"share_usage_stats": false, "lens_o)"));
}

TEST_F(SavedPreferences, StandWhenTheyCannotBeSaved) {
    std::ofstream(folder / "file") << "no folder";
    WindowPreferences unsaved(folder / "file" / "vedid-av", events, windows);
    const auto refused = unsaved.set_window_prefs({.hide_from_taskbar = true});
    ASSERT_FALSE(refused);
    EXPECT_FALSE(unsaved.load_window_prefs().hide_from_taskbar);
    EXPECT_THAT(events.told(), testing::IsEmpty());

    // The windows follow the wish to be hidden or seen all the same, until the program ends.
    EXPECT_FALSE(unsaved.stealth_set(false));
    EXPECT_FALSE(unsaved.stealth_get());
    EXPECT_THAT(events.told(), ElementsAre(Pair("stealth-changed", "false")));

    WindowPreferences homeless(std::nullopt, events, windows);
    EXPECT_EQ(homeless.set_window_prefs({}).error().sentence, "No config directory available");
}

TEST_F(SavedPreferences, LoseNoneOfTwoChangesAtOnce) {
    auto saved = preferences();
    std::vector<std::jthread> changes;
    for (int i = 0; i < 20; ++i) {
        changes.emplace_back([&, i] {
            if (i % 2)
                ASSERT_TRUE(saved.save_lens_on(true));
            else
                ASSERT_TRUE(
                    saved.change_window_prefs([](WindowPrefs& prefs) { prefs.share_usage_stats = false; }));
        });
    }
    changes.clear();
    const auto read_again = preferences().load_window_prefs();
    EXPECT_TRUE(read_again.lens_on);
    EXPECT_FALSE(read_again.share_usage_stats);
}

TEST_F(SavedPreferences, RememberWhereTheUserDraggedTheBanner) {
    auto saved = preferences();
    saved.save_banner_position(); // nobody moved it
    EXPECT_EQ(saved_file(), "none");

    saved.banner_dragged({40, -8});
    EXPECT_EQ(saved.banner_position(), (Point{40, -8}));
    EXPECT_EQ(saved_file(), "none");
    saved.save_banner_position();
    EXPECT_EQ(preferences().banner_position(), (Point{40, -8}));
}

} // namespace
} // namespace zizo
