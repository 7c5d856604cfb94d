#include "desktop/first_key.h"

#include "base/clock.h"

#include <algorithm>
#include <utility>

namespace zizo {

FirstKey::FirstKey(std::function<DesktopHistory()> history, std::vector<WindowId> windows,
                   DesktopHistory::Time since, std::function<void(WindowId)> heard)
    : listener_([=](std::stop_token stop) {
          constexpr Milliseconds between_looks = 20ms;
          while (system_clock().sleep(between_looks, stop)) {
              const DesktopHistory now = history();
              const auto typed_in = std::ranges::find_if(
                  windows, [&](WindowId window) { return now.user_typed_in(window) > since; });
              if (typed_in == windows.end()) continue;
              if (now.user_clicked_in(*typed_in) <= since) heard(*typed_in);
              return;
          }
      }) {}

} // namespace zizo
