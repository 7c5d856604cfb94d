#pragma once

#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <functional>

namespace zizo {

// Gives the keyboard back to the window that the user was writing in, if that one has it now, and then hands
// on what he has typed meanwhile. To be called from any thread.
std::function<bool(WindowId from)> way_back(DesktopWindows& windows, const DesktopState& run);

} // namespace zizo
