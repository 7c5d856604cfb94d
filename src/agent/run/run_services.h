#pragma once

#include "agent/run/model/agent_model.h"
#include "agent/safety/guard.h"
#include "agent/state/file_history.h"
#include "agent/state/input_lease.h"
#include "agent/state/project.h"
#include "agent/state/registries.h"
#include "agent/tool.h"
#include "agent/tools/browser_link_status.h"
#include "agent/tools/commands/background_jobs.h"
#include "backend/usage_events.h"
#include "chat/history_writer.h"
#include "desktop/screen_context.h"
#include "desktop/shared_desktop.h"
#include "platform/own_windows.h"
#include "platform/session.h"

#include <functional>
#include <string_view>

namespace zizo {

class AgentMemory;      // agent/state/memory.h
class Checkpoints;      // agent/state/checkpoint.h
class ConnectionHealth; // agent/state/connection_health.h
class PastTasks;        // agent/state/past_tasks.h
class KnownFiles;       // agent/state/known_files.h
class McpRegistry;      // agent/mcp/registry.h
class SavedNotes;       // chat/saved_notes.h
class Skills;           // agent/skills/skills.h

// What the user notices of a run that drives the PC. overlay/working_banner.h answers it.
class DrivingNotice {
public:
    virtual ~DrivingNotice() = default;

    virtual void shield_begin_run(std::string_view run_id, std::string_view task) = 0;
    virtual void shield_show(std::string_view run_id) = 0;            // before each action on the desktop
    virtual void shield_show_microphone(std::string_view run_id) = 0; // it is open until the run ends
    virtual void shield_end_run(std::string_view run_id) = 0;
};

// Everything that runs work with, the same for all of them.
struct RunServices {
    Workers& workers;
    BackendClient& backend;
    HistoryWriter& history;
    AgentModel& model;
    UsageEvents& usage_events;
    Events& events;
    OwnWindows& own_windows;

    RunRegistries& runs;
    RunFiles& files;
    InputLease& input;
    DrivingNotice& notice;

    Guard& guard;
    const GuardSettings& guard_settings;
    const ToolSet& tools;
    const Skills& skills;
    const SavedNotes& saved_notes;
    McpRegistry& mcp_servers;

    Checkpoints& checkpoints;
    PastTasks& past_tasks;
    FileHistory& file_history;
    KnownFiles& known_files;
    AgentMemory& memory;
    ConnectionHealth& connection;

    DesktopWindows& windows;
    ScreenCapture& capture;
    ScreenContext& screen_context;
    SharedDesktop& shared_desktop;

    std::function<BrowserLinkStatus()> browser_link = [] { return BrowserLinkStatus(); };
    std::function<std::vector<JobSummary>()> jobs = [] { return std::vector<JobSummary>(); };
    std::function<BackgroundJobs::Left(std::string_view mandate)> end_jobs = [](std::string_view) {
        return BackgroundJobs::Left();
    };

    // With words of the user's in the dock's editor that he has not saved.
    std::function<std::optional<std::filesystem::path>()> unsaved_file = [] { return std::nullopt; };

    std::function<bool()> is_screen_locked = zizo::is_screen_locked;

    Clock& clock = system_clock();
};

} // namespace zizo
