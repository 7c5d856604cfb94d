// Synthetic mouse and key events by the XTEST extension, through XCB.
#include "platform/input.h"

#include "base/comes_to_be.h"
#include "base/text.h"
#include "platform/linux/atspi/field_writer.h"
#include "platform/linux/input_method.h"
#include "platform/linux/x11/held_keys.h"
#include "platform/linux/x11/key_watch.h"
#include "platform/linux/x11/typing_layout.h"
#include "platform/linux/x11/waiting_shortcut.h"
#include "platform/linux/x11/window_tree.h"
#include "platform/session.h"
#include "platform/user_activity.h"

#include <fmt/format.h>
#include <xcb/xtest.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <functional>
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

// Besides the names that X11 has for them.
constexpr NamedKey other_names[] = {
    {"enter", XKB_KEY_Return},       {"esc", XKB_KEY_Escape},     {"del", XKB_KEY_Delete},
    {"ins", XKB_KEY_Insert},         {"pageup", XKB_KEY_Page_Up}, {"pgup", XKB_KEY_Page_Up},
    {"pagedown", XKB_KEY_Page_Down}, {"pgdn", XKB_KEY_Page_Down}, {"arrowup", XKB_KEY_Up},
    {"arrowdown", XKB_KEY_Down},     {"arrowleft", XKB_KEY_Left}, {"arrowright", XKB_KEY_Right},
    {"shift", XKB_KEY_Shift_L},      {"ctrl", XKB_KEY_Control_L}, {"control", XKB_KEY_Control_L},
    {"alt", XKB_KEY_Alt_L},          {"win", XKB_KEY_Super_L},    {"super", XKB_KEY_Super_L},
    {"meta", XKB_KEY_Super_L},
};

// Programs read their events in pieces; these pauses keep a long text from piling up in front of a slow one.
constexpr std::size_t characters_in_a_row = 32, repeats_in_a_row = 2048, many_characters = 100;
constexpr Milliseconds pause_after_row = 3ms, pause_after_line = 12ms;
constexpr Milliseconds key_held = 20ms;
constexpr Milliseconds time_to_notice = 40ms; // for programs, that the pointer has come
// A button that its key presses is down for a tenth of a second, and takes no second press meanwhile.
constexpr Milliseconds button_held = 120ms;
// GTK's choice of a file name takes Enter only when it has looked into the folder, a moment after the last
// letter.
constexpr Milliseconds time_to_take_in = 200ms, slowest_dialog = 3s;
// As long as a program may take to come to a key whose character the layout lacks.
constexpr Milliseconds layout_kept = 5s;
constexpr Milliseconds time_to_read = 300ms, slowest_program = 10s, slowest_manager = 2s, time_to_stop = 1s,
                       longest_hold = 500ms;
// Of an input method, for the next of many keys and for a single one.
constexpr Milliseconds time_to_compose = 100ms, time_for_one_key = 20ms;
constexpr std::int64_t most_notches = 1000;

// LibreOffice collects the letters of a word for a moment, but writes an emoji at once.
bool may_overtake(std::span<const xcb_keysym_t> symbols, std::size_t place) {
    const auto is_long = [](xcb_keysym_t symbol) { return xkb_keysym_to_utf32(symbol) > 0xffff; };
    return place > 0 && place < symbols.size() && is_long(symbols[place]) && !is_long(symbols[place - 1]) &&
           symbols[place - 1] != XKB_KEY_space;
}

bool ends_field(xcb_keysym_t symbol) { return symbol == XKB_KEY_Return || symbol == XKB_KEY_Tab; }

// Up to the next Enter or Tab.
std::u32string words_at(std::span<const xcb_keysym_t> symbols) {
    std::u32string words;
    for (const xcb_keysym_t symbol : symbols) {
        const std::uint32_t character = xkb_keysym_to_utf32(symbol);
        if (is_control(character)) break;
        words += char32_t(character);
    }
    return words;
}

// They have letters and digits, alone or with Alt.
bool may_press_button(std::span<const Key> keys) {
    const bool is_alone = keys.size() == 1 || (keys.size() == 2 && keys[0].symbol == XKB_KEY_Alt_L);
    return is_alone && !is_control(xkb_keysym_to_utf32(keys.back().symbol));
}

