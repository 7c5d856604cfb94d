#include "agent/run/calls/standing.h"

#include "agent/run/calls/perform_call.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

std::string sentence_about(const UndoneCall& call) {
    return fmt::format("{}: `{}`", call.was_forbidden ? "Not allowed" : "This failed",
                       replace_all(on_one_line(truncate_ellipsis(call.label, 200)), "`", "'"));
}

Standing::Standing(std::optional<UndoneCall> undone)
    : undone_(std::move(undone)), failed_at_work_(undone_.has_value()) {}

void Standing::call_ended(const ToolCall& call, const ToolOutcome& outcome) {
    // That there is nothing to undo is an answer.
    if (outcome.failed() && outcome.changed == false && call.tool->effect == Effect::files) return;
    // "ok" tells how a command or a job has ended, and a job does so while the run only looks at it.
    const bool is_work = call.tool->does_work ? changes_anything(call) : outcome.data.contains("ok");
    if (is_a_no(outcome)) {
        undone_ = {call.label(), true};
        was_forbidden_ = true;
    } else if (has_call_failed(call, outcome)) {
        // A look that finds nothing may be what shows that all is done. It only counts where there is nothing
        // else.
        if (!is_work && has_succeeded_) return;
        undone_ = {call.label()};
        failed_at_work_ = is_work;
        failed_in_reply_ |= is_work;
    } else {
        const bool makes_up =
            !failed_in_reply_ && (is_work || (has_failed() && (look_counts_ || !failed_at_work_)));
        // Other work is no yes to what was forbidden.
        if (makes_up && (!is_forbidden() || undone_->label == call.label())) undone_.reset();
        has_succeeded_ = true;
        note_effect(call, outcome, is_work);
    }
}

void Standing::call_skipped(const ToolCall& call) {
    if (is_forbidden() || !call.tool->does_work) return;
    if (!undone_) undone_ = {call.label()};
    failed_at_work_ = failed_in_reply_ = true;
}

void Standing::look_is_asked_for() {
    look_counts_ = true;
    told_unseen_ |= unseen_.has_value();
    unseen_.reset();
}

void Standing::user_has_spoken() {
    if (is_forbidden()) undone_.reset();
    was_forbidden_ = false;
}

// The pictures of the desktop tell, and whoever has looked since knows more than we do.
void Standing::note_effect(const ToolCall& call, const ToolOutcome& outcome, bool is_work) {
    const bool looks = call.tool->effect == Effect::none && call.name != "update_plan";
    if (is_work || looks) unseen_.reset();
    if (is_work && call.tool->effect == Effect::desktop && outcome.changed == false && !told_unseen_)
        unseen_ = call.label();
}

} // namespace zizo
