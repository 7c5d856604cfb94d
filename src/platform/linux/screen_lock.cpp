// Whether the session is locked: logind's LockedHint on the system bus, and Plasma's own word on the
// session's.
#include "platform/linux/session_bus.h"
#include "platform/session.h"

#include <cstdlib>
#include <string_view>

namespace zizo {

namespace {

constexpr int limit = 500; // milliseconds

bool says_yes(GDBusConnection* bus, const char* name, const char* path, const char* interface,
              const char* method, GVariant* arguments) {
    GVariant* const answer =
        g_dbus_connection_call_sync(bus, name, path, interface, method, arguments, nullptr,
                                    G_DBUS_CALL_FLAGS_NO_AUTO_START, limit, nullptr, nullptr);
    if (!answer) return false;
    GVariant* value = g_variant_get_child_value(answer, 0);
    if (g_variant_is_of_type(value, G_VARIANT_TYPE_VARIANT)) {
        GVariant* const inside = g_variant_get_variant(value);
        g_variant_unref(value);
        value = inside;
    }
    const bool yes = g_variant_is_of_type(value, G_VARIANT_TYPE_BOOLEAN) && g_variant_get_boolean(value);
    g_variant_unref(value);
    g_variant_unref(answer);
    return yes;
}

} // namespace

// Other desktops' screen savers also call it active when the screen is only dark.
bool is_screen_locked() {
    const Object<GDBusConnection> system(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr));
    if (system) g_dbus_connection_set_exit_on_close(system.get(), false);
    if (system && says_yes(system.get(), "org.freedesktop.login1", "/org/freedesktop/login1/session/auto",
                           "org.freedesktop.DBus.Properties", "Get",
                           g_variant_new("(ss)", "org.freedesktop.login1.Session", "LockedHint")))
        return true;
    const char* desktop = std::getenv("XDG_CURRENT_DESKTOP");
    if (!desktop || !std::string_view(desktop).contains("KDE")) return false;
    const auto session = session_bus(nullptr);
    return session && says_yes(session.get(), "org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                               "org.freedesktop.ScreenSaver", "GetActive", nullptr);
}

} // namespace zizo
