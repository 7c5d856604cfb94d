/*
 * Sends pointer, wheel and keyboard input to the X server through its XTest extension, and turns
 * the names of keys into key symbols. An action takes one lock, queues its fake events and ends in
 * a round trip that shows the server has handled them. Keyboard actions first read the layout anew
 * and wait for held modifiers, then lend spare keys to symbols the layout lacks. A background
 * thread shares the lock and takes those keys back once typing has rested long enough for slow
 * programs to catch up.
 */
#include "platform/input.h"

#include "base/clock.h"
#include "base/text.h"
#include "platform/linux/typing_layout.h"
#include "platform/user_activity.h"

#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon.h>

#define explicit explicit_ // a field of this header has the name of a keyword
#include <xcb/xkb.h>
#undef explicit

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <ranges>
#include <string_view>
#include <thread>
#include <vector>

namespace zizo {

namespace {

struct NamedKey {
    std::string_view name;
    xcb_keysym_t symbol;
};

// Names must be in lower case, because key_named lowers what it is given before it searches.
// Several names may share a symbol.
constexpr NamedKey named_keys[] = {
    {"return", XKB_KEY_Return},
    {"enter", XKB_KEY_Return},
    {"escape", XKB_KEY_Escape},
    {"esc", XKB_KEY_Escape},
    {"tab", XKB_KEY_Tab},
    {"space", XKB_KEY_space},
    {"backspace", XKB_KEY_BackSpace},
    {"delete", XKB_KEY_Delete},
    {"del", XKB_KEY_Delete},
    {"insert", XKB_KEY_Insert},
    {"ins", XKB_KEY_Insert},
    {"home", XKB_KEY_Home},
    {"end", XKB_KEY_End},
    {"pageup", XKB_KEY_Page_Up},
    {"pgup", XKB_KEY_Page_Up},
    {"pagedown", XKB_KEY_Page_Down},
    {"pgdn", XKB_KEY_Page_Down},
    {"up", XKB_KEY_Up},
    {"down", XKB_KEY_Down},
    {"left", XKB_KEY_Left},
    {"right", XKB_KEY_Right},
    {"shift", XKB_KEY_Shift_L},
    {"ctrl", XKB_KEY_Control_L},
    {"control", XKB_KEY_Control_L},
    {"alt", XKB_KEY_Alt_L},
    {"win", XKB_KEY_Super_L},
    {"super", XKB_KEY_Super_L},
    {"meta", XKB_KEY_Super_L},
    {"f1", XKB_KEY_F1},
    {"f2", XKB_KEY_F2},
    {"f3", XKB_KEY_F3},
    {"f4", XKB_KEY_F4},
    {"f5", XKB_KEY_F5},
    {"f6", XKB_KEY_F6},
    {"f7", XKB_KEY_F7},
    {"f8", XKB_KEY_F8},
    {"f9", XKB_KEY_F9},
    {"f10", XKB_KEY_F10},
    {"f11", XKB_KEY_F11},
    {"f12", XKB_KEY_F12},
};

// Programs read their events in pieces; these pauses keep a long text from piling up in front of a slow one.
constexpr std::size_t characters_in_a_row = 32;
constexpr Milliseconds pause_after_row = 3ms, pause_after_line = 12ms;
// How long press leaves its keys down before it lets them go.
constexpr Milliseconds key_held = 20ms;
// As long as a program may take to come to a key whose character the layout lacks.
constexpr Milliseconds layout_kept = 5s;
// The first is the wait before added keys are taken back for reuse or at the end; the second is
// how long a modifier held by the user is waited for.
constexpr Milliseconds time_to_read = 300ms, longest_hold = 500ms;
constexpr std::int64_t most_notches = 1000;

// The public actions take acting_ themselves and the private methods expect it to be held.
// type_text keeps it through its pauses, so no other action can mix its events into the text.
class DesktopInput : public Input {
public:
    explicit DesktopInput(UserActivity& activity)
        : activity_(activity), layout_(x_), tidier_([this](std::stop_token stop) { tidy_layout(stop); }) {}

    // The stop request ends either wait in tidy_layout, which then takes back any added keys
    // before the join returns. That can take the 300 ms of time_to_read.
    ~DesktopInput() override {
        tidier_.request_stop();
        tidier_.join();
    }

