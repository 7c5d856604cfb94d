#pragma once

#include "platform/input.h"

#include <cstdint>

namespace zizo {

class Mouse {
public:
    explicit Mouse(Input& input) : input_(input) {}

    Result<> move_to(Point place) { return input_.move_pointer(place); }
    Result<> click_at(Point place, MouseButton button = MouseButton::left, int times = 1);
    Result<> scroll(std::int64_t amount, Point place); // notches, above 0 up

private:
    Input& input_;
};

} // namespace zizo
