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

    enum class Workspaces { current, all };
    // For a window that is about to be shown: the desktop forgets it when one is hidden.
    virtual void prepare(std::uint64_t window, bool in_taskbar, Workspaces on) = 0;
    // Shows a minimised one as if it was new, so that the keyboard stays where it is.
    virtual void restore(std::uint64_t window, bool in_taskbar, Workspaces on) = 0;
    virtual bool is_mapped(std::uint64_t window) = 0; // the desktop has shown it
    // A tiling window manager gives a tile to every window that doesn't ask for this.
    virtual void float_over_tiles(std::uint64_t window) = 0;
    // For one that is shown.
    virtual void set_in_taskbar(std::uint64_t window, bool in_taskbar) = 0;
    virtual void set_on_top(std::uint64_t window, bool on_top) = 0;
    // Among those that are on top, or those that are not, as it is.
    virtual void raise(std::uint64_t window) = 0;
    virtual void lower(std::uint64_t window) = 0;
    virtual void bring_to(std::uint64_t window, Workspaces workspaces) = 0;
    // To the front and to the keyboard, as the user asked for it.
    virtual void activate(std::uint64_t window) = 0;
    virtual void set_shape(std::uint64_t window, std::span<const OwnWindows::Panel> panels) = 0;
};

std::unique_ptr<WindowHints> window_hints();

} // namespace zizo
