// The colour scheme, from the XDG desktop portal's Settings on D-Bus, through GIO.
#include "platform/appearance.h"

#include "platform/linux/session_bus.h"

#include <string_view>

namespace zizo {

namespace {

// GNOME, KDE and the others all answer through the desktop portal.
constexpr BusObject settings{"org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                             "org.freedesktop.portal.Settings"};
constexpr char group[] = "org.freedesktop.appearance", key[] = "color-scheme";

using Tell = std::function<void(bool dark)>;

// Reads both the answer to Read and the change signal. A value of another type counts as not dark,
// as do the portal's 0 for no preference and 2 for light.
bool says_dark(GVariant* message) {
    const Variant value = last_value_in(message);
    constexpr guint32 prefers_dark = 1;
    return g_variant_is_of_type(value.get(), G_VARIANT_TYPE_UINT32) &&
           g_variant_get_uint32(value.get()) == prefers_dark;
}

void on_change(GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* change,
               gpointer tell) {
    // Taking a child as "&s" needs this very shape, so it is checked first. The text is borrowed
    // from change and not freed.
    if (!g_variant_is_of_type(change, G_VARIANT_TYPE("(ssv)"))) return;
    const char* changed = nullptr;
    g_variant_get_child(change, 1, "&s", &changed);
    // The subscription already filters by group, so only the key is left to compare.
    if (std::string_view(changed) == key) (*static_cast<const Tell*>(tell))(says_dark(change));
}

} // namespace

void follow_dark_preference(const Tell& tell, std::stop_token stop) {
    const std::unique_ptr<GMainContext, decltype(&g_main_context_unref)> context(g_main_context_new(),
                                                                                 &g_main_context_unref);
    const Object<GCancellable> cancel(g_cancellable_new());
    // Declared after cancel and context, so it is destroyed before them. The wakeup ends an
    // iteration that blocks with nothing to deliver.
    const std::stop_callback on_stop(stop, [&] {
        g_cancellable_cancel(cancel.get());
        g_main_context_wakeup(context.get());
    });
    const auto bus = session_bus(cancel.get());
    if (!bus) return tell(false);

    // Signals arrive in the context that is the thread's default when subscribing, so tell runs on
    // this thread only. A change made while Read is under way is not lost: it waits for the loop
    // below.
    g_main_context_push_thread_default(context.get());
    const guint subscription = g_dbus_connection_signal_subscribe(
        bus.get(), settings.program, settings.interface, "SettingChanged", settings.path, group,
        G_DBUS_SIGNAL_FLAGS_NONE, on_change, const_cast<Tell*>(&tell), nullptr);
    const auto answer =
        ask(bus.get(), settings, "Read", g_variant_new("(ss)", group, key), {10s, cancel.get()});
    if (!stop.stop_requested()) tell(answer && says_dark(answer->get()));
    while (!stop.stop_requested())
        g_main_context_iteration(context.get(), true);
    // on_change holds the address of tell, so the subscription has to end before this returns.
    g_dbus_connection_signal_unsubscribe(bus.get(), subscription);
    g_main_context_pop_thread_default(context.get());
}

} // namespace zizo