// By whatever window they are got at last.
class Meant {
public:
    Meant(XConnection& x, const Addressee& addressee)
        : x_(x), window_(xcb_window_t(addressee.window)), with_what_opens_(addressee.with_what_opens) {
        if (with_what_opens_) open_before_ = x_.numbers(x_.root(), "_NET_CLIENT_LIST");
    }

    bool is_anyone() const { return window_ == XCB_NONE; }
    bool ends_for_user() const { return is_anyone() || with_what_opens_; }
    bool is(xcb_window_t focus) const {
        if (lies_in(x_, focus, window_)) return true;
        const xcb_window_t frame = with_what_opens_ ? frame_of(x_, focus) : XCB_NONE;
        return frame != XCB_NONE &&
               (frame == frame_of(x_, window_) || has_opened(windows_in(x_, std::array{frame}).front()));
    }

private:
    bool has_opened(xcb_window_t other) const {
        if (std::ranges::count(open_before_, other) > 0) return false;
        if (client_of(x_, other) == client_of(x_, window_)) return true;
        return std::ranges::count(x_.numbers(other, "WM_TRANSIENT_FOR"), window_) > 0;
    }

    XConnection& x_;
    xcb_window_t window_;
    bool with_what_opens_;
    std::vector<xcb_window_t> open_before_;
};

bool is_among(const xcb_query_keymap_reply_t& down, xcb_keycode_t code) {
    return code != 0 && (down.keys[code / 8] >> (code % 8) & 1) != 0;
}

class DesktopInput : public Input {
public:
    DesktopInput(UserActivity& activity, GlobalShortcuts* own_shortcuts)
        : activity_(activity), own_shortcuts_(own_shortcuts), layout_(x_),
          tidier_([this](std::stop_token stop) { tidy_layout(stop); }) {}

    ~DesktopInput() override {
        tidier_.request_stop();
        tidier_.join();
    }

    Result<> move_pointer(Point place) override {
        std::lock_guard lock(acting_);
        TRY(reach_other_windows());
        aimed_at_ = place;
        put_pointer(place);
        TRY(carry_out());
        system_clock().sleep(time_to_notice);
        return {};
    }

    Result<> click(MouseButton button, int times) override {
        std::lock_guard lock(acting_);
        return click_button(button == MouseButton::left ? 1 : 3, times);
    }

    Result<> turn_wheel(std::int64_t notches) override {
        std::lock_guard lock(acting_);
        return click_button(notches > 0 ? 4 : 5, std::abs(std::clamp(notches, -most_notches, most_notches)));
    }

    Result<> press(std::span<const Key> keys, const Addressee& only_in) override {
        std::lock_guard lock(acting_);
        const Meant meant(x_, only_in);
        const auto aside = have_input_method_aside();
        TRY(take_keyboard());
        const auto codes = TRY(codes_of(keys));
        if (may_press_button(keys)) let_button_rise(codes.back(), {});
        const bool is_escape = keys.size() == 1 && keys[0].symbol == XKB_KEY_Escape;
        const auto shortcuts_aside = put_shortcuts_aside();
        const bool may_copy =
            aside && input_method_aside_.let_in && keys.size() == 2 && keys[0].symbol == XKB_KEY_Control_L;
        if (may_copy) input_method_aside_.let_in(true);
        const auto pressed = send_keys(meant, [&] {
            if (is_escape) activity_.note_own_escape();
            for (xcb_keycode_t code : codes)
                key_event(code, true);
            // Together: a Shift of the user's between them would come up with ours.
            auto held = key_held;
            for (xcb_keycode_t code : codes | std::views::reverse)
                key_event(code, false, std::exchange(held, 0ms));
        });
        if (may_press_button(keys)) read_at_[codes.back()] = system_clock().steady_now();
        if (may_copy) {
            KeyWatch().wait_until_keys_have_passed(input_method_aside_.process, time_for_one_key);
            input_method_aside_.let_in(false);
        }
        return pressed;
    }

