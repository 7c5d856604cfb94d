// Desktop entries through GIO, and xdg-open.
#include "platform/external_programs.h"

#include "base/files.h"
#include "base/process.h"
#include "base/text.h"
#include "platform/folders.h"
#include "platform/linux/opened_programs.h"
#include "platform/linux/session_bus.h"

#include <fmt/format.h>
#include <gio/gdesktopappinfo.h>

#include <algorithm>
#include <unistd.h>

namespace zizo {

namespace {

std::string text_or_nothing(const char* text) { return text ? text : ""; }

std::string untranslated_name(GAppInfo* application) {
    return take_text(g_desktop_app_info_get_string(G_DESKTOP_APP_INFO(application), "Name"));
}

// "org.xfce.mousepad.desktop" is called "mousepad" too, and everything has a name in the user's language and
// one in English.
bool is_called(GAppInfo* application, const std::string& lower_name) {
    const std::string id = fs::path(text_or_nothing(g_app_info_get_id(application))).stem();
    return lower_case(id) == lower_name || lower_case(id.substr(id.rfind('.') + 1)) == lower_name ||
           lower_case(text_or_nothing(g_app_info_get_display_name(application))) == lower_name ||
           lower_case(untranslated_name(application)) == lower_name;
}

// Several entries may start one program: itself and its settings.
bool is_program(GAppInfo* application, const std::string& lower_name) {
    const fs::path program = text_or_nothing(g_app_info_get_executable(application));
    return lower_case(program.filename().string()) == lower_name;
}

bool has_window_class(GAppInfo* application, const std::string& lower_name) {
    const char* written = g_desktop_app_info_get_startup_wm_class(G_DESKTOP_APP_INFO(application));
    return lower_case(text_or_nothing(written)) == lower_name;
}

struct Wanted {
    bool (*fits)(GAppInfo*, const std::string& lower_name);
    std::string name;
};

// In the desktop's menu. What is wanted first goes before the next.
Object<GAppInfo> installed_application(std::initializer_list<Wanted> wanted) {
    Object<GAppInfo> found;
    GList* const all = g_app_info_get_all();
    for (const auto& [fits, name] : wanted) {
        for (GList* each = all; each && !found && !name.empty(); each = each->next) {
            auto* application = static_cast<GAppInfo*>(each->data);
            if (g_app_info_should_show(application) && fits(application, lower_case(name)))
                found.reset(static_cast<GAppInfo*>(g_object_ref(application)));
        }
    }
    g_list_free_full(all, g_object_unref);
    return found;
}

// "notepad" and "browser" find what describes itself so.
Object<GAppInfo> application_described_as(const std::string& words) {
    Object<GAppInfo> found;
    gchar*** const groups = g_desktop_app_info_search(words.c_str()); // the best first
    for (gchar*** group = groups; *group; ++group) {
        for (gchar** id = *group; *id && !found; ++id) {
            Object<GAppInfo> application(G_APP_INFO(g_desktop_app_info_new(*id)));
            if (application && g_app_info_should_show(application.get())) found = std::move(application);
        }
        g_strfreev(*group);
    }
    g_free(groups);
    return found;
}

std::string address_of(const std::string& address_or_path) {
    if (!address_or_path.starts_with('/')) return address_or_path;
    return take_text(g_filename_to_uri(address_or_path.c_str(), nullptr, nullptr));
}

Result<> launch(GDesktopAppInfo* application, std::string address) {
    constexpr auto quiet =
        GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL);
    const auto settle_at = [](gpointer folder) {
        setsid();
        if (folder && chdir(static_cast<const char*>(folder)) != 0) return; // then it starts where we are
    };
    // Its first "Save as" shows the folder that it starts in.
    const std::string home = user_folder(UserFolder::home).value_or("").string();
    const bool has_own_folder = g_desktop_app_info_has_key(application, "Path");
    GList what{address.data(), nullptr, nullptr};
    const Object<GAppLaunchContext> context(g_app_launch_context_new());
    g_app_launch_context_setenv(context.get(), opened_variable, opened_now().c_str());
    GError* error = nullptr;
    g_desktop_app_info_launch_uris_as_manager(
        application, address.empty() ? nullptr : &what, context.get(), quiet, settle_at,
        has_own_folder ? nullptr : gpointer(home.c_str()), nullptr, nullptr, &error);
    return error ? Result<>(failure_of(error)) : Result<>();
}

std::string content_type(const fs::path& path) {
    const Object<GFile> file(g_file_new_for_path(path.c_str()));
    const Object<GFileInfo> info(g_file_query_info(file.get(), G_FILE_ATTRIBUTE_STANDARD_CONTENT_TYPE,
                                                   G_FILE_QUERY_INFO_NONE, nullptr, nullptr));
    return info ? text_or_nothing(g_file_info_get_content_type(info.get())) : "";
}

bool is_a(const std::string& type, const char* wider) { return g_content_type_is_a(type.c_str(), wider); }

// Some desktops run it, others hand it to Python, Java or Wine, which do.
bool is_run(const std::string& type) {
    static constexpr const char* kinds[] = {"application/x-executable",
                                            "application/x-sharedlib", // what most programs are taken for
                                            "application/x-desktop",
                                            "application/x-java",
                                            "application/x-java-archive",
                                            "application/x-java-jnlp-file",
                                            "application/x-ms-dos-executable",
                                            "application/vnd.microsoft.portable-executable",
                                            "application/x-msi",
                                            "application/x-ms-shortcut",
                                            "application/x-bat",
                                            "text/vbscript"};
    // The table of types derives it from scripts in JavaScript.
    if (is_a(type, "application/json")) return false;
    return std::ranges::any_of(kinds, [&](const char* kind) { return is_a(type, kind); });
}

// A link has a name of its own, which may tell another type.
fs::path without_links(const fs::path& path) {
    std::error_code unknown;
    return fs::weakly_canonical(path, unknown);
}

// The file that will be found there. Behind "#" and "?" may stand a place in a page, or more of its name.
std::optional<fs::path> file_at(const std::string& address_or_path) {
    if (address_or_path.starts_with('/')) return address_or_path;
    if (!lower_case(address_or_path).starts_with("file:")) return std::nullopt;
    for (const char* marks : {"", "#", "#?"}) {
        const std::string address = address_or_path.substr(0, address_or_path.find_first_of(marks));
        const Object<GFile> file(g_file_new_for_uri(address.c_str()));
        const fs::path found = take_text(g_file_get_path(file.get()));
        if (is_there(found)) return found;
    }
    return std::nullopt;
}

// An entry of the desktop's menu, which is started from there as well.
Object<GDesktopAppInfo> menu_entry(const fs::path& file) {
    const fs::path folder = without_links(file.parent_path());
    bool is_in_menu = folder == without_links(fs::path(g_get_user_data_dir()) / "applications");
    for (const gchar* const* data = g_get_system_data_dirs(); *data; ++data)
        is_in_menu = is_in_menu || folder == without_links(fs::path(*data) / "applications");
    const bool is_entry = is_in_menu && file.extension() == ".desktop";
    return Object<GDesktopAppInfo>(is_entry ? g_desktop_app_info_new_from_filename(file.c_str()) : nullptr);
}

} // namespace

