#pragma once

#include "base/result.h"
#include "platform/desktop_windows.h"
#include "platform/geometry.h"
#include "platform/pixels.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace zizo {

struct Monitor {
    std::string name;
    Rect bounds; // all of it, also what panels cover
    bool primary = false;
};

// The one that holds the point, else the primary one or the first.
std::optional<Monitor> monitor_at(const std::vector<Monitor>& monitors, Point point);

struct ScreenPicture {
    Pixels pixels;
    Rect shows; // the place on the screen that is really pictured, of the pixels' size
};

// Monitors, the mouse pointer, and pictures of what is to be seen. All places are physical pixels. From any
// thread.
class Screen {
public:
    enum class OurWindows { as_seen, left_out }; // left out: what lies under them shows in their place
    virtual ~Screen() = default;

    virtual std::vector<Monitor> monitors() = 0;
    virtual Point pointer() = 0; // (0, 0) when it cannot be read
    // A compositor is at work. Without one, what a window leaves clear is black.
    virtual bool blends_windows() { return false; }

    // What lies beyond the screen is cut off.
    virtual Result<ScreenPicture> picture_of(Rect area, OurWindows ours = OurWindows::left_out) = 0;
    // The window's own pixels with its frame, also where others cover it. Fails for a minimized or closed
    // one.
    virtual Result<ScreenPicture> picture_of(WindowId window) = 0;
};

std::unique_ptr<Screen> desktop_screen();

} // namespace zizo