    Result<> press_repeatedly(Key held, Key key, std::size_t times, std::stop_token stop) override {
        std::lock_guard lock(acting_);
        const auto aside = have_input_method_aside();
        TRY(take_keyboard(stop));
        const bool is_alone = held == Key();
        const auto codes = TRY(codes_of(std::array{is_alone ? key : held, key}));
        KeyWatch watch;
        std::size_t done = 0;
        do {
            if (watch.user_has_pressed() || watch.keyboard_has_moved())
                return fail("The keyboard was needed elsewhere meanwhile - try again.");
            const auto move_key = [&](xcb_keycode_t code, bool down) {
                if (down) watch.note_own_press();
                key_event(code, down);
            };
            if (done < times && !is_alone) move_key(codes[0], true);
            for (const auto row_end = std::min(times, done + repeats_in_a_row); done < row_end; ++done) {
                move_key(codes[1], true);
                move_key(codes[1], false);
            }
            if (times > 0 && !is_alone) move_key(codes[0], false);
            TRY(carry_out());
            if (!watch.wait_until_keys_are_read(0ms, slowest_program, stop))
                return stop.stop_requested() ? stopped() : fail("The program stopped answering.");
        } while (done < times);
        return {};
    }

    void wait_until_let_go(Key key, Milliseconds limit, std::stop_token stop) override {
        std::lock_guard lock(acting_);
        if (!layout_.refresh()) return;
        const xcb_keycode_t code = layout_.key_with(xkb_keysym_to_lower(key.symbol));
        const auto is_let_go = [&] {
            const auto down = x_.ask(xcb_query_keymap, xcb_query_keymap_reply);
            return held_modifiers() == 0 && !(down && is_among(*down, code));
        };
        comes_to_be(is_let_go, limit, 15ms, stop);
    }

    bool wait_until_keys_are_read(Milliseconds limit, std::stop_token stop) override {
        return KeyWatch().wait_until_keys_are_read(0ms, limit, std::move(stop));
    }

    Result<> type_text(std::string_view text, std::stop_token stop, const Addressee& only_in,
                       Pace pace) override {
        const auto symbols = symbols_of(text);
        std::lock_guard lock(acting_);
        const Meant meant(x_, only_in);
        if (symbols.empty()) return {};
        const auto aside = have_input_method_aside();
        return type_whole(symbols, stop, meant, pace);
    }

    std::shared_ptr<void> put_input_method_aside() override {
        std::lock_guard lock(acting_);
        return have_input_method_aside();
    }

    std::shared_ptr<UsersKeys> hold_users_keys() override {
        std::lock_guard lock(acting_);
        const bool are_held = held_keys_ && !held_keys_->have_been_handed_on();
        if (are_held || !take_keyboard() || !release_all_keys()) return nullptr;
        held_keys_ = std::make_shared<HeldKeys>(x_, activity_, layout_);
        if (!held_keys_->have_been_handed_on()) return std::make_shared<Hold>(*this, held_keys_);
        held_keys_.reset();
        return nullptr;
    }

    std::shared_ptr<void> hold_users_keys_from(std::span<const KeyCombination> combinations) override {
        if (!own_shortcuts_) return nullptr;
        const std::lock_guard lock(acting_);
        if (const auto last = users_shortcut_.lock()) last->hand_on(); // the keys can be held back only once
        const auto waiting = std::make_shared<WaitingShortcut>(*own_shortcuts_, combinations);
        users_shortcut_ = waiting;
        return waiting;
    }

private:
    class Hold : public UsersKeys {
    public:
        Hold(DesktopInput& input, std::shared_ptr<HeldKeys> keys) : input_(input), keys_(std::move(keys)) {}
        ~Hold() override { hand_on(); }

        void hand_on() override {
            const std::lock_guard lock(input_.acting_);
            if (input_.held_keys_ == keys_) input_.held_keys_.reset();
            keys_->hand_on();
        }
        void wait_anew() override { keys_->wait_anew(); }
        Milliseconds have_waited() override { return keys_->have_waited(); }
        bool change_window() override { return keys_->change_window(); }
        bool is_only_a_click() override { return keys_->is_only_a_click(); }
        void hand_on_click() override { keys_->hand_on_click(); }

    private:
        DesktopInput& input_;
        const std::shared_ptr<HeldKeys> keys_;
    };

