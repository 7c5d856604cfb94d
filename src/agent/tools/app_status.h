#pragma once

#include "agent/state/connection_health.h"
#include "agent/state/memory.h"
#include "agent/tools/browser_link_status.h"
#include "agent/tools/commands/background_jobs.h"
#include "backend/backend_client.h"

#include <functional>
#include <string>

namespace zizo {

// What the agent can find out about the program that it runs in.
struct AppParts {
    BackendClient& backend;
    ConnectionHealth& connection;
    const GuardSettings& guard_settings;
    const AgentMemory& memory;
    BackgroundJobs& jobs;
    std::string version;
    std::function<BrowserLinkStatus()> browser_link{}; // none: this program has no such link
    Clock& clock = system_clock();
};

// app_status: when something fails with a connection or sign-in error, it tells what is wrong and what helps.
void add_status_tool(ToolSet& tools, AppParts parts);

} // namespace zizo
