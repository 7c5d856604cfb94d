// Other programs' windows by EWMH and ICCCM, through XCB.
#include "platform/desktop_windows.h"

#include "base/comes_to_be.h"
#include "base/files.h"
#include "base/running_process.h"
#include "base/text.h"
#include "platform/linux/opened_programs.h"
#include "platform/linux/x11/click_through.h"
#include "platform/linux/x11/key_watch.h"
#include "platform/linux/x11/window_tree.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <xcb/xcb.h>
#include <xcb/xinput.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <unistd.h>

namespace zizo {

std::string program_of_process(std::uint32_t process) {
    std::error_code unreadable;
    std::string program = fs::read_symlink(fmt::format("/proc/{}/exe", process), unreadable).filename();
    // So the kernel marks a program that was replaced by an update while it runs.
    constexpr std::string_view replaced = " (deleted)";
    if (program.ends_with(replaced)) program.resize(program.size() - replaced.size());
    return program;
}

std::string opened_now() {
    return std::to_string(std::chrono::steady_clock::now().time_since_epoch().count());
}

namespace {

bool is_click(const xcb_generic_event_t& event) {
    constexpr std::uint32_t last_button = 3; // the wheel's follow
    if ((event.response_type & 0x7f) != XCB_GE_GENERIC) return false;
    const auto& press = reinterpret_cast<const xcb_input_raw_button_press_event_t&>(event);
    return press.event_type == XCB_INPUT_RAW_BUTTON_PRESS && press.detail <= last_button;
}

// The clock ticks also while the machine sleeps. The process has started within the tick that is told.
std::chrono::steady_clock::time_point start_of_process(std::uint32_t process) {
    const auto running = running_process(pid_t(process));
    timespec now{};
    if (!running || clock_gettime(CLOCK_BOOTTIME, &now) != 0) return {};
    const double started = double(running->start_time + 1) / double(sysconf(_SC_CLK_TCK));
    const std::chrono::duration<double> age(double(now.tv_sec) + double(now.tv_nsec) / 1e9 - started);
    return std::chrono::steady_clock::now() -
           std::chrono::duration_cast<std::chrono::steady_clock::duration>(age);
}

std::string text_of(const Reply<xcb_get_property_reply_t>& property) {
    const bool is_old = property && property->type == XCB_ATOM_STRING;
    return is_old ? from_latin1(bytes_of(property)) : to_valid_utf8(bytes_of(property));
}

// The user lets the agent into a program by this name. So there has to be one also where the executable is
// kept from us, as of a program that runs as root or elsewhere, and it must not be that of every script.
std::string program_of(const DesktopWindow& window) {
    constexpr std::string_view interpreters[] = {"python",      "perl", "ruby",      "java",
                                                 "gjs-console", "wish", "mono-sgen", "electron"};
    const std::string executable = program_of_process(window.process);
    const std::string_view without_version =
        std::string_view(executable).substr(0, executable.find_last_not_of("0123456789.") + 1);
    const bool tells_nothing = executable.empty() || is_one_of(without_version, interpreters);
    return tells_nothing && !window.class_name.empty() ? lower_case(window.class_name) : executable;
}

class XWindows : public DesktopWindows {
public:
    std::vector<DesktopWindow> list() override {
        x_.discard_events();
        auto windows = describe_all(open_windows());
        remember_programs(windows);
        return windows;
    }

    WindowId foreground() override {
        if (is_managed()) return window_property(x_.root(), "_NET_ACTIVE_WINDOW");
        const xcb_window_t focus = x_.focus();
        if (focus == XCB_INPUT_FOCUS_NONE) return 0;
        // Keys then go to whatever is under the pointer.
        if (focus == XCB_INPUT_FOCUS_POINTER_ROOT || focus == x_.root()) return at_pointer();
        return window_in(frame_of(x_, focus));
    }

    WindowId at(Point point) override {
        // The server applies the windows' input shapes, just as it does for a click.
        const auto hit = x_.ask(xcb_translate_coordinates, xcb_translate_coordinates_reply, x_.root(),
                                x_.root(), point.x, point.y);
        return hit ? window_in(hit->child) : 0;
    }

    std::vector<Rect> popups_of(WindowId window) override {
        x_.discard_events();
        return zizo::popups_of(x_, xcb_window_t(window));
    }

