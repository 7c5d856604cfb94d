/*
 * Looks every 20 ms, in a background thread, at how long the user's keys have waited, and calls
 * `heard` once that exceeds the patience of the moment.
 */
#include "desktop/first_key.h"

#include "base/clock.h"

#include <utility>

namespace zizo {

FirstKey::FirstKey(std::shared_ptr<UsersKeys> keys, Patience patience, std::function<void()> heard) {
    if (!keys) return;
    listener_ = std::jthread([keys = std::move(keys), patience = std::move(patience),
                              heard = std::move(heard)](const std::stop_token& stop) {
        constexpr Milliseconds between_looks = 20ms;
        for (bool goes_on = true; goes_on;) {
            // A stop ends the loop only after one last look.
            goes_on = system_clock().sleep(between_looks, stop);
            if (const auto waited = keys->have_waited(); waited > 0ms && waited > patience()) return heard();
        }
    });
}

} // namespace zizo
