// fcitx5 and ibus on D-Bus, through GIO.
#include "platform/linux/input_method.h"

#include "base/comes_to_be.h"
#include "base/files.h"
#include "base/state_folder.h"
#include "base/text.h"
#include "platform/linux/session_bus.h"

#include <fmt/format.h>

#include <atomic>
#include <mutex>
#include <optional>
#include <utility>

namespace zizo {

namespace {

constexpr BusObject the_bus{"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus"};
constexpr Milliseconds limit = 5s; // at its first word it reads its dictionaries
// What was being composed comes by another way than our keys, which would overtake it.
constexpr Milliseconds time_to_write = 60ms, slowest_change = 300ms, time_to_ask = 50ms, between_looks = 5ms;
// A window that has just opened turns to its input method at last when it has nothing else to do.
constexpr Milliseconds time_to_turn = 1s, slowest_window = 20s;
// From the press that takes the keyboard away to our first key.
constexpr Milliseconds longest_shortcut = 2s;

class Fcitx {
public:
    explicit Fcitx(Object<GDBusConnection> bus) : bus_(std::move(bus)) {}

    // "pinyin", "keyboard-de"; empty while no window has turned to it; none: it isn't there.
    std::optional<std::string> engine() const {
        const auto answer = ask("CurrentInputMethod", nullptr);
        if (!answer) return std::nullopt;
        const char* name = "";
        g_variant_get(answer.get(), "(&s)", &name);
        return name;
    }

    void choose(const std::string& engine) const {
        ask("SetCurrentIM", g_variant_new("(s)", engine.c_str()));
    }
    void come_to_use(const std::string& wanted) const {
        choose(wanted);
        comes_to_be([&] { return engine() == wanted; }, slowest_change, between_looks);
    }

    // The one among the user's engines that changes nothing.
    std::optional<std::string> plain_keyboard() const {
        const auto group = ask("CurrentInputMethodGroup", nullptr);
        if (!group) return std::nullopt;
        const char* name = "";
        g_variant_get(group.get(), "(&s)", &name);
        const auto details = ask("InputMethodGroupInfo", g_variant_new("(s)", name));
        if (!details) return std::nullopt;
        const Variant engines(g_variant_get_child_value(details.get(), 1));
        GVariantIter all;
        g_variant_iter_init(&all, engines.get());
        const char *engine = nullptr, *layout = nullptr;
        while (g_variant_iter_next(&all, "(&s&s)", &engine, &layout))
            if (is_plain(engine)) return engine;
        return std::nullopt;
    }

    static bool is_plain(std::string_view engine) { return engine.starts_with("keyboard-"); }

    std::uint32_t process() const {
        const auto answer = zizo::ask(bus_.get(), the_bus, "GetConnectionUnixProcessID",
                                      g_variant_new("(s)", daemon), {limit});
        return answer ? g_variant_get_uint32(last_value_in(answer->get()).get()) : 0;
    }

private:
    static constexpr const char* daemon = "org.fcitx.Fcitx5";

    Variant ask(const char* method, GVariant* arguments) const {
        constexpr BusObject controller{daemon, "/controller", "org.fcitx.Fcitx.Controller1"};
        return zizo::ask(bus_.get(), controller, method, arguments,
                         {limit, nullptr, G_DBUS_CALL_FLAGS_NO_AUTO_START})
            .value_or(nullptr);
    }

