// Desktop Notifications of freedesktop.org on D-Bus, through GIO.
#include "platform/notifications.h"

#include "platform/linux/session_bus.h"

#include <cstring>

namespace zizo {

namespace {

constexpr int limit = 1000; // milliseconds, for each of the two questions

class BusNotifications : public Notifications {
public:
    Result<> show(const std::string& title, const std::string& message, std::stop_token stop) override {
        const Object<GCancellable> cancel(g_cancellable_new());
        const std::stop_callback on_stop(stop, [&] { g_cancellable_cancel(cancel.get()); });
        const auto bus = session_bus(cancel.get());
        if (!bus) return fail("this desktop has no session bus");

        const bool reads_markup = has_markup(bus.get(), cancel.get());
        gchar* const escaped = g_markup_escape_text(message.c_str(), -1);
        const std::string body = reads_markup ? escaped : message;
        g_free(escaped);
        GVariantBuilder hints;
        g_variant_builder_init(&hints, G_VARIANT_TYPE_VARDICT);
        const auto shown = call(bus.get(), "Notify",
                                g_variant_new("(susssasa{sv}i)", "Zizo", 0u, "", title.c_str(), body.c_str(),
                                              nullptr, &hints, -1),
                                cancel.get());
        return shown ? Result<>{} : std::unexpected(shown.error());
    }

private:
    using Answer = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

    static Result<Answer> call(GDBusConnection* bus, const char* method, GVariant* arguments,
                               GCancellable* cancel) {
        GError* error = nullptr;
        GVariant* answer = g_dbus_connection_call_sync(
            bus, "org.freedesktop.Notifications", "/org/freedesktop/Notifications",
            "org.freedesktop.Notifications", method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, limit,
            cancel, &error);
        if (answer) return Answer(answer, &g_variant_unref);
        g_dbus_error_strip_remote_error(error);
        const std::string sentence = error->message;
        g_error_free(error);
        return fail(sentence);
    }

    static bool has_markup(GDBusConnection* bus, GCancellable* cancel) {
        const auto answer = call(bus, "GetCapabilities", nullptr, cancel);
        if (!answer || !g_variant_is_of_type(answer->get(), G_VARIANT_TYPE("(as)"))) return false;
        const gchar** abilities = nullptr;
        g_variant_get(answer->get(), "(^a&s)", &abilities);
        const bool found = g_strv_contains(abilities, "body-markup");
        g_free(abilities);
        return found;
    }
};

} // namespace

std::unique_ptr<Notifications> desktop_notifications() { return std::make_unique<BusNotifications>(); }

} // namespace zizo
