#pragma once

#include "agent/run/calls/work_subject.h"
#include "agent/state/ledger.h"
#include "agent/tool.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

// "Not allowed: `$ rm -rf ~/old`", for the user and whoever else has asked for the run.
std::string sentence_about(const UndoneCall& call);

// How a run's work stands, by what its calls did. What the model says of it plays no part: it says it in any
// language.
class Standing {
public:
    // Of a run that goes on with another one's work: what that had left undone.
    explicit Standing(std::optional<UndoneCall> undone);

    void reply_begins() { failed_in_reply_ = false; }
    void call_ended(const ToolCall& call, const ToolOutcome& outcome);
    void call_skipped(const ToolCall& call);
    // The model has been asked to look once more, so a look that succeeds makes up for a failure.
    void look_is_asked_for();
    // What was forbidden may be what is wanted now.
    void user_has_spoken();

    // The last call that did not do its work, while nothing since shows that this is made good.
    const std::optional<UndoneCall>& undone() const { return undone_; }
    bool has_failed() const { return !left_out_.empty() || (undone_ && !undone_->was_forbidden); }
    bool is_forbidden() const { return undone_ && undone_->was_forbidden; }
    bool was_forbidden() const { return was_forbidden_; } // something, on the way
    // The last deed, when nothing has shown yet that it took effect. Told until a look was asked for.
    const std::optional<std::string>& unseen() const { return unseen_; }
    // Those before it whose work was left out, while the same went well elsewhere: of three files the second.
    std::vector<UndoneCall> left_out() const;
    // What the last undo has left as the same task had changed it, in a sentence. Empty: nothing.
    const std::string& still_changed() const { return still_changed_; }
    // A failure that the last call may have made up for, in another way. Nobody but the model can tell.
    std::optional<UndoneCall> take_doubt() { return std::exchange(doubt_, std::nullopt); }

private:
    bool is_left_out_by(const WorkSubject& later) const;
    void leave_out();
    void make_up_for_failures(const ToolCall& call, bool is_work);
    void note_effect(const ToolCall& call, const ToolOutcome& outcome, bool is_work);

    std::optional<UndoneCall> undone_, doubt_;
    WorkSubject subject_; // of the undone call
    std::vector<std::pair<UndoneCall, WorkSubject>> left_out_;
    std::optional<std::string> unseen_;
    std::string still_changed_;
    bool has_succeeded_ = false, failed_at_work_ = false, look_counts_ = false, was_forbidden_ = false;
    bool failed_in_reply_ = false; // what came with it was sent before the model knew
    bool told_unseen_ = false;
};

} // namespace zizo