    DesktopWindow describe(WindowId window) override {
        if (window == 0) return {};
        const std::array windows{xcb_window_t(window)};
        return describe_all(windows).front();
    }

    ProgramStart start_of(std::uint32_t process) override {
        const std::string environment =
            '\0' + read_file(fmt::format("/proc/{}/environ", process)).value_or("");
        const std::string mark = std::string(1, '\0') + opened_variable + "=";
        if (const auto found = environment.find(mark); found != environment.npos) {
            const auto opened = std::strtoll(environment.c_str() + found + mark.size(), nullptr, 10);
            return {std::chrono::steady_clock::time_point(std::chrono::steady_clock::duration(opened)), true};
        }
        return {start_of_process(process), false};
    }

    std::optional<Rect> rect(WindowId window) override {
        const auto frame = frame_of(x_, xcb_window_t(window));
        if (frame == XCB_NONE) return {};
        auto place = place_of_frame(x_, frame);
        if (!place) return {};
        return without_shadow(place->outer, shadow_of(x_, xcb_window_t(window)));
    }

    Result<> activate(WindowId window) override {
        x_.discard_events();
        if (frame_of(x_, xcb_window_t(window)) == XCB_NONE) return fail("window is gone");
        if (is_managed())
            ask_manager_to_activate(xcb_window_t(window));
        else
            raise_and_focus(xcb_window_t(window));

        constexpr Milliseconds longest_wait = 1s, between_looks = 2ms;
        const auto has_come = [&] { return is_in_front(xcb_window_t(window)); };
        if (comes_to_be(has_come, longest_wait, between_looks)) return {};
        return fail("The desktop did not bring the window to the front");
    }

    void wait_until_settled(std::stop_token stop) override {
        constexpr Milliseconds guess = 50ms, a_moment = 250ms;
        KeyWatch front;
        const auto has_answered = [&] { return front.wait_until_keys_are_read(guess, a_moment, stop); };
        (void)(has_answered() && has_answered()); // also with what it put off
    }

    void follow_changes(const Change& changed, std::stop_token stop) override {
        XConnection x;
        const std::uint32_t properties = XCB_EVENT_MASK_PROPERTY_CHANGE;
        xcb_change_window_attributes(x, x.root(), XCB_CW_EVENT_MASK, &properties);
        x.hear_raw(XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS);
        const auto in_front = x.atom("_NET_ACTIVE_WINDOW"), order = x.atom("_NET_CLIENT_LIST_STACKING");
        const std::stop_callback ends_the_wait(stop,
                                               [&] { shutdown(xcb_get_file_descriptor(x), SHUT_RDWR); });
        while (Reply<xcb_generic_event_t> event{xcb_wait_for_event(x)}) {
            bool is_change = false, was_clicked = false;
            for (; event; event.reset(xcb_poll_for_event(x))) { // a manager tells one change in several
                was_clicked |= is_click(*event);
                if ((event->response_type & 0x7f) != XCB_PROPERTY_NOTIFY) continue;
                const auto what = reinterpret_cast<const xcb_property_notify_event_t&>(*event).atom;
                is_change |= what == in_front || what == order;
            }
            if (is_change || was_clicked) changed(was_clicked ? at_pointer() : 0);
        }
    }

    bool has_open_menu(WindowId window) override { return zizo::has_open_menu(x_, xcb_window_t(window)); }
    bool has_suggestions(WindowId window) override { return zizo::has_suggestions(x_, xcb_window_t(window)); }

    std::shared_ptr<void> let_clicks_through() override {
        if (!x_.has(xcb_shape_id)) return nullptr;
        std::vector<xcb_window_t> frames;
        for (const DesktopWindow& window : list())
            if (window.ours) frames.push_back(frame_of(x_, xcb_window_t(window.id)));
        return std::make_shared<ClickThrough>(x_, frames);
    }

private:
    xcb_get_property_cookie_t ask(xcb_window_t window, std::string_view name,
                                  std::uint32_t most_bytes = 4096) {
        return xcb_get_property(x_, 0, window, x_.atom(name), XCB_ATOM_ANY, 0, most_bytes / 4);
    }
    Reply<xcb_get_property_reply_t> answer(xcb_get_property_cookie_t question) {
        return Reply<xcb_get_property_reply_t>(xcb_get_property_reply(x_, question, nullptr));
    }
    xcb_window_t window_named_by(xcb_get_property_cookie_t question) {
        const auto value = numbers_of(answer(question));
        return value.empty() ? XCB_NONE : value.front();
    }
    xcb_window_t window_property(xcb_window_t window, std::string_view name) {
        return window_named_by(ask(window, name));
    }

