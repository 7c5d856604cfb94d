/*
 * Holds the fixed list of window shell commands that pages may use and answers whether a given
 * name is on it. The list is written as a table of parts with their commands, which is easy to
 * read and extend. On first use it is flattened into a sorted set of full names, and each later
 * question is one lookup in that set. Nothing changes after that, so the references handed out
 * stay valid until the program's statics are destroyed.
 */
#include "shell/granted_commands.h"

#include <fmt/format.h>

#include <vector>

namespace zizo {

namespace {

// Views are enough because the table is filled from string literals, which live as long as the
// program; text built at run time must not be put here.
struct Part {
    std::string_view name;
    std::vector<std::string_view> commands;
};

// To grant another command, add it under its part; a name that is absent here is refused. The
// order of parts and commands has no effect, and a repeated name collapses in the set.
const std::vector<Part>& granted() {
    static const std::vector<Part> parts = {
        {"app",
         {"bundle_type", "identifier", "name", "register_listener", "remove_listener", "shell_version",
          "supports_multiple_windows", "version"}},
        {"dialog", {"open", "save"}},
        {"event", {"emit", "emit_to", "listen", "unlisten"}},
        {"global-shortcut", {"is_registered", "register", "unregister"}},
        {"image", {"from_bytes", "from_path", "new", "rgba", "size"}},
        {"menu",
         {"append",
          "create_default",
          "get",
          "insert",
          "is_checked",
          "is_enabled",
          "items",
          "new",
          "popup",
          "prepend",
          "remove",
          "remove_at",
          "set_accelerator",
          "set_as_app_menu",
          "set_as_help_menu_for_nsapp",
          "set_as_window_menu",
          "set_as_windows_menu_for_nsapp",
          "set_checked",
          "set_enabled",
          "set_icon",
          "set_text",
          "text"}},
        {"notification",
         {"batch", "cancel", "check_permissions", "create_channel", "delete_channel", "get_active",
          "get_pending", "is_permission_granted", "list_channels", "notify", "permission_state",
          "register_action_types", "register_listener", "remove_active", "request_permission", "show"}},
        {"opener", {"open_url", "reveal_item_in_dir"}},
        {"path",
         {"basename", "dirname", "extname", "is_absolute", "join", "normalize", "resolve",
          "resolve_directory"}},
        {"process", {"restart"}},
        {"resources", {"close"}},
        {"tray",
         {"get_by_id", "new", "remove_by_id", "set_icon", "set_icon_as_template", "set_icon_with_as_template",
          "set_menu", "set_show_menu_on_left_click", "set_temp_dir_path", "set_title", "set_tooltip",
          "set_visible"}},
        {"updater", {"check", "download", "download_and_install", "install"}},
        {"webview",
         {"get_all_webviews", "internal_toggle_devtools", "set_webview_zoom", "webview_position",
          "webview_size"}},
        {"window",
         {"activity_name",
          "available_monitors",
          "center",
          "close",
          "current_monitor",
          "cursor_position",
          "destroy",
          "get_all_windows",
          "hide",
          "inner_position",
          "inner_size",
          "internal_toggle_maximize",
          "is_always_on_top",
          "is_closable",
          "is_decorated",
          "is_enabled",
          "is_focused",
          "is_fullscreen",
          "is_maximizable",
          "is_maximized",
          "is_minimizable",
          "is_minimized",
          "is_resizable",
          "is_visible",
          "maximize",
          "minimize",
          "monitor_from_point",
          "outer_position",
          "outer_size",
          "primary_monitor",
          "scale_factor",
          "scene_identifier",
          "set_always_on_top",
          "set_focus",
          "set_position",
          "set_size",
          "show",
          "start_dragging",
          "start_resize_dragging",
          "theme",
          "title",
          "toggle_maximize",
          "unmaximize"}},
    };
    return parts;
}

} // namespace

// Part "window" with command "hide" becomes "plugin:window|hide". The lambda runs once, at the
// first call, and C++ makes other threads wait until the set is complete. The transparent
// comparison std::less<> lets a string_view be looked up without building a string.
const std::set<std::string, std::less<>>& granted_commands() {
    static const auto names = [] {
        std::set<std::string, std::less<>> all;
        for (const Part& part : granted())
            for (const std::string_view command : part.commands)
                all.insert(fmt::format("plugin:{}|{}", part.name, command));
        return all;
    }();
    return names;
}

// The whole name must match exactly, case included: "plugin:dialog|save" is granted, while "save"
// alone and "plugin:dialog|Save" are not.
bool is_granted(std::string_view shell_command) { return granted_commands().contains(shell_command); }

} // namespace zizo
