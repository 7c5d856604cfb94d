/*
 * Starts a message bus, puts one object with one interface on it and answers the calls to it from
 * a thread of its own. The constructor goes from the bus to the connection, the object, the name
 * and last the thread. The destructor goes back the same way and then restores the address that
 * was in the environment before. Signals are sent straight from the thread that calls announce().
 */
#pragma once

#include <gio/gio.h>

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

namespace zizo {

// A session bus of the test's own, with one service of the desktop on it. As long as it is there it is the
// session bus, for us and for the programs that the test starts. A virtual desktop has to come after it.
class BusService {
public:
    using Answer = std::function<GVariant*(std::string_view method, GVariant* arguments)>;

    // `interface` as the bus describes one, in XML.
    BusService(const char* name, const char* path, const std::string& interface, Answer answer)
        : path_(path), answer_(std::move(answer)) {
        // Puts the address of the new bus into the environment. The old one is already in
        // bus_before_, which is initialized before this body runs.
        g_test_dbus_up(session_);
        bus_ = g_dbus_connection_new_for_address_sync(
            g_test_dbus_get_bus_address(session_),
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, nullptr, nullptr);
        description_ = g_dbus_node_info_new_for_xml(("<node>" + interface + "</node>").c_str(), nullptr);
        static const GDBusInterfaceVTable answers = {on_call, nullptr, nullptr, {}};
        // GDBus delivers the calls for an object in the context that is the thread's default when
        // it is registered. It is pushed just for that, and serving_ then runs it.
        g_main_context_push_thread_default(context_);
        g_dbus_connection_register_object(bus_, path, description_->interfaces[0], &answers, this, nullptr,
                                          nullptr);
        g_main_context_pop_thread_default(context_);
        // Asked for after the object is registered, so that nobody finds the name without the
        // object. The call waits for the bus, so programs started after the constructor find the
        // service. Calls that come before the thread runs wait in the context.
        g_variant_unref(g_dbus_connection_call_sync(
            bus_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
            g_variant_new("(su)", name, 0u), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        serving_ = std::thread([this] {
            while (!ending_)
                g_main_context_iteration(context_, true);
        });
    }

    ~BusService() {
        ending_ = true;
        // The thread may be blocked in an iteration, so the flag alone would not be seen. It is
        // set first, so that the woken loop finds it. After the join no answer can be running, and
        // the connection can go.
        g_main_context_wakeup(context_);
        serving_.join();
        g_dbus_connection_close_sync(bus_, nullptr, nullptr);
        g_object_unref(bus_);
        g_dbus_node_info_unref(description_);
        g_main_context_unref(context_);
        g_test_dbus_down(session_);
        g_object_unref(session_);
        // g_test_dbus_down has unset the variable, so with nothing to restore it stays unset.
        if (!bus_before_.empty()) setenv(bus_variable, bus_before_.c_str(), 1);
    }

    // No receiver is named, so everyone on the bus who listens for the signal gets it. A floating
    // `arguments` is taken over.
    void announce(const char* signal, GVariant* arguments) {
        g_dbus_connection_emit_signal(bus_, nullptr, path_, description_->interfaces[0]->name, signal,
                                      arguments, nullptr);
    }

private:
    static void on_call(GDBusConnection*, const char*, const char*, const char*, const char* method,
                        GVariant* arguments, GDBusMethodInvocation* call, gpointer service) {
        // The answer is worked out on the serving thread, so what it shares with the test needs
        // protection. It has to be a tuple, or null for a method that returns nothing.
        g_dbus_method_invocation_return_value(call,
                                              static_cast<BusService*>(service)->answer_(method, arguments));
    }

    static constexpr char bus_variable[] = "DBUS_SESSION_BUS_ADDRESS";
    const std::string bus_before_ = getenv(bus_variable) ?: "";
    // Only the pointer is kept, for announce(), so the path has to live as long as the service.
    const char* path_;
    Answer answer_;
    GTestDBus* session_ = g_test_dbus_new(G_TEST_DBUS_NONE);
    GMainContext* context_ = g_main_context_new();
    GDBusConnection* bus_ = nullptr;
    GDBusNodeInfo* description_ = nullptr;
    std::atomic<bool> ending_ = false;
    std::thread serving_;
};

} // namespace zizo
