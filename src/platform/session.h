#pragma once

#include "base/result.h"

namespace zizo {

// Whether this desktop session lets us see and use other programs' windows: their list and pictures, the
// pointer, their keys. X11 does. Wayland doesn't, and its X server for old programs (Xwayland) answers all
// the same, with a black screen and keys that go nowhere. So whatever needs those windows begins with
// `TRY(reach_other_windows());`, and fails with a sentence that names Wayland. Costs nothing; from any
// thread.
Result<> reach_other_windows();

// So that keys and clicks would go to the password field. A screen that is only dark is not locked.
bool is_screen_locked();

} // namespace zizo
