#include "overlay/window_order.h"

#include <algorithm>
#include <array>
#include <utility>

namespace zizo {

namespace {

bool hides_more_than_half(const Rect& upper, const Rect& lower) {
    const auto area = [](const Rect& rect) { return std::int64_t{rect.width} * rect.height; };
    return 2 * area(common_part(upper, lower)) > area(lower);
}

// A dialog has its buttons at the edge.
bool is_in_the_way(const Rect& upper, const DesktopWindow& window, const Rect& lower) {
    return window.owner != 0 ? !common_part(upper, lower).empty() : hides_more_than_half(upper, lower);
}

} // namespace

void WindowOrder::keep(std::stop_token stop) {
    was_main_up_ = desktop_.own_windows.state("main").value_or(OwnWindow()).is_up();
    remember(desktop_.windows.list(), desktop_.windows.foreground());
    desktop_.windows.follow_changes([this](WindowId clicked) { look(clicked); }, std::move(stop));
}

bool WindowOrder::would_hide_the_window_in_use() const {
    const DesktopWindow used = desktop_.windows.describe(desktop_.windows.foreground());
    if (used.id == 0 || used.ours || used.part_of_desktop) return false;
    const auto main = desktop_.own_windows.state("main");
    const auto place = desktop_.windows.rect(used.id);
    return main && place && hides_more_than_half(main->frame, *place);
}

void WindowOrder::look(WindowId clicked) {
    const auto windows = desktop_.windows.list();
    WindowId in_front = desktop_.windows.foreground();
    const OwnWindow main = desktop_.own_windows.state("main").value_or(OwnWindow());
    if (std::exchange(was_main_up_, main.is_up()) != main.is_up()) {
        main_came_up_ = std::chrono::steady_clock::now();
        used_before_main_ = used_last_;
    }
    if (was_main_up_) {
        const auto hidden = std::ranges::find_if(windows, [&](const DesktopWindow& window) {
            if (!has_come_forward(window, in_front, clicked)) return false;
            const auto place = desktop_.windows.rect(window.id);
            return place && is_in_the_way(main.frame, window, *place);
        });
        // Once only: the keyboard may follow later, when the main window has already been asked for again.
        if (hidden != windows.end() && make_way_for(hidden->id, in_front == main.id)) in_front = hidden->id;
    }
    if (main.on_top && lies_on_small_window(windows, main.id)) desktop_.own_windows.lower("main");
    keep_bar_clear_of_banner();
    remember(windows, in_front);
}

void WindowOrder::remember(const std::vector<DesktopWindow>& windows, WindowId in_front) {
    in_front_ = in_front;
    open_.clear();
    for (const DesktopWindow& window : windows) {
        open_.insert(window.id);
        if (window.id == in_front && !window.ours) used_last_ = in_front;
    }
}

// A menu in which the user has asked for the main window gives the keyboard back to the window before as it
// closes. He has done nothing since.
bool WindowOrder::has_only_got_the_keyboard_back(const DesktopWindow& window) const {
    constexpr Milliseconds until_a_menu_has_closed = 1s;
    const auto idle = desktop_.activity.since_user_input();
    if (window.id != used_before_main_ || !main_came_up_ || !idle) return false;
    return std::chrono::steady_clock::now() - *main_came_up_ < std::min(*idle, until_a_menu_has_closed);
}

// The agent may have given it the keyboard, so that it only takes the user's click to turn to it.
bool WindowOrder::has_come_forward(const DesktopWindow& window, WindowId in_front, WindowId clicked) const {
    if (window.ours || window.part_of_desktop || window.minimized) return false;
    if (!open_.contains(window.id) || window.id == clicked) return true;
    return window.id == in_front && in_front != in_front_ && !has_only_got_the_keyboard_back(window);
}

bool WindowOrder::make_way_for(WindowId window, bool main_has_keyboard) {
    constexpr Milliseconds just_now = 500ms, pause_in_typing = 1500ms;
    const auto idle = desktop_.activity.since_user_input();
    // The agent begins only when the user has let go of mouse and keyboard.
    const bool is_done_by_agent = input_.current_input_holder() && (!idle || *idle > just_now);
    const bool user_types_in_main = main_has_keyboard && idle && *idle < pause_in_typing;
    if (is_done_by_agent || user_types_in_main) return false;
    desktop_.own_windows.step_back("main");
    // Some desktops open a window without giving it the keyboard, which nobody would look for there.
    if (main_has_keyboard) (void)desktop_.windows.activate(window);
    return true;
}

bool WindowOrder::lies_on_small_window(const std::vector<DesktopWindow>& windows, WindowId main) const {
    const auto place = std::ranges::find(windows, main, &DesktopWindow::id);
    return std::any_of(place, windows.end(), [&](const DesktopWindow& below) {
        constexpr std::array small{"overlay", "copilot", "quill", "shield"};
        return std::ranges::any_of(small, [&](const char* label) {
            const auto window = desktop_.own_windows.state(label);
            return window && window->visible && window->id == below.id;
        });
    });
}

void WindowOrder::keep_bar_clear_of_banner() {
    const auto banner = desktop_.own_windows.state("shield"), bar = desktop_.own_windows.state("copilot");
    if (!banner || !bar || !banner->visible || !bar->visible) return;
    // Where the desktop has really put them, who may keep its panel free.
    const auto above = desktop_.windows.rect(banner->id), below = desktop_.windows.rect(bar->id);
    if (!above || !below) return;
    const auto head = std::min(below->height, std::int32_t(48 * bar->scale));
    if (common_part(*above, {below->x, below->y, below->width, head}).empty()) return;
    const auto monitor = monitor_at(desktop_.screen.monitors(), {above->x, above->y});
    const bool has_room = monitor && above->bottom() + head <= monitor->bounds.bottom();
    desktop_.own_windows.move(
        "copilot", {below->x, has_room ? std::int32_t(above->bottom()) : above->y - below->height});
}

} // namespace zizo
