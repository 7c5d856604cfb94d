#pragma once

#include "base/clock.h"
#include "base/result.h"

#include <gio/gio.h>

#include <memory>
#include <string>

// GLib's objects and its D-Bus, in our terms.
namespace zizo {

struct Unreference {
    void operator()(gpointer object) const { g_object_unref(object); }
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
template<class T>
using Object = std::unique_ptr<T, Unreference>;
using Variant = Object<GVariant>;

std::string take_text(gchar* text); // which it frees; null: nothing
std::unexpected<Failure> failure_of(GError* error);

// Empty: there is none. The libraries' own searches would start one then.
std::string session_bus_address();
Object<GDBusConnection> session_bus(GCancellable* cancel); // null when there is none

struct BusObject {
    const char *program, *path, *interface;
};
struct BusPatience {
    Milliseconds limit;
    GCancellable* cancel = nullptr;
    GDBusCallFlags flags = G_DBUS_CALL_FLAGS_NONE; // the bus may start the program for it
};
Result<Variant> ask(GDBusConnection* bus, const BusObject& whom, const char* method, GVariant* arguments,
                    const BusPatience& patience);
Variant last_value_in(GVariant* answer); // however deep it is wrapped

} // namespace zizo
