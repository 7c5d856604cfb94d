/*
 * Asks folder_in which folder a file manager's window shows, and expects none where the window
 * doesn't tell it clearly. The first test starts a Python program for each row of a table, which
 * gives it the title, buttons, address field and tabs to show. The second has windows with nothing
 * but a title and a class. All paths lie in a temporary home, written as ~ in the table and filled
 * in just before use.
 */
#include "base/text.h"
#include "platform/accessibility.h"
#include "platform/file_managers.h"
#include "support/accessible_desktop.h"
#include "support/test_home.h"
#include "support/test_windows.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// As Nautilus 43, Dolphin 22.12 and Nemo 5.6 show themselves; tests/support/programs/file_manager.py explains
// it.
struct FileManagerWindow {
    // Handed to the program as arguments in this order, with the tabs after them.
    std::string kind, title, buttons, field;
    std::vector<std::string> tabs;
    // The folder that must be told; without a value, none may be.
    std::optional<std::string> folder;
};

TEST(FileManagers, TellTheFolderInFrontOrNone) {
    const TestHome home;
    const AccessibleDesktop desktop;
    for (const char* folder : {"shop", "shop-old", "work/shop"})
        fs::create_directories(home / folder);
    const auto at_home = [&](std::string text) {
        return replace_all(std::move(text), "~", home.path().native());
    };
    // The folders above the home, innermost first, since each name is put in front of those before
    // it: /tmp/abc becomes "abc|tmp|".
    std::string up_to_the_root;
    for (const fs::path& name : home.path().relative_path())
        up_to_the_root.insert(0, name.string() + "|");

    // There are two folders named shop, and shop-old begins like them, so a title such as "shop"
    // can't settle the matter. The first three rows differ in their buttons, which must pick the
    // right one of the two tabs. Places that are no local folder, such as the trash or a server,
    // give none.
    const FileManagerWindow cases[] = {
        {"nautilus", "shop-old", "Home|shop-old", "-", {"file://~/shop", "file://~/shop-old"}, "~/shop-old"},
        {"nautilus", "shop", "Home|work|shop", "-", {"file://~/shop", "file://~/work/shop"}, "~/work/shop"},
        {"nautilus", "shop", "Home|shop", "-", {"file://~/work/shop", "file://~/shop"}, "~/shop"},
        {"nautilus", "Persönlicher Ordner", "", "-", {"file://~/shop", "file://~"}, "~"},
        {"nautilus", "Trash", "Trash", "-", {"file://~/shop", "trash:///"}, {}},
        {"nautilus", "Loading…", "", "-", {"file://~/shop"}, {}},
        {"dolphin", "shop — Dolphin", "Persönlicher Ordner|work|shop", "-", {"~/work/shop"}, "~/work/shop"},
        {"dolphin", "work — Dolphin", "Home|work", "-~/work/shop/", {"~/work/", "~/work/shop"}, "~/work"},
        {"dolphin", "shop — Dolphin", "server|shop", "-", {"sftp://server/shop", "~/shop"}, {}},
        {"nemo", "work", "shop|*work|" + up_to_the_root, "-", {}, "~/work"},
        {"thunar", "shop - Thunar", "", "~/shop/", {}, "~/shop"},
        {"thunar", "shop - Thunar", "", "~/work", {}, {}}, // typed, and not entered
    };
    const auto windows = desktop_windows();
    const auto file_managers = desktop_file_managers(*windows);
    const auto accessibility = desktop_accessibility(*windows);
    for (const auto& [kind, title, buttons, field, tabs, folder] : cases) {
        std::vector<std::string> start = {
            "/usr/bin/python3", TEST_PROGRAMS "/file_manager.py", kind, title, buttons, at_home(field)};
        std::ranges::transform(tabs, std::back_inserter(start), at_home);
        // Several rows share a title, so the window of the row before must be gone before the next
        // one is looked for.
        ASSERT_TRUE(eventually([&] { return windows->list().empty(); }));
        const OpenProgram program(start, title);
        // So that "none" is no answer that merely came too early.
        ASSERT_TRUE(eventually([&] {
            // A failed reading counts as an empty tree and is tried again.
            return accessibility->descendants(program.window(), {})
                       .value_or(std::vector<AccessibleNode>())
                       .size() > 2;
        }));
        std::optional<fs::path> told;
        // Where a folder is expected, it is asked for until one is told. Where none is, the first
        // answer ends the wait and has to be empty.
        const auto expected = folder ? std::optional<fs::path>(at_home(*folder)) : std::nullopt;
        (void)eventually([&] { return (told = file_managers->folder_in(program.window())) || !expected; });
        EXPECT_EQ(told, expected) << kind << ": " << title << ": " << buttons;
    }
}

TEST(FileManagers, TellAFolderByTheirTitleAlone) {
    AccessibleDesktop desktop;
    const TestHome folder;
    const auto windows = desktop_windows();
    const auto file_managers = desktop_file_managers(*windows);
    // The first title begins with a folder that exists, the second with none, and the third has
    // the right folder but belongs to a class that is no file manager.
    const OtherProgram program{{.title = folder.path().string() + " - File Manager", .class_name = "Thunar"},
                               {.title = "No place - File Manager", .class_name = "Thunar"},
                               {.title = folder.path().string() + " - Editor", .class_name = "Editor"}};
    EXPECT_EQ(file_managers->folder_in(program.window(0)), folder.path());
    EXPECT_FALSE(file_managers->folder_in(program.window(1)));
    EXPECT_FALSE(file_managers->folder_in(program.window(2)));
    // Zero stands for no window, and is answered with no folder.
    EXPECT_FALSE(file_managers->folder_in(0));
}

} // namespace
} // namespace zizo
