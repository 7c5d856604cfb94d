#pragma once

#include "agent/live/live_mode.h"
#include "agent/mcp/registry.h"
#include "agent/run/model/backend_model.h"
#include "agent/run/model/own_agent_model.h"
#include "agent/run/run_services.h"
#include "agent/safety/guard.h"
#include "agent/skills/skills.h"
#include "agent/state/checkpoint.h"
#include "agent/state/connection_health.h"
#include "agent/state/file_history.h"
#include "agent/state/known_files.h"
#include "agent/state/memory.h"
#include "agent/state/past_tasks.h"
#include "agent/tools/commands/background_jobs.h"
#include "backend/backend_client.h"
#include "backend/google_sign_in.h"
#include "backend/session.h"
#include "backend/usage_events.h"
#include "base/cancellable_calls.h"
#include "base/text.h"
#include "base/workers.h"
#include "chat/history_writer.h"
#include "chat/open_conversation.h"
#include "chat/saved_notes.h"
#include "desktop/keyboard.h"
#include "desktop/open_windows.h"
#include "desktop/screen_capture.h"
#include "desktop/users_desktop.h"
#include "link/api/agent_api.h"
#include "link/bridge.h"
#include "meeting/meetings.h"
#include "models/own/direct_chats.h"
#include "overlay/glass_regions.h"
#include "overlay/lens.h"
#include "overlay/pilot_bar.h"
#include "overlay/pilot_insertion.h"
#include "overlay/quill.h"
#include "overlay/window_order.h"
#include "overlay/working_banner.h"
#include "platform/external_programs.h"
#include "platform/folders.h"
#include "platform/global_shortcuts.h"
#include "platform/notifications.h"
#include "platform/screen.h"
#include "platform/session.h"
#include "settings/shortcuts.h"
#include "settings/window_preferences.h"
#include "shell/shell.h"
#include "workspace/files/text_draft.h"
#include "workspace/terminals/terminals.h"

#include <map>
#include <memory>

namespace zizo {

struct Services;
LinkServices services_for_the_link(Services& services); // commands_link.cpp

// Every service of the program, built once and connected, from the ground up: each gets those above it that
// it needs.
struct Services {
    explicit Services(Shell& shell, const std::string& backend_url = ZIZO_BACKEND_URL);
    ~Services() { workers.finish(2s); } // nothing may use them any more

    void user_changes(const AuthChange& change);
    void show_sign_in_page(const std::string& address); // where no browser does

    Shell& shell;
    Workers workers;

    HttpClient http;
    std::unique_ptr<Secrets> secrets = user_secrets();
    BackendClient backend;
    // An address that the program was built with, at the backend that it really has.
    std::string at_backend(std::string address) const {
        return replace_all(std::move(address), ZIZO_BACKEND_URL, backend.base_url());
    }

    std::unique_ptr<Screen> screen = desktop_screen();
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<UserActivity> activity = desktop_user_activity();
    std::unique_ptr<GlobalShortcuts> global_shortcuts = desktop_shortcuts();
    std::unique_ptr<Input> input = desktop_input(*activity, global_shortcuts.get());
    std::unique_ptr<Clipboard> clipboard = desktop_clipboard();
    std::unique_ptr<Notifications> notifications = desktop_notifications();
    std::unique_ptr<Audio> audio = desktop_audio();
    std::unique_ptr<Accessibility> accessibility = desktop_accessibility(*windows);
    std::unique_ptr<KeyboardFocus> keyboard_focus = desktop_keyboard_focus(*input);
    std::unique_ptr<FileManagers> file_managers = desktop_file_managers(*windows);

    WindowPreferences preferences{app_data_dir(), shell, shell};
    Shortcuts shortcuts{*global_shortcuts, shell};

    PtyState terminals{shell, workers};
    bool has_unsaved_text = false; // in the dock's editor; for the window thread
    StateFile<std::optional<TextDraft>> text_draft{app_data_dir(), "unsaved.json"};

    // What was typed and not sent, where the pages' own storage has no room for it.
    StateFile<std::map<std::string, std::string>> kept_texts{app_data_dir(), "kept-texts.json"};

    // The Lens has its own, so that its turns and those of the main window never mix.
    OpenConversation open_conversation, lens_conversation;
    OpenConversation& conversation_of(std::string_view window) {
        return window == "overlay" ? lens_conversation : open_conversation;
    }
    HistoryWriter history{backend, shell, workers, app_data_dir()};
    CancellableCalls chat_turns; // by the ids that the pages give them
    Session session{backend, [this](const AuthChange& change) { user_changes(change); }};
    GoogleSignIn google_sign_in{session,
                                {.sign_in_page = at_backend(ZIZO_SIGN_IN_URL),
                                 .client_id = ZIZO_SIGN_IN_CLIENT,
                                 .open_in_browser = [this](const std::string& page) -> Result<> {
                                     shell.emit_to("main", "sign-in-page", page);
                                     if (!open_externally(page))
                                         show_sign_in_page(page);
                                     else if (!reach_other_windows()) // nor does window_order then
                                         shell.step_back("main");
                                     return {};
                                 },
                                 .still_waits =
                                     [this](const std::string& page) {
                                         const bool is_here = windows->describe(windows->foreground()).ours;
                                         if (is_here) show_sign_in_page(page);
                                         return is_here;
                                     },
                                 .browser_done = [this] { shell.close_web_page(); }}};
    UsageEvents usage_events{backend, preferences, workers, ZIZO_VERSION, app_data_dir()};

