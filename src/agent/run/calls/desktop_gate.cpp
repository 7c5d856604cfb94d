#include "agent/run/calls/desktop_gate.h"

#include "agent/progress.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr Milliseconds quiet = 600ms, patience_with_runs = 90s, between_looks = 120ms;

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

} // namespace

Result<InputLease::Hold> wait_for_input(const RunServices& services, std::string_view run_id,
                                        Milliseconds patience_with_user, std::string_view when_user_is_busy,
                                        std::stop_token stop) {
    services.notice.shield_show(run_id);
    InputLease::Hold hold = TRY(wait_for_other_runs(services, run_id, stop));
    if (services.notice.wait_for_user_idle(run_id, quiet, patience_with_user, stop)) return hold;
    if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    return fail(std::string(when_user_is_busy));
}

} // namespace zizo
