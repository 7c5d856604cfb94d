// A picture of the screen as the model gets it, and the list of open windows.

#include "desktop/screen_capture.h"
#include "support/accessible_desktop.h"
#include "support/test_windows.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>

namespace zizo {
namespace {

// In milliseconds, of the middle one of many times.
double time_of(int times, const std::function<void()>& work) {
    std::vector<double> taken;
    for (int time = 0; time < times; ++time) {
        const auto start = std::chrono::steady_clock::now();
        work();
        taken.push_back(
            std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    std::ranges::nth_element(taken, taken.begin() + times / 2);
    return taken[std::size_t(times) / 2];
}

void measure_picture() {
    VirtualDesktop desktop;
    const auto screen = desktop_screen();
    const auto windows = desktop_windows();
    ScreenCapture capture(*screen, *windows);
    const OpenProgram log(
        {"xterm", "-maximized", "-T", "Log", "-e", "ls -lR /usr/share | head -2000; sleep 1000"}, "Log");
    // It has filled its window when two pictures are the same.
    std::string before;
    EXPECT_TRUE(eventually([&] {
        system_clock().sleep(500ms);
        const auto now = capture.capture_screen();
        return now && std::exchange(before, now->picture->jpeg) == now->picture->jpeg;
    }));

    const double ours = time_of(50, [&] { EXPECT_TRUE(capture.capture_screen()); });
    const double theirs = time_of(7, [] {
        EXPECT_TRUE(run_process(
            {.arguments = {"import", "-window", "root", "-resize", "1280x720", "-quality", "68", "jpg:-"}}));
    });
    fmt::print(
        "picture of a 1920 x 1080 screen for the model | {:.1f} ms | 15 ms | ImageMagick import: {:.0f} ms\n",
        ours, theirs);
}

void measure_windows() {
    constexpr std::size_t count = 50;
    VirtualDesktop desktop;
    const auto windows = desktop_windows();
    std::vector<std::unique_ptr<OtherProgram>> programs;
    for (std::size_t number = 0; number < count; ++number)
        programs.push_back(std::unique_ptr<OtherProgram>(
            new OtherProgram{{.title = fmt::format("Window number {}", number)}}));
    EXPECT_TRUE(eventually([&] { return windows->list().size() == count; }));
    const double ours = time_of(200, [&] { EXPECT_EQ(windows->list().size(), count); });
    fmt::print("{} windows with titles and programs | {:.2f} ms | 2 ms | -\n", count, ours);
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure_picture();
    zizo::measure_windows();
}
