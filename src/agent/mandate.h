#pragma once

#include "agent/begun_in_git.h"
#include "agent/changed_path.h"
#include "agent/origins.h"
#include "base/record.h"

#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What the user has answered when he was asked whether something may be done.
struct UserAnswer {
    std::string what; // "run_command: rm -rf ~/old"
    bool allowed = false;
    // That it would change, as they really lie; all of a folder: with "/". "/" alone: nobody can tell which.
    std::vector<std::string> paths{};
    ChangedPath::How how = ChangedPath::How::may_change; // of a yes: what surely becomes of them

    // A question in the model's own words, and no call that was shown.
    bool is_to_words() const { return what.starts_with("request_confirmation: "); }

    static constexpr auto fields() {
        return record(FOR_EACH(FIELD_OF_ITS_NAME, UserAnswer, what, allowed, paths),
                      field("how", &UserAnswer::how).or_default());
    }
    bool operator==(const UserAnswer&) const = default;
};

// What the user has asked for, and what he has said of it since. There is one for all who work at it: the run
// that he sees, its helpers, their background jobs, and the run that goes on where that was interrupted. From
// any thread.
class Mandate {
public:
    Mandate();
    explicit Mandate(std::string id, std::vector<UserAnswer> answers = {}, KnownOrigins known = {});

    // Never given out again, unlike the id of a run, which names a place that comes back ("main:2",
    // "copilot").
    const std::string id;

    // The programs that he lets it control. They hold until it is done, also when it is interrupted and goes
    // on; never beyond the end of the program.
    bool may_control(std::string_view program) const;
    void let_control(std::string program);

    // A no holds to the end for all that lies there, whoever wants to do it. A yes lifts it for what is no
    // worse than what he has allowed: who lets a folder be copied has not let it be deleted.
    void was_answered(const std::string& what, bool allowed, const std::vector<ChangedPath>& at_stake);
    bool refuses(std::string_view what, const std::vector<ChangedPath>& at_stake) const;
    bool has_refusals() const;
    // What he was asked in the model's own words is the next thing that is done, and no more than that.
    // None: he has said something else.
    void was_answered_in_words(const std::string& question, std::optional<bool> allowed);
    void begins(const std::string& what, const std::vector<ChangedPath>& at_stake);
    // Of the task before it in the same conversation.
    void go_on_from(std::vector<UserAnswer> earlier);
    std::vector<UserAnswer> answers() const;

    Origins origins; // of its files, and of what it has read
    BegunInGit begun_in_git;

private:
    void add(UserAnswer answer);

    mutable std::mutex lock_;
    std::set<std::string, std::less<>> programs_;
    std::vector<UserAnswer> answers_;
    bool has_yes_in_words_ = false;
};

} // namespace zizo
