/*
 * Describes for the caller what is under a point or in front: the window with its title, program
 * and class, or the accessible element there. The window functions first find a window and then
 * describe it, and the texts that can grow long are cut to fixed limits on the way.
 */
#include "desktop/cursor_context.h"

#include "base/text.h"

namespace zizo {

CursorContext window_context(DesktopWindows& windows, WindowId window, Point point) {
    const auto described = windows.describe(window);
    // The limits count UTF-16 units, where a character such as an emoji takes two. The program's
    // name isn't cut.
    return {point.x, point.y, std::string(first_utf16_units(described.title, 511)), described.program,
            std::string(first_utf16_units(described.class_name, 255))};
}

CursorContext cursor_context_at(DesktopWindows& windows, Point point) {
    return window_context(windows, windows.at(point), point);
}

CursorContext foreground_window_context(DesktopWindows& windows) {
    return window_context(windows, windows.foreground(), {});
}

WindowId external_window_at(DesktopWindows& windows, Point point) {
    const auto window = windows.at(point);
    // 0 stands for no window of another program there.
    return windows.describe(window).ours ? 0 : window;
}

AccessibleElement accessible_element_at(Accessibility& accessibility, Point point, std::stop_token stop,
                                        WindowId window) {
    constexpr std::size_t most_characters = 900;
    // One point is asked for and the first element taken, so the list that comes back must never
    // be empty.
    AccessibleElement element =
        accessibility.elements_in(window, {&point, 1}, 500ms, std::move(stop)).front();
    for (auto* text : {&element.name, &element.value, &element.container})
        *text = truncate_ellipsis_n(*text, most_characters);
    return element;
}

} // namespace zizo
