#pragma once

#include "platform/input.h"

#include <cstdint>

namespace zizo {

// The model points at a picture of the screen with x and y from 0 to 1000, whatever its size. `shown` is what
// the picture shows; 1000 lies just beyond its last pixel.
Point map_normalized_point(double x, double y, const Rect& shown);

class Mouse {
public:
    explicit Mouse(Input& input) : input_(input) {}

    Result<> move_to(Point place) { return input_.move_pointer(place); }
    Result<> click_at(Point place, MouseButton button = MouseButton::left);
    Result<> double_click(Point place);
    Result<> scroll(std::int64_t amount, Point place); // notches, above 0 up

private:
    Input& input_;
};

} // namespace zizo
