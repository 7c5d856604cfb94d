// The controller of fcitx5 on D-Bus, through GIO.
#include "platform/linux/input_method.h"

#include "base/clock.h"
#include "platform/linux/session_bus.h"

#include <optional>
#include <string>

namespace zizo {

namespace {

constexpr int limit = 5'000; // milliseconds: at its first word it reads its dictionaries
// What was being composed comes by another way than our keys, which would overtake it.
constexpr Milliseconds time_to_write = 60ms, slowest_change = 300ms, between_looks = 5ms;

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

private:
    using Variant = std::unique_ptr<GVariant, decltype(&g_variant_unref)>;

    Variant ask(const char* method, GVariant* arguments) const {
        return {g_dbus_connection_call_sync(bus_.get(), "org.fcitx.Fcitx5", "/controller",
                                            "org.fcitx.Fcitx.Controller1", method, arguments, nullptr,
                                            G_DBUS_CALL_FLAGS_NO_AUTO_START, limit, nullptr, nullptr),
                &g_variant_unref};
    }

    Object<GDBusConnection> bus_;
};

} // namespace

std::shared_ptr<void> put_input_method_aside() {
    auto bus = session_bus(nullptr);
    if (!bus) return nullptr;
    auto fcitx = std::make_unique<Fcitx>(std::move(bus));
    const std::string users = fcitx->engine();
    if (users.empty() || Fcitx::is_plain(users)) return nullptr;
    const auto plain = fcitx->plain_keyboard();
    if (!plain) return nullptr;
    fcitx->choose(*plain);
    for (auto waited = 0ms; fcitx->engine() != *plain && waited < slowest_change; waited += between_looks)
        system_clock().sleep(between_looks);
    system_clock().sleep(time_to_write);
    return {fcitx.release(), [users](Fcitx* fcitx) {
                fcitx->choose(users);
                delete fcitx;
            }};
}

} // namespace zizo