    // A manager that has left may leave its properties behind; its own window then no longer names itself.
    // Mostly it is the one that was there before, so that one is asked at the same time.
    bool is_managed() {
        constexpr std::string_view name = "_NET_SUPPORTING_WM_CHECK";
        const xcb_window_t known = manager_;
        const auto named_by_desktop = ask(x_.root(), name), named_by_known = ask(known, name);
        const xcb_window_t manager = window_named_by(named_by_desktop);
        const xcb_window_t known_names = window_named_by(named_by_known);
        if (manager == XCB_NONE) return false;
        manager_ = manager;
        return (manager == known ? known_names : window_property(manager, name)) == manager;
    }

    std::vector<xcb_window_t> open_windows() { // the topmost first
        constexpr std::uint32_t most_bytes = 64 * 1024;
        const auto managed = ask(x_.root(), "_NET_CLIENT_LIST_STACKING", most_bytes);
        const bool has_manager = is_managed();
        auto windows = numbers_of(answer(managed));
        std::ranges::reverse(windows);
        return has_manager ? windows : windows_without_manager();
    }

    std::vector<xcb_window_t> windows_without_manager() {
        std::vector<xcb_window_t> frames;
        for (const ShownFrame& frame : shown_frames(x_))
            frames.push_back(frame.window);
        std::ranges::reverse(frames);
        return windows_in(x_, frames);
    }

    std::vector<DesktopWindow> describe_all(std::span<const xcb_window_t> windows) {
        struct Questions {
            xcb_get_property_cookie_t title, class_name, types, states, owner, workspace;
        };
        // All are asked before the first answer is read: one way to the server and back for all windows.
        ProcessQuestion processes_asked(x_, windows);
        const auto present_asked = ask(x_.root(), "_NET_CURRENT_DESKTOP");
        std::vector<Questions> asked;
        for (auto window : windows)
            asked.push_back({ask(window, "_NET_WM_NAME"), ask(window, "WM_CLASS"),
                             ask(window, "_NET_WM_WINDOW_TYPE"), ask(window, "_NET_WM_STATE"),
                             ask(window, "WM_TRANSIENT_FOR"), ask(window, "_NET_WM_DESKTOP")});
        const auto processes = processes_asked.answer();
        const auto present = numbers_of(answer(present_asked));

        const auto known_programs = programs();
        std::vector<DesktopWindow> described;
        for (std::size_t i = 0; i < windows.size(); ++i) {
            DesktopWindow window;
            window.id = windows[i];
            window.process = processes[i];
            window.title = text_of(answer(asked[i].title));
            if (window.title.empty()) window.title = text_of(answer(ask(windows[i], "WM_NAME")));
            window.class_name = class_in(answer(asked[i].class_name));
            window.part_of_desktop = is_part_of_desktop(numbers_of(answer(asked[i].types)));
            window.minimized = is_minimized(windows[i], answer(asked[i].states));
            window.elsewhere = is_elsewhere(numbers_of(answer(asked[i].workspace)), present);
            const xcb_window_t owner = window_named_by(asked[i].owner);
            window.owner = owner == x_.root() ? XCB_NONE : owner; // which stands for all of its program
            window.ours = window.process == std::uint32_t(getpid());
            const auto known = known_programs->find({window.id, window.process});
            window.program = known == known_programs->end() ? program_of(window) : known->second;
            described.push_back(std::move(window));
        }
        return described;
    }

    // To look up a process takes as long as all other questions about its window. So the names stay known as
    // long as the same process has the same window, and are forgotten when the window is no longer listed.
    using Programs = std::map<std::pair<WindowId, std::uint32_t>, std::string>;

    std::shared_ptr<const Programs> programs() {
        std::lock_guard lock(programs_lock_);
        return programs_;
    }

    void remember_programs(const std::vector<DesktopWindow>& windows) {
        auto programs = std::make_shared<Programs>();
        for (const auto& window : windows)
            programs->emplace(std::pair(window.id, window.process), window.program);
        std::lock_guard lock(programs_lock_);
        programs_ = std::move(programs);
    }

