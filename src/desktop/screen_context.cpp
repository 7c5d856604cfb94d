#include "desktop/screen_context.h"

#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "desktop/element_kinds.h"
#include "platform/session.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <set>

namespace zizo {

namespace {

// What the element is, what it is called and what it holds, as far as it tells.
std::string texts_of(const AccessibleElement& element, std::string_view separator) {
    std::string joined;
    for (const auto* text : {&element.role, &element.name, &element.value}) {
        if (is_blank(*text)) continue;
        if (!joined.empty()) joined += separator;
        joined += *text;
    }
    return joined;
}

// Firefox and Chromium name it in the user's language.
bool may_be_address_bar(const AccessibleNode& field) {
    if (field.id == "urlbar-input" || field.id == "OmniboxViewViews") return true;
    constexpr std::array<std::string_view, 5> names = {"address", "search or enter", "search bar", "url",
                                                       "location"};
    const auto name = lower_case(field.name);
    return std::ranges::any_of(names, [&](std::string_view part) { return name.contains(part); });
}

// Browsers leave out the protocol; what has no dot is something the user searches for.
std::string address_in(std::string_view typed) {
    typed = trim(typed);
    if (typed.contains(' ')) return {};
    if (typed.contains("://")) return std::string(typed);
    return typed.contains('.') ? fmt::format("https://{}", typed) : std::string();
}

// What the user means by a place on the screen. Who asks in one of our windows means what stood there before.
WindowId window_pointed_at(DesktopWindows& windows, Point point) {
    if (const auto window = external_window_at(windows, point)) return window;
    for (const DesktopWindow& window : windows.list()) {
        if (window.ours || window.minimized || window.elsewhere || window.part_of_desktop) continue;
        const auto rect = windows.rect(window.id);
        if (rect && rect->contains(point)) return window.id;
    }
    return 0;
}

std::vector<Point> points_all_over(const Rect& area) {
    constexpr std::int32_t rows = 10, columns = 12;
    std::vector<Point> points;
    for (std::int32_t row = 0; row < rows; ++row)
        for (std::int32_t column = 0; column < columns; ++column)
            points.push_back({area.x + (2 * column + 1) * area.width / (2 * columns),
                              area.y + (2 * row + 1) * area.height / (2 * rows)});
    return points;
}

} // namespace

std::string app_content_text(const AppContent& content) {
    return framed(
        fmt::format("[APP CONTENT - {} ({})]", content.window.window_title, content.window.process_name),
        app_content_lines(content));
}

std::string app_content_lines(const AppContent& content) {
    std::string text;
    for (const auto& item : content.items)
        if (const auto line = texts_of(item, ": "); !line.empty()) text += fmt::format("- {}\n", line);
    return text;
}

Result<Screenshot> ScreenContext::capture_target_window(WindowId target, Point point) {
    const auto window = target != 0 ? target : window_pointed_at(windows_, point);
    if (window != 0)
        if (const auto picture = capture_.capture_window(window))
            return capture_.screenshot_of(*picture, window);
    if (const auto rect = windows_.rect(windows_.at(point)))
        if (const auto picture = capture_.capture_area(*rect)) return capture_.screenshot_of(*picture);
    constexpr std::uint32_t surroundings = 450;
    return capture_.screenshot_of(TRY(capture_.capture_area(area_around(point, surroundings))));
}

std::string ScreenContext::screen_context_block(WindowId target, Point point,
                                                std::string_view environment_block) {
    if (const auto reached = reach_other_windows(); !reached)
        return fmt::format(
            "[CURRENT SCREEN CONTEXT]\n{} So the tools for the screen, windows, mouse and keyboard don't "
            "work here; files, commands and the web do.\n\n{}",
            reached.error().sentence, environment_block);
    const bool on_own_window = windows_.describe(windows_.at(point)).ours,
               is_pointed_at = target != 0 || !on_own_window;
    if (target == 0) target = window_pointed_at(windows_, point);
    const auto focused = foreground_window_context(windows_);
    const CursorContext under_cursor =
        target == 0 && on_own_window ? focused : window_context(windows_, target, point);

    auto block = fmt::format(
        "[CURRENT SCREEN CONTEXT]\nApp under cursor: {}\nWindow under cursor: {}\nCursor at: ({}, {})",
        on_one_line(under_cursor.process_name), on_one_line(under_cursor.window_title), point.x, point.y);
    if (focused.window_title != under_cursor.window_title ||
        focused.process_name != under_cursor.process_name)
        block += fmt::format("\nActually-focused app: {}\nActually-focused window: {}",
                             on_one_line(focused.process_name), on_one_line(focused.window_title));
    if (is_pointed_at)
        if (const auto element = texts_of(accessible_element_at(accessibility_, point, {}, target), " · ");
            !element.empty())
            block += "\nElement under cursor: " + on_one_line(element);

    if (target != 0 && app_kind_for_exe(under_cursor.process_name) == AppKind::browser)
        if (const auto address = browser_address(target); !address.empty())
            block += "\nBrowser tab URL: " + on_one_line(address);
    if (const auto folder = folder_shown_in(target, file_managers_))
        block += fmt::format("\n\n{}", folder_context_block(*folder));
    return block + fmt::format("\n\n{}", environment_block);
}

AppContent ScreenContext::read_app_content(WindowId window, std::stop_token stop, Milliseconds limit) {
    AppContent content{.window = window_context(windows_, window, {})};
    add_texts_shown_in(window, content, stop, limit);

    // Of a long page only the beginning is listed; what is to be seen of the rest is found where it stands.
    constexpr std::size_t told_apart_by = 160;
    std::set<std::string> known;
    const auto is_new = [&](const AccessibleElement& item) {
        return known.emplace(first_characters(item.name + "\n" + item.value, told_apart_by)).second;
    };
    for (const auto& item : content.items)
        is_new(item);
    if (const auto rect = windows_.rect(window))
        for (auto& item : accessibility_.elements_in(window, points_all_over(*rect), 2s, stop))
            if ((!is_blank(item.name) || !is_blank(item.value)) && is_new(item))
                content.items.push_back(std::move(item));
    return content;
}

void ScreenContext::add_texts_shown_in(WindowId window, AppContent& content, std::stop_token stop,
                                       Milliseconds limit) {
    const Accessibility::Question texts{
        .wanted = [](const AccessibleNode& node) { return !is_blank(node.name) || !is_blank(node.value); },
        .hidden_too = false,
        .limit = limit,
        .cut_short = [&content] { content.is_incomplete = true; }};
    std::vector<AccessibleElement>& items = content.items;
    const auto nodes = accessibility_.descendants(window, texts, std::move(stop));
    if (!nodes) {
        content.is_incomplete = true;
        return;
    }
    content.goes_on = nodes->size() >= texts.enough;
    Rect outer;
    for (const AccessibleNode& node : *nodes) {
        content.goes_on |= node.offscreen || count_characters(node.value) >= longest_value;
        if (node.offscreen) continue;
        // A button and the label within it say the same, as do a paragraph and its text.
        const std::string& text = node.name.empty() ? node.value : node.name;
        const bool is_said = node.type == ControlType::text && !items.empty() &&
                             (text == items.back().name || text == items.back().value) &&
                             outer.contains({node.box.x, node.box.y});
        if (is_said) continue;
        items.push_back({node.name, node.value, std::string(word_for(node.type)), {}});
        outer = node.box;
    }
}

Json ScreenContext::screen_facts(std::stop_token stop) {
    const auto cursor = screen_.pointer();
    const auto window = window_pointed_at(windows_, cursor);
    const auto active = window_context(windows_, window, cursor),
               foreground = foreground_window_context(windows_);
    const auto element = accessible_element_at(accessibility_, cursor, stop, window);
    Json facts{{"activeApp", active.process_name},
               {"activeWindow", active.window_title},
               {"cursor", {{"x", cursor.x}, {"y", cursor.y}}},
               {"elementName", element.name},
               {"elementRole", element.role},
               {"elementValue", element.value},
               {"foregroundApp", foreground.process_name},
               {"foregroundWindow", foreground.window_title}};
    if (const auto folder = folder_shown_in(window, file_managers_, stop)) {
        Json entries = Json::array();
        for (const auto& entry : folder->entries)
            entries.push_back(entry.name + (entry.is_dir ? "/" : ""));
        facts["folder"] = {{"entries", entries}, {"path", folder->path}, {"tech", folder->detected}};
    }
    return facts;
}

Result<PointedAt> ScreenContext::pointed_at(std::uint32_t radius) {
    TRY(reach_other_windows());
    const auto point = screen_.pointer();
    const auto window = window_pointed_at(windows_, point);
    PointedAt pointed{.window = window_context(windows_, window, point)};
    pointed.image_data_url = TRY(window == 0 ? capture_.capture_area_png(area_around(point, radius))
                                             : capture_.capture_target_png(window, point, radius));
    if (window != 0)
        pointed.element = texts_of(accessible_element_at(accessibility_, point, {}, window), " · ");
    pointed.folder = folder_shown_in(window, file_managers_);
    return pointed;
}

Result<WindowInSight> ScreenContext::window_in_sight(WindowId window, Point point, std::stop_token stop) {
    auto picture = TRY(picture_in_sight(window, point));
    if (window == 0) window = window_pointed_at(windows_, point);
    return WindowInSight{read_app_content(window, std::move(stop)), std::move(picture)};
}

Result<std::optional<std::string>> ScreenContext::picture_in_sight(WindowId window, Point point) {
    constexpr std::uint32_t surroundings = 280;
    if (window != 0 && !windows_.rect(window)) return fail("The window you pointed at has closed.");
    auto picture = capture_.capture_target_png(window, point, surroundings);
    if (!picture && picture.error().kind == FailureKind::unreachable)
        return std::unexpected(std::move(picture).error());
    return picture ? std::optional(std::move(*picture)) : std::nullopt;
}

std::optional<FolderContext> ScreenContext::folder_in_sight(WindowId window, Point point,
                                                            std::stop_token stop) {
    return folder_shown_in(window != 0 ? window : window_pointed_at(windows_, point), file_managers_,
                           std::move(stop));
}

std::string ScreenContext::control_at(WindowId window, Point point) {
    const AccessibleElement element = accessible_element_at(accessibility_, point, {}, window);
    const std::string& name = is_blank(element.name) ? element.value : element.name;
    const CursorContext shown = window_context(windows_, window, point);
    const std::string place =
        fmt::format("in \"{}\" ({})", on_one_line(shown.window_title), shown.process_name);
    if (is_blank(name)) return place;
    return fmt::format("{} \"{}\"\n{}", element.role, truncate_ellipsis(on_one_line(name), 80), place);
}

std::string ScreenContext::browser_address(WindowId window) {
    const Accessibility::Question address_bars{.types = {ControlType::edit, ControlType::combo_box},
                                               .wanted = may_be_address_bar,
                                               .most_looked_at = 400,
                                               .limit = 2s};
    const auto fields = accessibility_.descendants(window, address_bars);
    if (!fields) return {};
    for (const auto& field : *fields)
        if (auto address = address_in(field.value); !address.empty()) return address;
    return {};
}

} // namespace zizo
