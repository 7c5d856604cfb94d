// Where the agent's mouse and keyboard may go: never into our own windows, and into a program only when the
// user lets this run control it.
#include "agent/tools/desktop/desktop_tools.h"
#include "base/text.h"

#include <fmt/format.h>

#include <utility>

namespace zizo {

namespace {

// The user is asked before the window comes to the front, as he may be writing in another one. It counts only
// when it is the one that is then reached.
Result<DesktopWindow> allowed(const AgentDesktop& desktop, const ToolCallContext& context, WindowId meant,
                              const std::function<Result<WindowId>()>& reach_window) {
    DesktopWindows& windows = desktop.windows;
    const auto ask_about = [&](const DesktopWindow& window) -> Result<> {
        // Some programs call their dialogs otherwise than their first window, or have others show them.
        const auto name_of = [](std::uint32_t process) { return fmt::format("process {}", process); };
        for (const std::uint32_t process : {window.process, windows.describe(window.owner).process})
            if (process != 0 && context.mandate->may_control(name_of(process))) return {};
        TRY(desktop.confirmations.ensure_app_control_consent(context, window.program, window.title));
        context.mandate->let_control(name_of(window.process));
        return {};
    };
    if (const DesktopWindow window = windows.describe(meant); window.id != 0) TRY(ask_about(window));
    while (true) {
        const WindowId id = TRY(reach_window());
        DesktopWindow window = windows.describe(id);
        if (id == 0 || id == meant) return window;
        const WindowId in_front = windows.foreground();
        TRY(ask_about(window));
        // He has answered in one of our windows.
        if (windows.foreground() != in_front) (void)windows.activate(id);
        meant = id;
    }
}

// In a dialog's own window all do that don't just lead from one answer to the next. Within another window
// they have to press a button, which a text does by its blanks where no field takes it.
bool may_answer(const AgentDesktop& desktop, const ToolCallContext& context, const DesktopWindow& window,
                std::string_view keys) {
    constexpr std::string_view moving[] = {"tab", "shift+tab", "left", "right", "up", "down"},
                               pressing[] = {"enter", "return", "space"};
    const std::string combo = lower_case(keys);
    if (window.owner != 0) return !is_one_of(combo, moving);
    if (combo.find_first_of(" \n") != combo.npos) return !desktop.keyboard.has_field(window, context.stop);
    return is_one_of(combo, pressing) || combo.starts_with("alt+");
}

} // namespace

Result<AgentWindow::Way> AgentDesktop::allow_point(const ToolCallContext& context, Point place) const {
    AgentWindow window = window_of(context);
    const SeenWindow* const pictured = context.desktop.picture.window_at(place);
    TRY(allowed(*this, context, pictured ? pictured->id : 0, [&]() -> Result<WindowId> {
        const auto way =
            TRY(window.way_to_pictured(place)); // not while the user is asked: he answers by a click
        return windows.at(place);
    }));
    return window.way_to_pictured(place);
}

Result<AgentDesktop::Focus> AgentDesktop::allow_keys(const ToolCallContext& context,
                                                     AgentWindow::Aim aim) const {
    std::optional<std::string> note;
    const WindowId meant = context.desktop.target ? context.desktop.target->window : 0;
    DesktopWindow window = TRY(allowed(*this, context, meant, [&]() -> Result<WindowId> {
        if (auto refocused = TRY(window_of(context).come_to_front(context.stop, aim)))
            note = std::move(refocused);
        return windows.foreground();
    }));
    return Focus{std::move(window), std::move(note)};
}

Result<AgentDesktop::Focus> AgentDesktop::keep_keyboard(const ToolCallContext& context, Focus focus,
                                                        const KeysFor& keys_for) const {
    while (true) {
        const WindowId checked = focus.window.id;
        const Keys keys = keys_for(focus.window);
        if (keys.text) TRY(check_text_for(focus.window, context, *keys.text));
        if (may_answer(*this, context, focus.window, keys.names))
            TRY(check_answer(context, checked, [&] { return Answer{keys.names}; }));
        if (context.stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (checked == 0 || windows.foreground() == checked) return focus;
        focus.window = TRY(allow_keys(context)).window;
        if (focus.window.id == checked) return focus;
    }
}

} // namespace zizo