    // Two texts, each with a zero byte at its end: the instance and the class.
    static std::string class_in(const Reply<xcb_get_property_reply_t>& property) {
        const auto names = split(bytes_of(property), std::string_view("\0", 1));
        return names.size() > 1 ? to_valid_utf8(names[1]) : std::string();
    }

    bool is_part_of_desktop(const std::vector<std::uint32_t>& types) {
        return std::ranges::any_of(types, [&](xcb_atom_t type) {
            return type == x_.atom("_NET_WM_WINDOW_TYPE_DOCK") ||
                   type == x_.atom("_NET_WM_WINDOW_TYPE_DESKTOP") ||
                   type == x_.atom("_NET_WM_WINDOW_TYPE_SPLASH") ||
                   type == x_.atom("_NET_WM_WINDOW_TYPE_NOTIFICATION");
        });
    }

    // Older managers tell it only by the second property, which also marks what lies on another workspace.
    bool is_minimized(xcb_window_t window, const Reply<xcb_get_property_reply_t>& states) {
        constexpr std::uint32_t iconic = 3;
        if (states && states->type != XCB_ATOM_NONE)
            return std::ranges::count(numbers_of(states), x_.atom("_NET_WM_STATE_HIDDEN")) > 0;
        const auto state = x_.numbers(window, "WM_STATE");
        return !state.empty() && state.front() == iconic;
    }

    WindowId window_in(xcb_window_t frame) {
        if (frame == XCB_NONE) return 0;
        const xcb_window_t window = windows_in(x_, std::array{frame}).front();
        // Managers keep invisible windows of their own that only catch clicks.
        const auto kind = x_.ask(xcb_get_window_attributes, xcb_get_window_attributes_reply, window);
        return kind && kind->_class == XCB_WINDOW_CLASS_INPUT_OUTPUT ? window : 0;
    }

    WindowId at_pointer() {
        const auto pointer = x_.pointer();
        return pointer ? window_in(pointer->child) : 0;
    }

    using Workspace = std::vector<std::uint32_t>; // its number, or nothing
    static bool is_elsewhere(const Workspace& of_window, const Workspace& present) {
        constexpr std::uint32_t on_every_workspace = 0xffffffff;
        return !of_window.empty() && of_window.front() != on_every_workspace && of_window != present;
    }

    // Some managers would only let a window on another workspace blink.
    void ask_manager_to_activate(xcb_window_t window) {
        constexpr std::uint32_t on_behalf_of_the_user = 2;
        const Workspace workspace = x_.numbers(window, "_NET_WM_DESKTOP");
        if (is_elsewhere(workspace, x_.numbers(x_.root(), "_NET_CURRENT_DESKTOP")))
            x_.ask_window_manager(x_.root(), "_NET_CURRENT_DESKTOP", {workspace.front()});
        x_.ask_window_manager(window, "_NET_ACTIVE_WINDOW", {on_behalf_of_the_user});
    }

    void raise_and_focus(xcb_window_t window) {
        const std::uint32_t above = XCB_STACK_MODE_ABOVE;
        xcb_map_window(x_, window);
        xcb_configure_window(x_, window, XCB_CONFIG_WINDOW_STACK_MODE, &above);
        xcb_set_input_focus(x_, XCB_INPUT_FOCUS_PARENT, window, XCB_CURRENT_TIME);
        xcb_flush(x_);
    }

    // A dialog of the window that has to be answered first takes the keyboard in its place.
    bool is_in_front(xcb_window_t window) {
        constexpr int deepest_dialog = 8;
        auto front = xcb_window_t(foreground());
        for (int depth = 0; front != XCB_NONE && depth < deepest_dialog; ++depth) {
            if (front == window) return true;
            front = window_property(front, "WM_TRANSIENT_FOR");
        }
        return false;
    }

    XConnection x_;
    std::atomic<xcb_window_t> manager_ = x_.root(); // the window manager's own window; at first unknown
    std::mutex programs_lock_;
    std::shared_ptr<const Programs> programs_ = std::make_shared<Programs>();
};

} // namespace

std::unique_ptr<DesktopWindows> desktop_windows() { return std::make_unique<XWindows>(); }

} // namespace zizo
