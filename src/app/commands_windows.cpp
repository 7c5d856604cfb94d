#include "app/commands.h"

namespace zizo {

void add_window_commands(CommandTable& table, Services& services) {
    auto& shell = services.shell;
    auto& preferences = services.preferences;
    auto& glass = services.glass;
    table.add(
        "windows",
        {
            command("get_cursor_position", Runs::on_workers, {},
                    [&] {
                        const Point pointer = services.screen->pointer();
                        return std::pair(pointer.x, pointer.y);
                    }),
            command("show_main_window", Runs::at_once, {"focus"},
                    [&](std::optional<bool> focus) {
                        if (focus == false)
                            shell.show("main", OwnWindows::Activate::no);
                        else
                            shell.bring_up("main");
                    }),
            command("question_waits", Runs::in_order, {"waits"},
                    [&](bool waits) {
                        const bool by_banner = waits && services.window_order.would_hide_the_window_in_use();
                        services.working_banner.show_question(by_banner);
                        if (waits && !by_banner) shell.show("main", OwnWindows::Activate::no);
                    }),
            command("quit_app", Runs::at_once, {}, [&] { shell.quit(0); }),
            command("window_prefs_get", Runs::in_order, {}, preferences,
                    &WindowPreferences::load_window_prefs),
            command("window_prefs_set", Runs::in_order, {"prefs"}, preferences,
                    &WindowPreferences::set_window_prefs),
            command("stealth_get", Runs::at_once, {}, preferences, &WindowPreferences::stealth_get),
            command("stealth_set", Runs::in_order, {"enabled"}, preferences, &WindowPreferences::stealth_set),
            command("shortcuts_list", Runs::at_once, {}, services.shortcuts, &Shortcuts::shortcuts_list),
            command("glass_set", Runs::on_the_window, {"blur", "rects"},
                    [&](const CallingWindow& window, bool blur, const std::vector<GlassRect>& rects) {
                        return glass.glass_set(window.label, blur, rects);
                    }),
            // Rounded corners and the colour of a border belong to the window manager here: the pages draw
            // their own.
            command("window_frame", Runs::at_once, {"dark"},
                    [&](bool dark) {
                        shell.set_dark(dark);
                        return false;
                    }),
        });
}

} // namespace zizo