    Object<GDBusConnection> bus_;
};

// None: it isn't there. Where it is, it also answers in the name of ibus.
std::optional<InputMethod::Aside> put_fcitx_aside(const InputMethod::Program& program, bool is_new) {
    auto bus = session_bus(nullptr);
    if (!bus) return std::nullopt;
    auto fcitx = std::make_unique<Fcitx>(std::move(bus));
    auto engine = fcitx->engine();
    if (!engine) return std::nullopt;
    const auto process = fcitx->process();
    if (engine->empty() || program.turns_late) {
        program.press_any_key(process);
        engine = fcitx->engine();
    }
    const auto start = system_clock().steady_now();
    for (auto now = start, idle_since = start;
         engine == "" && is_new && now - idle_since < time_to_turn && now - start < slowest_window;
         now = system_clock().steady_now()) {
        if (program.is_busy()) idle_since = now;
        system_clock().sleep(between_looks);
        engine = fcitx->engine();
    }
    if (!engine || engine->empty()) return std::nullopt;
    const std::string users = *engine;
    const auto plain = fcitx->plain_keyboard();
    if (!plain || Fcitx::is_plain(users)) return InputMethod::Aside{nullptr, "", process};
    fcitx->come_to_use(*plain);
    system_clock().sleep(time_to_write);
    const std::shared_ptr<Fcitx> held(fcitx.release(), [users](Fcitx* fcitx) {
        fcitx->choose(users);
        delete fcitx;
    });
    const auto let_in = [users, plain, fcitx = held.get()](bool in) {
        fcitx->come_to_use(in ? users : *plain);
    };
    return InputMethod::Aside{held, "", process, false, let_in};
}

// Its daemon has a bus of its own for each display, and a file tells where: "IBUS_ADDRESS",
// "IBUS_DAEMON_PID".
std::string told_by_ibus(std::string_view name) {
    const auto settings = config_folder();
    const char* display = std::getenv("DISPLAY");
    const auto machine = read_file("/etc/machine-id");
    if (!settings || !display || !machine) return {};
    const std::string number(split(split(display, ":").back(), ".").front());
    const auto file = *settings / "ibus/bus" / fmt::format("{}-unix-{}", trim(*machine), number);
    const std::string told = read_file(file).value_or("");
    for (const std::string_view line : split_lines(told))
        if (line.starts_with(name) && line.substr(name.size()).starts_with('='))
            return std::string(line.substr(name.size() + 1));
    return {};
}

// To the daemon's own bus.
class IbusConnection {
public:
    IbusConnection()
        : bus_(g_dbus_connection_new_for_address_sync(
              told_by_ibus("IBUS_ADDRESS").c_str(),
              GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
              nullptr, nullptr, nullptr)) {}
    ~IbusConnection() {
        if (bus_) g_dbus_connection_close_sync(bus_.get(), nullptr, nullptr);
    }

    GDBusConnection* get() const { return bus_.get(); }
    bool works() const { return bus_ && !g_dbus_connection_is_closed(bus_.get()); }

    // The library's thread may hear a last message after our end, so the filter shares what it needs.
    template<class Heard>
    void filter(GDBusMessageFilterFunction function, const std::shared_ptr<Heard>& heard) const {
        g_dbus_connection_add_filter(bus_.get(), function, new std::shared_ptr(heard), [](gpointer held) {
            delete static_cast<std::shared_ptr<Heard>*>(held);
        });
    }

    Variant ask_bus(const char* method, GVariant* arguments) const { return ask(the_bus, method, arguments); }
    Variant ask_ibus(const char* method, GVariant* arguments) const {
        return ask({ibus, path, ibus}, method, arguments);
    }

    // "libpinyin", "xkb:de::ger"; empty: none.
    std::string engine() const {
        const auto answer = ask({ibus, path, "org.freedesktop.DBus.Properties"}, "Get",
                                g_variant_new("(ss)", ibus, "GlobalEngine"));
        return answer ? text_in(answer.get()) : "";
    }
    bool choose(const std::string& engine) const {
        return ask_ibus("SetGlobalEngine", g_variant_new("(s)", engine.c_str())) != nullptr;
    }

    // Its objects begin with their class and their attachments; then comes the name or the text.
    static std::string text_in(GVariant* message) {
        const Variant boxed(g_variant_get_child_value(message, 0));
        Variant object(g_variant_get_variant(boxed.get()));
        while (g_variant_is_of_type(object.get(), G_VARIANT_TYPE_VARIANT))
            object.reset(g_variant_get_variant(object.get()));
        const Variant text(g_variant_get_child_value(object.get(), 2));
        return g_variant_get_string(text.get(), nullptr);
    }

private:
    static constexpr const char *ibus = "org.freedesktop.IBus", *path = "/org/freedesktop/IBus";

    Variant ask(const BusObject& whom, const char* method, GVariant* arguments) const {
        return zizo::ask(bus_.get(), whom, method, arguments, {limit}).value_or(nullptr);
    }

