#include "settings/shortcuts.h"
#include "support/recorded_shell.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(ShortcutTexts, BecomeKeys) {
    EXPECT_EQ(shortcut_combo("move"), "Ctrl+Alt+Arrows");
    EXPECT_EQ(shortcut_display(shortcut_combo("move")), "Ctrl+Alt+Arrow keys");
    EXPECT_EQ(shortcut_combo("no such shortcut"), "Ctrl+Shift+Space");

    const auto pilot = parse_shortcut_combo("pilot");
    ASSERT_TRUE(pilot);
    EXPECT_TRUE(pilot->control && pilot->shift && !pilot->alt && !pilot->super);
    EXPECT_EQ(pilot->key, "\\");
    EXPECT_EQ(parse_shortcut_combo("suggest")->key, "Enter");
    EXPECT_FALSE(parse_shortcut_combo("move"));

    const auto unknown_words = parse_modifiers("ctrl+SHIFT+Cmd+G");
    EXPECT_TRUE(unknown_words.super && !unknown_words.control && !unknown_words.shift);
}

// A desktop on which another program holds some of the keys.
class BusyDesktop : public GlobalShortcuts {
public:
    std::string held_elsewhere;
    Result<Handle> grab(const KeyCombination& combination, std::function<void()>,
                        std::function<bool()>) override {
        if (combination.key == held_elsewhere) return fail("Taken.");
        return std::make_shared<int>();
    }
};

TEST(AShortcutThatAnotherProgramHolds, IsToldAndTheOthersWork) {
    BusyDesktop desktop;
    desktop.held_elsewhere = "Space";
    RecordedEvents events;
    Shortcuts shortcuts(desktop, events);
    shortcuts.set_up("ask", [] {});
    shortcuts.set_up("capture", [] {});

    EXPECT_THAT(events.told(), testing::ElementsAre(testing::Pair(
                                   "shortcut-unavailable",
                                   R"({"error":"Taken.","id":"ask","shortcut":"Ctrl+Shift+Space"})")));
    const auto list = shortcuts.shortcuts_list();
    ASSERT_EQ(list.size(), 7u);
    for (const ShortcutInfo& shortcut : list)
        EXPECT_EQ(shortcut.available, shortcut.id != "ask") << shortcut.id;
    EXPECT_EQ(list[0].error, "Taken.");
}

} // namespace
} // namespace zizo
