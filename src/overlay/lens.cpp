#include "overlay/lens.h"

#include "base/log.h"
#include "platform/session.h"

#include <algorithm>
#include <cmath>
#include <future>

namespace zizo {

namespace {

constexpr std::string_view overlay = "overlay";
constexpr Size toast_size{200, 56}, collapsed_size{380, 64}, ask_box_size{440, 380}; // logical

std::int32_t rounded_between(double value, double least, double most) {
    return std::int32_t(std::lround(std::clamp(value, least, most)));
}

Size in_pixels(Size logical, double scale) {
    return {std::int32_t(std::lround(logical.width * scale)),
            std::int32_t(std::lround(logical.height * scale))};
}

} // namespace

Lens::Lens(Desktop desktop, Events& events, WindowPreferences& preferences, const InputLease& input,
           Workers& workers, Clock& clock)
    : desktop_(desktop), events_(events), preferences_(preferences), input_(input), workers_(workers),
      clock_(clock), ai_active_(preferences.load_window_prefs().lens_on && reach_other_windows()) {}

void Lens::start_lens_follow_thread() {
    workers_.run([this](std::stop_token stop) { hover_dwell_loop(std::move(stop)); });
    workers_.run([this](std::stop_token stop) { lens_follow_loop(std::move(stop)); });
}

// On and off

bool Lens::get_ai_active() const {
    const std::lock_guard held(lock_);
    return ai_active_;
}

Result<bool> Lens::set_ai_active(bool active) {
    const std::lock_guard held(switching_);
    return apply_ai_active(active);
}

Result<bool> Lens::flip_ai_active() {
    const std::lock_guard held(switching_);
    return apply_ai_active(!get_ai_active());
}

Result<bool> Lens::apply_ai_active(bool active) {
    if (active) TRY(reach_other_windows());
    const Point pointer = desktop_.screen.pointer();
    const auto monitor = monitor_at(pointer);
    {
        const std::lock_guard held(lock_);
        ai_active_ = active;
        rest_is_stale_ = true;
        glide_.reset();
        if (!active) {
            put_away();
            events_.emit_to(overlay, "overlay-closed", nullptr);
        } else if (!overlay_expanded_) {
            place_overlay_at(pointer, toast_size, monitor);
            events_.emit_to(overlay, "ai-toast", true);
        }
    }
    changed_.notify_all();
    events_.emit("ai-state", active);
    if (preferences_.load_window_prefs().lens_on != active)
        if (const auto saved = preferences_.save_lens_on(active); !saved)
            log("prefs", "could not remember Zizo Lens: " + saved.error().sentence);
    return active;
}

// The ask box

Result<> Lens::ask_at_cursor(std::stop_token stop) {
    TRY(reach_other_windows());
    const Point pointer = desktop_.screen.pointer();
    const auto monitor = monitor_at(pointer);
    HoverPayload pointed = window_at(pointer);
    {
        const std::lock_guard held(lock_);
        overlay_expanded_ = true;
        asked_at_ = pointer;
        glide_.reset();
        place_overlay_at(pointer, ask_box_size, monitor);
        take_keyboard();
    }
    tell_what_is_pointed_at("trigger-ask", std::move(pointed), std::move(stop));
    return {};
}

void Lens::expand_overlay(std::optional<double> width, std::optional<double> height) {
    constexpr double longest_side = 8192;
    Size logical{rounded_between(width.value_or(420), 1, longest_side),
                 rounded_between(height.value_or(360), 1, longest_side)};
    desktop_.own_windows.settle(); // its place may still be on its way
    const OwnWindow window = desktop_.own_windows.state(overlay).value_or(OwnWindow());
    const Point corner{window.frame.x, window.frame.y};
    auto monitor = monitor_at({corner.x + 24, corner.y + 24});
    if (!monitor) monitor = monitor_at(desktop_.screen.pointer());

    const double scale = monitor ? scale_at({monitor->x, monitor->y}) : window.scale;
    if (monitor) logical = overlay_size_within(logical, *monitor, scale);

    const std::lock_guard held(lock_);
    glide_.reset();
    desktop_.own_windows.resize(overlay, logical.width, logical.height);
    const Size size = in_pixels(logical, scale);
    Point place = corner;
    // It was placed before its page knew its size. A lower box would stand far above the pointer.
    if (const auto pointer = std::exchange(asked_at_, std::nullopt))
        place = overlay_position_near_cursor(*pointer, size, monitor);
    if (monitor)
        place = overlay_position_within({place.x, place.y, size.width, size.height}, *monitor, scale);
    if (place != corner) desktop_.own_windows.move(overlay, place);
    if (!std::exchange(overlay_expanded_, true)) take_keyboard();
}

void Lens::collapse_overlay() {
    {
        const std::lock_guard held(lock_);
        put_away();
        desktop_.own_windows.resize(overlay, collapsed_size.width, collapsed_size.height);
        rest_is_stale_ = true;
    }
    changed_.notify_all();
}

void Lens::closed_by_desktop() {
    collapse_overlay();
    events_.emit_to(overlay, "overlay-closed", nullptr);
}

// The pill

void Lens::hide_overlay() {
    const std::lock_guard held(lock_);
    if (!overlay_expanded_) put_away();
}

void Lens::overlay_pill_size(double width, double height) {
    const std::lock_guard held(lock_);
    lens_pill_size_ = {rounded_between(width, 24, 120), rounded_between(height, 24, 120)};
}

// It stays where the user puts it.
void Lens::dragged() {
    const std::lock_guard held(lock_);
    glide_.reset();
}

void Lens::hover_dwell_loop(std::stop_token stop) {
    constexpr std::int64_t least_way_to_next_pill = 48;
    PointerRest rest({});
    std::optional<Point> last_offered;
    do {
        std::unique_lock held(lock_);
        if (!changed_.wait(held, stop, [this] { return ai_active_ && !overlay_expanded_; })) return;
        const bool begins_anew = std::exchange(rest_is_stale_, false);
        held.unlock();

        const Point pointer = desktop_.screen.pointer();
        if (begins_anew) rest = PointerRest(pointer);
        const auto seen = rest.look(pointer, desktop_.activity.since_user_input(), clock_.steady_now());
        if (seen == PointerRest::Seen::moved) hide_when_left_behind(pointer);
        if (seen != PointerRest::Seen::rested || input_.current_input_holder()) continue;
        if (last_offered && pixels_apart(pointer, *last_offered) < least_way_to_next_pill) continue;
        if (offer_pill(pointer, stop)) last_offered = pointer;
    } while (clock_.sleep(rest.until_next_look(clock_.steady_now()), stop));
}

void Lens::hide_when_left_behind(Point pointer) {
    constexpr std::int64_t left_behind = 341;
    const std::lock_guard held(lock_);
    // A pill that follows catches up, however far the pointer has jumped.
    if (overlay_expanded_ || rest_is_stale_ || glide_) return;
    if (lens_anchor_ && pixels_apart(pointer, *lens_anchor_) < left_behind) return;
    if (desktop_.own_windows.state(overlay).value_or(OwnWindow()).visible) put_away();
}

bool Lens::offer_pill(Point pointer, std::stop_token stop) {
    HoverPayload pointed = window_at(pointer);
    if (pointed.hwnd == 0 || (pointed.context.process_name.empty() && pointed.context.window_title.empty()))
        return false;
    const auto monitor = monitor_at(pointer);
    {
        const std::lock_guard held(lock_);
        if (!ai_active_ || overlay_expanded_ || rest_is_stale_) return false;
        const Rect pill = place_overlay_at(pointer, lens_pill_size_, monitor);
        pill_place_ = {pill.x, pill.y};
        lens_anchor_ = pointer;
        glide_.emplace(pill, scale_at(pointer), pointer);
    }
    changed_.notify_all();
    tell_what_is_pointed_at("hover-dwell", std::move(pointed), std::move(stop));
    return true;
}

void Lens::lens_follow_loop(std::stop_token stop) {
    std::optional<Rect> monitor;
    while (clock_.sleep(8ms, stop)) {
        std::unique_lock held(lock_);
        if (!glide_) monitor.reset(); // monitors come and go
        if (!changed_.wait(held, stop, [this] { return glide_.has_value(); })) return;
        held.unlock();
        const Point pointer = desktop_.screen.pointer();
        if (!monitor || !monitor->contains(pointer)) monitor = monitor_at(pointer);

        held.lock();
        if (!glide_) continue;
        glide_->take_scale(scale_at(pointer));
        const auto place = glide_->step(pointer, monitor);
        if (!place) continue;
        lens_anchor_ = pointer;
        if (*place != std::exchange(pill_place_, *place)) desktop_.own_windows.move(overlay, *place);
    }
}

// What the pointer is on

HoverPayload Lens::window_at(Point pointer) {
    return {.x = pointer.x,
            .y = pointer.y,
            .context = cursor_context_at(desktop_.windows, pointer),
            .hwnd = std::int64_t(external_window_at(desktop_.windows, pointer))};
}

// The user doesn't wait for a slow program: what it says of its element is told afterwards.
void Lens::tell_what_is_pointed_at(std::string_view event, HoverPayload pointed, std::stop_token stop) {
    if (pointed.hwnd == 0) return events_.emit_to(overlay, event, pointed);
    auto element = std::async(std::launch::async, [&] {
        return accessible_element_at(desktop_.accessibility, {pointed.x, pointed.y}, stop,
                                     WindowId(pointed.hwnd));
    });
    if (element.wait_for(25ms) != std::future_status::ready)
        events_.emit_to(overlay, std::exchange(event, "hover-element"), pointed);
    pointed.element = element.get();
    events_.emit_to(overlay, event, pointed);
}

// The window

Rect Lens::place_overlay_at(Point pointer, Size logical, std::optional<Rect> monitor) {
    const Size size = in_pixels(logical, scale_at(pointer));
    const Point place = overlay_position_near_cursor(pointer, size, monitor);
    const Rect frame{place.x, place.y, size.width, size.height};
    OwnWindows& windows = desktop_.own_windows;
    windows.resize(overlay, logical.width, logical.height);
    windows.move(overlay, place);
    windows.set_accepts_focus(overlay, overlay_expanded_);
    windows.show(overlay, overlay_expanded_ ? OwnWindows::Activate::yes : OwnWindows::Activate::no);
    workers_.run([this, frame](std::stop_token) {
        events_.emit_to(overlay, "desktop-blends", desktop_.screen.blends_windows());
        desktop_.capture.tell_surface_theme(events_, frame);
    });
    return frame;
}

void Lens::take_keyboard() {
    desktop_.own_windows.set_accepts_focus(overlay, true);
    desktop_.own_windows.bring_up(overlay);
}

void Lens::put_away() {
    overlay_expanded_ = false;
    asked_at_.reset();
    glide_.reset();
    desktop_.own_windows.hide(overlay);
}

double Lens::scale_at(Point point) const { return desktop_.own_windows.scale_at(point); }

std::optional<Rect> Lens::monitor_at(Point point) {
    const auto monitor = zizo::monitor_at(desktop_.screen.monitors(), point);
    return monitor && monitor->bounds.contains(point) ? std::optional(monitor->bounds) : std::nullopt;
}

} // namespace zizo
