#pragma once

#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <thread>

namespace zizo {

// A program opens what the run has asked for when it comes to it, and that takes the keyboard from the window
// in which the user writes. He gets it back then, for as long as programs take.
class LateWindows {
public:
    LateWindows(DesktopWindows& windows, const DesktopState& run);

private:
    std::jthread listener_;
};

} // namespace zizo
