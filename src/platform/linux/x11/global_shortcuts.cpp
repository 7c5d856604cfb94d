// Global hotkeys as passive key grabs of X11, through XCB and XKB.
#include "platform/global_shortcuts.h"

#include "base/log.h"
#include "platform/input.h"
#include "platform/linux/x11/typing_layout.h"

#include <sys/socket.h>
#include <xcb/xcb_keysyms.h>
#include <xcb/xinput.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <atomic>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

namespace zizo {

namespace {

// So they are on every desktop of today.
constexpr std::uint16_t alt = XCB_MOD_MASK_1, num_lock = XCB_MOD_MASK_2, super = XCB_MOD_MASK_4,
                        alt_gr = XCB_MOD_MASK_5;
// Caps Lock and Num Lock are modifiers like any other to the server, but not to the user.
constexpr std::uint16_t all_locks[] = {0, XCB_MOD_MASK_LOCK, num_lock, XCB_MOD_MASK_LOCK | num_lock};

std::uint16_t modifiers_of(const KeyCombination& combination) {
    return (combination.control ? XCB_MOD_MASK_CONTROL : 0) | (combination.shift ? XCB_MOD_MASK_SHIFT : 0) |
           (combination.alt ? alt : 0) | (combination.super ? super : 0);
}

struct Place {
    xcb_keycode_t code = 0; // there is no such key
    bool needs_alt_gr = false;
    bool operator==(const Place&) const = default;
};

// On the keyboard as it is laid out now. A key that gives the symbol by itself goes before one that needs a
// modifier for it. Where nobody has Latin letters, they are where their keys are elsewhere.
Place place_of(xcb_connection_t* connection, std::string_view key) {
    const std::unique_ptr<xcb_key_symbols_t, decltype(&xcb_key_symbols_free)> symbols(
        xcb_key_symbols_alloc(connection), &xcb_key_symbols_free);
    const xcb_keysym_t symbol = xkb_keysym_to_lower(key_named(key).value_or(Key()).symbol);
    const Reply<xcb_keycode_t> codes(xcb_key_symbols_get_keycode(symbols.get(), symbol));
    if (!codes) return {usual_key(symbol)};
    for (const int with_shift : {0, 1})
        for (const xcb_keycode_t* code = codes.get(); *code; ++code)
            if (xcb_key_symbols_get_keysym(symbols.get(), *code, with_shift) == symbol) return {*code};
    return {*codes, true};
}

struct Grab {
    KeyCombination combination;
    std::function<void()> pressed;
    std::function<bool()> is_ours; // may be empty
    std::uint16_t modifiers = 0;
    bool holds_back = false;
    Place place{};

    // What may be held when its key is pressed. AltGr stands for no modifier where the sign needs it, and may
    // be left out.
    std::vector<std::uint16_t> states() const {
        std::vector<std::uint16_t> states;
        for (const std::uint16_t locks : all_locks) {
            states.push_back(modifiers | locks);
            if (place.needs_alt_gr) states.push_back(modifiers | locks | alt_gr);
        }
        return states;
    }
};

class Desktop {
public:
    Desktop() {
        if (!connection_.works()) return;
        set_up_keyboard();
        thread_ = std::jthread([this] { take_events(); });
    }

    ~Desktop() {
        ending_ = true;
        // Ends the wait for the next event.
        if (thread_.joinable()) shutdown(xcb_get_file_descriptor(connection_), SHUT_RDWR);
        thread_ = {};
    }

    Result<Grab*> add(Grab grab) {
        const std::lock_guard held(lock_);
        if (!connection_.works()) return fail("The desktop cannot be reached.");
        if (grab.is_ours && !connection_.has(xcb_input_id))
            return fail("This desktop does not tell of every key.");
        TRY(take(grab));
        grabs_.push_back(std::move(grab));
        watch_all_presses();
        return &grabs_.back();
    }

    void remove(const Grab* grab) {
        // Also waits until its `pressed` has returned: what that uses may go next.
        const std::lock_guard not_called(calls_);
        const std::lock_guard held(lock_);
        give_back(*grab);
        if (grab->holds_back) xcb_allow_events(connection_, XCB_ALLOW_REPLAY_KEYBOARD, XCB_CURRENT_TIME);
        std::erase_if(grabs_, [&](const Grab& each) { return &each == grab; });
        watch_all_presses();
    }

