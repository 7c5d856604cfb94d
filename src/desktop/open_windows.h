#pragma once

#include "base/clock.h"
#include "base/record.h"
#include "base/result.h"
#include "desktop/agent_window.h"
#include "platform/desktop_windows.h"

#include <cstdint>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// An open window as the model sees it.
struct WindowEntry {
    std::string category; // "browser", "office", "editor", "terminal", "other"
    bool focused = false;
    std::string process, title;

    static constexpr auto fields() {
        return record(field("category", &WindowEntry::category), field("focused", &WindowEntry::focused),
                      field("process", &WindowEntry::process), field("title", &WindowEntry::title));
    }
};

struct WindowList {
    std::uint64_t count = 0;          // of all windows
    std::vector<WindowEntry> windows; // the first 40: the focused one, then the others from the top

    static constexpr auto fields() {
        return record(field("count", &WindowList::count), field("windows", &WindowList::windows));
    }
};

WindowList list_windows(DesktopWindows& windows);

// Brings the topmost window to the front whose title or program contains the text, in any letter case, and
// makes it the agent's. Returns its title.
Result<std::string> focus_window_by_title(DesktopWindows& windows, AgentWindow& agent_window,
                                          std::string_view text);

// What somebody is about to open gets a new window, or one that its program already has. The desktop may
// leave it behind the one in use, which is ours when the user has just spoken with us.
class WindowToCome {
public:
    explicit WindowToCome(DesktopWindows& windows); // before it is opened

    // Waits a moment for it, brings it to the front and makes it the agent's.
    void bring_up(AgentWindow& agent_window, std::stop_token stop, Clock& clock = system_clock());

private:
    std::optional<DesktopWindow> find();

    DesktopWindows& windows_;
    std::vector<DesktopWindow> before_;
    WindowId in_front_before_;
};

} // namespace zizo
