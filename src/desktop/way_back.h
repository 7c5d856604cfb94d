#pragma once

#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <functional>

namespace zizo {

// Gives the keyboard back to the window that the user was writing in, if another one has it for the run.
// False: he has turned to that one himself. Either way what he has typed meanwhile is then handed on. To be
// called from any thread.
std::function<bool()> way_back(DesktopWindows& windows, const DesktopState& run);

} // namespace zizo
