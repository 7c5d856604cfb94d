/*
 * Fulfils the shell's interface for code that needs one but shows nothing: orders to windows are
 * dropped, questions get fixed answers, and work meant for the window thread is done on the spot.
 */
#pragma once

#include "shell/shell.h"

namespace zizo {

// A shell without windows and pages, for what needs the services alone.
class QuietShell : public Shell {
public:
    void emit_json(std::string_view, std::string) override {}
    void emit_json_to(std::string_view, std::string_view, std::string) override {}
    void emit_json_and_wait(std::string_view, std::string) override {}
    void listen(std::string_view, std::function<void(std::string_view)>) override {}

    // No window exists, whatever the name.
    std::optional<OwnWindow> state(std::string_view) const override { return std::nullopt; }
    double scale_at(Point) const override { return 1; }
    void show(std::string_view, Activate) override {}
    void hide(std::string_view) override {}
    void focus(std::string_view) override {}
    void lower(std::string_view) override {}
    void step_back(std::string_view) override {}
    void move(std::string_view, Point) override {}
    void resize(std::string_view, double, double) override {}
    void set_in_taskbar(std::string_view, bool) override {}
    void set_accepts_focus(std::string_view, bool) override {}
    void set_shape(std::string_view, std::span<const Panel>) override {}
    void settle() override {}

    // Returns at once and calls none of the hooks.
    int run(ShellHooks) override { return 0; }
    void quit(int) override {}
    // Runs the work on the caller's thread before returning. A caller must therefore not hold a
    // lock that the work takes.
    void on_window_thread(std::function<void()> work) override { work(); }
    void show_web_page(const std::string&, std::function<void()>) override {}
    void close_web_page() override {}
    void set_dark(bool) override {}
    bool show_tray(std::string_view, std::string_view, std::vector<TrayItem>,
                   std::function<void(std::string_view)>, std::function<void()>) override {
        // Tells the caller that there is no tray. The two callbacks are dropped, so no choice from
        // a menu ever arrives.
        return false;
    }
    void set_tray_checked(std::string_view, bool) override {}
};

} // namespace zizo
