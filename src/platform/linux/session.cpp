// What the login manager tells of the session.
#include "platform/session.h"

#include "platform/linux/session_bus.h"

#include <cstdlib>
#include <string_view>

namespace zizo {

namespace {

std::string_view variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// The login manager's word comes first: under X11, WAYLAND_DISPLAY may be left from an earlier session. A
// compositor that was started from a console has only that.
bool is_wayland() {
    const auto type = variable("XDG_SESSION_TYPE");
    return type == "wayland" || (type != "x11" && !variable("WAYLAND_DISPLAY").empty());
}

bool says_yes(GDBusConnection* bus, const BusObject& whom, const char* method, GVariant* arguments) {
    const auto answer = ask(bus, whom, method, arguments, {500ms, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START});
    const Variant value = answer ? last_value_in(answer->get()) : nullptr;
    return value && g_variant_is_of_type(value.get(), G_VARIANT_TYPE_BOOLEAN) &&
           g_variant_get_boolean(value.get());
}

} // namespace

Result<> reach_other_windows() {
    if (!is_wayland()) return {};
    return fail(
        "This is a Wayland session, where Zizo can't see or use other programs' windows; that takes an "
        "X11 session, which can be chosen on the login screen.",
        FailureKind::refused);
}

// Other desktops' screen savers than Plasma's also call it active when the screen is only dark.
bool is_screen_locked() {
    constexpr BusObject login{"org.freedesktop.login1", "/org/freedesktop/login1/session/auto",
                              "org.freedesktop.DBus.Properties"};
    constexpr BusObject saver{"org.freedesktop.ScreenSaver", "/org/freedesktop/ScreenSaver",
                              "org.freedesktop.ScreenSaver"};
    const Object<GDBusConnection> system(g_bus_get_sync(G_BUS_TYPE_SYSTEM, nullptr, nullptr));
    if (system) g_dbus_connection_set_exit_on_close(system.get(), false);
    if (system && says_yes(system.get(), login, "Get",
                           g_variant_new("(ss)", "org.freedesktop.login1.Session", "LockedHint")))
        return true;
    if (!variable("XDG_CURRENT_DESKTOP").contains("KDE")) return false;
    const auto session = session_bus(nullptr);
    return session && says_yes(session.get(), saver, "GetActive", nullptr);
}

} // namespace zizo
