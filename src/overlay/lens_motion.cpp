#include "overlay/lens_motion.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zizo {

namespace {

constexpr std::int64_t margin = 8; // to the edges of a monitor
constexpr std::int32_t panel = 48; // of the desktop, at the bottom; logical

constexpr Milliseconds between_looks = 90ms, dwell = 450ms;

double half_way(double from, double to) {
    const double next = from + (to - from) / 2;
    return std::abs(to - next) < 1 ? to : next;
}

} // namespace

std::int64_t pixels_apart(Point one, Point other) {
    return std::max(std::abs(std::int64_t{one.x} - other.x), std::abs(std::int64_t{one.y} - other.y));
}

Point overlay_position_near_cursor(Point pointer, Size overlay, std::optional<Rect> monitor) {
    std::int64_t x = std::int64_t{pointer.x} + 12, y = std::int64_t{pointer.y} + 16;
    if (monitor) {
        if (x > monitor->right() - overlay.width - margin) x = std::int64_t{pointer.x} - overlay.width - 16;
        if (y > monitor->bottom() - overlay.height - margin)
            y = std::int64_t{pointer.y} - overlay.height - 22;
        x = std::max(x, monitor->x + margin);
        y = std::max(y, monitor->y + margin);
    }
    return {std::int32_t(x), std::int32_t(y)};
}

Size overlay_size_within(Size logical, Rect monitor, double scale) {
    const auto most = [scale](std::int64_t pixels) { return std::int32_t(pixels / scale); };
    return {std::min(logical.width, most(monitor.width - 2 * margin)),
            std::min(logical.height, most(monitor.height - margin) - panel)};
}

Point overlay_position_within(Rect overlay, Rect monitor, double scale) {
    const auto x = std::min<std::int64_t>(overlay.x, monitor.right() - overlay.width - margin);
    const auto y =
        std::min<std::int64_t>(overlay.y, monitor.bottom() - overlay.height - std::int64_t(panel * scale));
    return {std::int32_t(std::max(x, monitor.x + margin)), std::int32_t(std::max(y, monitor.y + margin))};
}

PointerRest::Seen PointerRest::look(Point pointer, std::optional<Milliseconds> idle, Time now) {
    constexpr std::int64_t least_move = 7;
    constexpr Milliseconds coming_to_a_halt = 80ms;
    if (pixels_apart(pointer, anchor_) >= least_move) {
        anchor_ = pointer;
        // It stopped some time between two looks, and the desktop knows when.
        since_ = now - (idle && *idle <= between_looks ? *idle : 0ms);
        return Seen::moved;
    }
    if (!since_) return Seen::nothing_new;

    const auto rest = std::chrono::duration_cast<Milliseconds>(now - *since_);
    const bool is_at_work = !idle || *idle < rest - coming_to_a_halt; // types or clicks there
    if (!is_at_work && rest < dwell) return Seen::nothing_new;
    since_.reset();
    return is_at_work ? Seen::nothing_new : Seen::rested;
}

Milliseconds PointerRest::until_next_look(Time now) const {
    if (!since_) return between_looks;
    return std::clamp(std::chrono::ceil<Milliseconds>(*since_ + dwell - now), 0ms, between_looks);
}

PillGlide::PillGlide(Rect pill, double scale, Point pointer)
    : x_(pill.x), y_(pill.y), size_{pill.width, pill.height}, scale_(scale), pointer_(pointer) {}

void PillGlide::take_scale(double scale) {
    const double times = scale / std::exchange(scale_, scale);
    size_ = {std::int32_t(std::lround(size_.width * times)), std::int32_t(std::lround(size_.height * times))};
}

std::optional<Point> PillGlide::step(Point pointer, std::optional<Rect> monitor) {
    if (pointer != pointer_) holds_still_ = is_reached_for(pointer, std::exchange(pointer_, pointer));
    if (holds_still_) return std::nullopt;
    const Point target = overlay_position_near_cursor(pointer, size_, monitor);
    x_ = half_way(x_, target.x);
    y_ = half_way(y_, target.y);
    if (lies_under(pointer)) { // on its way past, it would take a click
        x_ = target.x;
        y_ = target.y;
    }
    return Point{std::int32_t(std::lround(x_)), std::int32_t(std::lround(y_))};
}

bool PillGlide::lies_under(Point pointer) const {
    return pointer.x >= x_ && pointer.x <= x_ + size_.width && pointer.y >= y_ &&
           pointer.y <= y_ + size_.height;
}

bool PillGlide::is_reached_for(Point pointer, Point before) const {
    if (lies_under(pointer)) return true;
    const double right = x_ + size_.width / 2.0 - pointer.x, down = y_ + size_.height / 2.0 - pointer.y;
    const double reach = 34 * scale_ + std::max(size_.width, size_.height) / 2.0;
    if (std::hypot(right, down) >= reach) return false;
    return right * (pointer.x - before.x) + down * (pointer.y - before.y) > 0;
}

} // namespace zizo
