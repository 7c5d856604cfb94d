// AT-SPI's extents as pixels of the screen, with HiDPI scaling.
#include "platform/linux/atspi/placement.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

std::int32_t pixels(double length) { return std::int32_t(std::lround(std::clamp(length, -1e9, 1e9))); }

} // namespace

Rect Placement::on_screen(Rect told) const {
    return {pixels(told.x * scale + right), pixels(told.y * scale + down), pixels(told.width * scale),
            pixels(told.height * scale)};
}

Point Placement::as_told(Point on_screen) const {
    return {pixels((on_screen.x - right) / scale), pixels((on_screen.y - down) / scale)};
}

Rect Placement::as_told(Rect on_screen) const {
    const Point corner = as_told(Point{on_screen.x, on_screen.y});
    return {corner.x, corner.y, pixels(on_screen.width / scale), pixels(on_screen.height / scale)};
}

Placement placement_of_window(Rect told, std::span<const Rect> outlines) {
    if (told.empty() || outlines.empty()) return {};
    const auto scale_of = [&](Rect outline) { return double(outline.width) / told.width; };
    const auto misfit = [&](Rect outline) {
        return std::abs(outline.height / scale_of(outline) - told.height);
    };
    const auto centred_in = [&](Rect outline, double scale) {
        return Placement{scale, outline.x + (outline.width - told.width * scale) / 2 - told.x * scale,
                         outline.y + (outline.height - told.height * scale) / 2 - told.y * scale};
    };
    constexpr double rounding = 1.5;
    const Rect meant = *std::ranges::min_element(outlines, {}, misfit);
    // Whoever counts from the window's corner (GTK 4) has whole scales alone: what is missing is a border.
    const bool is_at_corner = told.x <= 0 && told.y <= 0;
    const bool counts_from_window = is_at_corner && (meant.x != told.x || meant.y != told.y);
    const bool has_border = counts_from_window && meant.width - told.width > rounding;
    if (misfit(meant) <= rounding && !has_border) return centred_in(meant, scale_of(meant));

    // It leaves out a border that it draws itself, or has just changed its size.
    const double scale = std::max(1.0, std::round(scale_of(outlines.front())));
    return is_at_corner ? centred_in(outlines.front(), scale) : Placement{scale};
}

Placement placement_of_child(Placement parent, Rect parent_told, Role role, Rect told) {
    // Chromium tells pixels of the screen within a page, and its own larger ones around it.
    const bool fills_parent_unscaled = std::abs(told.width - parent_told.width * parent.scale) <
                                       std::abs(told.width - double(parent_told.width));
    if (role == Role::document_web && !parent_told.empty() && fills_parent_unscaled) return {};

    // LibreOffice forgets its menu bar in what it draws itself, but not in the controls that it puts there.
    if (told.x != parent_told.x || told.width != parent_told.width) return parent;
    const std::int32_t lower = pixels(double(told.y) - parent_told.y);
    if (role == Role::root_pane && told.height == parent_told.height && lower < 0)
        return {parent.scale, parent.right, parent.down - lower * parent.scale, -lower};
    if (lower == parent.forgotten) return {parent.scale, parent.right, parent.down - lower * parent.scale};
    return parent;
}

std::optional<Placement> placement_of_popover(double scale, Rect told, std::span<const Rect> popups) {
    constexpr int widest_margins = 16;
    std::optional<Placement> found;
    for (const Rect popup : popups) {
        const Placement placement{scale, popup.x - told.x * scale, popup.y - told.y * scale};
        const Rect box = placement.on_screen(told);
        const bool fills_it = !box.empty() && common_part(box, popup) == box &&
                              popup.width - box.width <= widest_margins * scale &&
                              popup.height - box.height <= widest_margins * scale;
        if (!fills_it) continue;
        if (found) return std::nullopt;
        found = placement;
    }
    return found;
}

std::string text_of(Rect place) {
    return fmt::format("{}x{}{:+}{:+}", place.width, place.height, place.x, place.y);
}

} // namespace zizo
