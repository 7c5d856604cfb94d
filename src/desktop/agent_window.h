#pragma once

#include "base/result.h"
#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

namespace zizo {

// The window that a run works in. Another run, the user or a program may put a different one to the front at
// any time, and our own windows are never meant: what the run does must still reach its own.
class AgentWindow {
public:
    AgentWindow(DesktopWindows& windows, DesktopState& run) : windows_(windows), run_(run) {}

    void set_agent_target_window(WindowId window, std::string title); // no window: keeps the last one
    // The run has acted: it goes on in the window that is in front now.
    void follow();
    // It was told or shown what is there. Only a window that has come by itself is its next one: the user may
    // have turned to something else.
    void look_around();
    std::vector<SeenWindow> windows_in_sight();

    // What the run means by "the window in front". Whoever only reads leaves all windows where they are.
    Result<WindowId> window_to_read();

    // Before keys or the mouse are used: the run's window comes to the front where another one is. The note
    // says so. Fails with what the model has to do.
    Result<std::optional<std::string>> come_to_front(std::stop_token stop = {});

    // Before the mouse acts. Our windows lie above all others, and the model's pictures leave them out: as
    // long as the way is held, a click goes through them. Fails, with what the model has to do, when
    // something else would get it than that window, or than what the last picture shows there.
    using Way = std::shared_ptr<void>;
    Result<Way> way_to(Point place, WindowId window);
    Result<Way> way_to_pictured(Point place);

private:
    void see_windows();
    bool is_open(WindowId window);
    void leave_closed_window();
    bool is_new(const DesktopWindow& front) const;
    bool has_come_by_itself(const DesktopWindow& front);
    Result<Way> way_through_ours(Point place);
    bool would_get_click(WindowId window, Point place);

    DesktopWindows& windows_;
    DesktopState& run_;
};

} // namespace zizo