    // What the user has been composing stands before whatever we press.
    std::shared_ptr<void> have_input_method_aside() {
        std::string dropped;
        xcb_window_t where = XCB_NONE;
        {
            std::lock_guard lock(input_method_lock_);
            if (!input_method_aside_.held) {
                KeyWatch watch;
                where = watch.window();
                input_method_aside_ = input_method_.put_aside(
                    {.window = watch.window_in_process(),
                     .is_busy = [&] { return watch.program_is_at_work(); },
                     .turns_late = traits_of(watch.process()).turns_late_to_method,
                     .press_any_key = [&](std::uint32_t process) { press_any_key(watch, process); }});
                dropped = std::exchange(input_method_aside_.dropped, "");
            }
            if (!input_method_aside_.held) return nullptr;
            ++input_method_holders_;
        }
        std::shared_ptr<void> aside(this, [](DesktopInput* self) { self->give_input_method_back(); });
        if (!dropped.empty()) (void)type_whole(symbols_of(dropped), {}, Meant(x_, where), Pace::of_program);
        return aside;
    }

    void press_any_key(KeyWatch& watch, std::uint32_t input_method) {
        if (!layout_.refresh()) return;
        const xcb_keycode_t code = layout_.key_without_meaning();
        if (code == 0) return;
        key_event(code, true);
        key_event(code, false);
        if (carry_out()) wait_for_keys(watch, input_method);
    }

    static void wait_for_keys(KeyWatch& watch, std::uint32_t input_method, const std::stop_token& stop = {}) {
        watch.wait_until_keys_are_read(0ms, slowest_program, stop);
        watch.wait_until_keys_have_passed(input_method, time_for_one_key, stop);
    }

    // By the last one who holds it. Keys that are still on their way would become words after all, and ibus
    // may rest for a moment before it comes to them.
    void give_input_method_back() {
        {
            std::lock_guard lock(input_method_lock_);
            if (input_method_holders_ > 1) return void(--input_method_holders_);
        }
        if (keys_under_way_) {
            KeyWatch watch;
            watch.wait_until_keys_are_read(input_method_aside_.is_ibus ? time_to_read : 0ms, slowest_program);
            watch.wait_until_keys_have_passed(input_method_aside_.process, time_to_compose);
        }
        std::lock_guard lock(input_method_lock_);
        if (--input_method_holders_ == 0) input_method_aside_.held.reset();
    }

    static std::vector<xcb_keysym_t> symbols_of(std::string_view text) {
        std::vector<xcb_keysym_t> symbols;
        for (char32_t character : to_characters(text)) {
            if (character == U'\r') continue;
            const xcb_keysym_t symbol =
                character == U'\n' ? XKB_KEY_Return : xkb_utf32_to_keysym(std::uint32_t(character));
            if (symbol != XKB_KEY_NoSymbol) symbols.push_back(symbol);
        }
        return symbols;
    }

    Result<> type_whole(std::span<const xcb_keysym_t> symbols, const std::stop_token& stop,
                        const Meant& only_in, Pace pace) {
        TRY(take_keyboard(stop));
        const bool caps_lock = set_caps_lock(false);
        const auto typed = type_symbols(symbols, stop, only_in, pace);
        if (caps_lock) set_caps_lock(true);
        xcb_flush(x_);
        return typed;
    }

    // What the layout lacks gets a key of its own. Shift comes along where a sign is on its key only with it,
    // such as "/" on a German keyboard. Programs know "ctrl+1" by the key alone.
    Result<std::vector<xcb_keycode_t>> codes_of(std::span<const Key> keys) {
        const auto code_of = [&](Key key) { return layout_.key_with(xkb_keysym_to_lower(key.symbol)); };
        if (!std::ranges::all_of(keys, code_of)) {
            KeyWatch().wait_until_keys_are_read(time_to_read, longest_hold);
            for (const Key key : keys)
                if (code_of(key) == 0)
                    change_layout([&] { layout_.add_for_shortcuts(xkb_keysym_to_lower(key.symbol)); });
        }
        if (!std::ranges::all_of(keys, code_of)) return fail("The keyboard layout has no room for this key.");
        const auto needs_shift = [&](Key key) {
            const bool is_digit = key.symbol >= XKB_KEY_0 && key.symbol <= XKB_KEY_9;
            const auto stroke = layout_.stroke_for(xkb_keysym_to_lower(key.symbol));
            return stroke && stroke->shift && (keys.size() == 1 || !is_digit);
        };
        std::vector<xcb_keycode_t> codes;
        if (std::ranges::any_of(keys, needs_shift) && std::ranges::count(keys, Key{XKB_KEY_Shift_L}) == 0)
            codes.push_back(layout_.key_with(XKB_KEY_Shift_L));
        std::ranges::transform(keys, std::back_inserter(codes), code_of);
        return codes;
    }