    // The 0 after the event type makes the place absolute instead of relative. The protocol
    // carries coordinates in 16 bits, hence the casts.
    Result<> move_pointer(Point place) override {
        std::lock_guard lock(acting_);
        xcb_test_fake_input(x_, XCB_MOTION_NOTIFY, 0, XCB_CURRENT_TIME, x_.root(), std::int16_t(place.x),
                            std::int16_t(place.y), 0);
        return carry_out();
    }

    Result<> click(MouseButton button, int times) override {
        std::lock_guard lock(acting_);
        for (int i = 0; i < times; ++i)
            click_button(button == MouseButton::left ? 1 : 3);
        return carry_out();
    }

    Result<> turn_wheel(std::int64_t notches) override {
        std::lock_guard lock(acting_);
        // X reports the wheel as buttons: 4 is a notch up, 5 a notch down.
        const std::uint8_t button = notches > 0 ? 4 : 5;
        // Clamped before std::abs, which would overflow on the smallest 64-bit number. A request
        // for -5000 becomes 1000 clicks of button 5.
        const auto count = std::clamp(notches, -most_notches, most_notches);
        for (std::int64_t i = 0; i < std::abs(count); ++i)
            click_button(button);
        return carry_out();
    }

    // Keys go down in the given order and up in reverse, so Ctrl and C give Ctrl down, C down, C
    // up, Ctrl up. Room for every symbol is checked before the first key goes down.
    Result<> press(std::span<const Key> keys) override {
        std::lock_guard lock(acting_);
        TRY(take_keyboard());
        std::vector<xcb_keysym_t> missing;
        for (Key key : keys) {
            if (layout_.key_with(key.symbol) == 0) missing.push_back(key.symbol);
        }
        if (layout_.add(missing) < missing.size())
            return fail("The keyboard layout has no room for this key.");
        std::vector<xcb_keycode_t> codes;
        for (Key key : keys)
            codes.push_back(layout_.key_with(key.symbol));

        // Noted before the event is queued, so that the note is there when the key arrives. Escape
        // within a combination isn't noted.
        if (keys.size() == 1 && keys[0].symbol == XKB_KEY_Escape) activity_.note_own_escape();
        for (xcb_keycode_t code : codes)
            key_event(code, true);
        // A failure is kept until the keys have been released; returning at once would skip the
        // releases.
        const auto pressed = carry_out();
        system_clock().sleep(key_held);
        for (xcb_keycode_t code : codes | std::views::reverse)
            key_event(code, false);
        TRY(carry_out());
        return pressed;
    }

    Result<> type_text(std::string_view text, std::stop_token stop) override {
        std::vector<xcb_keysym_t> symbols;
        for (char32_t character : to_characters(text)) {
            // Dropped so that "\r\n" gives one Return and not two.
            if (character == U'\r') continue;
            const xcb_keysym_t symbol =
                character == U'\n' ? XKB_KEY_Return : xkb_utf32_to_keysym(std::uint32_t(character));
            // A character without a key symbol is left out and the rest is still typed.
            if (symbol != XKB_KEY_NoSymbol) symbols.push_back(symbol);
        }
        std::lock_guard lock(acting_);
        if (symbols.empty()) return {};
        TRY(take_keyboard());
        // A stroke states only whether it needs Shift, so an active Caps Lock would turn the case
        // of letters.
        const bool caps_lock = set_caps_lock(false);
        const auto typed = type_symbols(symbols, stop);
        if (caps_lock) set_caps_lock(true);
        return typed;
    }

private:
    // Types the text in rounds. If 12 different characters are missing and the first 10 get keys,
    // this round ends before the eleventh; the keys are then taken back and the next round goes on
    // from there.
    Result<> type_symbols(std::span<const xcb_keysym_t> symbols, const std::stop_token& stop) {
        while (true) {
            const std::size_t count = make_typeable(symbols);
            TRY(type_strokes(symbols.first(count), stop));
            symbols = symbols.subspan(count);
            if (symbols.empty()) return {};
            // More different characters than there are keys for them: the keys are used a second time.
            if (!layout_.extended()) return fail("The keyboard layout has no room for this text.");
            // A program looks up a key's character when it reads the event, so reusing the keys
            // too soon would change text already sent.
            if (!system_clock().sleep(time_to_read, stop)) return stopped();
            layout_.take_back();
        }
    }

