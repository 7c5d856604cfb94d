#include "overlay/working_banner.h"

#include "agent/progress.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/session.h"

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

constexpr std::string_view banner = "shield";

struct ShieldShow {
    std::string source, task;

    FIELDS(ShieldShow, source, task)
};

} // namespace

WorkingBanner::WorkingBanner(Desktop desktop, Events& events, WindowPreferences& preferences,
                             RunRegistries& runs, const InputLease& input)
    : desktop_(desktop), events_(events), preferences_(preferences), registries_(runs), input_(input),
      choice_(choice()) {
    events_.listen("window-prefs", [this](std::string_view) { follow_choice(); });
}

std::string WorkingBanner::choice() const {
    return normalize_working_banner(preferences_.load_window_prefs().working_banner);
}

void WorkingBanner::shield_begin_run(std::string_view run_id, std::string_view task) {
    const std::lock_guard held(lock_);
    Run& run = runs_[std::string(run_id)];
    run.task = task;
    if (!is_told(run)) return;
    follow_runs();
    show_banner(run_id, run);
}

void WorkingBanner::shield_show(std::string_view run_id) {
    const std::lock_guard held(lock_);
    Run& run = runs_[std::string(run_id)];
    const bool was_told = is_told(run);
    if (std::exchange(run.acts, true)) return;
    follow_runs();
    if (!was_told && is_told(run)) show_banner(run_id, run);
}

void WorkingBanner::follow_choice() {
    const std::lock_guard held(lock_);
    const std::string now = choice();
    if (std::exchange(choice_, now) == now) return; // a banner that the user has closed stays closed
    follow_runs();
    if (const auto* run = first_told()) show_banner(run->first, run->second);
}

void WorkingBanner::shield_show_microphone(std::string_view run_id) {
    const std::lock_guard held(lock_);
    Run& run = runs_[std::string(run_id)];
    run.listens = true;
    follow_runs();
    show_banner(run_id, run);
    tell_of_microphone();
}

// Its page has heard the question, as every page does.
void WorkingBanner::show_question(bool waits) {
    const std::lock_guard held(lock_);
    if (std::exchange(asks_, waits) == waits) return;
    if (waits) {
        was_there_before_question_ = desktop_.windows.state(banner).value_or(OwnWindow()).visible;
        follow_runs();
        put_on_screen();
    } else if (!was_there_before_question_ || !first_told()) {
        desktop_.windows.hide(banner);
    }
}

void WorkingBanner::tell_of_microphone() {
    events_.emit_to(banner, "shield-microphone",
                    std::ranges::any_of(runs_, [](const auto& run) { return run.second.listens; }));
}

void WorkingBanner::show_banner(std::string_view run_id, const Run& run) {
    was_there_before_question_ = true; // it stays after the answer
    put_on_screen();
    events_.emit_to(banner, "shield-show",
                    ShieldShow{std::string(run_id), std::string(first_characters(run.task, 80))});
}

void WorkingBanner::put_on_screen() {
    place_banner();
    desktop_.windows.set_accepts_focus(banner, false); // the program that the run types into has it
    desktop_.windows.show(banner, OwnWindows::Activate::no);
}

void WorkingBanner::shield_end_run(std::string_view run_id) {
    {
        const std::lock_guard held(lock_);
        const auto run = runs_.find(run_id);
        if (run == runs_.end()) return;
        const bool listened = run->second.listens;
        runs_.erase(run);
        if (listened) tell_of_microphone();
        follow_runs();
    }
    preferences_.save_banner_position();
}

bool WorkingBanner::is_told(const Run& run) const {
    return run.listens || choice_ == "always" || (run.acts && choice_ != "never");
}

const WorkingBanner::Runs::value_type* WorkingBanner::first_told() const {
    const auto run = std::ranges::find_if(runs_, [this](const auto& run) { return is_told(run.second); });
    return run == runs_.end() ? nullptr : &*run;
}

void WorkingBanner::follow_runs() {
    follow_drivers();
    if (!asks_ && !first_told()) return desktop_.windows.hide(banner);
    // Under Wayland only from our own windows.
    const bool is_heard = escape_ && reach_other_windows();
    if (std::exchange(escape_is_heard_, is_heard) != is_heard)
        events_.emit_to(banner, "shield-escape", is_heard);
}

// What never touches the desktop has nothing to do with a key that the user presses in his editor.
void WorkingBanner::follow_drivers() {
    std::vector<std::string> drivers;
    for (const auto& [id, run] : runs_)
        if (run.acts || run.listens) drivers.push_back(id);
    const bool any = !drivers.empty();
    {
        const std::lock_guard held(drivers_lock_);
        drivers_ = std::move(drivers);
    }
    if (!any) {
        escape_ = nullptr; // other programs need it
    } else if (!escape_) {
        auto grabbed = desktop_.shortcuts.grab(
            {.key = "Escape"}, [this] { stop_runs(); },
            [this] { return desktop_.activity.take_own_escape(); });
        if (grabbed)
            escape_ = *grabbed;
        else
            log("shield", "could not register Esc: " + grabbed.error().sentence);
    }
}

// Where the user dragged it, as long as that is still on a monitor; else at the top of the one he works on.
void WorkingBanner::place_banner() {
    constexpr double width = 460, height = 48, from_the_top = 8;
    desktop_.windows.resize(banner, width, height); // dragged to another scale, it has kept its pixels
    const auto monitors = desktop_.screen.monitors();

    if (const auto dragged_to = preferences_.banner_position()) {
        const double scale = desktop_.windows.scale_at(*dragged_to);
        const Point handle{std::int32_t(dragged_to->x + std::int64_t(width * scale) / 2),
                           std::int32_t(dragged_to->y + std::int64_t{10})};
        if (std::ranges::any_of(monitors,
                                [&](const Monitor& each) { return each.bounds.contains(handle); })) {
            desktop_.windows.move(banner, *dragged_to);
            return cut_out_bar(desktop_.windows.scale_at(handle));
        }
    }
    const Point pointer = desktop_.screen.pointer();
    const double scale = desktop_.windows.scale_at(pointer);
    if (const auto monitor = monitor_at(monitors, pointer))
        desktop_.windows.move(banner,
                              {monitor->bounds.x + (monitor->bounds.width - std::int32_t(width * scale)) / 2,
                               monitor->bounds.y + std::int32_t(from_the_top * scale)});
    cut_out_bar(scale);
}

// The page leaves a clear margin around its bar, which is black on a desktop that cannot blend windows.
void WorkingBanner::cut_out_bar(double scale) {
    const auto pixels = [scale](double logical) { return std::int32_t(std::round(logical * scale)); };
    const OwnWindows::Panel bar{{pixels(5), pixels(3), pixels(450), pixels(42)}, pixels(22)};
    desktop_.windows.set_shape(banner, {&bar, 1});
}

// Without the first lock: it is held while the key is given back, which waits until this has returned.
void WorkingBanner::stop_runs() {
    std::vector<std::string> stopped;
    if (const auto driving = input_.current_input_holder()) {
        stopped = {*driving};
    } else {
        const std::lock_guard held(drivers_lock_);
        stopped = drivers_;
    }
    for (const std::string& run : stopped)
        registries_.cancel_run(run);
    if (!stopped.empty()) events_.emit_to(banner, "shield-stopping", stopped.size());
}

} // namespace zizo
