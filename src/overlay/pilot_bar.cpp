/*
 * Shows, folds, hides, sizes and moves one floating window. Changes of its state pass through
 * become, which needs the lock held and brings the page, the window, its glass and the arrow keys
 * in line with the new state. The arrow keys come in on a path of their own, which takes no lock
 * and works from the window's present frame.
 */
#include "overlay/pilot_bar.h"

#include "base/log.h"
#include "settings/shortcuts.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view bar = "copilot";

// Where the two bounds cross, the lower one holds.
std::int32_t between(std::int64_t least, std::int64_t value, std::int64_t most) {
    // std::clamp is undefined for crossed bounds. A bar too wide for its monitor may give
    // between(4, 200, -44), which is 4, so that its left end stays in sight.
    return std::int32_t(std::max(least, std::min(value, most)));
}

} // namespace

void PilotBar::copilot_show_at_cursor() {
    application_.remember_foreground_window();
    const std::lock_guard held(lock_);
    become(Shown::whole);
}

void PilotBar::copilot_hide_window() {
    const std::lock_guard held(lock_);
    become(Shown::no);
}

void PilotBar::copilot_toggle() {
    application_.remember_foreground_window();
    const std::lock_guard held(lock_);
    // A folded bar counts as not shown here: it unfolds.
    become(shown_ == Shown::whole ? Shown::no : Shown::whole);
}

void PilotBar::copilot_focus() {
    application_.remember_foreground_window();
    desktop_.windows.focus(bar);
}

void PilotBar::keep_in_sight() {
    const OwnWindow main = desktop_.windows.state("main").value_or(OwnWindow());
    const Shown wanted = main.is_up() ? Shown::no : Shown::folded;
    const std::lock_guard held(lock_);
    // A whole bar is left alone, and one that is already as wanted is not told and shown again.
    if (shown_ != Shown::whole && shown_ != wanted) become(wanted);
}

void PilotBar::become(Shown shown) {
    shown_ = shown;
    if (shown == Shown::no) {
        desktop_.windows.hide(bar);
    } else {
        events_.emit_to(bar, "copilot-folded", shown == Shown::folded);
        if (!std::exchange(was_placed_, true)) place_at_top();
        desktop_.windows.show(bar, OwnWindows::Activate::no);
        glass_.apply_window_overlay_state(bar);
    }
    sync_copilot_move_keys();
}

// The first time only: afterwards it stays where the user has left it.
void PilotBar::place_at_top() {
    const OwnWindow window = desktop_.windows.state(bar).value_or(OwnWindow());
    const Point pointer = desktop_.screen.pointer();
    const double scale = desktop_.windows.scale_at(pointer);
    // Without a frame yet it counts as 680 logical pixels wide. At scale 1.5 that is 1020, which
    // gives x 450 and y 18 on a monitor 1920 wide that begins at 0, 0.
    const auto width = window.frame.width > 0 ? window.size_at(scale).width : std::int32_t(680 * scale);
    if (const auto monitor = monitor_at(desktop_.screen.monitors(), pointer))
        desktop_.windows.move(bar, {monitor->bounds.x + (monitor->bounds.width - width) / 2,
                                    monitor->bounds.y + std::int32_t(12 * scale)});
}

void PilotBar::copilot_resize(double width, double height) {
    width = std::clamp(width, 320.0, 960.0);
    height = std::clamp(height, 48.0, 900.0);
    const std::lock_guard held(lock_);
    desktop_.windows.resize(bar, width, height);
    const auto window = desktop_.windows.state(bar);
    // Before the first showing there is no place to correct: place_at_top is still to come.
    if (!window || !was_placed_) return;
    // The size is worked out from what was asked for, so it does not matter whether the frame just
    // read has it already.
    const Rect frame{window->frame.x, window->frame.y, std::int32_t(width * window->scale),
                     std::int32_t(height * window->scale)};
    const auto monitor = monitor_of(frame);
    if (!monitor) return;
    constexpr std::int32_t edge = 4;
    const auto panel = std::int32_t(48 * window->scale); // of the desktop, at the bottom
    // On a monitor 1080 high at scale 1, a bar that grows to 900 at y 400 moves up to 132, which
    // leaves 48 for the panel.
    const Point place{between(monitor->x + edge, frame.x, monitor->right() - frame.width - edge),
                      between(monitor->y + edge, frame.y, monitor->bottom() - frame.height - panel)};
    if (place != Point{frame.x, frame.y}) desktop_.windows.move(bar, place);
}

// Many desktops use these keys too: they are ours only while there is a bar to move.
void PilotBar::sync_copilot_move_keys() {
    if (shown_ != Shown::whole) return move_keys_.clear();
    // Keys once grabbed stay until the bar is folded or hidden, even if some of the four failed.
    if (!move_keys_.empty()) return;
    static constexpr std::pair<const char*, Point> arrows[] = {
        {"Left", {-1, 0}}, {"Right", {1, 0}}, {"Up", {0, -1}}, {"Down", {0, 1}}};
    KeyCombination keys = parse_modifiers(shortcut_combo("move"));
    for (const auto& [arrow, way] : arrows) {
        keys.key = arrow;
        // The handler holds a bare this. The handles are the last member, so they go first when
        // the bar is destroyed.
        auto grabbed = desktop_.shortcuts.grab(keys, [this, way] { copilot_move_by_key(way.x, way.y); });
        if (grabbed)
            move_keys_.push_back(std::move(*grabbed));
        else
            log("copilot", "could not register move key: " + grabbed.error().sentence);
    }
}

// Without the lock: it is held while the keys are given back, which waits until this has returned.
void PilotBar::copilot_move_by_key(int dx, int dy) {
    const auto window = desktop_.windows.state(bar);
    if (!window) return;
    const Rect& frame = window->frame;
    const auto step = std::int32_t(std::lround(48 * window->scale)), keep = std::int32_t(60 * window->scale);
    Point place{frame.x + dx * step, frame.y + dy * step};
    // Sideways twice keep stays on the monitor, 180 pixels at scale 1.5, and the top cannot go
    // above it. Once the middle of the head is on the next monitor, that one's limits hold, so the
    // bar can be walked across.
    if (const auto monitor = monitor_of(frame))
        place = {between(monitor->x - frame.width + 2 * keep, place.x, monitor->right() - 2 * keep),
                 between(monitor->y, place.y, monitor->bottom() - keep)};
    desktop_.windows.move(bar, place);
}

// That holds the middle of its head, or else one of its ends.
std::optional<Rect> PilotBar::monitor_of(const Rect& frame) {
    const auto monitors = desktop_.screen.monitors();
    // One point is tried on all monitors before the next point: a bar 600 wide at x 1800 has its
    // middle at 2100, so it belongs to the second of two monitors 1920 wide.
    for (const std::int32_t along : {frame.width / 2, 0, frame.width - 1})
        for (const Monitor& monitor : monitors)
            if (monitor.bounds.contains({frame.x + along, frame.y + 24})) return monitor.bounds;
    const auto primary = monitor_at(monitors, {frame.x, frame.y});
    return primary ? std::optional(primary->bounds) : std::nullopt;
}

} // namespace zizo
