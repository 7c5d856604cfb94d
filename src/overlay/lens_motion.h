#pragma once

#include "base/clock.h"
#include "platform/geometry.h"
#include "platform/screen.h"

#include <optional>

// Where the Lens stands, when its pill comes and how it moves. All in physical pixels.
namespace zizo {

std::int64_t pixels_apart(Point one, Point other); // on the axis on which they are further apart

// Below and to the right of the pointer, or on its other side where the monitor ends.
Point overlay_position_near_cursor(Point pointer, Size overlay, std::optional<Rect> monitor);

// As much of it as the monitor has room for.
Size overlay_size_within(Size logical, Rect monitor, double scale);

// The nearest place at which all of it is on the monitor, clear of a panel at the bottom.
Point overlay_position_within(Rect overlay, Rect monitor, double scale);

// Tells from one look at the pointer after the other when it has come to rest on something.
class PointerRest {
public:
    using Time = std::chrono::steady_clock::time_point;
    enum class Seen { nothing_new, moved, rested }; // rested: once for each rest

    // Where it already lies, it has not come to rest.
    explicit PointerRest(Point pointer) : anchor_(pointer) {}

    // `idle`: since the user's last input; none when the last input was our own.
    Seen look(Point pointer, std::optional<Milliseconds> idle, Time now);
    Milliseconds until_next_look(Time now) const;

private:
    Point anchor_;
    std::optional<Time> since_; // none: this rest has been dealt with
};

// The pill's way after the pointer. It waits for a pointer that comes for it.
class PillGlide {
public:
    PillGlide(Rect pill, double scale, Point pointer);

    void take_scale(double scale); // of the monitor that it goes to

    // Halves the way that is left. None: the pill holds still.
    std::optional<Point> step(Point pointer, std::optional<Rect> monitor);

private:
    bool lies_under(Point pointer) const;
    bool is_reached_for(Point pointer, Point before) const;

    double x_, y_;
    Size size_;
    double scale_;
    Point pointer_;
    bool holds_still_ = true; // decided anew when the pointer moves
};

} // namespace zizo
