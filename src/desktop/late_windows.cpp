#include "desktop/late_windows.h"

#include "base/clock.h"

#include <algorithm>

namespace zizo {

LateWindows::LateWindows(DesktopWindows& windows, const DesktopState& run)
    : listener_([&windows, history = run.history, own = run.own, users = run.users,
                 since = system_clock().steady_now()](const std::stop_token& stop) {
          constexpr Milliseconds time_to_open = 3s, between_looks = 10ms;
          const std::uint32_t users_program = windows.describe(users).process;
          const auto has_opened = [&](const DesktopWindow& window) {
              return std::ranges::any_of(own, [&](const DesktopState::OwnWindow& each) {
                  const bool is_of_program = each.process != 0 && each.process != users_program;
                  return each.window != users &&
                         (window.owner == each.window || (is_of_program && window.process == each.process));
              });
          };
          while (system_clock().steady_now() < since + time_to_open &&
                 system_clock().sleep(between_looks, stop)) {
              const DesktopWindow front = windows.describe(windows.foreground());
              if (front.id == 0 || front.id == users) continue;
              const DesktopHistory now = history();
              const auto known = now.windows.find(front.id);
              if (known == now.windows.end()) continue; // of which the history hears in a moment
              const bool is_late = known->second.opened.at > since && now.user_clicked_in(front.id) < since;
              if (!is_late || !has_opened(front)) return; // he has turned to it himself
              (void)windows.activate(users);
          }
      }) {}

} // namespace zizo
