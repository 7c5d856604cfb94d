#include "desktop/open_windows.h"

#include "base/text.h"
#include "desktop/app_text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

std::vector<DesktopWindow> windows_with_titles(DesktopWindows& windows) {
    auto list = windows.list();
    std::erase_if(list, [](const auto& window) { return window.part_of_desktop || is_blank(window.title); });
    return list;
}

} // namespace

WindowList list_windows(DesktopWindows& windows) {
    constexpr std::size_t most = 40;
    const auto focused = windows.foreground();
    auto all = windows_with_titles(windows);
    std::ranges::stable_partition(all, [&](const auto& window) { return window.id == focused; });

    WindowList list{all.size(), {}};
    for (const auto& window : all) {
        if (list.windows.size() == most) break;
        list.windows.push_back({std::string(word_for(app_kind_for_exe(window.program))), window.id == focused,
                                window.program, std::string(trim(window.title))});
    }
    return list;
}

Result<std::string> focus_window_by_title(DesktopWindows& windows, AgentWindow& agent_window,
                                          std::string_view text) {
    const auto needle = lower_case(trim(text));
    if (needle.empty()) return fail("title_contains is required");
    const auto all = windows_with_titles(windows);
    const auto match = std::ranges::find_if(all, [&](const auto& window) {
        return lower_case(window.title + " " + window.program).contains(needle);
    });
    if (match == all.end())
        return fail(
            fmt::format("no open window matches \"{}\" - check list_windows for the exact title", needle));
    if (!windows.activate(match->id))
        return fail(fmt::format("found \"{}\" but the desktop blocked bringing it to the foreground - try "
                                "clicking its taskbar icon instead",
                                match->title));
    agent_window.set_agent_target_window(match->id, match->title);
    return match->title;
}

WindowToCome::WindowToCome(DesktopWindows& windows)
    : windows_(windows), before_(windows.list()), in_front_before_(windows.foreground()) {}

void WindowToCome::bring_up(AgentWindow& agent_window, std::stop_token stop, Clock& clock) {
    constexpr Milliseconds longest_wait = 3s, between_looks = 50ms;
    for (Milliseconds waited = 0ms; waited < longest_wait; waited += between_looks) {
        if (const auto window = find()) {
            (void)windows_.activate(window->id);
            return agent_window.set_agent_target_window(window->id, window->title);
        }
        if (!clock.sleep(between_looks, stop)) return;
    }
}

std::optional<DesktopWindow> WindowToCome::find() {
    auto now = windows_with_titles(windows_);
    std::erase_if(now, [](const DesktopWindow& window) { return window.ours; });
    const WindowId in_front = windows_.foreground();
    const auto before = [&](const DesktopWindow& window) {
        return std::ranges::find(before_, window.id, &DesktopWindow::id);
    };
    const auto is_new = [&](const DesktopWindow& window) { return before(window) == before_.end(); };
    const auto has_come_forward = [&](const DesktopWindow& window) {
        return window.id == in_front && in_front != in_front_before_;
    };
    // Many a title changes by itself, so a window further back must be one that shows pages.
    const auto shows_something_else = [&](const DesktopWindow& window) {
        return before(window)->title != window.title &&
               (window.id == in_front || app_kind_for_exe(window.program) == AppKind::browser);
    };
    auto found = std::ranges::find_if(now, is_new);
    if (found == now.end()) found = std::ranges::find_if(now, has_come_forward);
    if (found == now.end()) found = std::ranges::find_if(now, shows_something_else);
    return found == now.end() ? std::nullopt : std::optional(std::move(*found));
}

} // namespace zizo
