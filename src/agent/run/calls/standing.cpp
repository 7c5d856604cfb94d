#include "agent/run/calls/standing.h"

#include "agent/run/calls/perform_call.h"
#include "agent/safety/call_reading.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// Small models invent some.
bool is_a_tool(const ToolCall& call) { return !call.tool->declaration.name.empty(); }

bool has_exit_code(const ToolCall& call, const ToolOutcome& outcome) {
    return call.tool->effect == Effect::command && integer_member(outcome.data, "exit_code");
}

} // namespace

std::string sentence_about(const UndoneCall& call) {
    return fmt::format("{}: `{}`", call.was_forbidden ? "Not allowed" : "This failed",
                       replace_all(on_one_line(truncate_ellipsis(call.label, 200)), "`", "'"));
}

Standing::Standing(std::optional<UndoneCall> undone)
    : undone_(std::move(undone)), failed_at_work_(undone_.has_value()) {}

void Standing::call_ended(const ToolCall& call, const ToolOutcome& outcome) {
    if (call.name == "undo_edit") still_changed_ = text_member(outcome.data, "note").value_or("");
    // That there is nothing to undo is an answer.
    if (outcome.failed() && outcome.changed == false && call.tool->effect == Effect::files) return;
    // "ok" tells how a command or a job has ended, and a job does so while the run only looks at it.
    const bool is_work =
        call.tool->does_work ? does_more_than_look(call) : outcome.data.contains("ok") || !is_a_tool(call);
    if (is_a_no(outcome)) {
        undone_ = {call.label(), true};
        was_forbidden_ = true;
    } else if (has_call_failed(call, outcome)) {
        // A look that finds nothing may be what shows that all is done. It only counts where there is nothing
        // else.
        if (!is_work && has_succeeded_) return;
        WorkSubject subject = is_work ? WorkSubject(call) : WorkSubject();
        if (is_left_out_by(subject)) leave_out();
        undone_ = {.label = call.label(), .has_exit_code = has_exit_code(call, outcome)};
        subject_ = std::move(subject);
        // With no such tool, and without a linked browser, the agent goes its own way, and a page that it
        // reads may be all of it.
        failed_at_work_ = is_work && is_a_tool(call) && outcome.failure_kind != FailureKind::unreachable;
        failed_in_reply_ |= is_work;
    } else {
        make_up_for_failures(call, is_work);
        has_succeeded_ = true;
        note_effect(call, outcome, is_work);
    }
}

bool Standing::is_left_out_by(const WorkSubject& later) const {
    return undone_ && !is_forbidden() && failed_at_work_ && subject_.is_left_out_by(later);
}

void Standing::leave_out() {
    left_out_.emplace_back(std::move(*undone_), std::move(subject_));
    undone_.reset();
}

void Standing::make_up_for_failures(const ToolCall& call, bool is_work) {
    if (!undone_ && left_out_.empty()) return;
    const WorkSubject subject(call);
    std::erase_if(left_out_, [&](const auto& one) {
        const WorkSubject& earlier = one.second;
        const bool may_make_up = look_counts_ || (is_work && earlier.shares_a_file_with(subject));
        return may_make_up && !earlier.is_left_out_by(subject);
    });
    if (is_work && is_left_out_by(subject)) return leave_out();

    const bool makes_up =
        undone_ && !failed_in_reply_ && (is_work || (!is_forbidden() && (look_counts_ || !failed_at_work_)));
    const bool is_the_same = undone_ && undone_->label == call.label();
    // Other work is no yes to what was forbidden.
    if (!makes_up || (is_forbidden() && !is_the_same)) return;
    const bool is_told_by_pictures = call.tool->effect == Effect::desktop;
    if (failed_at_work_ && !look_counts_ && !is_the_same && !is_told_by_pictures &&
        !subject_.shares_a_file_with(subject))
        doubt_ = undone_;
    undone_.reset();
}

std::vector<UndoneCall> Standing::left_out() const {
    std::vector<UndoneCall> calls;
    for (const auto& [call, subject] : left_out_)
        calls.push_back(call);
    return calls;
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
