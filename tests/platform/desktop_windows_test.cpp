/*
 * Checks how windows are listed, found, described and brought to the front, with a window manager
 * and without one. Helper programs open windows on a virtual desktop; their ids are then compared
 * with what DesktopWindows tells. The X server and the window manager act in their own time, so a
 * test waits for each window to appear before it relies on the stacking order or opens the next.
 * Windows that are gone and a desktop that is missing give empty answers instead of failures.
 */
#include "base/process.h"
#include "platform/desktop_windows.h"
#include "support/test_windows.h"
#include "support/virtual_desktop.h"

#include <algorithm>
#include <filesystem>

namespace zizo {
namespace {

std::vector<std::string> titles(const std::vector<DesktopWindow>& windows) {
    std::vector<std::string> titles;
    for (const auto& window : windows)
        titles.push_back(window.title);
    return titles;
}

// The helper programs run from this same executable, so this is also the name their windows are
// expected to be listed under.
const std::string this_program = std::filesystem::read_symlink("/proc/self/exe").filename();

TEST(DesktopWindows, lists_what_is_open_the_topmost_first) {
    VirtualDesktop desktop;
    auto windows = desktop_windows();
    OtherProgram letter{{.title = "Brief an Zoë", .class_name = "Editor"}};
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 1; }));
    OtherProgram panel{{.title = "Panel", .type = "_NET_WM_WINDOW_TYPE_DOCK"}};
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 2; }));
    XConnection x;
    // Opened by the test process itself, which is what makes it `ours` in the list.
    const auto own = open_window(x, {.title = "Our own"});
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 3; }));
    ASSERT_TRUE(windows->activate(own));

    const auto list = windows->list();
    // The panel stays first although our own window was activated last: a dock is kept above
    // ordinary windows.
    EXPECT_EQ(titles(list), (std::vector<std::string>{"Panel", "Our own", "Brief an Zoë"}));
    EXPECT_TRUE(list[0].part_of_desktop);
    EXPECT_TRUE(list[1].ours);
    EXPECT_FALSE(list[2].ours || list[2].part_of_desktop || list[2].minimized);
    EXPECT_EQ(list[2].class_name, "Editor");
    EXPECT_EQ(list[2].process, std::uint32_t(letter.process()));
    EXPECT_EQ(list[2].program, this_program);
}

TEST(DesktopWindows, knows_the_window_under_a_point_as_a_click_would_find_it) {
    // Both ways are needed: openbox puts windows into frames of its own, while without a manager
    // they lie directly on the root window.
    for (auto manager : {VirtualDesktop::Manager::openbox, VirtualDesktop::Manager::none}) {
        VirtualDesktop desktop(manager);
        auto windows = desktop_windows();
        OtherProgram below{{.title = "Below", .place = {300, 300, 400, 300}}};
        ASSERT_TRUE(eventually([&] { return windows->at({400, 400}) == below.window(); }));
        // It covers the other one, but lets clicks through except in its upper left corner.
        OtherProgram above{{.title = "Above",
                            .place = {300, 300, 400, 300},
                            .takes_clicks = Rect{0, 0, 50, 50},
                            .unmanaged = true}};
        // 320,320 is 20,20 within the upper window and so inside the 50x50 that takes clicks;
        // 400,400 is 100,100 and falls through to the lower one.
        EXPECT_TRUE(eventually([&] { return windows->at({320, 320}) == above.window(); }));
        EXPECT_EQ(windows->at({400, 400}), below.window());
        EXPECT_EQ(windows->at({1900, 1000}), 0u);
        // X sends coordinates in 16 bits. Merely cut down, 100,000 would turn into -31,072, so
        // points this far out must be answered with no window.
        EXPECT_EQ(windows->at({100'000, -100'000}), 0u);
    }
}

TEST(DesktopWindows, tells_the_place_with_the_frame_around_the_window) {
    VirtualDesktop desktop;
    auto windows = desktop_windows();
    OtherProgram program{{.title = "Framed", .place = {300, 200, 400, 300}}};
    ASSERT_TRUE(eventually([&] { return windows->foreground() == program.window(); }));
    const auto rect = windows->rect(program.window());
    ASSERT_TRUE(rect);
    // The window itself is 300 high, so anything above 310 has to include the frame.
    EXPECT_GT(rect->height, 310); // the title bar
    EXPECT_TRUE(rect->contains({500, 400}));
    // Five pixels below the frame's top is the title bar. It belongs to the frame, but the answer
    // has to be the program's window inside it.
    EXPECT_EQ(windows->at({rect->x + rect->width / 2, rect->y + 5}), program.window());
}

