#pragma once

#include "platform/keyboard_focus.h"

namespace zizo {

class PretendedFocus : public KeyboardFocus {
public:
    FocusedControl control; // in every window

    FocusedControl control_in(const DesktopWindow&, std::stop_token) override { return control; }
};

} // namespace zizo
