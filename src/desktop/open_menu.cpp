#include "desktop/open_menu.h"

#include "base/clock.h"

namespace zizo {

OpenMenu::OpenMenu(DesktopWindows& windows, const DesktopState& run)
    : windows_(windows), window_(windows.foreground()),
      listener_([this, history = run.history](std::stop_token stop) {
          constexpr Milliseconds time_to_open = 3s, between_looks = 20ms, until_click_is_known = 150ms;
          const auto begin = system_clock().steady_now();
          while (was_open_ || system_clock().steady_now() < begin + time_to_open) {
              if (!system_clock().sleep(between_looks, stop)) return;
              if (windows_.foreground() == window_ && windows_.has_open_menu(window_)) {
                  was_open_ = true;
              } else if (was_open_) {
                  if (!system_clock().sleep(until_click_is_known, stop)) return;
                  if (history().user_pressed > begin) return is_closed_for_user();
                  was_open_ = false;
              }
          }
      }) {}

bool OpenMenu::is_lost() const {
    constexpr Milliseconds longest_wait = 500ms, between_looks = 10ms;
    const auto may_be = [&] { return !is_lost_ && was_open_ && !windows_.has_open_menu(window_); };
    for (auto waited = 0ms; waited < longest_wait && may_be(); waited += between_looks)
        system_clock().sleep(between_looks);
    return is_lost_;
}

} // namespace zizo
