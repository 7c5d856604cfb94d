#pragma once

#include "base/comes_to_be.h"
#include "base/result.h"
#include "platform/desktop_windows.h"

namespace zizo {

// A window's open menus and lists, the innermost first, by an Escape for each. Where one takes none it stays
// open, as the next would go to the window.
template<class IsOpen, class PressEscape>
Result<> close_popups(DesktopWindows& windows, WindowId window, const IsOpen& is_open,
                      const PressEscape& press_escape, Milliseconds time_to_close,
                      const std::stop_token& stop = {}) {
    constexpr int deepest = 4;
    for (int level = 0; level < deepest && is_open(); ++level) {
        const auto open = windows.popups_of(window);
        TRY(press_escape());
        const auto has_closed = [&] { return windows.popups_of(window) != open; };
        if (!comes_to_be(has_closed, time_to_close, 10ms, stop)) break;
    }
    return {};
}

} // namespace zizo