bool would_run(const fs::path& file) { return is_run(content_type(without_links(file))); }

bool is_only_data(const fs::path& file) {
    static constexpr std::string_view kinds[] = {"image/",
                                                 "audio/",
                                                 "video/",
                                                 "font/",
                                                 "text/csv",
                                                 "text/tab-separated-values",
                                                 "text/html",
                                                 "application/pdf",
                                                 "application/epub+zip",
                                                 "application/rtf",
                                                 "application/msword",
                                                 "application/vnd.ms-excel",
                                                 "application/vnd.ms-powerpoint",
                                                 "application/vnd.oasis.opendocument.",
                                                 "application/vnd.openxmlformats-officedocument.",
                                                 "application/vnd.sqlite3",
                                                 "application/x-zerosize"};
    const std::string type = content_type(without_links(file));
    return std::ranges::any_of(kinds, [&](std::string_view kind) { return type.starts_with(kind); });
}

Result<Opened> open_without_running(const std::string& address_or_path, std::stop_token stop) {
    const auto path = file_at(address_or_path);
    const fs::path file = without_links(path.value_or(""));
    const std::string type = path ? content_type(file) : "";
    if (!path || !is_run(type)) {
        TRY(open_externally(path && *path != file ? file.string() : address_or_path, std::move(stop)));
        return Opened::as_meant;
    }
    if (const auto entry = menu_entry(*path)) {
        TRY(launch(entry.get(), ""));
        return Opened::as_meant;
    }

    const Object<GAppInfo> editor(g_app_info_get_default_for_type("text/plain", false));
    if (!editor || !is_a(type, "text/plain"))
        return fail(
            fmt::format("{} is a program. To run it, start it from its folder.", path->filename().string()));
    TRY(launch(G_DESKTOP_APP_INFO(editor.get()), address_of(file)));
    return Opened::as_text;
}

Result<> open_externally(const std::string& address_or_path, std::stop_token stop) {
    const auto nothing = ChildProcess::Stream::nothing;
    auto opener = ChildProcess::start(
        {.arguments = {"xdg-open", address_or_path}, .environment = {{opened_variable, opened_now()}}},
        {nothing, nothing, nothing});
    if (!opener) return fail("No program can be opened here: xdg-open is not installed.");
    // Where there is no desktop to hand it to, the opener stays as long as the program that it found.
    const auto exit_code = opener->wait(3s, std::move(stop));
    if (exit_code.value_or(0) != 0) return fail("There is no program here that opens " + address_or_path);
    opener->let_go();
    return {};
}

std::string application_name(const std::string& program, const std::string& window_class) {
    const auto found = installed_application(
        {{has_window_class, window_class}, {is_called, window_class}, {is_program, program}});
    return found ? text_or_nothing(g_app_info_get_name(found.get())) : "";
}

Result<> start_application(const std::string& name, const std::string& address_or_path) {
    auto application = installed_application({{is_called, name}, {is_program, name}});
    if (!application) application = application_described_as(name);
    if (!application) return fail("no application of this name is installed");
    const bool opens_files = g_app_info_supports_files(application.get()),
               opens_addresses = g_app_info_supports_uris(application.get());
    if (!address_or_path.empty() && !opens_addresses && !(opens_files && address_or_path.starts_with('/')))
        return fail("this application opens no files or addresses");

    return launch(G_DESKTOP_APP_INFO(application.get()), address_of(address_or_path));
}

} // namespace zizo