TEST(DesktopWindows, brings_a_minimized_window_to_the_front) {
    VirtualDesktop desktop;
    auto windows = desktop_windows();
    OtherProgram first{{.title = "First"}};
    ASSERT_TRUE(eventually([&] { return windows->foreground() == first.window(); }));
    OtherProgram second{{.title = "Second"}};
    ASSERT_TRUE(eventually([&] { return windows->foreground() == second.window(); }));

    XConnection x;
    // ICCCM's request to minimize a window: the 3 is IconicState.
    const xcb_client_message_event_t minimize{
        XCB_CLIENT_MESSAGE, 32, 0, xcb_window_t(first.window()), x.atom("WM_CHANGE_STATE"), {.data32 = {3}}};
    // Sent to the root window with these two masks, because that is where the window manager
    // listens for requests.
    xcb_send_event(x, 0, x.root(), XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&minimize));
    xcb_flush(x);
    ASSERT_TRUE(eventually([&] { return windows->describe(first.window()).minimized; }));

    EXPECT_TRUE(windows->activate(first.window()));
    // Asked without waiting: activate() may return success only once the window is really in
    // front.
    EXPECT_EQ(windows->foreground(), first.window());
    EXPECT_FALSE(windows->describe(first.window()).minimized);
    EXPECT_EQ(windows->list().front().title, "First");
}

TEST(DesktopWindows, brings_a_window_on_another_workspace_to_the_front) {
    VirtualDesktop desktop;
    const OtherProgram program{{.title = "Far away"}};
    const auto windows = desktop_windows();
    ASSERT_TRUE(eventually([&] { return windows->foreground() == program.window(); }));
    // Workspaces count from 0, so this goes to the second one. The program stays behind on the
    // first, which leaves no window in the foreground.
    ASSERT_TRUE(run_process({{"xdotool", "set_desktop", "1"}})->succeeded());
    ASSERT_TRUE(eventually([&] { return windows->foreground() == 0; }));
    EXPECT_TRUE(windows->describe(program.window()).elsewhere);
    // Repeated, since the window manager has to change the workspace as well and one attempt may
    // not be enough.
    EXPECT_TRUE(eventually([&] { return windows->activate(program.window()).has_value(); }));
    EXPECT_FALSE(windows->describe(program.window()).elsewhere);
}

TEST(DesktopWindows, work_without_a_window_manager) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    auto windows = desktop_windows();
    EXPECT_TRUE(windows->list().empty());
    // One program with two windows, opened in this order, so the later one lies on top.
    OtherProgram program{{.title = "Lower"}, {.title = "Upper"}};
    ASSERT_TRUE(eventually([&] { return windows->list().size() == 2; }));
    EXPECT_EQ(titles(windows->list()), (std::vector<std::string>{"Upper", "Lower"}));

    EXPECT_TRUE(windows->activate(program.window(0)));
    EXPECT_EQ(windows->foreground(), program.window(0));
    EXPECT_EQ(windows->list().front().title, "Lower");
    // Exactly the window's own place and size, as nobody has put a frame around it.
    EXPECT_EQ(windows->rect(program.window(0)), (Rect{100, 100, 400, 300}));
}

TEST(DesktopWindows, a_closed_window_has_no_texts_and_no_place) {
    VirtualDesktop desktop;
    auto windows = desktop_windows();
    OtherProgram program{{.title = "Short-lived"}};
    // Kept from before the program ends, so that the calls below ask about an id that no longer
    // exists.
    const auto window = program.window();
    ASSERT_TRUE(eventually([&] { return windows->foreground() == window; }));
    program.leave();
    ASSERT_TRUE(eventually([&] { return windows->list().empty(); }));
    EXPECT_EQ(windows->describe(window).title, "");
    EXPECT_FALSE(windows->rect(window));
    EXPECT_FALSE(windows->activate(window));
}

// Or it would seem to have been there before whoever has just started it.
TEST(DesktopWindows, tells_no_program_to_be_older_than_it_is) {
    const VirtualDesktop desktop;
    const auto windows = desktop_windows();
    // Linux keeps the start of a process in clock ticks. Rounded down, it could fall before
    // `before`, by less than a tick; ten starts meet different moments within one.
    for (int time = 0; time < 10; ++time) {
        const auto before = std::chrono::steady_clock::now();
        const auto program = ChildProcess::start({{"sleep", "60"}});
        ASSERT_TRUE(program);
        EXPECT_GE(windows->start_of(std::uint32_t(program->id())).at, before);
    }
}

TEST(DesktopWindows, there_are_none_without_a_desktop) {
    VirtualDesktop desktop(VirtualDesktop::Manager::none);
    // There is no server at this display, so lists are empty and the window id is 0, the same
    // answer as for a point with no window.
    setenv("DISPLAY", ":59999", 1);
    auto windows = desktop_windows();
    EXPECT_TRUE(windows->list().empty());
    EXPECT_EQ(windows->foreground(), 0u);
    EXPECT_EQ(windows->at({1, 1}), 0u);
}

} // namespace
} // namespace zizo
