/*
 * Runs the program's windows, pages and tray on Qt. The constructor opens the windows and starts
 * loading their pages, run() then takes the hooks and stays in the event loop, and
 * close_everything takes it all down in a fixed order. Requests from other threads are mostly
 * copied and posted to queue_, so that windows and pages are touched in the window thread. A
 * page's call enters through call(), goes to the shell's commands or to the program's hook, and
 * its answer returns under the same number. Window states and listeners are read across threads,
 * each behind its own lock.
 */
#pragma once

#include "shell/end_signals.h"
#include "shell/page.h"
#include "shell/page_files.h"
#include "shell/shell.h"
#include "shell/shell_commands.h"
#include "shell/tray.h"
#include "shell/web_window.h"
#include "shell/window.h"
#include "shell/window_queue.h"

#include <QApplication>
#include <atomic>
#include <map>
#include <mutex>
#include <thread>

namespace zizo {

class ProgramShell final : public Shell {
public:
    ProgramShell(int& argument_count, char** arguments, Options options);
    ~ProgramShell() override;

    int run(ShellHooks hooks) override;
    void quit(int exit_code) override;
    void on_window_thread(std::function<void()> work) override;
    void show_web_page(const std::string& url, std::function<void()> closed) override;
    void close_web_page() override;
    void set_dark(bool dark) override;

    bool show_tray(std::string_view icon_png, std::string_view tooltip, std::vector<TrayItem> items,
                   std::function<void(std::string_view id)> chosen, std::function<void()> clicked) override;
    void set_tray_checked(std::string_view id, bool checked) override;

    void emit_json(std::string_view name, std::string payload) override;
    void emit_json_to(std::string_view window, std::string_view name, std::string payload) override;
    void emit_json_and_wait(std::string_view name, std::string payload) override;
    void listen(std::string_view name, std::function<void(std::string_view payload)> listener) override;

    std::optional<OwnWindow> state(std::string_view label) const override;
    double scale_at(Point physical) const override;
    void show(std::string_view label, Activate activate) override;
    void hide(std::string_view label) override;
    void focus(std::string_view label) override;
    void lower(std::string_view label) override;
    void step_back(std::string_view label) override;
    void move(std::string_view label, Point physical) override;
    void resize(std::string_view label, double logical_width, double logical_height) override;
    void set_in_taskbar(std::string_view label, bool in_taskbar) override;
    void set_accepts_focus(std::string_view label, bool accepts) override;
    void set_shape(std::string_view label, std::span<const Panel> panels) override;
    void settle() override;

private:
    // A window and what it shows.
    struct Open {
        // Left alone, the struct would destroy the page before the window; close_everything lets
        // go of the windows first.
        std::unique_ptr<Window> window;
        std::unique_ptr<Page> page;
    };

    // The private methods belong to the window thread, except with_window, which posts, and
    // tell_listeners, which runs wherever the event was emitted.
    void open(const WindowSpec& spec);
    void load_pages();
    void call(const std::string& window, PageChannel::CallNumber number, std::string command,
              std::string arguments);
    void call_shell(const std::string& window, PageChannel::CallNumber number, std::string command,
                    std::string_view arguments);
    void answer(const std::string& window, PageChannel::CallNumber number, bool succeeded,
                std::string_view json);
    void with_window(std::string_view label, std::function<void(Window&)> change);
    void tell_listeners(std::string_view name, std::string_view payload);

    void begin_end(int exit_code);
    void close_everything();

    const Options options_;
    // Empty until run() stores them, though windows can report things before that.
    ShellHooks hooks_;

    // Members are built from the top down, so the application stands before all that needs Qt, and
    // options_ before the members that are made from it.
    std::unique_ptr<QApplication> application_;
    WindowQueue queue_;
    Links links_{queue_};
    std::unique_ptr<EndSignals> end_signals_;
    ShellReach reach_;
    std::unique_ptr<WindowHints> hints_ = window_hints();
    // The profile is given pointers to these two handlers, so they are declared before it and
    // outlive it.
    PageFiles page_files_;
    LocalFiles local_files_;
    std::unique_ptr<QWebEngineProfile> profile_;
    // Without a lock, because it is filled in the constructor and afterwards used in the window
    // thread alone.
    std::map<std::string, Open, std::less<>> open_;
    std::unique_ptr<Tray> tray_;
    std::unique_ptr<WebWindow> web_window_;

    // Guards states_ and screens_ together; mutable, as the const questions state() and scale_at()
    // lock it too.
    mutable std::mutex states_lock_;
    std::map<std::string, OwnWindow, std::less<>> states_;
    std::vector<ScaledScreen> screens_; // as at the last change of a window

    std::mutex listeners_lock_;
    std::multimap<std::string, std::function<void(std::string_view)>, std::less<>> listeners_;

    std::jthread end_; // runs the hook of the same name
    // True from the start, so that a loop which ends without begin_end is not taken for an end
    // that overran.
    std::atomic<bool> ended_ = true;
    std::atomic<bool> ending_ = false; // calls of the pages are refused
    // The first makes later calls of begin_end do nothing; the second is read by run() after the
    // loop.
    bool asked_to_end_ = false, start_again_ = false;
};

} // namespace zizo
