/*
 * Picks a monitor for a point in up to three searches, each made only if the one before found
 * nothing; an empty list gives none.
 */
#include "platform/screen.h"

#include <algorithm>

namespace zizo {

std::optional<Monitor> monitor_at(const std::vector<Monitor>& monitors, Point point) {
    auto found =
        std::ranges::find_if(monitors, [&](const Monitor& each) { return each.bounds.contains(point); });
    if (found == monitors.end()) found = std::ranges::find(monitors, true, &Monitor::primary);
    if (found == monitors.end()) found = monitors.begin();
    return found == monitors.end() ? std::nullopt : std::optional(*found);
}

} // namespace zizo
