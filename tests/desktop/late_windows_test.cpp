#include "desktop/late_windows.h"
#include "support/test_keyboard.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

#include <gtest/gtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>

#include <atomic>
#include <optional>

namespace zizo {
namespace {

TEST(LateWindows, leave_the_keyboard_to_him_who_writes) {
    VirtualDesktop desktop;
    const auto activity = desktop_user_activity();
    const auto windows = desktop_windows();
    const OtherProgram letter{{.title = "Letter"}}, form{{.title = "Form"}};
    const auto comes_forward = [&](WindowId window) {
        return eventually([&] { return windows->foreground() == window; });
    };
    ASSERT_TRUE(comes_forward(form.window()));
    const auto kept = activity->keep_history();
    const auto has_come_forward = [&](WindowId window) {
        return eventually([&] {
            const DesktopHistory past = activity->history();
            const auto known = past.windows.find(window);
            return known != past.windows.end() && known->second.came_forward.at != DesktopHistory::Time();
        });
    };
    ASSERT_TRUE(windows->activate(letter.window()));
    ASSERT_TRUE(has_come_forward(letter.window()));
    std::atomic<int> looks = 0;
    DesktopState run;
    run.history = [&] {
        ++looks;
        return activity->history();
    };
    run.own = {{.window = form.window(), .title = "Form", .process = std::uint32_t(getpid())}};
    run.users = letter.window();
    run.acted_from = std::chrono::steady_clock::now();
    std::optional<LateWindows> late(std::in_place, *windows, run);
    XConnection of_form;
    const WindowId dialog = open_window(of_form, {.title = "Export to"});
    EXPECT_TRUE(has_come_forward(dialog));
    EXPECT_TRUE(comes_forward(letter.window()));

    TestKeyboard().press({XKB_KEY_a});
    ASSERT_TRUE(eventually([&] { return activity->history().user_pressed > run.acted_from; }));
    const OtherProgram diary{{.title = "Diary"}};
    EXPECT_TRUE(has_come_forward(diary.window()));
    EXPECT_TRUE(eventually([&] { return looks > 1; }));
    late.reset();
    EXPECT_EQ(windows->foreground(), diary.window()) << "he may have opened it";
}

} // namespace
} // namespace zizo