    Object<GDBusConnection> bus_;
};

// An engine that leaves every key alone, and writes what we want written.
class OwnEngine : public TextWriter {
public:
    explicit OwnEngine(std::function<void()> wait_for_keys) : wait_for_keys_(std::move(wait_for_keys)) {
        if (!bus_.works()) return;
        bus_.filter(&OwnEngine::answer_ibus, asked_);
        users_ = bus_.engine();
        bus_.ask_bus("RequestName", g_variant_new("(su)", component, 0));
        bus_.ask_ibus("RegisterComponent", described());
        bus_.choose(name);
    }

    bool has_passed(int presses) override {
        wait_for_keys_();
        if (*asked_ < presses) { // ours isn't among those that the function looks at
            system_clock().sleep(time_to_ask);
            wait_for_keys_();
        }
        return asked_->exchange(0) >= presses;
    }

    bool write(const std::string& text) override {
        const std::u32string characters = to_characters(text);
        for (std::size_t done = 0; done < characters.size(); done += most_at_once) {
            const std::string piece = from_characters(characters.substr(done, most_at_once));
            GVariant* attributes = g_variant_new("(sa{sv}av)", "IBusAttrList", nullptr, nullptr);
            GVariant* object = g_variant_new("(sa{sv}sv)", "IBusText", nullptr, piece.c_str(), attributes);
            g_dbus_connection_emit_signal(bus_.get(), nullptr, path, "org.freedesktop.IBus.Engine",
                                          "CommitText", g_variant_new("(v)", object), nullptr);
        }
        const bool passed_on = !bus_.engine().empty(); // the answer comes after the text
        wait_for_keys_();                              // the next one would overtake it on the way to xterm
        return passed_on;
    }

    // The engine before ours. ibus has none when we leave, so it has to be chosen then.
    const std::string& users() const { return users_; }

private:
    static constexpr const char *name = "zizo", *component = "org.freedesktop.IBus.Zizo",
                                *path = "/org/freedesktop/IBus/Engine/Zizo";
    static constexpr std::size_t most_at_once = 20; // characters: xterm has no room for more

    // With the layout that the user has.
    static GVariant* described() {
        GVariantBuilder engines;
        g_variant_builder_init(&engines, G_VARIANT_TYPE("av"));
        g_variant_builder_add(&engines, "v",
                              g_variant_new("(sa{sv}ssssssssusssssss)", "IBusEngineDesc", nullptr, name, name,
                                            "", "", "", "", "", "default", 0, "", "", "", "", "", "", ""));
        return g_variant_new("(v)", g_variant_new("(sa{sv}ssssssssavav)", "IBusComponent", nullptr, component,
                                                  "", "", "", "", "", "", "", nullptr, &engines));
    }

    // On a thread of the library's.
    static GDBusMessage* answer_ibus(GDBusConnection* bus, GDBusMessage* message, gboolean incoming,
                                     gpointer asked) {
        if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
            return message;
        const std::string_view method = g_dbus_message_get_member(message);
        const Object<GDBusMessage> reply(g_dbus_message_new_method_reply(message));
        if (method == "CreateEngine") g_dbus_message_set_body(reply.get(), g_variant_new("(o)", path));
        if (method == "GetAll") g_dbus_message_set_body(reply.get(), g_variant_new("(a{sv})", nullptr));
        if (method == "ProcessKeyEvent") {
            constexpr guint32 released = 1u << 30;
            guint32 state = 0;
            g_variant_get(g_dbus_message_get_body(message), "(uuu)", nullptr, nullptr, &state);
            if ((state & released) == 0) **static_cast<std::shared_ptr<std::atomic<int>>*>(asked) += 1;
            g_dbus_message_set_body(reply.get(), g_variant_new("(b)", false));
        }
        g_dbus_connection_send_message(bus, reply.get(), G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
        g_object_unref(message);
        return nullptr;
    }

    IbusConnection bus_;
    std::string users_;
    std::shared_ptr<std::atomic<int>> asked_ = std::make_shared<std::atomic<int>>(0);
    std::function<void()> wait_for_keys_;
};

} // namespace

// It drops what is being composed when its engine changes, or when a program loses the keyboard, if only for
// the moment of a shortcut. It can't be asked for it, so we follow that: its bus lets everybody hear what is
// said.
class Ibus : public IbusConnection {
public:
    Ibus() {
        if (!works()) return;
        filter(&Ibus::hear, heard_);
        const std::pair<const char*, const char*> wanted[] = {{engines, "UpdatePreeditText"},
                                                              {engines, "HidePreeditText"},
                                                              {programs, "FocusIn"},
                                                              {programs, "FocusOut"}};
        for (const auto& [interface, member] : wanted)
            ask_bus(
                "AddMatch",
                g_variant_new("(s)", fmt::format("interface='{}',member='{}'", interface, member).c_str()));
    }

