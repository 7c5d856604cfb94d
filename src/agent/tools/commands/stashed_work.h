#pragma once

#include "agent/safety/commands/command_line.h"
#include "agent/tools/commands/command_request.h"
#include "base/json.h"

#include <optional>

namespace zizo {

// `git stash; make test; git stash pop` puts the user's uncommitted work aside for a moment. Whatever keeps
// the line from its end, a time limit or a stop, the work comes back.
class StashedWork {
public:
    explicit StashedWork(const CommandRequest& request); // before it runs

    // After it: for the model, what was made up for ("stash_note") or where the work still lies
    // ("left_in_stash").
    void bring_back(Json& result) const;

private:
    std::string newest() const;

    std::optional<PlainCommand> stash_; // the line's last word on it
    bool comes_back_ = false;           // by the line's own end
    std::string before_;
};

} // namespace zizo
