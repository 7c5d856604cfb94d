#include "desktop/first_key.h"

#include "base/clock.h"

#include <algorithm>
#include <utility>

namespace zizo {

FirstKey::FirstKey(std::function<DesktopHistory()> history, std::vector<WindowId> windows,
                   DesktopHistory::Time since, std::function<void(WindowId)> heard)
    : listener_([=](std::stop_token stop) {
          constexpr Milliseconds between_looks = 20ms;
          const auto got_key = [&](const auto& known) {
              const auto& [id, window] = known;
              // As a dialog does, which comes by itself.
              const bool has_just_opened = window.opened.at > since && window.opened.user_before <= since;
              return window.typed_in > since && (has_just_opened || std::ranges::count(windows, id) > 0);
          };
          while (system_clock().sleep(between_looks, stop)) {
              const DesktopHistory now = history();
              const auto typed_in = std::ranges::find_if(now.windows, got_key);
              if (typed_in == now.windows.end()) continue;
              if (typed_in->second.clicked_in <= since) heard(typed_in->first);
              return;
          }
      }) {}

} // namespace zizo
