#pragma once

#include "agent/state/project.h"
#include "agent/state/registries.h"
#include "backend/session.h"
#include "backend/usage_events.h"
#include "base/workers.h"
#include "chat/history_writer.h"
#include "link/peer_run.h"
#include "platform/events.h"
#include "platform/secrets.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

namespace zizo {

// What the bridge and the agent API need of the rest of the program.
struct LinkServices {
    Workers& workers;
    Events& events;
    Secrets& secrets;
    BackendClient& backend;
    HistoryWriter& history;
    Session& session;
    UsageEvents& usage_events;
    RunRegistries& runs;
    RunFiles& files;

    RunPeerTask run_task;
    std::function<Result<>(const std::string& path)> reveal_in_explorer;
    std::function<void()> show_pilot_bar;
    std::function<Result<>(std::string mode, std::stop_token)>
        listen_to_call; // unless the Pilot listens already

    std::optional<std::filesystem::path> folder; // of the settings
    std::string version;                         // of this program
    Clock& clock = system_clock();
};

} // namespace zizo
