#pragma once

#include "base/result.h"
#include "platform/events.h"
#include "platform/own_windows.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// One row of the window table. A window is there from the start, and hidden until the program shows it.
struct WindowSpec {
    std::string label, page, title;
    double width = 0, height = 0; // logical, as the limits
    // They bind the user, not the program.
    std::optional<std::pair<double, double>> minimum{}, maximum{};
    bool seen_first = false; // its page is loaded before the others
    bool floats = false;     // beside the pointer or over another program, and on every workspace
    bool stays_on_top = true;
    bool centred = false, transparent = false, shadow = false;
    bool resizable = false, maximizable = false, minimizable = false, in_taskbar = false;
};

// A page's call. The answer comes exactly once, from any thread: JSON text of the value, or of the sentence.
struct Invocation {
    std::string window, command, arguments; // arguments: JSON text
    std::move_only_function<void(bool succeeded, std::string json)> answer;
};

struct TrayItem {
    std::string id, text; // no text: a separator
    std::optional<bool> checked;
};

// What the program does when something happens in the shell. All but `end` are called in the window thread.
struct ShellHooks {
    std::function<void(Invocation)> invoke; // every command but the shell's own "plugin:..." ones
    std::function<Result<>()> set_up;       // once, after the windows exist
    // The desktop or the page asks to close it: it has just been hidden.
    std::function<void(std::string_view window)> closing;
    std::function<void(std::string_view window)> focused;
    // The user moved it: the physical place of its corner.
    std::function<void(std::string_view window, Point place)> moved;
    // It has come to a monitor with another scale, where a shape in physical pixels fits no more.
    std::function<void(std::string_view window)> rescaled;
    // On a thread of its own: ends everything that is ours, before the limit stops.
    std::function<void(std::stop_token limit)> end;
    std::function<void()> start_again; // last of all, when a page asked for it
};

// Qt's side of the program: windows, pages, tray, dialogs. Built and run in the main thread, which
// it never lets wait; everything else may be called from any thread.
class Shell : public Events, public OwnWindows {
public:
    struct Options {
        std::string version;
        std::vector<WindowSpec> windows;
        // A file of the pages: "/index.html".
        std::function<std::optional<std::string_view>(std::string_view path)> asset;
        std::filesystem::path data_folder; // of the web engine
        std::string_view icon_png{};       // of the windows, where the desktop lists them
    };
    static std::unique_ptr<Shell> create(int& argument_count, char** arguments, Options options);

    virtual int run(ShellHooks hooks) = 0; // until quit()
    virtual void quit(int exit_code) = 0;
    virtual void on_window_thread(std::function<void()> work) = 0;

    // For when the user has no browser. There is one such window, over the one that is in use. The program
    // closes it when it has served; `closed` tells that the user did.
    virtual void show_web_page(const std::string& url, std::function<void()> closed) = 0;
    virtual void close_web_page() = 0;
    virtual void set_dark(bool dark) = 0; // what Qt draws itself: file dialogs and menus

    // False when the desktop has no place for one now. It appears when there is one.
    virtual bool show_tray(std::string_view icon_png, std::string_view tooltip, std::vector<TrayItem> items,
                           std::function<void(std::string_view id)> chosen,
                           std::function<void()> clicked) = 0;
    virtual void set_tray_checked(std::string_view id, bool checked) = 0;
};

} // namespace zizo
