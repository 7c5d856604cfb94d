#pragma once

#include "base/files.h"
#include "base/record.h"
#include "platform/events.h"
#include "platform/own_windows.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace zizo {

struct WindowPrefs {
    bool hide_from_taskbar = false;
    bool start_in_background = false;
    bool hide_from_screen_share = true;
    bool share_usage_stats = true;
    std::string working_banner = "auto"; // "always", "auto" or "never"
    std::optional<std::pair<std::int32_t, std::int32_t>> banner_pos{};
    bool lens_on = false;

    FIELDS_OR_DEFAULTS(WindowPrefs, hide_from_taskbar, start_in_background, hide_from_screen_share,
                       share_usage_stats, working_banner, banner_pos, lens_on)
};

// "always" and "never" in any case, with white space around; whatever else there is means "auto".
std::string normalize_working_banner(std::string_view text);

// How our windows behave and how private they are: kept in window_prefs.json, followed by the windows, and
// announced to whoever shows them. From any thread; reading is cheap, changing writes a file.
class WindowPreferences {
public:
    // No folder: the preferences last as long as the program.
    WindowPreferences(const std::optional<fs::path>& folder, Events& events, OwnWindows& windows);

    WindowPrefs load_window_prefs() const;

    // Saves what changed, makes the windows follow and sends "window-prefs". When saving fails nothing has
    // changed.
    Result<WindowPrefs> change_window_prefs(const std::function<void(WindowPrefs&)>& edit);
    // For a page, which sends the whole record: it can neither take the banner's position away nor switch the
    // Lens.
    Result<WindowPrefs> set_window_prefs(WindowPrefs wanted);
    // Only saves: for the Lens, which tells its state itself.
    Result<> save_lens_on(bool on);
    void apply_window_prefs();

    // Whether our windows are to stay out of screen sharing. Follows the user also when it could not be
    // saved.
    bool stealth_get() const { return screen_capture_excluded_; }
    bool stealth_set(bool enabled);

    // The working banner stays where the user dragged it, at once; it is saved when the banner has done its
    // work.
    std::optional<Point> banner_position() const;
    void banner_dragged(Point place);
    void save_banner_position();

private:
    Result<WindowPrefs> save(const std::function<void(WindowPrefs&)>& edit);

    Events& events_;
    OwnWindows& windows_;
    StateFile<WindowPrefs> file_;
    std::mutex changing_; // so that the last event tells what was saved last
    std::atomic<bool> screen_capture_excluded_ = true;

    mutable std::mutex banner_lock_;
    std::optional<Point> dragged_to_;
    bool drag_unsaved_ = false;
};

} // namespace zizo
