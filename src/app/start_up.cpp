#include "app/start_up.h"

#include "agent/shell.h"
#include "app/pages.h"
#include "base/log.h"
#include "base/login_environment.h"
#include "base/process.h"
#include "base/text.h"
#include "base/unfinished_file.h"
#include "link/bridge_server.h"
#include "platform/appearance.h"
#include "platform/session.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

namespace zizo {

namespace {

// The version that ran last. What the desktop keeps of an older one can be renewed once when it changes.
void remember_version() {
    const auto folder = app_data_dir();
    if (!folder) return;
    const fs::path marker = *folder / "icons_refreshed";
    const auto known = read_file(marker);
    if (known && trim(*known) == ZIZO_VERSION) return;
    if (const auto written = replace_file(marker, ZIZO_VERSION, Access::only_the_owner); !written)
        log("start", marker.string() + ": " + written.error().sentence);
}

// Once: whoever tries what can't work here is told again.
void tell_of_wayland(Notifications& notifications, std::stop_token stop) {
    const auto reached = reach_other_windows();
    const auto folder = app_data_dir();
    if (reached || !folder || is_there(*folder / "told_of_wayland")) return;
    if (notifications.show("Zuze Vuvurar", reached.error().sentence + " All else works.", std::move(stop)))
        (void)create_file(*folder / "told_of_wayland");
}

// Keys and the tray's items wait for nothing, and have only the main window to say why they can't.
template<class Work>
std::function<void()> handed_on(Services& services, Work work) {
    return [&services, work] {
        services.workers.run([&shell = services.shell, work](std::stop_token stop) {
            const auto done = work(std::move(stop));
            if (done) return;
            shell.show("main", OwnWindows::Activate::no);
            shell.emit_to("main", "notice", done.error().sentence);
        });
    };
}

// During a call the Pilot bar answers, and the user's program keeps the keyboard. False: there is no call.
bool assist_in_call(Services& services, std::string_view action) {
    return services.meetings.meeting_is_live() && services.workers.run([&, action](std::stop_token) {
        services.pilot_bar.copilot_show_at_cursor();
        services.shell.emit_to("copilot", "copilot-assist", std::string(action));
    });
}

// What the user can do from anywhere, by the id of its shortcut.
std::map<std::string_view, std::function<void()>> shortcut_actions(Services& services) {
    Shell& shell = services.shell;
    const auto analyze_screen = [&] {
        if (assist_in_call(services, "screen")) return;
        shell.emit("capture-analyze", nullptr);
        shell.bring_up("main");
    };
    const auto suggest = [&] {
        if (assist_in_call(services, "suggest")) return;
        shell.show("main", OwnWindows::Activate::no);
        shell.emit("meeting-hotkey", nullptr);
    };
    const auto toggle_pilot = [&](std::stop_token) { services.pilot_bar.copilot_toggle(); };
    return {
        {"ask", handed_on(services, [&](auto stop) { return services.lens.ask_at_cursor(stop); })},
        {"lens", handed_on(services, [&](auto) { return services.lens.flip_ai_active(); })},
        {"capture", analyze_screen},
        {"suggest", suggest},
        {"pilot", [&services, toggle_pilot] { services.workers.run(toggle_pilot); }},
        {"quill", [&] { services.quill.quill_shortcut_pressed(services.users_desktop.write_for_user()); }},
    };
}

// What would stop a run or a call, end a program in a terminal or lose an unsaved text, the main window asks
// about first.
void quit_unless_at_work(Services& services) {
    const bool loses_text = services.has_unsaved_text;
    services.workers.run([&services, loses_text](std::stop_token) {
        const auto is_busy = [](const auto& terminal) { return terminal.second; };
        if (!loses_text && !services.meetings.is_at_work() && services.runs.agent_active_runs().empty() &&
            std::ranges::none_of(services.terminals.pty_busy({}), is_busy))
            return services.shell.quit(0);
        services.shell.bring_up("main");
        services.shell.emit_to("main", "quit-requested", nullptr);
    });
}

struct TrayEntry {
    TrayItem item;
    std::function<void()> chosen;
};

void show_tray(Services& services) {
    Shell& shell = services.shell;
    WindowPreferences& preferences = services.preferences;
    const auto toggle_taskbar = [&](std::stop_token) {
        (void)preferences.change_window_prefs(
            [](WindowPrefs& prefs) { prefs.hide_from_taskbar = !prefs.hide_from_taskbar; });
    };
    const auto actions = shortcut_actions(services);
    const auto with_keys = [&](std::string id, std::string_view text, std::string_view shortcut) {
        const std::string keys = shortcut_display(shortcut_combo(shortcut));
        return TrayEntry{{std::move(id), fmt::format("{} ({})", text, keys), {}}, actions.at(shortcut)};
    };
    const TrayItem separator;
    const std::vector<TrayEntry> entries = {
        {{"show", "Open Zuze Vuvurar", {}}, [&] { shell.bring_up("main"); }},
        with_keys("ask", "Ask Zizo at cursor…", "ask"),
        with_keys("toggle", "Toggle Zizo Lens", "lens"),
        with_keys("copilot", "Zizo Pilot bar", "pilot"),
        {separator, {}},
        {{"taskbar", "Show in Taskbar", !preferences.load_window_prefs().hide_from_taskbar},
         [&, toggle_taskbar] { services.workers.run(toggle_taskbar); }},
        {separator, {}},
        {{"quit", "Quit Zuze Vuvurar", {}}, [&] { quit_unless_at_work(services); }},
    };

    std::vector<TrayItem> items;
    for (const TrayEntry& entry : entries)
        items.push_back(entry.item);
    const auto choose = [entries](std::string_view id) {
        const auto chosen =
            std::ranges::find(entries, id, [](const TrayEntry& entry) { return entry.item.id; });
        if (chosen != entries.end() && chosen->chosen) chosen->chosen();
    };
    const std::string_view icon = asset_lookup("/brand/zizo-app.png").value_or("");
    if (!shell.show_tray(icon, "Zuze Vuvurar", items, choose, [&] { shell.bring_up("main"); }))
        log("start", "this desktop has no place for a tray icon yet; starting the program again brings its "
                     "window back");
    shell.listen("window-prefs", [&](std::string_view payload) {
        if (const auto prefs = read_json<WindowPrefs>(payload))
            shell.set_tray_checked("taskbar", !prefs->hide_from_taskbar);
    });
}

// ZIZO_BRIDGE_PORT and ZIZO_AGENT_API_PORT name another port than the usual ones; 0 is any.
std::vector<std::uint16_t> ports(const char* variable, std::span<const std::uint16_t> usual) {
    const char* named = std::getenv(variable);
    if (const auto port = read_json<std::uint16_t>(named ? named : "")) return {*port};
    return {usual.begin(), usual.end()};
}

void serve_peers(Services& services) {
    services.workers.run([&](std::stop_token stop) {
        // Else his own browser would count as a stranger's that was there before him.
        if (services.backend.has_account())
            services.bridge.user_changes(services.backend.present_user().user_id());
        bridge_listen(services.bridge, ports("ZIZO_BRIDGE_PORT", bridge_ports), std::move(stop));
    });
    services.workers.run([&](std::stop_token stop) {
        services.agent_api.agent_api_listen(ports("ZIZO_AGENT_API_PORT", agent_api_ports), std::move(stop));
    });
}

Result<> set_up(Services& services) {
    show_tray(services);
    services.preferences.apply_window_prefs();
    const bool in_background = services.preferences.load_window_prefs().start_in_background;
    if (!in_background) services.shell.bring_up("main");
    services.lens.start_lens_follow_thread();
    services.usage_events.analytics_queue_event("app_open", {{"start_in_background", in_background}});
    services.workers.run([&](std::stop_token) {
        for (const auto& [id, pressed] : shortcut_actions(services))
            services.shortcuts.set_up(id, pressed);
        remember_version();
        finish_interrupted_writes();
        if (const auto folder = app_data_dir())
            remove_unfinished_files(*folder); // which that may have needed
    });
    serve_peers(services);
    services.workers.run([](std::stop_token) { end_abandoned_commands(); });
    services.workers.run([&](std::stop_token) { services.history.go_on(); });
    services.workers.run([&](std::stop_token stop) { tell_of_wayland(*services.notifications, stop); });
    services.workers.run([&](std::stop_token stop) { services.application_window.keep_remembering(stop); });
    services.workers.run([&](std::stop_token stop) { services.window_order.keep(stop); });
    // The web engine doesn't know what the desktop prefers.
    services.workers.run([&](std::stop_token stop) {
        follow_dark_preference([&](bool dark) { services.shell.emit("desktop-dark", dark); }, stop);
    });
    // The shell may take seconds to tell it, and the agent's first command should not wait for that.
    services.workers.run([](std::stop_token stop) { login_environment(stop); });
    return {};
}

} // namespace

ShellHooks program_hooks(Services& services, const CommandTable& table, SingleInstance& instance) {
    instance.on_second_start([&] { services.shell.bring_up("main"); });

    ShellHooks hooks;
    hooks.invoke = [&](Invocation invocation) { table.invoke(std::move(invocation)); };
    hooks.set_up = [&] { return set_up(services); };
    hooks.focused = [&](std::string_view window) { services.glass.apply_window_overlay_state(window); };
    hooks.rescaled = hooks.focused;
    hooks.moved = [&](std::string_view window, Point place) {
        if (window == "shield") services.preferences.banner_dragged(place);
        if (window == "overlay") services.lens.dragged();
    };
    hooks.closing = [&](std::string_view window) {
        if (window == "overlay") services.lens.closed_by_desktop();
        if (window == "copilot")
            services.workers.run([&](std::stop_token) { services.pilot_bar.copilot_hide_window(); });
    };
    hooks.end = [&](std::stop_token) {
        instance.step_down();
        {
            const std::jthread ending_jobs([&] { services.jobs.stop_all(); });
            services.mcp_servers.mcp_registry_clear();
        }
        // Returns when nothing uses the services any more. The shell doesn't wait for longer than it can.
        while (!services.workers.finish(1s))
            continue;
    };
    return hooks;
}

} // namespace zizo
