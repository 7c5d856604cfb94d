#pragma once

#include "base/result.h"
#include "desktop/cursor_context.h"
#include "desktop/picture.h"
#include "desktop/run_windows.h"
#include "platform/events.h"
#include "platform/screen.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace zizo {

// What a model is shown of the screen, and what was there at that moment.
struct Screenshot {
    std::shared_ptr<const Picture> picture{};
    Rect shows;            // empty: no picture was taken yet
    WindowId only_one = 0; // the window that it shows alone, whatever covers that; 0: it shows the screen
    std::vector<SeenWindow> windows{}; // all that were in sight
    std::chrono::steady_clock::time_point taken{};

    const SeenWindow* window_at(Point place) const; // null: what it shows there is no window
};

// What the user points at: its picture as a data URL, and the window that it belongs to.
struct CursorCapture {
    std::string image_data_url;
    CursorContext cursor_context;

    FIELDS(CursorCapture, image_data_url, cursor_context)
};

// Pictures of windows, areas and monitors for models and pages. Our own windows are left out. From any
// thread; takes some milliseconds.
class ScreenCapture {
public:
    ScreenCapture(Screen& screen, DesktopWindows& windows) : screen_(screen), windows_(windows) {}

    // For models: the monitor under the mouse pointer, or any other picture in the same form.
    Result<Screenshot> capture_screen();
    Result<Screenshot> screenshot_of(const ScreenPicture& picture, WindowId only_one = 0);
    ScreenCapture for_film() const; // whose pictures are smaller

    // An area that begins left of or above the monitor that holds its centre is moved onto it; at the right
    // and at the bottom it is cut off.
    Result<ScreenPicture> capture_area(Rect area);
    Result<ScreenPicture> capture_cursor_screen();
    // The window's own pixels, also where others cover it. Fails when there is nothing to be seen on them.
    Result<ScreenPicture> capture_window(WindowId window);

    // As data URLs with a PNG.
    Result<std::string> capture_area_png(Rect area);
    Result<std::string> capture_cursor_screen_png();
    // The window meant; without one, or when it can't be pictured, the window at the point, else the area
    // around it.
    Result<std::string> capture_target_png(WindowId window, Point point, std::uint32_t radius);
    Result<CursorCapture> capture_at_cursor(std::optional<std::uint32_t> radius); // without one: 200

    // Tells the Lens whether it lies on something light or dark, as the event "surface-theme".
    void tell_surface_theme(Events& events, Rect area);

private:
    Result<Rect> monitor_at(Point point);

    Screen& screen_;
    DesktopWindows& windows_;
    std::int32_t longest_side_ = 1280;
    int quality_ = 68;
};

Rect area_around(Point centre, std::uint32_t radius);
// The mean luminance of some four hundred pixels, as people see it.
bool is_light(const Pixels& pixels);

} // namespace zizo
