// fcitx5 and ibus on D-Bus, through GIO.
#include "platform/linux/input_method.h"

#include "base/clock.h"
#include "base/files.h"
#include "base/state_folder.h"
#include "base/text.h"
#include "platform/linux/session_bus.h"

#include <fmt/format.h>

#include <mutex>
#include <optional>

namespace zizo {

namespace {

using Variant = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

constexpr int limit = 5'000; // milliseconds: at its first word it reads its dictionaries
// What was being composed comes by another way than our keys, which would overtake it.
constexpr Milliseconds time_to_write = 60ms, slowest_change = 300ms, between_looks = 5ms, slowest_keys = 30s;

class Fcitx {
public:
    explicit Fcitx(Object<GDBusConnection> bus) : bus_(std::move(bus)) {}

    // "pinyin", "keyboard-de"; empty without fcitx5.
    std::string engine() const {
        const auto answer = ask("CurrentInputMethod", nullptr);
        const char* name = "";
        if (answer) g_variant_get(answer.get(), "(&s)", &name);
        return name;
    }

    void choose(const std::string& engine) const {
        ask("SetCurrentIM", g_variant_new("(s)", engine.c_str()));
    }

    // The one among the user's engines that changes nothing.
    std::optional<std::string> plain_keyboard() const {
        const auto group = ask("CurrentInputMethodGroup", nullptr);
        if (!group) return std::nullopt;
        const char* name = "";
        g_variant_get(group.get(), "(&s)", &name);
        const auto details = ask("InputMethodGroupInfo", g_variant_new("(s)", name));
        if (!details) return std::nullopt;
        const Variant engines(g_variant_get_child_value(details.get(), 1), &g_variant_unref);
        GVariantIter all;
        g_variant_iter_init(&all, engines.get());
        const char *engine = nullptr, *layout = nullptr;
        while (g_variant_iter_next(&all, "(&s&s)", &engine, &layout))
            if (is_plain(engine)) return engine;
        return std::nullopt;
    }

    static bool is_plain(std::string_view engine) { return engine.starts_with("keyboard-"); }

    std::uint32_t process() const {
        const Variant answer(g_dbus_connection_call_sync(bus_.get(), "org.freedesktop.DBus",
                                                         "/org/freedesktop/DBus", "org.freedesktop.DBus",
                                                         "GetConnectionUnixProcessID",
                                                         g_variant_new("(s)", daemon), G_VARIANT_TYPE("(u)"),
                                                         G_DBUS_CALL_FLAGS_NONE, limit, nullptr, nullptr),
                             &g_variant_unref);
        guint32 process = 0;
        if (answer) g_variant_get(answer.get(), "(u)", &process);
        return process;
    }

private:
    static constexpr const char* daemon = "org.fcitx.Fcitx5";

    Variant ask(const char* method, GVariant* arguments) const {
        return {g_dbus_connection_call_sync(bus_.get(), daemon, "/controller", "org.fcitx.Fcitx.Controller1",
                                            method, arguments, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START,
                                            limit, nullptr, nullptr),
                &g_variant_unref};
    }

    Object<GDBusConnection> bus_;
};

InputMethod::Aside put_fcitx_aside() {
    auto bus = session_bus(nullptr);
    if (!bus) return {};
    auto fcitx = std::make_unique<Fcitx>(std::move(bus));
    const std::string users = fcitx->engine();
    if (users.empty() || Fcitx::is_plain(users)) return {};
    const auto plain = fcitx->plain_keyboard();
    if (!plain) return {};
    fcitx->choose(*plain);
    for (auto waited = 0ms; fcitx->engine() != *plain && waited < slowest_change; waited += between_looks)
        system_clock().sleep(between_looks);
    system_clock().sleep(time_to_write);
    const auto process = fcitx->process();
    const auto give_back = [users](Fcitx* fcitx) {
        fcitx->choose(users);
        delete fcitx;
    };
    return {{fcitx.release(), give_back}, "", process};
}

// Its daemon has a bus of its own for each display, and a file tells where: "IBUS_ADDRESS",
// "IBUS_DAEMON_PID".
std::string told_by_ibus(std::string_view name) {
    const auto settings = config_folder();
    const char* display = std::getenv("DISPLAY");
    const auto machine = read_file("/etc/machine-id");
    if (!settings || !display || !machine) return {};
    const std::string number(split(split(display, ":").back(), ".").front());
    const auto told = read_file(*settings / "ibus/bus" / fmt::format("{}-unix-{}", trim(*machine), number));
    for (const std::string_view line : split_lines(told.value_or("")))
        if (line.starts_with(name) && line.substr(name.size()).starts_with('='))
            return std::string(line.substr(name.size() + 1));
    return {};
}

} // namespace

// It drops what is being composed when its engine changes, and can't be asked for it. So we follow that: its
// bus lets everybody hear what an engine tells.
class Ibus {
public:
    explicit Ibus(const std::string& address)
        : bus_(g_dbus_connection_new_for_address_sync(
              address.c_str(),
              GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
              nullptr, nullptr, nullptr)) {
        if (!bus_) return;
        // The library's thread may hear a last message after our end.
        g_dbus_connection_add_filter(
            bus_.get(), &Ibus::hear, new std::shared_ptr(composed_),
            [](gpointer held) { delete static_cast<std::shared_ptr<Composed>*>(held); });
        for (const char* member : {"UpdatePreeditText", "HidePreeditText", "FocusOut"})
            ask("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "AddMatch",
                g_variant_new("(s)", fmt::format("interface='{}',member='{}'", engines, member).c_str()));
    }
    ~Ibus() {
        if (bus_) g_dbus_connection_close_sync(bus_.get(), nullptr, nullptr);
    }

