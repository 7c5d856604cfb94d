#include "overlay/glass_regions.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>

namespace zizo {

namespace {

constexpr std::size_t most_panels = 8;

bool glass_supported_label(std::string_view window) { return window == "overlay" || window == "copilot"; }

std::int32_t whole(double value) {
    using Limits = std::numeric_limits<std::int32_t>;
    if (std::isnan(value)) return 0;
    return static_cast<std::int32_t>(std::clamp<double>(value, Limits::min(), Limits::max()));
}

std::int32_t distance(std::int64_t from, std::int64_t to) {
    return static_cast<std::int32_t>(
        std::min<std::int64_t>(to - from, std::numeric_limits<std::int32_t>::max()));
}

bool can_be_drawn(const GlassRect& rect) {
    return std::isfinite(rect.x) && std::isfinite(rect.y) && rect.w >= 1 && rect.h >= 1;
}

} // namespace

OwnWindows::Panel panel_of(const GlassRect& rect, double scale) {
    const std::int32_t left = whole(std::floor(rect.x * scale));
    const std::int32_t top = whole(std::floor(rect.y * scale));
    const std::int64_t right = std::int64_t{whole(std::ceil((rect.x + rect.w) * scale))} + 1;
    const std::int64_t bottom = std::int64_t{whole(std::ceil((rect.y + rect.h) * scale))} + 1;
    const double radius = std::min(std::max(rect.r, 0.0), std::min(rect.w, rect.h) / 2);
    return {{left, top, distance(left, right), distance(top, bottom)}, whole(std::round(radius * scale * 2))};
}

GlassRegions::Applied GlassRegions::glass_set(std::string_view window, bool blur,
                                              const std::vector<GlassRect>& rects) {
    if (!glass_supported_label(window)) return {};
    std::vector<GlassRect> panels;
    for (const GlassRect& rect : rects) {
        if (blur && can_be_drawn(rect) && panels.size() < most_panels) panels.push_back(rect);
    }
    {
        const std::lock_guard held(lock_);
        panels_.insert_or_assign(std::string(window), std::move(panels));
    }
    apply_window_overlay_state(window);
    return {.supported = true, .applied = false};
}

void GlassRegions::apply_window_overlay_state(std::string_view window) {
    const auto state = windows_.state(window);
    const double scale = state ? state->scale : 1.0;
    const std::lock_guard held(lock_); // also while the window is cut, so that the newest panels win
    const auto panels = panels_.find(window);
    if (panels == panels_.end()) return;
    std::vector<OwnWindows::Panel> shape;
    for (const GlassRect& rect : panels->second)
        shape.push_back(panel_of(rect, scale));
    windows_.set_shape(window, shape);
}

} // namespace zizo