    void step_aside() {
        const std::lock_guard held(lock_);
        if (standing_aside_++ > 0) return;
        for (const Grab& grab : grabs_)
            give_back(grab);
    }

    void step_back() {
        const std::lock_guard held(lock_);
        if (--standing_aside_ > 0) return;
        for (Grab& grab : grabs_)
            take_again(grab);
    }

private:
    void set_up_keyboard() {
        const auto* extension = xcb_get_extension_data(connection_, &xcb_xkb_id);
        if (!extension || !extension->present) return; // then the server tells changes as XCB_MAPPING_NOTIFY
        keyboard_event_ = extension->first_event;
        const auto use = xcb_xkb_use_extension(connection_, 1, 0);
        xcb_discard_reply(connection_, use.sequence);

        // A held key repeats. Without this each repeat would look like a release and a new press.
        const auto repeats = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
        const auto set =
            xcb_xkb_per_client_flags(connection_, XCB_XKB_ID_USE_CORE_KBD, repeats, repeats, 0, 0, 0);
        xcb_discard_reply(connection_, set.sequence);

        const auto changes = XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
        const auto everything = 0xff;
        xcb_xkb_select_events(connection_, XCB_XKB_ID_USE_CORE_KBD, changes, 0, changes, everything,
                              everything, nullptr);
    }

    Result<> take(Grab& grab) {
        grab.place = place_of(connection_, grab.combination.key);
        if (!grab.place.code) return fail("This keyboard has no such key.");
        // With the keyboard waits the mouse: a click would lead what waits to another window.
        const std::uint8_t mode = grab.holds_back ? XCB_GRAB_MODE_SYNC : XCB_GRAB_MODE_ASYNC;
        std::vector<xcb_void_cookie_t> asked;
        for (const std::uint16_t state : grab.states()) {
            asked.push_back(xcb_grab_key_checked(connection_, false, connection_.root(), state,
                                                 grab.place.code, mode, mode));
        }
        bool taken = false;
        for (const auto cookie : asked) {
            taken |= Reply<xcb_generic_error_t>(xcb_request_check(connection_, cookie)) != nullptr;
        }
        if (taken || standing_aside_ > 0) give_back(grab);
        if (taken) return fail("Another program already uses this key combination.");
        return {};
    }

    void take_again(Grab& grab) {
        if (const auto again = take(grab); !again)
            log("shortcuts", grab.combination.key + ": " + again.error().sentence);
    }

    // When this returns, another program can have it.
    void give_back(const Grab& grab) {
        if (!grab.place.code) return; // 0 would mean every key
        xcb_void_cookie_t last{};
        for (const std::uint16_t state : grab.states())
            last = xcb_ungrab_key_checked(connection_, grab.place.code, connection_.root(), state);
        Reply<xcb_generic_error_t>(xcb_request_check(connection_, last));
    }

    // An open menu, for one, takes the whole keyboard, and our keys with it. Presses are still told to
    // whoever watches them all, which we do only for a key that must never be missed. When this returns, the
    // next press is told.
    void watch_all_presses() {
        constexpr auto presses =
            XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
        const bool wanted = std::ranges::any_of(grabs_, [](const Grab& grab) { return bool(grab.is_ours); });
        connection_.hear_raw(wanted ? presses : 0);
        connection_.focus();
    }

    void take_events() {
        while (const Reply<xcb_generic_event_t> event{xcb_wait_for_event(connection_)}) {
            const auto type = event->response_type & 0x7f;
            if (type == XCB_KEY_PRESS) {
                key_pressed(reinterpret_cast<const xcb_key_press_event_t&>(*event));
            } else if (type == XCB_KEY_RELEASE) {
                held_keys_.erase(reinterpret_cast<const xcb_key_release_event_t&>(*event).detail);
            } else if (type == XCB_GE_GENERIC) {
                watched_key(reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event));
            } else if (type == XCB_MAPPING_NOTIFY || type == keyboard_event_) {
                keyboard_changed();
            }
        }
        if (!ending_) log("shortcuts", "the connection to the desktop was lost");
    }

