#pragma once

#include "base/workers.h"
#include "desktop/screen_capture.h"
#include "overlay/glass_regions.h"
#include "platform/folders.h"
#include "platform/global_shortcuts.h"
#include "platform/screen.h"
#include "settings/shortcuts.h"
#include "settings/window_preferences.h"
#include "shell/shell.h"

#include <memory>

namespace zizo {

// Every service of the program, built once and connected, from the ground up: each gets those above it that
// it needs.
struct Services {
    explicit Services(Shell& shell) : shell(shell) {}

    Shell& shell;
    Workers workers;

    std::unique_ptr<Screen> screen = desktop_screen();
    std::unique_ptr<DesktopWindows> windows = desktop_windows();
    std::unique_ptr<GlobalShortcuts> global_shortcuts = desktop_shortcuts();

    WindowPreferences preferences{app_data_dir(), shell, shell};
    Shortcuts shortcuts{*global_shortcuts, shell};

    ScreenCapture capture{*screen, *windows};

    GlassRegions glass{shell};
};

} // namespace zizo
