#pragma once

#include "agent/tool.h"

namespace zizo {

// How a run's work stands, by what its calls did. What the model says of it plays no part: it says it in any
// language.
class Standing {
public:
    void reply_begins() { left_a_file_ = false; }
    void call_ended(const ToolCall& call, const ToolOutcome& outcome);
    void call_skipped(const ToolCall& call);
    // The model has been asked to look once more, so a look that succeeds makes up for a failure.
    void look_is_asked_for() { look_counts_ = true; }
    // What was forbidden may be what is wanted now.
    void user_has_spoken();

    bool has_failed() const { return last_ == Last::failed; } // and nothing since shows that it is mended
    bool is_forbidden() const { return last_ == Last::forbidden; } // and nothing else was done since
    bool was_forbidden() const { return was_forbidden_; }          // something, on the way

private:
    enum class Last { worked, failed, forbidden };
    Last last_ = Last::worked;
    bool has_succeeded_ = false, failed_at_work_ = false, look_counts_ = false, was_forbidden_ = false;
    bool left_a_file_ = false; // as it was, by a call of the present reply that should have changed it
};

} // namespace zizo
