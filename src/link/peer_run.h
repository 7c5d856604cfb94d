#pragma once

#include "agent/state/registries.h"
#include "backend/user_session.h"
#include "base/result.h"
#include "platform/geometry.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

struct RunServices; // agent/run/run_services.h

// What the browser or another agent asks of the desktop's agent.
struct PeerTask {
    std::string source; // the run's id
    UserSession user;   // who was at the program when it was asked for
    std::string prompt;
    std::shared_ptr<ActiveRun> registration{}; // made beforehand, so that no stop comes too early
};

// Gives the answer. A run that was stopped has none: it fails, as `stopped`. One that is no success by its
// own verdict fails with what it has to say.
Result<std::string> run_peer_task(const RunServices& services, PeerTask task, Point pointer,
                                  std::stop_token stop);
using RunPeerTask = std::function<Result<std::string>(PeerTask, std::stop_token)>;

std::string working_folder_note(const std::optional<std::string>& folder); // for the prompt

} // namespace zizo
