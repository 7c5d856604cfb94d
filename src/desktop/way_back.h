#pragma once

#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <functional>

namespace zizo {

// Another of his own than the one that he was in at that time. 0: he has turned to none.
WindowId window_turned_to(DesktopWindows& windows, const DesktopHistory& history, WindowId users,
                          DesktopHistory::Time since,
                          const std::function<bool(const DesktopWindow&)>& is_runs);

// Gives the keyboard back to the window that the user was writing in, if another one has it for the run.
// False: he has turned to that one himself. Either way what he has typed meanwhile is then handed on. To be
// called from any thread.
std::function<bool()> way_back(DesktopWindows& windows, const DesktopState& run);

} // namespace zizo
