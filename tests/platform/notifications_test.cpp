/*
 * Checks what a desktop receives over D-Bus when a notification is shown, using a pretended
 * notification service whose announced ability varies. The message has to arrive escaped only
 * where the desktop reads markup, and show() has to report failure where no service answers.
 */
#include "platform/notifications.h"
#include "support/bus_service.h"

#include <gtest/gtest.h>

#include <mutex>

namespace zizo {
namespace {

// A desktop that keeps the notes it gets.
struct PretendedDesktop {
    const char* ability;
    // Guards last_note, which the service's handler writes and the test reads through note().
    std::mutex lock{};
    std::string last_note{}; // its title, and below it its message
    std::string note() {
        const std::lock_guard held(lock);
        return last_note;
    }
    // Declared last, so that the handler finds the lock and the note already built, and the
    // service is gone before they are destroyed.
    BusService service{
        "org.freedesktop.Notifications", "/org/freedesktop/Notifications",
        "<interface name='org.freedesktop.Notifications'>"
        "<method name='GetCapabilities'><arg type='as' direction='out'/></method>"
        "<method name='Notify'><arg type='s'/><arg type='u'/><arg type='s'/><arg type='s'/><arg type='s'/>"
        "<arg type='as'/><arg type='a{sv}'/><arg type='i'/><arg type='u' direction='out'/></method>"
        "</interface>",
        [this](std::string_view method, GVariant* arguments) {
            // The "^as" format takes a string array that ends with a null pointer.
            const char* abilities[] = {ability, nullptr};
            if (method == "GetCapabilities") return g_variant_new("(^as)", abilities);
            const char *shown_title, *shown_message;
            // Arguments 3 and 4 of Notify are the title and the message. "&s" lends pointers into
            // the arguments, hence the copy into last_note.
            g_variant_get_child(arguments, 3, "&s", &shown_title);
            g_variant_get_child(arguments, 4, "&s", &shown_message);
            const std::lock_guard held(lock);
            last_note = std::string(shown_title) + '\n' + shown_message;
            return g_variant_new("(u)", 1u);
        }};
};

TEST(Notifications, ReachTheDesktopAsTheyWereWritten) {
    {
        // The inner scope gives up the bus name before the second desktop claims the same one.
        PretendedDesktop desktop{"body"};
        EXPECT_TRUE(desktop_notifications()->show("Zizo", "a < b & c"));
        EXPECT_EQ(desktop.note(), "Zizo\na < b & c");
    }
    PretendedDesktop desktop{"body-markup"};
    EXPECT_TRUE(desktop_notifications()->show("Zizo", "a < b & c"));
    EXPECT_EQ(desktop.note(), "Zizo\na &lt; b &amp; c");
}

TEST(Notifications, SayThatNobodyShowsThem) {
    GTestDBus* session = g_test_dbus_new(G_TEST_DBUS_NONE);
    // Starts a private session bus that has no notification service on it.
    g_test_dbus_up(session);
    EXPECT_FALSE(desktop_notifications()->show("Zizo", "done"));
    g_test_dbus_down(session);
    g_object_unref(session);
}

} // namespace
} // namespace zizo
