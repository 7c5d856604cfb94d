#pragma once

#include "base/record.h"
#include "platform/accessibility.h"
#include "platform/desktop_windows.h"

#include <string>

namespace zizo {

// A window as models and pages are told of it, with the point that was asked about. Empty texts where there
// is none.
struct CursorContext {
    std::int32_t x = 0, y = 0;
    std::string window_title, process_name, class_name;

    FIELDS(CursorContext, x, y, window_title, process_name, class_name)
};

CursorContext window_context(DesktopWindows& windows, WindowId window, Point point);
CursorContext cursor_context_at(DesktopWindows& windows, Point point); // our own windows included
CursorContext foreground_window_context(DesktopWindows& windows);      // at (0, 0)
WindowId external_window_at(DesktopWindows& windows, Point point);     // none when it is one of ours

// What is under a point, with texts of 900 characters at most and "…". With a window, in that, whatever
// covers it.
AccessibleElement accessible_element_at(Accessibility& accessibility, Point point, std::stop_token stop = {},
                                        WindowId window = 0);

} // namespace zizo