    bool runs() const { return bus_ && !g_dbus_connection_is_closed(bus_.get()); }

    // "libpinyin", "xkb:de::ger"; empty: none.
    std::string engine() const {
        const auto answer = ask(name, path, "org.freedesktop.DBus.Properties", "Get",
                                g_variant_new("(ss)", name, "GlobalEngine"));
        return answer ? text_in(answer.get()) : "";
    }

    bool choose(const std::string& engine) const {
        return ask(name, path, name, "SetGlobalEngine", g_variant_new("(s)", engine.c_str())) != nullptr;
    }

    std::string composed() const {
        std::lock_guard lock(composed_->lock);
        return composed_->text;
    }

private:
    struct Composed {
        std::mutex lock;
        std::string text;
    };

    static constexpr const char *name = "org.freedesktop.IBus", *path = "/org/freedesktop/IBus",
                                *engines = "org.freedesktop.IBus.Engine";

    Variant ask(const char* whom, const char* object, const char* interface, const char* method,
                GVariant* arguments) const {
        return {g_dbus_connection_call_sync(bus_.get(), whom, object, interface, method, arguments, nullptr,
                                            G_DBUS_CALL_FLAGS_NONE, limit, nullptr, nullptr),
                &g_variant_unref};
    }

    // Its objects begin with their class and their attachments; then comes the name or the text.
    static std::string text_in(GVariant* message) {
        const Variant boxed(g_variant_get_child_value(message, 0), &g_variant_unref);
        Variant object(g_variant_get_variant(boxed.get()), &g_variant_unref);
        while (g_variant_is_of_type(object.get(), G_VARIANT_TYPE_VARIANT))
            object.reset(g_variant_get_variant(object.get()));
        const Variant text(g_variant_get_child_value(object.get(), 2), &g_variant_unref);
        return g_variant_get_string(text.get(), nullptr);
    }

    // On a thread of the library's. What is meant for others is dropped here, or it would be answered.
    static GDBusMessage* hear(GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer composed) {
        if (!incoming ||
            std::string_view(engines) != std::string_view(g_dbus_message_get_interface(message) ?: ""))
            return message;
        note(message, **static_cast<std::shared_ptr<Composed>*>(composed));
        g_object_unref(message);
        return nullptr;
    }

    static void note(GDBusMessage* message, Composed& composed) {
        std::string text;
        GVariant* body = g_dbus_message_get_body(message);
        if (body && g_variant_is_of_type(body, G_VARIANT_TYPE("(vubu)"))) {
            gboolean shown = false;
            guint32 end = 0; // 1: ibus itself writes the text when something ends it
            g_variant_get(body, "(vubu)", nullptr, nullptr, &shown, &end);
            if (shown && end == 0) text = text_in(body);
        }
        std::lock_guard lock(composed.lock);
        composed.text = std::move(text);
    }

    Object<GDBusConnection> bus_;
    std::shared_ptr<Composed> composed_ = std::make_shared<Composed>();
};

InputMethod::InputMethod() : ibus_(std::make_unique<Ibus>(told_by_ibus("IBUS_ADDRESS"))) {}
InputMethod::~InputMethod() = default;

InputMethod::Aside InputMethod::put_aside() {
    if (auto fcitx = put_fcitx_aside(); fcitx.held) return fcitx;
    if (!ibus_->runs()) ibus_ = std::make_unique<Ibus>(told_by_ibus("IBUS_ADDRESS"));
    if (!ibus_->runs()) return {};
    const auto process = std::uint32_t(std::strtoul(told_by_ibus("IBUS_DAEMON_PID").c_str(), nullptr, 10));
    const std::string users = ibus_->engine();
    if (users.empty() || users.starts_with("xkb:")) return {nullptr, "", process};
    std::string composed = ibus_->composed();
    if (!ibus_->choose("xkb:us::eng")) return {nullptr, "", process};
    return {{ibus_.get(), [users](Ibus* ibus) { ibus->choose(users); }}, std::move(composed), process};
}

// The system counts how often a process was woken, and each key wakes this one.
void InputMethod::Aside::wait_until_keys_have_passed(Milliseconds guess, const std::stop_token& stop) const {
    if (process == 0) return;
    std::string before;
    const auto start = system_clock().steady_now();
    for (auto idle_since = start, now = start; now - idle_since < guess && now - start < slowest_keys;
         now = system_clock().steady_now()) {
        std::string status = read_file(fmt::format("/proc/{}/status", process)).value_or("");
        if (status != before) idle_since = now;
        before = std::move(status);
        if (!system_clock().sleep(1ms, stop)) return;
    }
}

} // namespace zizo
