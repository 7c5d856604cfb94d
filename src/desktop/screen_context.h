#pragma once

#include "base/json.h"
#include "desktop/cursor_context.h"
#include "desktop/folder_context.h"
#include "desktop/screen_capture.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The texts that a window shows.
struct AppContent {
    CursorContext window;
    std::vector<AccessibleElement> items;
    bool goes_on = false;       // outside of what the window shows now
    bool is_incomplete = false; // the program was too busy to tell all that it shows
};
std::string app_content_text(const AppContent& content);  // for the model, a line an item
std::string app_content_lines(const AppContent& content); // the same without its heading

struct WindowInSight {
    AppContent content;
    std::optional<std::string> image_data_url;
};

// What the mouse pointer rests on, for a question about it.
struct PointedAt {
    std::string image_data_url;
    CursorContext window;
    std::string element; // what it is, what it is called and what it holds; empty when it doesn't tell
    std::optional<FolderContext> folder;
};

// Tells a run or a chat what the user is looking at. From any thread; waits for other programs no longer than
// some seconds.
class ScreenContext {
public:
    ScreenContext(Screen& screen, DesktopWindows& windows, Accessibility& accessibility,
                  FileManagers& file_managers, ScreenCapture& capture)
        : screen_(screen), windows_(windows), accessibility_(accessibility), file_managers_(file_managers),
          capture_(capture) {}

    // For the start of a run, which is about a window (0: none named) and the point where the user was.
    Result<Screenshot> capture_target_window(WindowId target, Point point);
    std::string screen_context_block(WindowId target, Point point, std::string_view environment_block);

    std::string browser_address(WindowId window);         // of the page that it shows; empty: none
    std::string control_at(WindowId window, Point point); // for people: what it is, its name and its window

    AppContent read_app_content(WindowId window, std::stop_token stop = {}, Milliseconds limit = 2s);
    // Where the user is: the window and the element under the mouse pointer, the window in front, and the
    // folder when the pointer is on a file manager.
    Json screen_facts(std::stop_token stop = {});
    // One of our windows at that place is looked through. Where no window is, the picture reaches `radius`
    // far.
    Result<PointedAt> pointed_at(std::uint32_t radius);

    // For the Lens, which may cover the window that it asks about (0: the one at the point). They fail when
    // that window has closed: whatever lies there now was not meant.
    Result<WindowInSight> window_in_sight(WindowId window, Point point, std::stop_token stop = {});
    Result<std::optional<std::string>> picture_in_sight(WindowId window, Point point); // a data URL, if any
    std::optional<FolderContext> folder_in_sight(WindowId window, Point point, std::stop_token stop = {});

private:
    void add_texts_shown_in(WindowId window, AppContent& content, std::stop_token stop,
                            Milliseconds limit = 2s);

    Screen& screen_;
    DesktopWindows& windows_;
    Accessibility& accessibility_;
    FileManagers& file_managers_;
    ScreenCapture& capture_;
};

} // namespace zizo
