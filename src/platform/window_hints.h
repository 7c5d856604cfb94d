#pragma once

#include "platform/own_windows.h"

#include <cstdint>
#include <memory>
#include <span>

namespace zizo {

// What Qt cannot tell the desktop about a window of ours. Nothing here waits for another program.
class WindowHints {
public:
    virtual ~WindowHints() = default;

    // Also for a window that is about to be shown: the desktop forgets it when a window is hidden.
    virtual void set_in_taskbar(std::uint64_t window, bool in_taskbar, bool shown) = 0;
    // To the front and to the keyboard, as the user asked for it.
    virtual void activate(std::uint64_t window) = 0;
    virtual void set_shape(std::uint64_t window, std::span<const OwnWindows::Panel> panels) = 0;
};

std::unique_ptr<WindowHints> window_hints();

} // namespace zizo
