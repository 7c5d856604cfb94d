#pragma once

#include "agent/state/ledger.h"
#include "agent/tool.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

std::string as_code(std::string_view label); // on one line, where no sign of it means anything
// "Not allowed: `$ rm -rf ~/old`", for the user and whoever else has asked for the run.
std::string sentence_about(const UndoneCall& call);

// How a run's work stands, by what its calls did. What the model says of it plays no part: it says it in any
// language.
class Standing {
public:
    struct Undone : UndoneCall {
        bool needs_work = true;   // else a look ends it
        bool is_in_doubt = false; // what it didn't find may be somewhere else, so the model is asked once
        bool is_known = false;    // to the model, whose next work is its answer to it
    };

    // Of a run that goes on with another one's work: what that had left undone.
    explicit Standing(const std::vector<UndoneCall>& undone);

    void reply_begins();
    void call_ended(const ToolCall& call, const ToolOutcome& outcome);
    void call_skipped(const ToolCall& call);
    // The model has been asked to look once more, so a look that succeeds ends a failure.
    void look_is_asked_for();
    // What was forbidden may be what is wanted now.
    void user_has_spoken();

    // The calls that did not do their work, while the model has done none since it knows.
    const std::vector<Undone>& undone() const { return undone_; }
    // The last deed, when nothing has shown yet that it took effect. Told until a look was asked for.
    const std::optional<std::string>& unseen() const { return unseen_; }
    // What the last undo has left as the same task had changed it, in a sentence. Empty: nothing.
    const std::string& still_changed() const { return still_changed_; }
    // Failures that the last call has ended. Nobody but the model can tell whether it has made up for them.
    std::vector<std::string> take_ended() { return std::exchange(ended_, {}); }

private:
    std::vector<Undone> undone_;
    std::vector<std::string> ended_;
    std::optional<std::string> unseen_;
    std::string still_changed_;
    bool told_unseen_ = false;
};

} // namespace zizo
