#pragma once

#include "agent/state/ledger.h"
#include "agent/tool.h"

#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace zizo {

std::string as_code(std::string_view label); // on one line, where no sign of it means anything
// "Not allowed: `$ rm -rf ~/old`", for the user and whoever else has asked for the run.
std::string sentence_about(const UndoneCall& call);

// The files that the work of a call is about, to tell another try from the next piece: who has failed to
// convert one picture and then converts another has not made up for it.
class WorkSubject {
public:
    WorkSubject() = default; // of a call that nobody knows any more
    explicit WorkSubject(const ToolCall& call);

    bool has_only_guessed() const { return has_only_guessed_; } // none of its files was ever there
    bool is_there_by_now() const;                               // what it was to make
    bool shares_a_file_with(const WorkSubject& later) const;
    bool is_another_than(const WorkSubject& later) const; // as far as both tell what they are about

private:
    std::set<std::filesystem::path> files_; // but for the scripts that it runs: these are the way
    bool makes_them_ = false, has_only_guessed_ = false;
};

// How a run's work stands, by what its calls did. What the model says of it plays no part: it says it in any
// language.
class Standing {
public:
    struct Undone : UndoneCall {
        WorkSubject subject{};
        bool needs_work = true; // else a look makes up for it
        bool is_known = false;  // to the model, so what it does since may make up for it
    };

    // Of a run that goes on with another one's work: what that had left undone.
    explicit Standing(const std::vector<UndoneCall>& undone);

    void reply_begins();
    void call_ended(const ToolCall& call, const ToolOutcome& outcome);
    void call_skipped(const ToolCall& call);
    // The model has been asked to look once more, so a look that succeeds makes up for a failure.
    void look_is_asked_for();
    // What was forbidden may be what is wanted now.
    void user_has_spoken();

    // The calls that did not do their work, while nothing since shows that this is made good.
    const std::vector<Undone>& undone() const { return undone_; }
    // The last deed, when nothing has shown yet that it took effect. Told until a look was asked for.
    const std::optional<std::string>& unseen() const { return unseen_; }
    // What the last undo has left as the same task had changed it, in a sentence. Empty: nothing.
    const std::string& still_changed() const { return still_changed_; }
    // Failures that the last call may have made up for, in another way. Nobody but the model can tell.
    std::vector<std::string> take_doubts() { return std::exchange(doubts_, {}); }

private:
    bool is_made_up_for(const Undone& undone, const ToolCall& call, const WorkSubject& subject, bool is_work);

    std::vector<Undone> undone_;
    std::vector<std::string> doubts_;
    std::optional<std::string> unseen_;
    std::string still_changed_;
    bool told_unseen_ = false;
};

} // namespace zizo
