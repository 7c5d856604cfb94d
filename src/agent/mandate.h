#pragma once

#include "agent/origins.h"
#include "agent/state/begun_in_git.h"
#include "base/record.h"

#include <cstddef>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What the user has answered when he was asked whether something may be done.
struct UserAnswer {
    std::string what; // "run_command: rm -rf ~/old"
    bool allowed = false;
    std::vector<std::string> paths{}; // that it would change, as they really lie; all of a folder: with "/"

    static constexpr auto fields() {
        return record(field("what", &UserAnswer::what), field("allowed", &UserAnswer::allowed),
                      field("paths", &UserAnswer::paths));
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

    // A no holds to the end for all that lies there, whoever wants to do it, until he allows the same after
    // all.
    void was_answered(UserAnswer answer);
    bool refuses(const std::vector<std::string>& paths) const;
    bool has_refusals() const;
    // Of a task that was stopped, and that the user may go on with in his own words.
    void take_refusals_of(const std::vector<UserAnswer>& earlier);
    std::vector<UserAnswer> answers() const;

    Origins origins; // of its files, and of what it has read
    BegunInGit begun_in_git;

private:
    mutable std::mutex lock_;
    std::set<std::string, std::less<>> programs_;
    std::vector<UserAnswer> answers_;
};

} // namespace zizo
