#pragma once

#include "overlay/application_window.h"
#include "overlay/glass_regions.h"
#include "platform/events.h"
#include "platform/global_shortcuts.h"
#include "platform/screen.h"

#include <mutex>
#include <vector>

namespace zizo {

// The window of the Pilot bar, which floats over the program that the user works in and leaves it the
// keyboard. From any thread but the window's and the shortcuts' own.
class PilotBar {
public:
    struct Desktop {
        OwnWindows& windows;
        Screen& screen;
        GlobalShortcuts& shortcuts;
    };
    PilotBar(Desktop desktop, Events& events, GlassRegions& glass, ApplicationWindow& application)
        : desktop_(desktop), events_(events), glass_(glass), application_(application) {}

    void copilot_show_at_cursor();
    void copilot_hide_window();
    void copilot_toggle();
    void copilot_resize(double width, double height); // logical
    void copilot_focus();

    // While a microphone is open. When neither the main window nor the bar would show that, the bar stays,
    // folded to its lamp and its keys.
    void keep_in_sight();

private:
    enum class Shown { no, folded, whole };
    void become(Shown shown);
    void place_at_top();
    void sync_copilot_move_keys();
    void copilot_move_by_key(int dx, int dy);
    std::optional<Rect> monitor_of(const Rect& frame);

    const Desktop desktop_;
    Events& events_;
    GlassRegions& glass_;
    ApplicationWindow& application_;

    std::mutex lock_;
    Shown shown_ = Shown::no;
    bool was_placed_ = false;
    std::vector<GlobalShortcuts::Handle> move_keys_;
};

} // namespace zizo
