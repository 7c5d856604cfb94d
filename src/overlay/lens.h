#pragma once

#include "agent/state/input_lease.h"
#include "base/workers.h"
#include "desktop/screen_capture.h"
#include "overlay/lens_motion.h"
#include "platform/user_activity.h"
#include "settings/window_preferences.h"

#include <condition_variable>
#include <mutex>
#include <optional>

namespace zizo {

// What the pointer is on, as the page of the Lens is told.
struct HoverPayload {
    std::int32_t x = 0, y = 0;
    CursorContext context;
    AccessibleElement element;
    std::int64_t hwnd = 0; // 0: no window of another program

    FIELDS(HoverPayload, x, y, context, element, hwnd)
};

// The window beside the pointer. While the Lens is on, it comes as a pill wherever the pointer rests, and
// glides after it. Expanded, it is the ask box, which also opens while the Lens is off. Its page says what is
// in it and how large that is. From any thread but the window thread, unless it says otherwise.
class Lens {
public:
    struct Desktop {
        OwnWindows& own_windows;
        DesktopWindows& windows;
        Screen& screen;
        UserActivity& activity;
        Accessibility& accessibility;
        ScreenCapture& capture;
    };
    Lens(Desktop desktop, Events& events, WindowPreferences& preferences, const InputLease& input,
         Workers& workers, Clock& clock = system_clock());

    // Once. While the Lens is off or expanded its two threads sleep.
    void start_lens_follow_thread();

    bool get_ai_active() const;
    Result<bool> set_ai_active(bool active);
    Result<bool> flip_ai_active();

    Result<> ask_at_cursor(std::stop_token stop = {});
    // Takes the keyboard when it opens, and never when it only changes its size.
    void expand_overlay(std::optional<double> width, std::optional<double> height);

    // These wait for nothing.
    void collapse_overlay();
    void hide_overlay(); // unless it is expanded
    void overlay_pill_size(double width, double height);
    void closed_by_desktop();
    void dragged();

private:
    Result<bool> apply_ai_active(bool active);

    void hover_dwell_loop(std::stop_token stop);
    void hide_when_left_behind(Point pointer);
    bool offer_pill(Point pointer, std::stop_token stop);
    void lens_follow_loop(std::stop_token stop);
    void tell_what_is_pointed_at(std::string_view event, HoverPayload pointed, std::stop_token stop);
    HoverPayload window_at(Point pointer);

    // With the lock held, so that the window is changed in the order in which the state is.
    Rect place_overlay_at(Point pointer, Size logical, std::optional<Rect> monitor);
    void take_keyboard();
    void put_away();

    double scale_at(Point point) const;
    std::optional<Rect> monitor_at(Point point);

    Desktop desktop_;
    Events& events_;
    WindowPreferences& preferences_;
    const InputLease& input_;
    Workers& workers_;
    Clock& clock_;

    std::mutex switching_;    // over all of a switch, so that what is shown, told and saved is the last one
    mutable std::mutex lock_; // never held while anything is waited for
    std::condition_variable_any changed_;
    bool ai_active_;
    bool overlay_expanded_ = false;
    std::optional<Point> asked_at_;  // until the page has given the box its size
    bool rest_is_stale_ = true;      // nobody has watched the pointer for a while
    std::optional<PillGlide> glide_; // while the pill follows
    Point pill_place_;
    Size lens_pill_size_{54, 54};      // logical
    std::optional<Point> lens_anchor_; // where the pointer was when the pill last went with it
};

} // namespace zizo
