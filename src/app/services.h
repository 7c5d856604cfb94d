#pragma once

#include "agent/run/registries.h"
#include "agent/safety/guard.h"
#include "agent/state/file_history.h"
#include "backend/backend_client.h"
#include "backend/google_sign_in.h"
#include "backend/session.h"
#include "backend/usage_events.h"
#include "base/workers.h"
#include "chat/open_conversation.h"
#include "desktop/screen_capture.h"
#include "overlay/glass_regions.h"
#include "platform/external_programs.h"
#include "platform/folders.h"
#include "platform/global_shortcuts.h"
#include "platform/notifications.h"
#include "platform/screen.h"
#include "settings/shortcuts.h"
#include "settings/window_preferences.h"
#include "shell/shell.h"

#include <memory>

namespace zizo {

// Every service of the program, built once and connected, from the ground up: each gets those above it that
// it needs.
struct Services {
    explicit Services(Shell& shell);
    ~Services() { workers.finish(2s); } // nothing may use them any more

    Shell& shell;
    Workers workers;

    HttpClient http;
    std::unique_ptr<Secrets> secrets = user_secrets();
    BackendClient backend{http, *secrets, ZIZO_BACKEND_URL, app_data_dir()};

    std::unique_ptr<Screen> screen = desktop_screen();
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<GlobalShortcuts> global_shortcuts = desktop_shortcuts();
    std::unique_ptr<Notifications> notifications = desktop_notifications();

    WindowPreferences preferences{app_data_dir(), shell, shell};
    Shortcuts shortcuts{*global_shortcuts, shell};

    OpenConversation open_conversation;
    Session session{backend, [this] { open_conversation.new_conversation(); }};
    GoogleSignIn google_sign_in{session,
                                {.sign_in_page = ZIZO_SIGN_IN_URL,
                                 .client_id = ZIZO_SIGN_IN_CLIENT,
                                 .open_in_browser = open_externally}};
    UsageEvents usage_events{backend, preferences, workers, ZIZO_VERSION, app_data_dir()};

    ScreenCapture capture{*screen, *windows};

    RunRegistries runs;
    GuardSettings guard_settings{app_data_dir()};
    Confirmations confirmations{shell};
    Guard guard{guard_settings, confirmations, shell};
    FileHistory file_history{app_data_dir().value_or(temporary_folder() / "vedid-av") / "undo"};
    ToolSet tools;

    GlassRegions glass{shell};
};

} // namespace zizo
