#include "desktop/open_windows.h"

#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "desktop/element_kinds.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <ranges>

namespace zizo {

namespace {

std::vector<DesktopWindow> windows_with_titles(DesktopWindows& windows) {
    auto list = windows.list();
    std::erase_if(list, [](const auto& window) { return window.part_of_desktop || is_blank(window.title); });
    return list;
}

} // namespace

Json list_windows(DesktopWindows& windows) {
    constexpr std::size_t most = 40;
    const auto focused = windows.foreground();
    auto all = windows_with_titles(windows);
    std::ranges::stable_partition(all, [&](const auto& window) { return window.id == focused; });
    Json shown = Json::array();
    for (const auto& window : all | std::views::take(most))
        shown.push_back({{"category", word_for(app_kind_for_exe(window.program))},
                         {"focused", window.id == focused},
                         {"process", window.program},
                         {"title", trim(window.title)}});
    return {{"count", all.size()}, {"windows", shown}};
}

std::set<pid_t> processes_with_windows(DesktopWindows& windows) {
    std::set<pid_t> processes;
    for (const DesktopWindow& window : windows.list())
        processes.insert(pid_t(window.process));
    return processes;
}

namespace {

// In an order that lasts: they are told apart by their numbers in it.
std::vector<DesktopWindow> with_title(std::vector<DesktopWindow> windows, std::string_view title) {
    std::erase_if(
        windows, [&](const auto& each) { return plain_signs(trim(each.title)) != plain_signs(trim(title)); });
    std::ranges::sort(windows, {}, &DesktopWindow::id);
    return windows;
}

// "Letter (2)"
std::optional<DesktopWindow> numbered(const std::vector<DesktopWindow>& windows, std::string_view text) {
    static const RegularExpression number(R"((?s)^(.*) \((\d{1,3})\)$)");
    const auto match = number.find(text);
    if (!match) return std::nullopt;
    const auto called_so = with_title(windows, *match->groups[1]);
    const auto place = std::strtoul(std::string(*match->groups[2]).c_str(), nullptr, 10);
    return place >= 1 && place <= called_so.size() ? std::optional(called_so[place - 1]) : std::nullopt;
}

std::optional<DesktopWindow> window_called(const std::vector<DesktopWindow>& all, AgentWindow& agent_window,
                                           const std::string& needle) {
    // A title is meant before a program, and its main window before its tools.
    constexpr int not_at_all = 4;
    const auto distance = [&](const DesktopWindow& window) {
        const std::string title = plain_signs(trim(window.title));
        if (title == needle) return 0;
        if (title.contains(needle)) return 1;
        if (!(title + " " + plain_signs(window.program)).contains(needle)) return not_at_all;
        return window.owner == 0 ? 2 : 3;
    };
    const auto match = std::ranges::min_element(all, {}, distance);
    if (match == all.end()) return std::nullopt;
    if (distance(*match) > 0)
        if (auto meant = numbered(all, needle)) return meant;
    if (distance(*match) == not_at_all) return std::nullopt;

    auto called_so = all;
    std::erase_if(called_so, [&](const auto& window) { return trim(window.title) != trim(match->title); });
    const auto users_last_use = [&](const DesktopWindow& window) {
        return agent_window.is_own(window) ? DesktopHistory::Time::min() : agent_window.used_by_user(window);
    };
    return *std::ranges::min_element(called_so, {}, users_last_use);
}

} // namespace

Result<std::string> focus_window_by_title(DesktopWindows& windows, AgentWindow& agent_window,
                                          std::string_view text) {
    const auto needle = plain_signs(trim(text));
    if (needle.empty()) return fail("title_contains is required");
    const auto match = window_called(windows_with_titles(windows), agent_window, needle);
    if (!match)
        return fail(fmt::format("no open window matches \"{}\"", needle),
                    "- check list_windows for the exact title");
    TRY(agent_window.wait_for_turning_user());
    if (!windows.activate(match->id))
        return fail(
            fmt::format("found \"{}\" but the desktop blocked bringing it to the foreground", match->title),
            "- try clicking its taskbar icon instead");
    agent_window.set_agent_target_window(match->id);
    return match->title;
}

std::optional<std::string> namesakes_of(DesktopWindows& windows, WindowId window) {
    const std::string title(trim(windows.describe(window).title));
    const auto called_so = with_title(windows_with_titles(windows), title);
    if (called_so.size() < 2) return std::nullopt;
    std::vector<std::string> others;
    for (std::size_t i = 0; i < called_so.size(); ++i) {
        const Rect place = windows.rect(called_so[i].id).value_or(Rect{});
        const std::string where =
            called_so[i].minimized
                ? "minimized"
                : fmt::format("{}x{} pixels at ({}, {})", place.width, place.height, place.x, place.y);
        others.push_back(called_so[i].id == window
                             ? fmt::format("this one, {}", where)
                             : fmt::format("\"{} ({})\" for the one {}", title, i + 1, where));
    }
    return fmt::format("{} windows have this title: {}.", called_so.size(), join(others, "; "));
}

WindowToCome::WindowToCome(DesktopWindows& windows, DesktopState& run, std::string program)
    : windows_(windows), run_(run), program_(std::move(program)), begun_(system_clock().steady_now()),
      before_(windows.list()), in_front_before_(windows.foreground()) {}

bool WindowToCome::bring_up(std::stop_token stop, Clock& clock) {
    constexpr Milliseconds longest_wait = 3s, longest_start = 20s, between_looks = 50ms;
    run_.openings.push_back({begun_, system_clock().steady_now()});
    Milliseconds last_sign = 0ms;
    for (Milliseconds waited = 0ms; waited < std::min(last_sign + longest_wait, longest_start);
         waited += between_looks) {
        if (const auto window = find()) {
            (void)windows_.activate(window->id);
            agent_window_.note_opened(*window);
            run_.last_use.unseen_program = program_.empty() ? 0 : window->id;
            return true;
        }
        if (is_starting()) last_sign = waited;
        if (!clock.sleep(between_looks, stop)) break;
    }
    agent_window_.await_window();
    return false;
}

// The user may have started it just before, and it is only now that it comes up.
bool WindowToCome::is_of_another_program(const DesktopWindow& window) {
    constexpr Milliseconds slowest_start = 20s;
    const auto started = windows_.start_of(window.process).at;
    return started < begun_ && started > begun_ - slowest_start &&
           std::ranges::count(before_, window.process, &DesktopWindow::process) == 0;
}

// It shows so by a picture that nobody can use.
bool WindowToCome::is_starting() {
    return std::ranges::any_of(windows_.list(), [&](const DesktopWindow& window) {
        return window.part_of_desktop && std::ranges::count(before_, window.id, &DesktopWindow::id) == 0 &&
               agent_window_.has_started(window);
    });
}

std::optional<DesktopWindow> WindowToCome::find() {
    auto now = windows_with_titles(windows_);
    std::erase_if(now,
                  [&](const DesktopWindow& window) { return window.ours || is_of_another_program(window); });
    const WindowId in_front = windows_.foreground();
    const DesktopHistory history = run_.history();
    const bool user_was_away = history.user_pressed <= begun_;
    const auto before = [&](const DesktopWindow& window) {
        return std::ranges::find(before_, window.id, &DesktopWindow::id);
    };
    const auto is_new = [&](const DesktopWindow& window) {
        return before(window) == before_.end() && (user_was_away || agent_window_.has_started(window));
    };
    const auto has_come_forward = [&](const DesktopWindow& window) {
        return window.id == in_front && in_front != in_front_before_ && user_was_away;
    };
    // Many a title changes by itself, so a window further back must be one that shows pages, and a program's
    // next text is looked for only where the run has written before.
    const auto may_show_it = [&](const DesktopWindow& window) {
        if (program_.empty())
            return window.id == in_front || app_kind_for_exe(window.program) == AppKind::browser;
        return window.id == in_front && agent_window_.is_own(window) && !run_.is_untouched(window) &&
               plain_signs(window.title + " " + window.program).contains(plain_signs(trim(program_)));
    };
    const auto shows_something_else = [&](const DesktopWindow& window) {
        return before(window) != before_.end() && before(window)->title != window.title &&
               may_show_it(window) && history.user_pressed_in(window.id) <= begun_;
    };
    auto found = std::ranges::find_if(now, is_new);
    if (found == now.end()) found = std::ranges::find_if(now, has_come_forward);
    if (found == now.end()) found = std::ranges::find_if(now, shows_something_else);
    return found == now.end() ? std::nullopt : std::optional(std::move(*found));
}

} // namespace zizo