    Result<> type_symbols(std::span<const xcb_keysym_t> symbols, const std::stop_token& stop,
                          const Meant& only_in, Pace pace) {
        KeyWatch watch;
        std::size_t typed = 0, typeable = 0;
        const auto wait = [&] { wait_for_keys(watch, input_method_aside_.process, stop); };
        const bool has_method = input_method_aside_.process != 0, is_ibus = input_method_aside_.is_ibus;
        const ProgramTraits program = has_method ? traits_of(watch.process()) : ProgramTraits();
        const bool is_long = symbols.size() > many_characters;
        bool mixes_keys = symbols.size() > 1 && is_ibus && program.mixes_unanswered_keys;
        std::shared_ptr<TextWriter> writer;
        int tries = 1;
        bool by_ibus = false;
        const std::uint64_t window = watch.window_in_process();
        const auto write_by_ibus = [&] {
            writer = input_method_.writer(wait);
            by_ibus = true;
            // A window that has just opened turns to it a few keys later, others never do.
            tries = mixes_keys && without_ibus_ != window ? 5 : 1;
        };
        const auto do_without_writer = [&] {
            if (mixes_keys && !by_ibus) return write_by_ibus();
            writer = nullptr;
            without_ibus_ = window;
            mixes_keys = false;
        };
        // With an input method, each key takes milliseconds in some programs, whatever the method does. Only
        // these few take a long text whole; Tk would lose pieces of it.
        if (is_long && program.takes_long_text_whole)
            writer = field_writer(watch.process(), wait);
        else if (mixes_keys || (is_ibus && is_long && watch.program() == "xterm"))
            write_by_ibus();
        const auto broken_off = [&](std::string_view why) {
            // It may have been Escape, and then the stop is on its way.
            if (!system_clock().sleep(time_to_stop, stop)) return stopped();
            return fail(fmt::format("{} after {} of {} characters, and the rest was NOT typed - look at what "
                                    "arrived before you go on",
                                    why, typed, symbols.size()));
        };
        const bool by_hand = pace == Pace::of_hand;
        while (typed < symbols.size()) {
            if (by_hand && typed < typeable) let_button_rise(layout_.stroke_for(symbols[typed])->code, stop);
            if (stop.stop_requested()) return stopped();
            if (only_in.ends_for_user() && watch.user_has_pressed())
                return broken_off("the user took the keyboard or mouse");
            if (watch.keyboard_has_moved()) return broken_off("another program got the keyboard");
            // A letter may be a shortcut, and the next ones are not meant for what it opens.
            if (by_hand && watch.keyboard_has_changed_window())
                return broken_off("a key has opened another window");
            if (typed < typeable) {
                if (may_overtake(symbols, typed) && traits_of(watch.process()).is_late_with_letters) {
                    watch.wait_until_keys_are_read(0ms, slowest_program, stop);
                    if (!system_clock().sleep(time_to_read, stop)) return stopped();
                }
                const bool one_by_one = mixes_keys || writer;
                // What it sends or saves has to be complete, also for a dialog that reads its field later.
                const std::size_t words_end =
                    symbols.size() - (symbols.size() > 1 && ends_field(symbols.back()));
                if (typed == words_end) {
                    is_done_with_key(watch, stop);
                    if (is_dialog(watch.window()))
                        watch.wait_until_idle(time_to_take_in, slowest_dialog, stop);
                }
                const auto row = std::min({typeable - typed, one_by_one || by_hand ? 1 : characters_in_a_row,
                                           typed < words_end ? words_end - typed : 1});
                const auto [code, has_shift] = *layout_.stroke_for(symbols[typed]);
                const int presses = has_shift ? 2 : 1;
                typed += TRY(type_row(symbols.subspan(typed, row), watch, only_in));
                if (by_hand) {
                    const bool goes_on = is_done_with_key(watch, stop);
                    if (!goes_on && typed < symbols.size())
                        return broken_off("the program stopped answering");
                    read_at_[code] = system_clock().steady_now();
                }
                if (!one_by_one) {
                    system_clock().sleep(ends_field(symbols[typed - 1]) ? pause_after_line : pause_after_row);
                    continue;
                }
                const bool by_writer = writer && writer->has_passed(presses);
                if (by_writer)
                    keys_under_way_ = false;
                else if (!ends_field(symbols[typed - 1]) && --tries == 0) // a chat may keep Enter to itself
                    do_without_writer();
                if (const std::u32string words = words_at(symbols.subspan(typed));
                    by_writer && !words.empty()) {
                    if (!writer->write(from_characters(words))) return broken_off("the program took no more");
                    typed += words.size();
                    typeable = std::max(typed, typeable);
                }
                continue;
            }
            // The first character replaces what is selected, and Enter does what it does there.
            const auto by_keys = symbols.subspan(typed, writer ? 1 : std::dynamic_extent);
            const auto more = make_typeable(by_keys, watch, stop);
            if (!more) return broken_off(more.error().sentence);
            typeable += *more;
        }
        return {};
    }

