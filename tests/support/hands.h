#pragma once

#include "desktop/cursor_context.h"
#include "desktop/elements.h"
#include "platform/global_shortcuts.h"
#include "platform/user_activity.h"
#include "support/eventually.h"

namespace zizo {

// The real hands, for the desktop that DISPLAY names.
struct Hands {
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<Accessibility> accessibility = desktop_accessibility(*windows);
    std::unique_ptr<UserActivity> activity = desktop_user_activity();
    std::unique_ptr<GlobalShortcuts> shortcuts = desktop_shortcuts();
    std::unique_ptr<Input> input = desktop_input(*activity, shortcuts.get());
    std::unique_ptr<KeyboardFocus> focus = desktop_keyboard_focus(*input);
    std::unique_ptr<Clipboard> clipboard = desktop_clipboard();
    Workers workers;
    Keyboard keyboard{*input, *clipboard, *windows,
                      *focus, workers,    [this] { return accessibility->may_press_keys(); }};
    DesktopState seen;
    Elements elements() { // of the window that is meant now
        const WindowId window = AgentWindow(*windows, seen).window_to_read().value_or(0);
        return {*windows, *accessibility, keyboard, *input, seen, windows->describe(window)};
    }

    // A browser describes its pages when this was wanted before it started.
    Hands() { accessible_element_at(*accessibility, {0, 0}); }

    // Where it is to be seen.
    bool come_to_find(std::string_view text, std::string_view role = "") {
        return eventually(
            [&] {
                const auto found = elements().find_elements({std::string(text), std::string(role), 40, true});
                return found && !found->empty() && found->front().clickable();
            },
            std::chrono::seconds(60));
    }
};

} // namespace zizo
