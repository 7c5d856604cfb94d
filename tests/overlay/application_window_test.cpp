/*
 * Checks that ApplicationWindow keeps the window the user worked in last, passing over our own
 * windows and parts of the desktop.
 */
#include "overlay/application_window.h"
#include "support/pretended_desktop.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(TheApplicationWindow, IsWhereTheUserWorkedLastOutsideOurWindows) {
    const DesktopWindow ours{.id = 1, .ours = true}, letter{.id = 2}, sheet{.id = 3},
        panel{.id = 4, .part_of_desktop = true};
    PretendedWindows windows;
    windows.windows = {letter, ours, sheet, panel};
    ApplicationWindow application(windows);
    std::vector<WindowId> remembered;
    // Each change notes the memory before it activates the next window: letter at first, still
    // letter after ours, then sheet, which panel and ours leave in place.
    for (const WindowId next : {ours.id, sheet.id, panel.id, ours.id})
        windows.changes.push_back([&, next] {
            remembered.push_back(application.remembered());
            ASSERT_TRUE(windows.activate(next));
        });
    application.keep_remembering({});
    remembered.push_back(application.remembered());
    EXPECT_EQ(remembered, (std::vector{letter.id, letter.id, sheet.id, sheet.id, sheet.id}));
}

} // namespace
} // namespace zizo
