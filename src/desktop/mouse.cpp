#include "desktop/mouse.h"

#include "base/clock.h"

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

// Programs first have to notice that the pointer has come.
constexpr Milliseconds before_click = 40ms, before_wheel = 30ms;

std::int32_t along(std::int32_t start, std::int32_t length, double position) {
    return start + std::int32_t(std::round(length * (std::clamp(position, 0.0, 1000.0) / 1000)));
}

} // namespace

Point map_normalized_point(double x, double y, const Rect& shown) {
    return {along(shown.x, shown.width, x), along(shown.y, shown.height, y)};
}

Result<> Mouse::click_at(Point place, MouseButton button) {
    TRY(input_.move_pointer(place));
    system_clock().sleep(before_click);
    return input_.click(button);
}

Result<> Mouse::double_click(Point place) {
    TRY(input_.move_pointer(place));
    system_clock().sleep(before_click);
    return input_.click(MouseButton::left, 2);
}

Result<> Mouse::scroll(std::int64_t amount, Point place) {
    TRY(input_.move_pointer(place));
    system_clock().sleep(before_wheel);
    return input_.turn_wheel(amount);
}

} // namespace zizo
