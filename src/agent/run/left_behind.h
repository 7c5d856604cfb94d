#pragma once

#include "agent/run/run.h"

#include <string>
#include <vector>

namespace zizo {

// Something that a task leaves otherwise than its user has to believe, by what is there now and not by what
// its calls have answered.
struct LeftBehind {
    enum class Kind {
        remark,    // the task may be done all the same
        failure,   // of a try that has left nothing
        half_done, // it is there, and not as it has to be
    };
    Kind kind;
    std::string for_model;      // before its last word is taken; empty: there is nothing to say
    std::string for_user;       // a sentence, likewise
    bool is_in_his_way = false; // he meets it in his own work, so he is told even if the task may go on later
};

// The one place that knows, however the run ends. A helper's files and the rest of its task are for the run
// that has started it. Who has changed nothing has answered, whatever failed on the way, unless he claims to
// have done what he was ordered to do.
std::vector<LeftBehind> left_behind(const Run& run, bool claims_a_deed = false);

} // namespace zizo
