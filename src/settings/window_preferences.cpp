#include "settings/window_preferences.h"

#include "base/log.h"
#include "base/text.h"

namespace zizo {

std::string normalize_working_banner(std::string_view text) {
    std::string word = lower_case(trim(text));
    return word == "always" || word == "never" ? word : "auto";
}

WindowPreferences::WindowPreferences(const std::optional<fs::path>& folder, Events& events,
                                     OwnWindows& windows)
    : events_(events), windows_(windows), file_(folder, "window_prefs.json") {}

WindowPrefs WindowPreferences::load_window_prefs() const {
    WindowPrefs prefs = file_.get();
    // He may have refused them, and that was lost with the rest.
    if (file_.was_unreadable()) prefs.share_usage_stats = false;
    return prefs;
}

Result<WindowPrefs> WindowPreferences::change_window_prefs(const std::function<void(WindowPrefs&)>& edit) {
    const std::lock_guard held(changing_);
    const WindowPrefs saved = TRY(save([&](WindowPrefs& prefs) {
        edit(prefs);
        prefs.working_banner = normalize_working_banner(prefs.working_banner);
    }));
    apply_window_prefs();
    events_.emit("window-prefs", saved);
    return saved;
}

Result<WindowPrefs> WindowPreferences::set_window_prefs(WindowPrefs wanted) {
    return change_window_prefs([&](WindowPrefs& prefs) {
        if (!wanted.banner_pos) wanted.banner_pos = prefs.banner_pos;
        wanted.lens_on = prefs.lens_on;
        prefs = wanted;
    });
}

Result<> WindowPreferences::save_lens_on(bool on) {
    TRY(save([&](WindowPrefs& prefs) { prefs.lens_on = on; }));
    return {};
}

void WindowPreferences::apply_window_prefs() {
    const WindowPrefs prefs = load_window_prefs();
    windows_.set_in_taskbar("main", !prefs.hide_from_taskbar);
    screen_capture_excluded_ = prefs.hide_from_screen_share;
}

bool WindowPreferences::stealth_set(bool enabled) {
    const auto saved =
        change_window_prefs([&](WindowPrefs& prefs) { prefs.hide_from_screen_share = enabled; });
    if (!saved) {
        log("prefs", saved.error().sentence);
        screen_capture_excluded_ = enabled;
    }
    events_.emit("stealth-changed", enabled);
    return enabled;
}

std::optional<Point> WindowPreferences::banner_position() const {
    {
        const std::lock_guard held(banner_lock_);
        if (dragged_to_) return dragged_to_;
    }
    const auto saved = load_window_prefs().banner_pos;
    return saved ? std::optional(Point{saved->first, saved->second}) : std::nullopt;
}

void WindowPreferences::banner_dragged(Point place) {
    const std::lock_guard held(banner_lock_);
    dragged_to_ = place;
    drag_unsaved_ = true;
}

void WindowPreferences::save_banner_position() {
    std::optional<Point> place;
    {
        const std::lock_guard held(banner_lock_);
        if (!std::exchange(drag_unsaved_, false)) return;
        place = dragged_to_;
    }
    const auto saved =
        change_window_prefs([&](WindowPrefs& prefs) { prefs.banner_pos = {place->x, place->y}; });
    if (!saved) log("prefs", saved.error().sentence);
}

Result<WindowPrefs> WindowPreferences::save(const std::function<void(WindowPrefs&)>& edit) {
    if (file_.path().empty()) return fail("No config directory available");
    const fs::path folder = file_.path().parent_path();
    if (!is_there(folder)) TRY(make_private_folder(folder));
    const bool shares_usage_stats = load_window_prefs().share_usage_stats;
    auto saved = file_.change([&](WindowPrefs& prefs) {
        prefs.share_usage_stats = shares_usage_stats;
        edit(prefs);
    });
    if (!saved) saved.error().sentence.insert(0, "Failed to save window preferences: ");
    return saved;
}

} // namespace zizo