    void key_pressed(const xcb_key_press_event_t& event) {
        const std::lock_guard calling(calls_);
        const Grab* grab = find(event.detail, event.state);
        if (grab && grab->holds_back)
            grab->pressed(); // its release goes to another program
        else if (grab && !grab->is_ours)
            answer(*grab);
    }

    // Does not say which modifiers are held.
    void watched_key(const xcb_input_raw_key_press_event_t& event) {
        const auto code = static_cast<xcb_keycode_t>(event.detail);
        if (event.event_type == XCB_INPUT_RAW_KEY_RELEASE)
            held_keys_.erase(code);
        else if (event.event_type == XCB_INPUT_RAW_KEY_PRESS)
            watched_press(code);
    }

    void watched_press(xcb_keycode_t code) {
        const std::lock_guard calling(calls_);
        const Grab* grab = find(code, held_modifiers());
        if (grab && grab->is_ours && !grab->is_ours()) answer(*grab);
    }

    // As the server knows them. Not every release is told: none is while one of our own combinations is down.
    std::uint16_t held_modifiers() {
        const auto state = connection_.pointer();
        return state ? state->mask : 0;
    }

    void answer(const Grab& grab) {
        const auto pressed = grab.pressed; // it may give the grab back
        if (held_keys_.insert(grab.place.code).second) pressed();
    }

    // With calls_ held it stays.
    const Grab* find(xcb_keycode_t code, std::uint16_t state) {
        const std::lock_guard held(lock_);
        const auto grab = std::ranges::find_if(grabs_, [&](const Grab& each) {
            return each.place.code == code && std::ranges::count(each.states(), state & 0xff) > 0;
        });
        return grab == grabs_.end() ? nullptr : &*grab;
    }

    // The same combinations, wherever their keys lie now. The server also tells changes that are none for us,
    // as when the user goes from one keyboard to another, perhaps with the very press that we wait for: what
    // stays is left alone.
    void keyboard_changed() {
        const std::lock_guard held(lock_);
        std::vector<Grab*> moved;
        for (Grab& grab : grabs_)
            if (grab.place != place_of(connection_, grab.combination.key)) moved.push_back(&grab);
        for (const Grab* grab : moved) {
            give_back(*grab);
            held_keys_.erase(grab->place.code);
        }
        for (Grab* grab : moved)
            take_again(*grab);
    }

    XConnection connection_;
    std::atomic<bool> ending_ = false;

    // Held while a `pressed` runs, which may itself take and give back combinations. Taken before lock_.
    std::recursive_mutex calls_;
    std::mutex lock_;
    std::list<Grab> grabs_;
    int standing_aside_ = 0;

    int keyboard_event_ = XCB_MAPPING_NOTIFY;
    std::set<xcb_keycode_t> held_keys_; // of the thread
    std::jthread thread_;
};

class X11Shortcuts : public GlobalShortcuts {
public:
    Result<Handle> grab(const KeyCombination& combination, std::function<void()> pressed,
                        std::function<bool()> is_ours) override {
        return add({combination, std::move(pressed), std::move(is_ours), modifiers_of(combination)});
    }

    Handle hold_back(const KeyCombination& combination, std::function<void()> pressed) override {
        return add({combination, std::move(pressed), {}, modifiers_of(combination), true}).value_or(nullptr);
    }

    Handle step_aside() override {
        desktop_->step_aside();
        return Handle(desktop_.get(), [desktop = desktop_](void*) { desktop->step_back(); });
    }

private:
    Result<Handle> add(Grab wanted) {
        Grab* const grab = TRY(desktop_->add(std::move(wanted)));
        return Handle(grab, [desktop = desktop_, grab](void*) { desktop->remove(grab); });
    }

    std::shared_ptr<Desktop> desktop_ = std::make_shared<Desktop>();
};

} // namespace

std::unique_ptr<GlobalShortcuts> desktop_shortcuts() { return std::make_unique<X11Shortcuts>(); }

} // namespace zizo
