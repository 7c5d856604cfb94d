#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "platform/desktop_windows.h"
#include "platform/geometry.h"
#include "platform/global_shortcuts.h"
#include "platform/users_keys.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string_view>
#include <vector>

namespace zizo {

class UserActivity;

enum class MouseButton { left, right };

// A key by what it means, not by its place: which one it is on this keyboard is found when it is pressed.
struct Key {
    std::uint32_t symbol = 0;
    bool operator==(const Key&) const = default;
};

// "enter", "esc", "pgup", "f5", "minus", "ctrl", "super" and their like, in any letter case, or exactly one
// character: the key that types it, with or without Shift.
std::optional<Key> key_named(std::string_view name);
// Which it types alone: of Enter, Tab and their like a control character. 0: none.
char32_t character_of(Key key);

// The window that keys are meant for. No other one gets them.
struct Addressee {
    Addressee(WindowId window = 0, bool with_what_opens = false)
        : window(window), with_what_opens(with_what_opens) {}

    WindowId window; // 0: whatever has the keyboard, such as the desktop itself
    // Also what they open there, as long as the user presses nothing: that ends a text.
    bool with_what_opens;
};

// How soon one key of a text may follow the other. A field takes them as fast as its program reads them.
// Where no field has the keyboard, a key may press a button or open the field that takes the rest, and
// programs count on a hand that needs a moment for each.
enum class Pace { of_program, of_hand };

// The pointer and the keyboard, moved as if by hand. From any thread, one action at a time: a text is typed
// to its end before the next action begins. Every event is noted in the user activity, which so tells the
// user's own input apart.
class Input {
public:
    virtual ~Input() = default;

    virtual Result<> move_pointer(Point place) = 0; // and waits until programs have noticed that
    // Where the pointer was moved to. Returns when the click has reached the window there.
    virtual Result<> click(MouseButton button, int times = 1) = 0;
    virtual Result<> turn_wheel(std::int64_t notches) = 0; // above 0: away from the user, the content goes up

    // All down in this order, a moment later up again in reverse order.
    virtual Result<> press(std::span<const Key> keys, const Addressee& only_in = {}) = 0;
    // As fast as the program reads them. Without `held` it is pressed alone. It ends early like type_text.
    virtual Result<> press_repeatedly(Key held, Key key, std::size_t times, std::stop_token stop = {}) = 0;
    // Until the user's hand has left this key and Ctrl, Shift and their like, or the limit has come.
    virtual void wait_until_let_go(Key key, Milliseconds limit, std::stop_token stop = {}) = 0;
    // Until the program with the keyboard has come to the last key that was pressed. False: it hangs.
    virtual bool wait_until_keys_are_read(Milliseconds limit, std::stop_token stop = {}) = 0;

    // Every character of every script arrives, whatever the keyboard layout. A line feed is Enter, a tab is
    // Tab, a carriage return is left out. It ends early with a stop, and with a failure that says how far
    // it came when another program gets the keyboard or the user presses anything. He may where it is meant
    // for a window alone.
    virtual Result<> type_text(std::string_view text, std::stop_token stop = {},
                               const Addressee& only_in = {}, Pace pace = Pace::of_program) = 0;

    // Each action puts the user's input method aside, which would make words of our keys, and gives it back.
    // Whoever has several holds this meanwhile. Null: none is at work.
    virtual std::shared_ptr<void> put_input_method_aside() = 0;

    // Null: somebody else has them, or this desktop can't hold them. A busy program can't keep them for
    // longer than a moment.
    virtual std::shared_ptr<UsersKeys> hold_users_keys() { return nullptr; }
    // The same, but only from his next press of one of these on, and for no longer than `keys_may_wait`. What
    // we press doesn't wait.
    virtual std::shared_ptr<void> hold_users_keys_from(std::span<const KeyCombination>) { return nullptr; }
};

// What we press is meant for the program in front, also where it is one of our own shortcuts.
std::unique_ptr<Input> desktop_input(UserActivity& activity, GlobalShortcuts* own_shortcuts = nullptr);

} // namespace zizo
