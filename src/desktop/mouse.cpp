#include "desktop/mouse.h"

#include "base/clock.h"

namespace zizo {

namespace {

// Programs first have to notice that the pointer has come.
constexpr Milliseconds before_click = 40ms, before_wheel = 30ms;

} // namespace

Result<> Mouse::click_at(Point place, MouseButton button, int times) {
    TRY(input_.move_pointer(place));
    system_clock().sleep(before_click);
    return input_.click(button, times);
}

Result<> Mouse::scroll(std::int64_t amount, Point place) {
    TRY(input_.move_pointer(place));
    system_clock().sleep(before_wheel);
    return input_.turn_wheel(amount);
}

} // namespace zizo
