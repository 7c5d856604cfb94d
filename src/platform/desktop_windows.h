#pragma once

#include "base/result.h"
#include "platform/geometry.h"
#include "platform/program_traits.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace zizo {

using WindowId = std::uint64_t; // 0: no window

struct DesktopWindow {
    WindowId id = 0;
    std::string title{}, class_name{};
    std::string program{};     // file name of its executable, "firefox-esr"; for a script, its class
    std::uint32_t process = 0; // 0: unknown
    WindowId owner = 0;        // of a dialog: the window that it belongs to
    bool ours = false;
    bool minimized = false;
    bool elsewhere = false; // on another workspace
    bool part_of_desktop =
        false; // a panel, the desktop itself, a notification: nothing that a user calls a window

    // Read when somebody first asks for them, as that takes a while.
    const ProgramTraits& traits() const {
        if (!known_traits) known_traits = traits_of(process);
        return *known_traits;
    }
    mutable std::optional<ProgramTraits> known_traits{};
};

struct ProgramStart {
    std::chrono::steady_clock::time_point at{};
    bool by_us = false; // then `at` is when we asked for it
};

// The windows of every program, ours included. From any thread; waits for no other program. A window may
// close at any moment: it then has no texts and no place.
class DesktopWindows {
public:
    virtual ~DesktopWindows() = default;

    virtual std::vector<DesktopWindow> list() = 0; // open ones, the topmost first
    virtual WindowId foreground() = 0;
    virtual WindowId at(Point point) = 0; // the top-level window that would get a click there
    // Where its program's open menus, lists and tips are, which no list names.
    virtual std::vector<Rect> popups_of(WindowId /*window*/) { return {}; }
    virtual DesktopWindow describe(WindowId window) = 0;
    virtual ProgramStart start_of(std::uint32_t) { return {}; } // of a process
    virtual std::optional<Rect> rect(WindowId window) = 0;      // with its frame, without its shadow
    // Leaves the minimized state, comes to the front and gets the keyboard. Returns when it is so, or why
    // not.
    virtual Result<> activate(WindowId window) = 0;
    // Until its program has dealt with having come to the front, and takes keys as before. A moment at most.
    virtual void wait_until_settled(std::stop_token /*stop*/ = {}) {}
    // Whenever a window has opened, closed or come to the front, or was clicked, until the stop.
    using Change = std::function<void(WindowId clicked)>; // 0: none was
    virtual void follow_changes(const Change& changed, std::stop_token stop) = 0;
    // Another window that gets the keyboard would close it.
    virtual bool has_open_menu(WindowId) { return false; }
    // Below a field, which keeps the keyboard. They close by themselves when another window gets that.
    virtual bool has_suggestions(WindowId) { return false; }
    // As long as it is held, clicks go through our own windows to what lies below them. Null: not here.
    virtual std::shared_ptr<void> let_clicks_through() { return nullptr; }
};

std::unique_ptr<DesktopWindows> desktop_windows();

// File name of the process's executable, empty when it cannot be read.
std::string program_of_process(std::uint32_t process);

} // namespace zizo
