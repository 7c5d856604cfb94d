// Desktop Notifications of freedesktop.org on D-Bus, through GIO.
#include "platform/notifications.h"

#include "platform/linux/session_bus.h"

namespace zizo {

namespace {

constexpr BusObject shower{"org.freedesktop.Notifications", "/org/freedesktop/Notifications",
                           "org.freedesktop.Notifications"};
constexpr Milliseconds limit = 1s; // for each of the two questions

class BusNotifications : public Notifications {
public:
    Result<> show(const std::string& title, const std::string& message, std::stop_token stop) override {
        const Object<GCancellable> cancel(g_cancellable_new());
        const std::stop_callback on_stop(stop, [&] { g_cancellable_cancel(cancel.get()); });
        const auto bus = session_bus(cancel.get());
        if (!bus) return fail("this desktop has no session bus");

        const bool reads_markup = has_markup(bus.get(), cancel.get());
        const std::string body =
            reads_markup ? take_text(g_markup_escape_text(message.c_str(), -1)) : message;
        GVariant* const note = g_variant_new("(susssasa{sv}i)", "Zizo", 0u, "", title.c_str(), body.c_str(),
                                             nullptr, nullptr, -1);
        TRY(ask(bus.get(), shower, "Notify", note, {limit, cancel.get()}));
        return {};
    }

private:
    static bool has_markup(GDBusConnection* bus, GCancellable* cancel) {
        const auto answer = ask(bus, shower, "GetCapabilities", nullptr, {limit, cancel});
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