    // Gives keys to what the layout lacks and returns how many of the symbols can now be typed.
    std::size_t make_typeable(std::span<const xcb_keysym_t> symbols) {
        std::vector<xcb_keysym_t> missing;
        for (xcb_keysym_t symbol : symbols) {
            if (!layout_.stroke_for(symbol) && std::ranges::find(missing, symbol) == missing.end())
                missing.push_back(symbol);
        }
        layout_.add(missing);
        // Typing must keep its order, so what follows the first symbol without a key waits too.
        // For a, λ, b, μ with room for λ alone this gives 3.
        const auto first_without =
            std::ranges::find_if(symbols, [&](xcb_keysym_t symbol) { return !layout_.stroke_for(symbol); });
        return std::size_t(first_without - symbols.begin());
    }

    // Each symbol must have a stroke, since the result of stroke_for is used unchecked. The count
    // from make_typeable ensures it.
    Result<> type_strokes(std::span<const xcb_keysym_t> symbols, const std::stop_token& stop) {
        const xcb_keycode_t shift = layout_.key_with(XKB_KEY_Shift_L);
        bool shifted = false;
        const auto set_shift = [&](bool wanted) {
            // Shift is sent only when it changes: "ABc" gives Shift down, A, B, Shift up, c.
            if (wanted != shifted) key_event(shift, wanted);
            shifted = wanted;
        };
        std::size_t in_row = 0;
        for (xcb_keysym_t symbol : symbols) {
            if (stop.stop_requested()) break;
            const auto stroke = layout_.stroke_for(symbol);
            set_shift(stroke->shift);
            if (symbol == XKB_KEY_Escape) activity_.note_own_escape();
            key_event(stroke->code, true);
            key_event(stroke->code, false);
            const bool line_ends = symbol == XKB_KEY_Return || symbol == XKB_KEY_Tab;
            if (!line_ends && ++in_row < characters_in_a_row) continue;
            // Let go before the round trip and the pause, so Shift isn't held through the wait or
            // left down if carry_out fails.
            set_shift(false);
            TRY(carry_out());
            system_clock().sleep(line_ends ? pause_after_line : pause_after_row, stop);
            in_row = 0;
        }
        // Sends a last row of fewer than 32 characters, and also what was queued when a stop ended
        // the loop.
        set_shift(false);
        TRY(carry_out());
        if (stop.stop_requested()) return stopped();
        return {};
    }

    static std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

    // Reads the layout anew and waits until the user's hand has left Ctrl, Shift and their like: the shortcut
    // that brought us here may still be held. A key that stays down is let go for them.
    Result<> take_keyboard() {
        if (!layout_.refresh()) return no_desktop();
        for (auto waited = 0ms; held_modifiers() != 0; waited += 10ms) {
            if (waited >= longest_hold) {
                release_modifiers();
                break;
            }
            system_clock().sleep(10ms);
        }
        return {};
    }

    std::uint8_t held_modifiers() {
        Reply<xcb_xkb_get_state_reply_t> state(
            xcb_xkb_get_state_reply(x_, xcb_xkb_get_state(x_, XCB_XKB_ID_USE_CORE_KBD), nullptr));
        // Base modifiers are those held down, not latched or locked ones. Lock is masked out
        // because set_caps_lock deals with it. No answer counts as nothing held, which ends the
        // wait.
        return state ? state->baseMods & ~XCB_MOD_MASK_LOCK : 0;
    }

    void release_modifiers() {
        Reply<xcb_query_keymap_reply_t> down(xcb_query_keymap_reply(x_, xcb_query_keymap(x_), nullptr));
        Reply<xcb_get_modifier_mapping_reply_t> modifiers(
            xcb_get_modifier_mapping_reply(x_, xcb_get_modifier_mapping(x_), nullptr));
        if (!down || !modifiers) return;
        const std::span codes(xcb_get_modifier_mapping_keycodes(modifiers.get()),
                              std::size_t(xcb_get_modifier_mapping_keycodes_length(modifiers.get())));
        for (xcb_keycode_t code : codes) {
            // The mapping fills unused places with 0. The keymap has one bit for each key: code 37
            // is bit 5 of byte 4.
            if (code != 0 && (down->keys[code / 8] >> (code % 8) & 1) != 0) key_event(code, false);
        }
    }

