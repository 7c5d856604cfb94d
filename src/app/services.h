#pragma once

#include "agent/run/registries.h"
#include "agent/safety/guard.h"
#include "agent/state/file_history.h"
#include "backend/backend_client.h"
#include "base/workers.h"
#include "desktop/screen_capture.h"
#include "overlay/glass_regions.h"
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
