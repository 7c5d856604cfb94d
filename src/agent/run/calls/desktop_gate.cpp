#include "agent/run/calls/desktop_gate.h"

#include "agent/progress.h"
#include "desktop/agent_window.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds quiet = 600ms, quiet_after_click = 1500ms, patience_with_work = 12s,
                       patience_with_runs = 90s, between_looks = 120ms, between_looks_at_lock = 250ms;

Result<InputLease::Hold> wait_for_other_runs(const RunServices& services, std::string_view run_id,
                                             const std::stop_token& stop) {
    if (auto hold = services.input.try_acquire_input(run_id)) return std::move(*hold);

    const InputLease::Waiting waiting(services.input, run_id);
    emit_remark(services.events, run_id,
                fmt::format("Waiting for {} to finish with the mouse and keyboard…",
                            services.input.input_holder_label()));
    const auto start = services.clock.steady_now();
    while (services.clock.steady_now() - start < patience_with_runs) {
        if (!services.clock.sleep(between_looks, stop)) return fail("Stopped.", FailureKind::stopped);
        if (auto hold = services.input.try_acquire_input(run_id)) return std::move(*hold);
    }
    return fail("Another task kept the mouse and keyboard busy, so this screen action was not performed. Do "
                "the parts that need no mouse or keyboard (files, commands, web), then try this step again.");
}

Result<> wait_for_unlocked_screen(const RunServices& services, const ToolCallContext& context,
                                  std::chrono::steady_clock::time_point deadline) {
    for (bool told = false; services.is_screen_locked(); told = true) {
        if (!told)
            emit_remark(services.events, context.run_id,
                        "Waiting - the screen is locked; I'll continue when you unlock it.",
                        Remark::waits_for_user);
        if (services.clock.steady_now() >= deadline)
            return fail(
                "The screen is locked, so this GUI action was NOT performed: it would have gone into the "
                "password field. Do the parts of the task that need no mouse or keyboard (files, "
                "commands, reading, web), then try this step again later. If nothing else can be done "
                "without the GUI, say what you did and what remains, and stop.");
        if (!services.clock.sleep(between_looks_at_lock, context.stop))
            return fail("Stopped.", FailureKind::stopped);
    }
    return {};
}

struct Pause {
    Milliseconds length;
    Milliseconds patience = Milliseconds::max(); // a shorter one does after it
};

// Of his work in a window of his own. Where he has just clicked he may be about to write. Who works on with
// short pauses only gets what he types while the run acts a moment later.
Pause pause_that_ends_it(const RunServices& services, DesktopState& desktop) {
    const AgentWindow window(services.windows, desktop);
    const DesktopHistory history = services.notice.history();
    const auto now = system_clock().steady_now();
    Pause pause{quiet};
    for (const auto& [id, past] : history.windows) {
        const DesktopWindow where = services.windows.describe(id);
        if (window.is_own(where) && !desktop.is_untouched(id)) continue;
        const auto patience = std::chrono::ceil<Milliseconds>(past.works_since + patience_with_work - now);
        if (patience <= 0ms) continue;
        if (now - past.typed_in < DesktopHistory::long_pause) return {DesktopHistory::long_pause, patience};
        if (now - past.clicked_in < quiet_after_click && !where.ours) pause = {quiet_after_click, patience};
    }
    return pause;
}

} // namespace

Result<InputLease::Hold> wait_for_input(const RunServices& services, const ToolCallContext& context,
                                        Milliseconds patience_with_user, std::string_view when_user_is_busy) {
    services.notice.shield_show(context.run_id);
    InputLease::Hold hold = TRY(wait_for_other_runs(services, context.run_id, context.stop));
    const auto deadline = services.clock.steady_now() + patience_with_user;
    TRY(wait_for_unlocked_screen(services, context, deadline));
    AgentWindow window(services.windows, context.desktop);
    const auto takes_his_keys = [&] { return window.got_users_keys(); };
    const auto need_not_wait = [&] { return takes_his_keys() || window.keeps_user_waiting_for_menu(); };
    const auto has_paused = [&](const Pause& pause) {
        const auto left = std::chrono::ceil<Milliseconds>(deadline - services.clock.steady_now());
        // He may have been writing to us until now, which takes as long as it takes.
        const Milliseconds at_least = pause.length > quiet ? 2 * pause.length : 0ms;
        return services.notice.wait_for_user_idle(context.run_id, pause.length,
                                                  std::min(pause.patience, std::max(left, at_least)),
                                                  need_not_wait, context.stop);
    };
    bool works_on = false; // however often he has begun anew meanwhile
    for (Pause pause{quiet}; !need_not_wait();) {
        const bool is_over = has_paused(pause);
        if (!is_over && pause.length == quiet) break;
        works_on |= !is_over;
        const bool may_be_short = works_on || window.is_choosing();
        const Pause needed = may_be_short ? Pause{quiet} : pause_that_ends_it(services, context.desktop);
        if (is_over && needed.length <= pause.length) return hold;
        pause = needed;
    }
    if (context.stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    if (window.keeps_user_waiting_for_menu()) return hold;
    if (takes_his_keys())
        return fail("The user has gone on typing, so this GUI action was NOT performed. His own window has "
                    "the keyboard again.");
    return fail(std::string(when_user_is_busy));
}

} // namespace zizo
