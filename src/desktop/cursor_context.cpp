#include "desktop/cursor_context.h"

#include "base/text.h"

#include <algorithm>
#include <set>
#include <tuple>

namespace zizo {

namespace {

AccessibleElement with_shorter_texts(AccessibleElement element) {
    constexpr std::size_t most_characters = 900;
    for (auto* text : {&element.name, &element.value, &element.container})
        *text = truncate_ellipsis_n(*text, most_characters);
    return element;
}

} // namespace

CursorContext window_context(DesktopWindows& windows, WindowId window, Point point) {
    const auto described = windows.describe(window);
    return {point.x, point.y, std::string(first_utf16_units(described.title, 511)), described.program,
            std::string(first_utf16_units(described.class_name, 255))};
}

CursorContext cursor_context_at(DesktopWindows& windows, Point point) {
    return window_context(windows, windows.at(point), point);
}

CursorContext foreground_window_context(DesktopWindows& windows) {
    return window_context(windows, windows.foreground(), {});
}

WindowId external_window_at(DesktopWindows& windows, Point point) {
    const auto window = windows.at(point);
    return windows.describe(window).ours ? 0 : window;
}

AccessibleElement accessible_element_at(Accessibility& accessibility, Point point, std::stop_token stop,
                                        WindowId window) {
    return with_shorter_texts(accessibility.elements_in(window, {&point, 1}, 500ms, std::move(stop)).front());
}

std::vector<AccessibleElement> window_accessible_text(Accessibility& accessibility, Rect area,
                                                      std::stop_token stop, WindowId window) {
    constexpr std::int32_t rows = 10, columns = 12;
    constexpr std::size_t most_items = 80;
    if (area.empty()) return {};
    std::vector<Point> points;
    for (std::int64_t row = 0; row < rows; ++row)
        for (std::int64_t column = 0; column < columns; ++column)
            points.push_back(
                {std::int32_t(area.x + std::max(1, area.width / (2 * columns)) +
                              column * area.width / columns),
                 std::int32_t(area.y + std::max(1, area.height / (2 * rows)) + row * area.height / rows)});

    std::vector<AccessibleElement> items;
    std::set<std::tuple<std::string, std::string, std::string>> seen;
    for (auto& found : accessibility.elements_in(window, points, 2s, std::move(stop))) {
        if (items.size() == most_items) break;
        auto item = with_shorter_texts(std::move(found));
        if (is_blank(item.name) && is_blank(item.value)) continue;
        if (seen.emplace(item.role, item.name, item.value).second) items.push_back(std::move(item));
    }
    return items;
}

} // namespace zizo
