#include "desktop/late_windows.h"

#include "base/clock.h"
#include "desktop/way_back.h"

namespace zizo {

LateWindows::LateWindows(DesktopWindows& windows, const DesktopState& run)
    : listener_([&windows, users = run.users, give_back = way_back(windows, run)](std::stop_token stop) {
          constexpr Milliseconds time_to_open = 3s, between_looks = 10ms;
          const auto end = system_clock().steady_now() + time_to_open;
          while (system_clock().steady_now() < end && system_clock().sleep(between_looks, stop)) {
              const WindowId front = windows.foreground();
              if (front != 0 && front != users && !give_back()) return;
          }
      }) {}

} // namespace zizo