    bool is_dialog(xcb_window_t window) {
        const xcb_window_t outer = windows_in(x_, std::array{frame_of(x_, window)}).front();
        return !x_.numbers(outer, "WM_TRANSIENT_FOR").empty();
    }

    // Also with what it put off when it read the key, such as to lead the next ones elsewhere.
    bool is_done_with_key(KeyWatch& watch, const std::stop_token& stop) {
        const auto has_answered = [&] { return watch.wait_until_keys_are_read(0ms, slowest_program, stop); };
        const bool is_done = has_answered() && has_answered();
        watch.wait_until_keys_have_passed(input_method_aside_.process, time_for_one_key, stop);
        return is_done;
    }

    // Gives keys to what the layout lacks and returns how many of the symbols can now be typed.
    Result<std::size_t> make_typeable(std::span<const xcb_keysym_t> symbols, KeyWatch& watch,
                                      const std::stop_token& stop) {
        const auto has_key = [&](xcb_keysym_t symbol) { return layout_.stroke_for(symbol).has_value(); };
        const auto catch_up = [&](Milliseconds guess) -> Result<> {
            if (watch.wait_until_keys_are_read(guess, slowest_program, stop)) return {};
            return fail("the program stopped answering");
        };
        const auto add_missing = [&] {
            std::vector<xcb_keysym_t> missing;
            for (const xcb_keysym_t symbol : symbols)
                if (!has_key(symbol) && std::ranges::count(missing, symbol) == 0) missing.push_back(symbol);
            if (!missing.empty()) change_layout([&] { layout_.add(missing); });
            return !missing.empty();
        };
        bool changed = add_missing();
        // More different characters than there are keys for them: the keys are used a second time.
        if (!has_key(symbols.front())) {
            TRY(catch_up(time_to_read));
            change_layout([&] { layout_.take_back(); });
            changed = add_missing();
        }
        if (!has_key(symbols.front())) return fail("the keyboard layout had no more room");
        if (changed) TRY(catch_up(0ms)); // a browser loses the key that comes along with the news
        return std::size_t(std::ranges::find_if_not(symbols, has_key) - symbols.begin());
    }

    // Programs hear of no change while our keyboard is held, and can read none until others are heard again.
    void change_layout(const std::function<void()>& change) {
        if (held_keys_) passage_.emplace(*held_keys_);
        change();
        passage_.reset();
        xcb_flush(x_);
    }

    // Returns how many it has typed.
    Result<std::size_t> type_row(std::span<const xcb_keysym_t> symbols, KeyWatch& watch,
                                 const Meant& only_in) {
        const xcb_keycode_t shift = layout_.key_with(XKB_KEY_Shift_L);
        const auto move_key = [&](xcb_keycode_t code, bool down) {
            if (down) watch.note_own_press();
            key_event(code, down);
        };
        bool shifted = false, line_ends = false;
        std::size_t count = 0;
        const bool has_escape = std::ranges::count(symbols, XKB_KEY_Escape) > 0;
        const auto shortcuts_aside = has_escape ? put_shortcuts_aside() : nullptr;
        TRY(send_keys(only_in, [&] {
            while (!line_ends && count < symbols.size()) {
                const xcb_keysym_t symbol = symbols[count++];
                const auto stroke = layout_.stroke_for(symbol);
                if (std::exchange(shifted, stroke->shift) != stroke->shift) move_key(shift, shifted);
                if (symbol == XKB_KEY_Escape) activity_.note_own_escape();
                move_key(stroke->code, true);
                move_key(stroke->code, false);
                line_ends = ends_field(symbol);
                if (may_overtake(symbols, count)) break;
            }
            if (shifted) move_key(shift, false);
        }));
        return count;
    }