    // Returns how it was.
    bool set_caps_lock(bool on) {
        Reply<xcb_xkb_get_state_reply_t> state(
            xcb_xkb_get_state_reply(x_, xcb_xkb_get_state(x_, XCB_XKB_ID_USE_CORE_KBD), nullptr));
        const bool was_on = state && (state->lockedMods & XCB_MOD_MASK_LOCK) != 0;
        // The mask confines the change to Caps Lock. A state that can't be read counts as off.
        if (was_on != on)
            xcb_xkb_latch_lock_state(x_, XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK,
                                     on ? XCB_MOD_MASK_LOCK : 0, 0, 0, 0, 0, 0);
        return was_on;
    }

    void key_event(xcb_keycode_t code, bool down) {
        xcb_test_fake_input(x_, down ? XCB_KEY_PRESS : XCB_KEY_RELEASE, code, XCB_CURRENT_TIME, XCB_NONE, 0,
                            0, 0);
    }

    void click_button(std::uint8_t button) {
        xcb_test_fake_input(x_, XCB_BUTTON_PRESS, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        xcb_test_fake_input(x_, XCB_BUTTON_RELEASE, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
    }

    // Returns when the server has done what was asked so far.
    Result<> carry_out() {
        // The focus itself is of no interest. The server handles a connection's requests in order,
        // so this answer proves that the earlier ones are done.
        Reply<xcb_get_input_focus_reply_t> done(
            xcb_get_input_focus_reply(x_, xcb_get_input_focus(x_), nullptr));
        x_.discard_events();
        activity_.note_own_input();
        last_typed_ = system_clock().steady_now();
        // Wakes the tidier, which sleeps without a deadline while nothing is added.
        if (layout_.extended()) typed_.notify_one();
        if (!done) return no_desktop();
        return {};
    }

    static std::unexpected<Failure> no_desktop() {
        return fail("This desktop takes no keyboard or mouse input from programs.");
    }

    // What was added to the layout goes when no program can be behind with its keys any more.
    void tidy_layout(const std::stop_token& stop) {
        std::unique_lock lock(acting_);
        const auto ending = [&] { return stop.stop_requested(); };
        // Both waits release acting_, so actions can go on meanwhile. A stop leaves the loop even
        // with keys still added.
        while (typed_.wait(lock, stop, [&] { return layout_.extended(); }) && !ending()) {
            const auto read_by_all = last_typed_ + layout_kept;
            typed_.wait_until(lock, stop, read_by_all, ending);
            // Typing may have moved the deadline during the wait: after keys at 0 s and 3 s this
            // wakes at 5 s, finds 8 s not reached and waits again.
            if (system_clock().steady_now() >= last_typed_ + layout_kept) layout_.take_back();
        }
        if (!layout_.extended()) return;
        // At the end the shorter wait has to do. It takes no stop token, as the stop has already
        // been requested and would cut it short.
        system_clock().sleep(time_to_read);
        layout_.take_back();
    }

    UserActivity& activity_;
    XConnection x_;
    std::mutex acting_;
    TypingLayout layout_;
    std::condition_variable_any typed_;
    std::chrono::steady_clock::time_point last_typed_;
    // Declared last, so the thread starts when the members it uses exist.
    std::jthread tidier_;
};

} // namespace

std::optional<Key> key_named(std::string_view name) {
    const auto known = std::ranges::find(named_keys, lower_case(name), &NamedKey::name);
    if (known != std::end(named_keys)) return Key{known->symbol};
    // Counted in characters, not bytes, so "ä" passes. The name is taken as written here: "A"
    // gives the capital's symbol.
    const std::u32string characters = to_characters(name);
    if (characters.size() != 1) return std::nullopt;
    const xcb_keysym_t symbol = xkb_utf32_to_keysym(std::uint32_t(characters[0]));
    if (symbol == XKB_KEY_NoSymbol) return std::nullopt;
    return Key{symbol};
}

std::unique_ptr<Input> desktop_input(UserActivity& activity) {
    return std::make_unique<DesktopInput>(activity);
}

} // namespace zizo
