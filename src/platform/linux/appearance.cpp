// The colour scheme, from the XDG desktop portal's Settings on D-Bus, through GIO.
#include "platform/appearance.h"

#include "platform/linux/session_bus.h"

#include <string_view>

namespace zizo {

namespace {

// GNOME, KDE and the others all answer through the desktop portal.
constexpr char portal[] = "org.freedesktop.portal.Desktop", portal_path[] = "/org/freedesktop/portal/desktop",
               settings[] = "org.freedesktop.portal.Settings", group[] = "org.freedesktop.appearance",
               key[] = "color-scheme";
constexpr int limit = 10'000; // milliseconds: the portal may have to be started first

using Tell = std::function<void(bool dark)>;
using Variant = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

// The number stands last in an answer and in a signal, wrapped once or twice.
bool says_dark(GVariant* message) {
    Variant value(g_variant_ref(message), &g_variant_unref);
    while (g_variant_is_container(value.get()) && g_variant_n_children(value.get()) > 0)
        value.reset(g_variant_get_child_value(value.get(), g_variant_n_children(value.get()) - 1));
    constexpr guint32 prefers_dark = 1;
    return g_variant_is_of_type(value.get(), G_VARIANT_TYPE_UINT32) &&
           g_variant_get_uint32(value.get()) == prefers_dark;
}

void on_change(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* change,
               gpointer tell) {
    if (!g_variant_is_of_type(change, G_VARIANT_TYPE("(ssv)"))) return;
    const char* changed = nullptr;
    g_variant_get_child(change, 1, "&s", &changed);
    if (std::string_view(changed) == key) (*static_cast<const Tell*>(tell))(says_dark(change));
}

} // namespace

void follow_dark_preference(const Tell& tell, std::stop_token stop) {
    const std::unique_ptr<GMainContext, decltype(&g_main_context_unref)> context(g_main_context_new(),
                                                                                 &g_main_context_unref);
    const Object<GCancellable> cancel(g_cancellable_new());
    const std::stop_callback on_stop(stop, [&] {
        g_cancellable_cancel(cancel.get());
        g_main_context_wakeup(context.get());
    });
    const auto bus = session_bus(cancel.get());
    if (!bus) return tell(false);

    g_main_context_push_thread_default(context.get());
    const guint subscription = g_dbus_connection_signal_subscribe(
        bus.get(), portal, settings, "SettingChanged", portal_path, group, G_DBUS_SIGNAL_FLAGS_NONE,
        on_change, const_cast<Tell*>(&tell), nullptr);
    const Variant answer(g_dbus_connection_call_sync(bus.get(), portal, portal_path, settings, "Read",
                                                     g_variant_new("(ss)", group, key), nullptr,
                                                     G_DBUS_CALL_FLAGS_NONE, limit, cancel.get(), nullptr),
                         &g_variant_unref);
    if (!stop.stop_requested()) tell(answer && says_dark(answer.get()));
    while (!stop.stop_requested())
        g_main_context_iteration(context.get(), true);
    g_dbus_connection_signal_unsubscribe(bus.get(), subscription);
    g_main_context_pop_thread_default(context.get());
}

} // namespace zizo