    GlobalShortcuts::Handle put_shortcuts_aside() {
        return own_shortcuts_ ? own_shortcuts_->step_aside() : nullptr;
    }

    // The server hears nobody else between the look at who has the keyboard and the keys, so a click can't
    // give them to another window.
    Result<> send_keys(const Meant& only_in, const std::function<void()>& press) {
        if (only_in.is_anyone()) {
            press();
            return carry_out();
        }
        xcb_grab_server(x_);
        const bool is_there = only_in.is(x_.focus());
        if (is_there) press();
        passage_.reset();
        xcb_ungrab_server(x_);
        TRY(carry_out());
        if (!is_there) return fail("Another window has the keyboard.");
        return {};
    }

    static std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

    // Reads the layout anew and waits until the user's hand has left Ctrl, Shift and their like: the shortcut
    // that brought us here may still be held. A key that stays down is let go for them.
    Result<> take_keyboard(std::stop_token stop = {}) {
        TRY(reach_other_windows());
        let_users_shortcut_go_first(stop);
        if (!layout_.refresh()) return no_desktop();
        for (auto waited = 0ms; held_modifiers() != 0 && waited < longest_hold; waited += 10ms)
            if (!system_clock().sleep(10ms, stop)) return stopped();
        return held_modifiers() != 0 ? release_all_keys() : Result<>();
    }

    // Our keys would wait behind it, and it would go where ours lead.
    void let_users_shortcut_go_first(const std::stop_token& stop) {
        const auto has_gone = [&] {
            const auto waiting = users_shortcut_.lock();
            return !waiting || !waiting->has_come();
        };
        comes_to_be(has_gone, keys_may_wait, 10ms, stop);
    }

    std::uint8_t held_modifiers() {
        const auto state = x_.ask(xcb_xkb_get_state, xcb_xkb_get_state_reply, XCB_XKB_ID_USE_CORE_KBD);
        return state ? state->baseMods & ~XCB_MOD_MASK_LOCK : 0;
    }

    Result<> release_all_keys() {
        const auto down = x_.ask(xcb_query_keymap, xcb_query_keymap_reply);
        for (int code = 8; down && code < 256; ++code)
            if (is_among(*down, xcb_keycode_t(code))) key_event(xcb_keycode_t(code), false);
        return carry_out();
    }

    // Returns how it was.
    bool set_caps_lock(bool on) {
        const auto state = x_.ask(xcb_xkb_get_state, xcb_xkb_get_state_reply, XCB_XKB_ID_USE_CORE_KBD);
        const bool was_on = state && (state->lockedMods & XCB_MOD_MASK_LOCK) != 0;
        if (was_on != on)
            xcb_xkb_latch_lock_state(x_, XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK,
                                     on ? XCB_MOD_MASK_LOCK : 0, 0, 0, 0, 0, 0);
        return was_on;
    }

    void key_event(xcb_keycode_t code, bool down, Milliseconds later = 0ms) {
        keys_under_way_ = true;
        if (down) activity_.note_own_press(true);
        if (held_keys_ && !passage_) passage_.emplace(*held_keys_);
        xcb_test_fake_input(x_, down ? XCB_KEY_PRESS : XCB_KEY_RELEASE, code, std::uint32_t(later.count()),
                            XCB_NONE, 0, 0, 0);
    }

    void let_button_rise(xcb_keycode_t code, const std::stop_token& stop) {
        const auto is_up = read_at_[code] + button_held, now = system_clock().steady_now();
        if (now < is_up) system_clock().sleep(std::chrono::ceil<Milliseconds>(is_up - now), stop);
    }

    void put_pointer(Point place) {
        if (held_keys_)
            held_keys_->put_pointer(place);
        else
            x_.put_pointer(place);
    }

