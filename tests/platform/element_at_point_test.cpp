/*
 * Opens a sign-in form in one toolkit at a time and reads the accessible element under points of
 * it, aimed by percentages of the window's height. The text field must tell its content, while the
 * password may appear neither in an element at a point nor anywhere in the tree of the whole
 * window. The fixture has the desktop and the accessibility reader ready first, and the test opens
 * the program only afterwards.
 */
#include "base/json.h"
#include "platform/accessibility.h"
#include "support/accessible_desktop.h"
#include "support/test_windows.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

// The programs tests/support/programs/sign_in.*. Qt has its turn in accessibility_test.cpp.
class TheElementAtAPoint : public testing::TestWithParam<std::string> {
protected:
    std::vector<std::string> how_to_start() const {
        const std::string page = "file://" TEST_PROGRAMS "/sign_in.html";
        if (GetParam() == "Chromium") return browser_with(folder, page);
        if (GetParam() == "Firefox") return firefox_with(folder, {page});
        return {"/usr/bin/python3", TEST_PROGRAMS "/sign_in.py", GetParam() == "Gtk3" ? "3.0" : "4.0"};
    }

    AccessibleDesktop desktop;
    TestFolder folder;
    // `accessibility` is built from a reference to this, so it has to stand before it and is
    // destroyed after it.
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<Accessibility> accessibility = desktop_accessibility(*windows);
};

TEST_P(TheElementAtAPoint, IsTheInnermostOneAndNeverTellsAPassword) {
    // A browser describes its pages when this was wanted before it started.
    accessibility->elements_in(0, std::vector{Point{0, 0}}, 500ms, {});
    const OpenProgram program(how_to_start(), "Sign in");
    const auto at = [&](int percent) {
        // Read anew for each question, so the point follows a window that moves or grows: in one
        // of 800 by 600 at 100, 50, 30 percent means 500, 230.
        const Rect place = windows->rect(program.window()).value();
        const Point point{place.x + place.width / 2, place.y + place.height * percent / 100};
        return accessibility->elements_in(program.window(), {&point, 1}, 20s, {}).front();
    };
    AccessibleElement text;
    // A window can have its title before its content is there, so the first reading may be too
    // early.
    ASSERT_TRUE(eventually([&] { return (text = at(30)).value == "Dear Ann"; })) << write_record(text);
    for (const int percent : {58, 88}) {
        const AccessibleElement password = at(percent);
        EXPECT_THAT(password.role, testing::HasSubstr("text")) << percent;
        EXPECT_EQ(password.value, "") << percent;
        EXPECT_THAT(write_record(password), testing::Not(testing::HasSubstr("hunter2")));
    }
    const auto nodes = accessibility->descendants(program.window(), {.limit = 20s});
    for (const AccessibleNode& node : nodes.value())
        EXPECT_THAT(node.name + node.value, testing::Not(testing::HasSubstr("hunter2")));

    XConnection x;
    const WindowId cover = open_window(x, {.place = {0, 0, 1920, 1080}, .unmanaged = true});
    // Until the cover is the topmost window at a point, the reading below would prove nothing.
    ASSERT_TRUE(eventually([&] { return windows->at({500, 500}) == cover; }));
    EXPECT_EQ(at(30).value, "Dear Ann") << "also under another window";
}

INSTANTIATE_TEST_SUITE_P(In, TheElementAtAPoint, testing::Values("Gtk3", "Gtk4", "Chromium", "Firefox"),
                         [](const auto& toolkit) { return toolkit.param; });

} // namespace
} // namespace zizo
