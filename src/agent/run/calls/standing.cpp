#include "agent/run/calls/standing.h"

#include "agent/run/calls/perform_call.h"

namespace zizo {

void Standing::call_ended(const ToolCall& call, const ToolOutcome& outcome) {
    // "ok" tells how a command or a job has ended, and a job does so while the run only looks at it.
    const bool is_work = call.tool->does_work ? changes_anything(call) : outcome.data.contains("ok");
    if (is_a_no(outcome)) {
        last_ = Last::forbidden;
        was_forbidden_ = true;
    } else if (has_call_failed(call, outcome)) {
        // A look that finds nothing may be what shows that all is done. It only counts where there is nothing
        // else.
        if (!is_work && has_succeeded_) return;
        last_ = Last::failed;
        failed_at_work_ = is_work;
        left_a_file_ |= call.tool->effect == Effect::files;
    } else {
        // What came in the same reply was sent before the model knew of the failure.
        const bool makes_up =
            !left_a_file_ && (is_work || (has_failed() && (look_counts_ || !failed_at_work_)));
        if (makes_up) last_ = Last::worked;
        has_succeeded_ = true;
    }
}

void Standing::call_skipped(const ToolCall& call) {
    if (is_forbidden() || !call.tool->does_work) return;
    last_ = Last::failed;
    failed_at_work_ = true;
}

void Standing::user_has_spoken() {
    if (is_forbidden()) last_ = Last::worked;
    was_forbidden_ = false;
}

} // namespace zizo