    // A left-handed user may have exchanged the buttons, and ours go the same way as his.
    Result<> click_button(std::uint8_t meant, std::int64_t times) {
        TRY(reach_other_windows());
        std::uint8_t button = meant;
        const auto mapping = x_.ask(xcb_get_pointer_mapping, xcb_get_pointer_mapping_reply);
        for (int place = 0; mapping && place < mapping->map_len; ++place)
            if (xcb_get_pointer_mapping_map(mapping.get())[place] == meant) button = std::uint8_t(place + 1);
        if (held_keys_ && held_keys_->has_click())
            return fail("the user has just clicked, so nothing was clicked for you");
        std::optional<HeldKeys::ClickPassage> passage;
        if (held_keys_) passage.emplace(*held_keys_);
        if (const auto place = std::exchange(aimed_at_, std::nullopt)) put_pointer(*place);
        for (; times > 0; --times) {
            activity_.note_own_press(false);
            xcb_test_fake_input(x_, XCB_BUTTON_PRESS, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
            xcb_test_fake_input(x_, XCB_BUTTON_RELEASE, button, XCB_CURRENT_TIME, XCB_NONE, 0, 0, 0);
        }
        TRY(carry_out());
        // The window manager gets each click first and hands it on when it has time; keys would overtake it.
        // Until then the button counts as down.
        comes_to_be([&] { return !is_down(meant); }, slowest_manager, 2ms);
        return {};
    }

    bool is_down(std::uint8_t button) {
        const auto pointer = x_.pointer();
        return pointer && (pointer->mask & XCB_BUTTON_MASK_1 << (button - 1)) != 0;
    }

    // Returns when the server has done what was asked so far.
    Result<> carry_out() {
        passage_.reset();
        x_.focus();
        if (held_keys_)
            held_keys_->take_events();
        else
            x_.discard_events();
        activity_.note_own_input();
        last_typed_ = system_clock().steady_now();
        if (layout_.extended()) typed_.notify_one();
        if (!x_.works()) return no_desktop();
        return {};
    }

    static std::unexpected<Failure> no_desktop() {
        return fail("This desktop takes no keyboard or mouse input from programs.");
    }

    // What was added to the layout goes when no program can be behind with its keys any more.
    void tidy_layout(const std::stop_token& stop) {
        std::unique_lock lock(acting_);
        const auto ending = [&] { return stop.stop_requested(); };
        while (typed_.wait(lock, stop, [&] { return layout_.extended(); }) && !ending()) {
            const auto read_by_all = last_typed_ + layout_kept;
            typed_.wait_until(lock, stop, read_by_all, ending);
            if (system_clock().steady_now() >= last_typed_ + layout_kept)
                change_layout([&] { layout_.take_back(); });
        }
        if (!layout_.extended()) return;
        system_clock().sleep(time_to_read);
        change_layout([&] { layout_.take_back(); });
    }

    UserActivity& activity_;
    GlobalShortcuts* own_shortcuts_;
    XConnection x_;
    std::mutex acting_;
    std::mutex input_method_lock_;
    InputMethod input_method_;
    InputMethod::Aside input_method_aside_;
    int input_method_holders_ = 0;
    std::uint64_t without_ibus_ = 0;           // the last window that doesn't use it, though it is there
    std::atomic<bool> keys_under_way_ = false; // to their program, as far as we know
    std::shared_ptr<HeldKeys> held_keys_;
    std::weak_ptr<WaitingShortcut> users_shortcut_;
    std::optional<HeldKeys::Passage> passage_; // for keys of ours that are on their way
    TypingLayout layout_;
    std::optional<Point> aimed_at_; // the hand that has just allowed a click may still be moving the mouse
    std::condition_variable_any typed_;
    std::chrono::steady_clock::time_point last_typed_;
    std::array<std::chrono::steady_clock::time_point, 256> read_at_{}; // each key that may press a button
    std::jthread tidier_;
};

} // namespace

std::optional<Key> key_named(std::string_view name) {
    const auto known = std::ranges::find(other_names, lower_case(name), &NamedKey::name);
    if (known != std::end(other_names)) return Key{known->symbol};
    const std::u32string characters = to_characters(name);
    const xcb_keysym_t symbol =
        characters.size() == 1 ? xkb_utf32_to_keysym(std::uint32_t(characters[0]))
                               : xkb_keysym_from_name(std::string(name).c_str(), XKB_KEYSYM_CASE_INSENSITIVE);
    if (symbol == XKB_KEY_NoSymbol) return std::nullopt;
    return Key{symbol};
}

char32_t character_of(Key key) { return xkb_keysym_to_utf32(key.symbol); }

std::unique_ptr<Input> desktop_input(UserActivity& activity, GlobalShortcuts* own_shortcuts) {
    return std::make_unique<DesktopInput>(activity, own_shortcuts);
}

} // namespace zizo
