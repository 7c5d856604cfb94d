// A picture of the screen as the model gets it, and the list of open windows.

#include "desktop/screen_capture.h"
#include "measure.h"
#include "support/accessible_desktop.h"
#include "support/test_windows.h"

namespace zizo {
namespace {

void measure_picture() {
    VirtualDesktop desktop;
    const auto screen = desktop_screen();
    const auto windows = desktop_windows();
    ScreenCapture capture(*screen, *windows);
    // The listing fills the screen with text, and the sleep keeps the window open and unchanged
    // while the pictures are taken.
    const OpenProgram log(
        {"xterm", "-maximized", "-T", "Log", "-e", "ls -lR /usr/share | head -2000; sleep 1000"}, "Log");
    // It has filled its window when two pictures are the same.
    std::string before;
    EXPECT_TRUE(eventually([&] {
        system_clock().sleep(500ms);
        const auto now = capture.capture_screen();
        // exchange hands out the last picture and stores the new one. before is empty at first, so
        // this takes two pictures at least, half a second apart. A capture that fails leaves
        // before as it was.
        return now && std::exchange(before, now->picture->jpeg) == now->picture->jpeg;
    }));

    const double ours = median(times_of(50, [&] { EXPECT_TRUE(capture.capture_screen()); }));
    // Each of these runs starts a process, and that is part of its time.
    const double theirs = median(times_of(7, [] {
        EXPECT_TRUE(run_process(
            {.arguments = {"import", "-window", "root", "-resize", "1280x720", "-quality", "68", "jpg:-"}}));
    }));
    print_row("picture of a 1920 x 1080 screen for the model", fmt::format("{:.1f} ms", ours), "15 ms",
              fmt::format("ImageMagick import: {:.0f} ms", theirs));
}

void measure_windows() {
    constexpr std::size_t count = 50;
    VirtualDesktop desktop;
    const auto windows = desktop_windows();
    // Keeps the programs until the function ends, so that their windows are there for all 200
    // calls.
    std::vector<std::unique_ptr<OtherProgram>> programs;
    for (std::size_t number = 0; number < count; ++number)
        programs.push_back(std::unique_ptr<OtherProgram>(
            new OtherProgram{{.title = fmt::format("Window number {}", number)}}));
    // The count has to be exact, so nothing else may have a window on this desktop. The same check
    // inside the timed calls notices a window that gets lost.
    EXPECT_TRUE(eventually([&] { return windows->list().size() == count; }));
    const double ours = median(times_of(200, [&] { EXPECT_EQ(windows->list().size(), count); }));
    print_row(fmt::format("{} windows with titles and programs", count), fmt::format("{:.2f} ms", ours),
              "2 ms");
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure_picture();
    zizo::measure_windows();
}
