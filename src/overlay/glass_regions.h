#pragma once

#include "base/record.h"
#include "platform/own_windows.h"

#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A panel that a page draws in its transparent window, in logical pixels.
struct GlassRect {
    double x = 0, y = 0, w = 0, h = 0, r = 0; // r: radius of the corners

    FIELDS(GlassRect, x, y, w, h, r)
};

OwnWindows::Panel panel_of(const GlassRect& rect, double scale);

// The Lens and the Pilot bar float in transparent windows. Cut to their panels, everything outside of these
// belongs to the windows underneath, for the eye and for the mouse.
class GlassRegions {
public:
    explicit GlassRegions(OwnWindows& windows) : windows_(windows) {}

    struct Applied {
        bool supported = false; // this window can be cut to panels
        bool applied = false;   // what lies behind them is blurred, which no X11 window can ask for

        FIELDS(Applied, supported, applied)
    };
    Applied glass_set(std::string_view window, bool blur, const std::vector<GlassRect>& rects);

    // Cuts the window again: its monitor, and so its scale, may be another one since.
    void apply_window_overlay_state(std::string_view window);

private:
    OwnWindows& windows_;
    std::mutex lock_;
    std::map<std::string, std::vector<GlassRect>, std::less<>> panels_; // by window; none: the whole window
};

} // namespace zizo
