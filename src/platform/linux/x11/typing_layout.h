#pragma once

#include "platform/linux/x11/x_connection.h"

#define explicit explicit_ // a field of this header has the name of a keyword
#include <xcb/xkb.h>
#undef explicit

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

namespace zizo {

// What is pressed behind the one keyboard that programs see.
struct Keyboards {
    std::vector<std::uint16_t> all;
    std::uint16_t of_tests = 0; // that the server presses for its test extension; 0: there is none
};
Keyboards keyboards_of(const XConnection& x);

// Where an American keyboard has it; 0: nowhere. Under a layout without Latin letters browsers know their
// shortcuts by these places alone, and so do we.
xcb_keycode_t usual_key(xcb_keysym_t symbol);

// The keyboard as programs see it for keys that we press. The X server has a keyboard of its own for them,
// with a layout of its own that follows the user's. There, and only there, characters that the layout lacks
// get keys that otherwise do nothing. The keyboard under the user's hands stays as it is.
class TypingLayout {
public:
    explicit TypingLayout(XConnection& x);

    struct Stroke {
        xcb_keycode_t code = 0;
        bool shift = false;
    };

    // Takes over what the user changed meanwhile. False: no keyboard.
    bool refresh();

    std::optional<Stroke> stroke_for(xcb_keysym_t symbol) const; // that types exactly this
    // The key that has it, with Shift or without, and that programs take for it in a shortcut; 0: there is
    // none.
    xcb_keycode_t key_with(xcb_keysym_t symbol) const;
    xcb_keycode_t key_without_meaning() const;   // 0: every key has one
    void add_for_shortcuts(xcb_keysym_t symbol); // this may change a key that is in use

    // Gives keys to symbols that have none, as many as find room. Programs read the layout when they come to
    // a key, which may be late: what has been added must not change before they did.
    void add(std::span<const xcb_keysym_t> symbols);
    bool extended() const { return !added_.empty(); }
    void take_back(); // all that was added

private:
    struct KeySymbols {
        xcb_keycode_t code = 0;
        std::uint8_t types[4] = {};
        std::uint8_t group_info = 0, width = 0;
        std::vector<xcb_keysym_t> symbols;
        bool operator==(const KeySymbols&) const = default;
    };
    static bool means_nothing(const KeySymbols& key);
    std::vector<KeySymbols> read() const;
    bool write(const std::vector<KeySymbols>& keys) const;
    std::span<const xcb_keysym_t> in_use(const KeySymbols& key) const; // of the user's present group
    std::vector<std::size_t> free_keys(std::size_t wanted) const;

    void change(KeySymbols& key, xcb_keysym_t first, xcb_keysym_t with_shift);
    void find_strokes();

    struct Place {
        xcb_keycode_t code = 0;
        std::uint8_t level = 0; // 1: with Shift; above: with other modifiers
    };

    XConnection& x_;
    std::uint16_t device_;
    std::uint8_t group_ = 0;
    std::vector<KeySymbols> keys_;
    std::unordered_map<xcb_keysym_t, Place> strokes_;
    std::vector<KeySymbols> added_, before_; // the keys that we changed, as they are and as they were
};

} // namespace zizo
