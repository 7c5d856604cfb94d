/*
 * Opens plain X windows for tests, either on the test's own connection or from a child process.
 * open_window sends off the requests and returns the id without waiting until the window is
 * visible. OtherProgram forks, and the child opens its windows and reports their ids through a
 * pipe in the order wanted. It then holds its connection open, since the windows would vanish with
 * it, until leave() or the destructor kills it.
 */
#pragma once

#include "platform/desktop_windows.h"
#include "platform/linux/x11/x_connection.h"

#include <sys/prctl.h>
#include <sys/wait.h>
#include <xcb/shape.h>

#include <fcntl.h>
#include <initializer_list>
#include <optional>
#include <signal.h>
#include <string>
#include <unistd.h>
#include <vector>

namespace zizo {

// A window of one colour, as a test needs it.
struct TestWindow {
    std::string title;
    Rect place{100, 100, 400, 300};
    std::uint32_t colour = 0xffffff;
    std::string class_name = "Painter";
    std::optional<Rect> takes_clicks = std::nullopt; // within the window; none: everywhere
    std::string type = "_NET_WM_WINDOW_TYPE_NORMAL";
    bool unmanaged = false;   // like a menu: the window manager leaves it alone
    std::uint32_t events = 0; // that its program hears of it
};

inline WindowId open_window(XConnection& x, const TestWindow& wanted) {
    const auto window = xcb_generate_id(x);
    // The server reads these values in the order of the mask's bits, lowest first: background,
    // override-redirect, events. The order here must match.
    const std::uint32_t attributes[] = {wanted.colour, wanted.unmanaged, wanted.events};
    xcb_create_window(x, XCB_COPY_FROM_PARENT, window, x.root(), std::int16_t(wanted.place.x),
                      std::int16_t(wanted.place.y), std::uint16_t(wanted.place.width),
                      std::uint16_t(wanted.place.height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK,
                      attributes);
    const auto set = [&](const char* name, const char* type, std::uint8_t format, std::size_t count,
                         const void* data) {
        xcb_change_property(x, XCB_PROP_MODE_REPLACE, window, x.atom(name), x.atom(type), format,
                            std::uint32_t(count), data);
    };
    set("_NET_WM_NAME", "UTF8_STRING", 8, wanted.title.size(), wanted.title.data());
    // WM_CLASS is two strings, the instance and the class, each ended by a zero byte, so the
    // length has to come from size().
    const auto class_names = "painter" + std::string(1, '\0') + wanted.class_name + std::string(1, '\0');
    set("WM_CLASS", "STRING", 8, class_names.size(), class_names.data());
    const auto type = x.atom(wanted.type);
    set("_NET_WM_WINDOW_TYPE", "ATOM", 32, 1, &type);
    // The property is 18 words long and starts with its flags. The lowest flag says that the user
    // picked the position, which window managers tend to respect instead of placing the window
    // themselves.
    const std::uint32_t user_chose_the_place[18] = {1};
    set("WM_NORMAL_HINTS", "WM_SIZE_HINTS", 32, 18, user_chose_the_place);
    // Only the input shape changes: the window is still drawn whole, but clicks outside the part
    // go to what lies beneath.
    if (wanted.takes_clicks) {
        const auto& part = *wanted.takes_clicks;
        const xcb_rectangle_t rectangle{std::int16_t(part.x), std::int16_t(part.y), std::uint16_t(part.width),
                                        std::uint16_t(part.height)};
        xcb_shape_rectangles(x, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, window, 0,
                             0, 1, &rectangle);
    }
    xcb_map_window(x, window);
    xcb_flush(x);
    return window;
}

// Another program with windows: a process of its own, so that they are not ours.
class OtherProgram {
public:
    OtherProgram(std::initializer_list<TestWindow> wanted) {
        int ends[2];
        if (pipe2(ends, O_CLOEXEC) != 0) abort();
        process_ = fork();
        // The child never gets past this call; otherwise it would go on running the test as a
        // second process.
        if (process_ == 0) show(wanted, ends[1]);
        // While the parent held a writing end, read() would wait forever for a child that died
        // before it had written all its ids.
        close(ends[1]);
        for (std::size_t i = 0; i < wanted.size(); ++i) {
            WindowId window = 0;
            // If the child fails early there are fewer ids than wanted, and window() throws for
            // the missing numbers.
            if (read(ends[0], &window, sizeof window) == sizeof window) windows_.push_back(window);
        }
        close(ends[0]);
    }
    OtherProgram(const OtherProgram&) = delete;
    ~OtherProgram() { leave(); }

    WindowId window(std::size_t number = 0) const { return windows_.at(number); }
    pid_t process() const { return process_; }

    void leave() {
        // 0 after an earlier call, -1 if the fork failed. Passed to kill(), 0 would mean our own
        // process group and -1 every process we may signal.
        if (process_ <= 0) return;
        kill(process_, SIGKILL);
        // Collects the child, so that no zombie is left and its process is surely gone on return.
        waitpid(process_, nullptr, 0);
        process_ = 0;
    }

private:
    [[noreturn]] static void show(std::initializer_list<TestWindow> wanted, int answers) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        XConnection x;
        for (const auto& each : wanted) {
            const auto window = open_window(x, each);
            if (write(answers, &window, sizeof window) < 0) _exit(1);
        }
        while (Reply<xcb_generic_event_t> event{xcb_wait_for_event(x)}) {
        }
        _exit(0);
    }

    pid_t process_ = 0;
    std::vector<WindowId> windows_;
};

} // namespace zizo