    // What the user has begun and will be dropped, or was a moment ago.
    std::string take_composed() const {
        std::lock_guard lock(heard_->lock);
        const bool just_lost = system_clock().steady_now() - heard_->lost_at < longest_shortcut;
        const std::string lost = std::exchange(heard_->lost, "");
        return heard_->composed.empty() && just_lost ? lost : std::exchange(heard_->composed, "");
    }

private:
    struct Heard {
        std::mutex lock;
        std::string composed;
        std::string lost, lost_in; // with the keyboard, and by which field
        std::chrono::steady_clock::time_point lost_at;
    };

    static constexpr const char *engines = "org.freedesktop.IBus.Engine",
                                *programs = "org.freedesktop.IBus.InputContext";

    // On a thread of the library's. What is meant for others is dropped here, or it would be answered.
    static GDBusMessage* hear(GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer heard) {
        const std::string_view interface = g_dbus_message_get_interface(message) ?: "";
        if (!incoming || (interface != engines && interface != programs)) return message;
        Heard& all = **static_cast<std::shared_ptr<Heard>*>(heard);
        {
            std::lock_guard lock(all.lock);
            if (interface == engines)
                all.composed = composed_in(g_dbus_message_get_body(message));
            else
                note_focus(message, all);
        }
        g_object_unref(message);
        return nullptr;
    }

    // Empty: nothing, or what ibus itself writes when something ends it.
    static std::string composed_in(GVariant* body) {
        if (!body || !g_variant_is_of_type(body, G_VARIANT_TYPE("(vubu)"))) return {};
        gboolean shown = false;
        guint32 end = 0;
        g_variant_get(body, "(vubu)", nullptr, nullptr, &shown, &end);
        return shown && end == 0 ? text_in(body) : std::string();
    }

    static void note_focus(GDBusMessage* message, Heard& heard) {
        const std::string_view member = g_dbus_message_get_member(message),
                               field = g_dbus_message_get_path(message);
        if (member == "FocusIn" && field != heard.lost_in) heard.lost.clear();
        if (member == "FocusOut") {
            heard.lost = std::exchange(heard.composed, "");
            heard.lost_in = field;
            heard.lost_at = system_clock().steady_now();
        }
    }

    std::shared_ptr<Heard> heard_ = std::make_shared<Heard>();
};

InputMethod::InputMethod() : ibus_(std::make_unique<Ibus>()) {}
InputMethod::~InputMethod() = default;

InputMethod::Aside InputMethod::put_aside(const Program& program) {
    // Some windows never turn to it, and are waited for only once.
    const bool is_new = std::exchange(asked_for_, program.window) != program.window;
    if (auto fcitx = put_fcitx_aside(program, is_new)) return *fcitx;
    if (!ibus_->works()) ibus_ = std::make_unique<Ibus>();
    if (!ibus_->works()) return {};
    const auto process = std::uint32_t(std::strtoul(told_by_ibus("IBUS_DAEMON_PID").c_str(), nullptr, 10));
    const std::string users = ibus_->engine();
    if (users.empty() || users.starts_with("xkb:")) return {nullptr, "", process, true};
    std::string composed = ibus_->take_composed();
    if (!ibus_->choose("xkb:us::eng")) return {nullptr, "", process, true};
    const auto give_back = [users](Ibus* ibus) {
        (void)ibus->take_composed(); // told late, and dropped with the rest
        ibus->choose(users);
    };
    return {{ibus_.get(), give_back}, std::move(composed), process, true};
}

std::shared_ptr<TextWriter> InputMethod::writer(std::function<void()> wait_for_keys) {
    if (!ibus_->works()) return nullptr;
    return {new OwnEngine(std::move(wait_for_keys)), [this](OwnEngine* own) {
                const std::string users = own->users();
                delete own;
                if (!users.empty()) ibus_->choose(users);
            }};
}

} // namespace zizo
