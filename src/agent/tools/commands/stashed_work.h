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

    void bring_back(Json& result) const; // after it; the model is told what was made up for

private:
    std::string newest() const;

    std::optional<PlainCommand> pop_; // with which the line itself would have brought it back
    std::string before_;
};

} // namespace zizo
