#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "base/result.h"
#include "desktop/agent_window.h"
#include "platform/desktop_windows.h"

#include <sys/types.h>

#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// As the model sees them: how many there are, and the first 40, the focused one and then the others from the
// top.
Json list_windows(DesktopWindows& windows);
std::set<pid_t> processes_with_windows(DesktopWindows& windows);

// Brings the window with this title to the front, else the topmost one whose title or program contains the
// text, in any letter case, and makes it the agent's. Returns its title. Of several with the same title its
// own is taken, else the one in which the user was not or long ago, and the topmost of these; "Letter (2)"
// means the second of them.
Result<std::string> focus_window_by_title(DesktopWindows& windows, AgentWindow& agent_window,
                                          std::string_view text);
// Tells the model of the others that are called the same, and by which text it gets them. None: there are
// none.
std::optional<std::string> namesakes_of(DesktopWindows& windows, WindowId window);

// What a run is about to open gets a new window, or one that its program already has. The desktop may leave
// it behind the one in use, which is ours when the user has just spoken with us.
class WindowToCome {
public:
    // Before it is opened. Without a `program`, which is its name, it is a page.
    WindowToCome(DesktopWindows& windows, DesktopState& run, std::string program);

    // Waits a moment for it, brings it to the front and makes it the agent's. False: none has come, and
    // nobody knows which one the user may have opened meanwhile.
    bool bring_up(std::stop_token stop, Clock& clock = system_clock());

private:
    std::optional<DesktopWindow> find();
    bool is_of_another_program(const DesktopWindow& window);
    bool is_starting();

    DesktopWindows& windows_;
    DesktopState& run_;
    AgentWindow agent_window_{windows_, run_};
    std::string program_;
    DesktopHistory::Time begun_;
    std::vector<DesktopWindow> before_;
    WindowId in_front_before_;
};

} // namespace zizo
