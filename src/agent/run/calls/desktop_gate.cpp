/*
 * Holds a screen action back until mouse and keyboard are free for it. wait_for_input() gets the
 * lease on the input first, then waits for an unlocked screen and last for a pause of the user's,
 * so the two later waits already run under the lease. The waits poll with short sleeps, say once
 * why they wait, and fail when their time is up or the run is stopped. The lease goes to the
 * caller as the result; when a later wait fails, the local hold ends with the function.
 */
#include "agent/run/calls/desktop_gate.h"

#include "agent/progress.h"
#include "desktop/agent_window.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds short_pause = 600ms, pause_after_click = 1500ms; // of the user's
constexpr Milliseconds patience_with_work = 12s, patience_with_runs = 90s;
constexpr Milliseconds between_looks = 120ms, between_looks_at_user = 250ms;

Result<InputLease::Hold> wait_for_other_runs(const RunServices& services, std::string_view run_id,
                                             const std::stop_token& stop) {
    if (auto hold = services.input.try_acquire_input(run_id)) return std::move(*hold);

    // Lives until the function returns, so the run stays registered as waiting through the whole
    // loop, however that ends.
    const InputLease::Waiting waiting(services.input, run_id);
    emit_remark(services.events, run_id,
                fmt::format("Waiting for {} to finish with the mouse and keyboard…",
                            services.input.input_holder_label()));
    const auto start = services.clock.steady_now();
    while (services.clock.steady_now() - start < patience_with_runs) {
        if (!services.clock.sleep(between_looks, stop)) return fail("Stopped.", FailureKind::stopped);
        if (auto hold = services.input.try_acquire_input(run_id)) return std::move(*hold);
    }
    return fail(
        "Another task kept the mouse and keyboard busy, so this screen action was not performed.",
        "Do the parts that need no mouse or keyboard (files, commands, web), then try this step again.");
}

Result<> wait_for_unlocked_screen(const RunServices& services, const ToolCallContext& context,
                                  Milliseconds patience) {
    const auto deadline = services.clock.steady_now() + patience;
    for (bool told = false; services.is_screen_locked(); told = true) {
        if (!told)
            emit_remark(services.events, context.run_id,
                        "Waiting - the screen is locked; I'll continue when you unlock it.",
                        Remark::waits_for_user);
        // The lock is looked at before the time: an unlocked screen passes even with a patience of
        // zero, and a locked one then fails at the first look.
        if (services.clock.steady_now() >= deadline)
            return fail("The screen is locked, so this GUI action was NOT performed: it would have gone into "
                        "the password field.",
                        "Do the parts of the task that need no mouse or keyboard (files, commands, reading, "
                        "web), then try this step again later. If nothing else can be done without the GUI, "
                        "say what you did and what remains, and stop.");
        if (!services.clock.sleep(between_looks_at_user, context.stop))
            return fail("Stopped.", FailureKind::stopped);
    }
    return {};
}

// Before the run may act. He writes in a window of his own, or has just clicked there and may be about to
// write. Who works on with short pauses only gets what he types while the run acts a moment later.
Milliseconds pause_needed(const RunServices& services, const DesktopState& desktop) {
    const DesktopHistory history = desktop.history();
    const auto now = system_clock().steady_now();
    Milliseconds needed = short_pause;
    for (const auto& [id, past] : history.windows) {
        const DesktopWindow where = services.windows.describe(id);
        const bool is_his = !desktop.is_own(where, history) || desktop.is_untouched(where);
        // With works_since at 10 s, a window is passed over from 22 s on, and what he typed there
        // no longer asks for the long pause.
        if (!is_his || past.works_since + patience_with_work <= now) continue;
        // Typing settles the matter at once. A click just raises the pause from 600 to 1500 ms and
        // lets the loop go on, since a later window may still show typing.
        if (now - past.typed_in < DesktopHistory::long_pause) return DesktopHistory::long_pause;
        if (now - past.clicked_in < pause_after_click && !where.ours) needed = pause_after_click;
    }
    return needed;
}

Result<> wait_for_user(const RunServices& services, const ToolCallContext& context, Milliseconds patience,
                       const Failure& when_busy) {
    SharedDesktop& desktop = services.shared_desktop;
    AgentWindow window(services.windows, context.desktop);
    auto since = services.clock.steady_now();
    for (bool told = false;; told = true) {
        const auto& loan = context.desktop.loan;
        const bool is_choosing = loan && loan->keys() && loan->is_choosing();
        if (is_choosing && loan->have_waited() > 0ms) return {}; // what he types waits for that
        if (window.got_users_keys())
            return fail("The user has gone on typing, so this GUI action was NOT performed.",
                        "His own window has the keyboard again.");
        const auto now = services.clock.steady_now();
        const bool writes_to_us = desktop.is_user_writing_to_us(); // which takes as long as it takes
        // Moves the start along while he writes to us: with a patience of 20 s, the failure is due
        // 20 s after he was last seen writing there.
        if (writes_to_us) since = now;
        // However often he has begun anew meanwhile.
        const bool may_be_short = now > since + patience_with_work || is_choosing;
        const Milliseconds needed = may_be_short ? short_pause : pause_needed(services, context.desktop);
        // Comes before the check of the patience, so a user who has rested long enough lets the
        // action through even when the time is up.
        if (!writes_to_us && desktop.has_user_rested(needed)) return {};
        if (now >= since + patience) return std::unexpected(when_busy);
        if (!told)
            emit_remark(services.events, context.run_id,
                        "Waiting - you are using the mouse or keyboard; I'll continue when you pause.",
                        Remark::waits_for_user);
        if (!services.clock.sleep(between_looks_at_user, context.stop))
            return fail("Stopped.", FailureKind::stopped);
    }
}

} // namespace

// The patience is given twice, once for the lock and once for his pause: with 30 s, the waits can
// add up to about 90 + 30 + 30 s, and to more while he writes to us.
Result<InputLease::Hold> wait_for_input(const RunServices& services, const ToolCallContext& context,
                                        Milliseconds patience_with_user, const Failure& when_user_is_busy) {
    services.notice.shield_show(context.run_id);
    InputLease::Hold hold = TRY(wait_for_other_runs(services, context.run_id, context.stop));
    TRY(wait_for_unlocked_screen(services, context, patience_with_user));
    TRY(wait_for_user(services, context, patience_with_user, when_user_is_busy));
    return hold;
}

} // namespace zizo
