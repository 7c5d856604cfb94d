// The Trash of freedesktop.org and org.freedesktop.FileManager1 on D-Bus, through GIO.
#include "platform/desktop_files.h"

#include "platform/external_programs.h"
#include "platform/linux/session_bus.h"

namespace zizo {

namespace {

bool ask_file_manager(const char* method, const std::filesystem::path& path, std::stop_token stop) {
    constexpr BusObject manager{"org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                "org.freedesktop.FileManager1"};
    const Object<GCancellable> cancel(g_cancellable_new());
    const std::stop_callback on_stop(stop, [&] { g_cancellable_cancel(cancel.get()); });
    const auto bus = session_bus(cancel.get());
    if (!bus) return false;

    const std::string address = take_text(g_filename_to_uri(path.c_str(), nullptr, nullptr));
    const gchar* const addresses[] = {address.c_str(), nullptr};
    return ask(bus.get(), manager, method, g_variant_new("(^ass)", addresses, ""), {10s, cancel.get()})
        .has_value();
}

} // namespace

Result<> move_to_trash(const std::filesystem::path& path) {
    const Object<GFile> file(g_file_new_for_path(path.c_str()));
    GError* error = nullptr;
    if (g_file_trash(file.get(), nullptr, &error)) return {};
    return failure_of(error);
}

Result<> show_in_file_manager(const std::filesystem::path& path, std::stop_token stop) {
    std::error_code unknown;
    const bool is_folder = std::filesystem::is_directory(path, unknown);
    if (ask_file_manager(is_folder ? "ShowFolders" : "ShowItems", path, stop)) return {};
    if (stop.stop_requested()) return fail("Stopped", FailureKind::stopped);
    return open_externally(is_folder ? path : path.parent_path(), stop);
}

} // namespace zizo
