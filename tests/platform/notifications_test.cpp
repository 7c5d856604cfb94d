#include "platform/notifications.h"

#include <gio/gio.h>
#include <gtest/gtest.h>

#include <optional>
#include <thread>

namespace zizo {
namespace {

// A session with a desktop that keeps the notes it gets.
class PretendedDesktop {
public:
    explicit PretendedDesktop(const char* ability) : ability_(ability) {
        g_test_dbus_up(session_);
        bus_ = g_dbus_connection_new_for_address_sync(
            g_test_dbus_get_bus_address(session_),
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr);
        g_main_context_push_thread_default(context_);
        static constexpr const char* methods =
            "<node><interface name='org.freedesktop.Notifications'>"
            "<method name='GetCapabilities'><arg type='as' direction='out'/></method>"
            "<method name='Notify'><arg type='s'/><arg type='u'/><arg type='s'/><arg type='s'/><arg "
            "type='s'/>"
            "<arg type='as'/><arg type='a{sv}'/><arg type='i'/><arg type='u' direction='out'/></method>"
            "</interface></node>";
        GDBusNodeInfo* description = g_dbus_node_info_new_for_xml(methods, nullptr);
        static const GDBusInterfaceVTable answers = {answer, nullptr, nullptr, {}};
        g_dbus_connection_register_object(bus_, "/org/freedesktop/Notifications", description->interfaces[0],
                                          &answers, this, nullptr, nullptr);
        g_dbus_node_info_unref(description);
        g_main_context_pop_thread_default(context_);
        g_variant_unref(g_dbus_connection_call_sync(
            bus_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", "org.freedesktop.Notifications", 0u), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
            nullptr, nullptr));
        serving_ = std::thread([this] { g_main_loop_run(loop_); });
    }
    ~PretendedDesktop() {
        g_main_loop_quit(loop_);
        serving_.join();
        g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_object_unref(bus_);
        g_main_loop_unref(loop_);
        g_main_context_unref(context_);
        g_test_dbus_down(session_);
        g_object_unref(session_);
    }

    std::string title, message; // of the last note

private:
    static void answer(GDBusConnection*, const char*, const char*, const char*, const char* method,
                       GVariant* arguments, GDBusMethodInvocation* call, gpointer user) {
        auto& desktop = *static_cast<PretendedDesktop*>(user);
        if (std::string_view(method) == "GetCapabilities") {
            const char* abilities[] = {desktop.ability_, nullptr};
            return g_dbus_method_invocation_return_value(call, g_variant_new("(^as)", abilities));
        }
        const char *title, *message;
        g_variant_get_child(arguments, 3, "&s", &title);
        g_variant_get_child(arguments, 4, "&s", &message);
        desktop.title = title;
        desktop.message = message;
        g_dbus_method_invocation_return_value(call, g_variant_new("(u)", 1u));
    }

    const char* ability_;
    GTestDBus* session_ = g_test_dbus_new(G_TEST_DBUS_NONE);
    GMainContext* context_ = g_main_context_new();
    GMainLoop* loop_ = g_main_loop_new(context_, false);
    GDBusConnection* bus_ = nullptr;
    std::thread serving_;
};

TEST(Notifications, ReachTheDesktopAsTheyWereWritten) {
    {
        PretendedDesktop desktop("body");
        EXPECT_TRUE(desktop_notifications()->show("Zizo", "a < b & c"));
        EXPECT_EQ(desktop.title, "Zizo");
        EXPECT_EQ(desktop.message, "a < b & c");
    }
    PretendedDesktop desktop("body-markup");
    EXPECT_TRUE(desktop_notifications()->show("Zizo", "a < b & c"));
    EXPECT_EQ(desktop.message, "a &lt; b &amp; c");
}

TEST(Notifications, SayThatNobodyShowsThem) {
    GTestDBus* session = g_test_dbus_new(G_TEST_DBUS_NONE);
    g_test_dbus_up(session);
    EXPECT_FALSE(desktop_notifications()->show("Zizo", "done"));
    g_test_dbus_down(session);
    g_object_unref(session);
}

} // namespace
} // namespace zizo