    ResearchSettings research_settings{*secrets, app_data_dir()};
    OwnModel own_model{http, research_settings, shell, workers};
    DirectChats direct_chats{own_model, shell};

    ScreenCapture capture{*screen, *windows};
    ScreenContext screen_context{*screen, *windows, *accessibility, *file_managers, capture};
    Keyboard keyboard{*input,          *clipboard, *windows,
                      *keyboard_focus, workers,    [this] { return accessibility->may_press_keys(); }};
    UsersDesktop users_desktop{{*activity, *input, keyboard, *keyboard_focus, screen_context, workers}};

    RunRegistries runs;
    RunFiles run_files;
    InputLease input_lease{runs};
    GuardSettings guard_settings{app_data_dir()};
    Confirmations confirmations{shell};
    FileHistory file_history{app_data_dir().value_or(temporary_folder() / "vedid-av") / "undo"};
    BackgroundJobs jobs{system_clock(),
                        [this] { file_history.take_over_from(FileHistory::Jobs::that_have_ended); },
                        [this] { return backend.present_user().user_id(); }};
    Guard guard{guard_settings, confirmations, shell,
                [this](std::string_view job) { return jobs.folder_of(job); }};
    PastTasks past_tasks{app_data_dir().value_or(temporary_folder() / "vedid-av") / "tasks"};
    KnownFiles known_files;
    Checkpoints checkpoints{app_data_dir().value_or(temporary_folder() / "vedid-av") / "runs"};
    AgentMemory memory{app_data_dir()};
    ConnectionHealth connection{app_data_dir()};
    BackendModel backend_model{backend, connection, ZIZO_VERSION};
    Skills skills{app_data_dir()};
    SavedNotes saved_notes{app_data_dir()};
    McpRegistry mcp_servers{workers, http, ZIZO_VERSION};
    OwnAgentModel agent_model{own_model, backend_model, shell};
    ToolSet tools;

    WindowOrder window_order{{shell, *windows, *activity, *screen}, input_lease};
    GlassRegions glass{shell};
    WorkingBanner working_banner{
        {shell, *screen, *global_shortcuts, *activity}, shell, preferences, runs, input_lease};
    Lens lens{{shell, *windows, *screen, *activity, *accessibility, capture},
              shell,
              preferences,
              input_lease,
              workers};

    ApplicationWindow application_window{*windows};
    Quill quill{{shell, *windows, *screen, *input, keyboard, *clipboard, *activity},
                application_window,
                shell,
                workers};
    PilotBar pilot_bar{{shell, *screen, *global_shortcuts}, shell, glass, application_window};
    PilotInsertion pilot_insertion{application_window, *windows, *screen, keyboard, *activity};
    MeetingProfileFile meeting_profile{app_data_dir(), shell};
    Meetings meetings{{.events = shell,
                       .workers = workers,
                       .audio = *audio,
                       .http = http,
                       .backend = backend,
                       .profile = meeting_profile,
                       .data_folder = app_data_dir(),
                       .groq_url = ZIZO_GROQ_URL,
                       .live_transcription_url = ZIZO_LIVE_TRANSCRIPTION_URL,
                       .show_bar = [this] { pilot_bar.copilot_show_at_cursor(); },
                       .while_microphone_is_open = [this] { pilot_bar.keep_in_sight(); }}};

    const RunServices run_services{
        .workers = workers,
        .backend = backend,
        .history = history,
        .model = agent_model,
        .usage_events = usage_events,
        .events = shell,
        .own_windows = shell,
        .runs = runs,
        .files = run_files,
        .input = input_lease,
        .notice = working_banner,
        .guard = guard,
        .guard_settings = guard_settings,
        .tools = tools,
        .skills = skills,
        .saved_notes = saved_notes,
        .mcp_servers = mcp_servers,
        .checkpoints = checkpoints,
        .past_tasks = past_tasks,
        .file_history = file_history,
        .known_files = known_files,
        .memory = memory,
        .connection = connection,
        .windows = *windows,
        .capture = capture,
        .screen_context = screen_context,
        .shared_desktop = users_desktop,
        .browser_link = [this] { return bridge.status(); },
        .jobs = [this] { return jobs.agent_jobs_list(); },
        .end_jobs = [this](auto task) { return jobs.end_of_task(task, processes_with_windows(*windows)); },
        .unsaved_file = [this]() -> std::optional<fs::path> {
            const auto draft = text_draft.get();
            return draft ? std::optional<fs::path>(draft->path) : std::nullopt;
        }};
    const LiveServices live_services{run_services, *audio};

    const LinkServices link_services = services_for_the_link(*this);
    Bridge bridge{link_services};
    AgentApi agent_api{bridge};
};

} // namespace zizo
