#pragma once

#include <gio/gio.h>

#include <cstdlib>
#include <filesystem>
#include <memory>

namespace zizo {

struct Unreference {
    void operator()(gpointer object) const { g_object_unref(object); }
};
template<class T>
using Object = std::unique_ptr<T, Unreference>;

// Without one the library would try to start a bus of its own.
inline bool has_session_bus() {
    if (const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS"); address && *address) return true;
    const char* run_folder = std::getenv("XDG_RUNTIME_DIR");
    std::error_code ignored;
    return run_folder && std::filesystem::exists(std::filesystem::path(run_folder) / "bus", ignored);
}

// Null when there is none.
inline Object<GDBusConnection> session_bus(GCancellable* cancel) {
    if (!has_session_bus()) return nullptr;
    Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, cancel, nullptr));
    if (bus)
        g_dbus_connection_set_exit_on_close(bus.get(),
                                            false); // else the end of the session's bus would kill us
    return bus;
}

} // namespace zizo
