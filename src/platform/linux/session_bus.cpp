#include "platform/linux/session_bus.h"

#include <cstdlib>
#include <filesystem>

namespace zizo {

std::string take_text(gchar* text) {
    const std::string copy = text ? text : "";
    g_free(text);
    return copy;
}

std::unexpected<Failure> failure_of(GError* error) {
    g_dbus_error_strip_remote_error(error);
    const std::string sentence = error->message;
    g_error_free(error);
    return fail(sentence);
}

std::string session_bus_address() {
    if (const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS"); address && *address) return address;
    const char* run_folder = std::getenv("XDG_RUNTIME_DIR");
    const std::string socket = run_folder ? std::string(run_folder) + "/bus" : "";
    std::error_code ignored;
    return std::filesystem::exists(socket, ignored) ? "unix:path=" + socket : "";
}

Object<GDBusConnection> session_bus(GCancellable* cancel) {
    if (session_bus_address().empty()) return nullptr;
    Object<GDBusConnection> bus(g_bus_get_sync(G_BUS_TYPE_SESSION, cancel, nullptr));
    // Else the end of the session's bus would kill us.
    if (bus) g_dbus_connection_set_exit_on_close(bus.get(), false);
    return bus;
}

Result<Variant> ask(GDBusConnection* bus, const BusObject& whom, const char* method, GVariant* arguments,
                    const BusPatience& patience) {
    GError* error = nullptr;
    Variant answer(g_dbus_connection_call_sync(bus, whom.program, whom.path, whom.interface, method,
                                               arguments, nullptr, patience.flags,
                                               int(patience.limit.count()), patience.cancel, &error));
    if (!answer) return failure_of(error);
    return answer;
}

Variant last_value_in(GVariant* answer) {
    Variant value(g_variant_ref(answer));
    while (g_variant_is_container(value.get()) && g_variant_n_children(value.get()) > 0)
        value.reset(g_variant_get_child_value(value.get(), g_variant_n_children(value.get()) - 1));
    return value;
}

} // namespace zizo
