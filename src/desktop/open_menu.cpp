#include "desktop/open_menu.h"

#include "base/clock.h"

#include <utility>

namespace zizo {

OpenMenu::OpenMenu(DesktopWindows& windows, const DesktopState& run)
    : listener_([this, &windows, window = windows.foreground(), history = run.history](std::stop_token stop) {
          constexpr Milliseconds time_to_open = 3s, between_looks = 20ms;
          const auto begin = system_clock().steady_now();
          for (bool was_open = false; was_open || system_clock().steady_now() < begin + time_to_open;) {
              if (!system_clock().sleep(between_looks, stop)) return;
              const bool is_open = windows.foreground() == window && windows.has_open_menu(window);
              const bool has_closed = std::exchange(was_open, is_open) && !is_open;
              if (has_closed && history().user_pressed > begin) return is_closed_for_user();
          }
      }) {}

} // namespace zizo
