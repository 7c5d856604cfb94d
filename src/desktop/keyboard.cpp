#include "desktop/keyboard.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/app_text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds between_combos = 30ms;
constexpr Milliseconds before_paste = 60ms, before_restore = 450ms;
constexpr Milliseconds slowest_paste = 3s; // of a busy program

std::vector<std::string> pieces_of(std::string_view text, std::string_view separator) {
    std::vector<std::string> pieces;
    for (std::string_view piece : split(text, separator)) {
        if (piece = trim(piece); !piece.empty()) pieces.emplace_back(piece);
    }
    return pieces;
}

// These know no paste from the clipboard, only from the text that is marked somewhere.
bool is_old_terminal(std::string_view program) {
    constexpr std::string_view names[] = {"xterm", "uxterm", "urxvt", "rxvt", "st"};
    return std::ranges::find(names, program) != std::end(names);
}

} // namespace

Result<> Keyboard::press_key_combo(std::string_view combo) {
    std::vector<Key> keys;
    for (const std::string& name : pieces_of(combo, "+")) {
        const auto key = key_named(name);
        if (!key) return fail("unknown key: " + name);
        keys.push_back(*key);
    }
    if (keys.empty()) return fail("empty key combo");
    return input_.press(keys);
}

Result<> Keyboard::press_keys(std::span<const std::string> combos, std::stop_token stop) {
    for (const std::string& combo : combos) {
        if (&combo != combos.data() && !system_clock().sleep(between_combos, stop))
            return fail("Stopped.", FailureKind::stopped);
        TRY(press_key_combo(combo));
    }
    return {};
}

Result<> Keyboard::paste_text(std::string_view text, std::stop_token stop) {
    std::lock_guard lock(pasting_);
    auto before = users_text();
    const auto copy = clipboard_.set_text(std::string(text));
    if (!copy) {
        if (before) (void)clipboard_.set_text(*before);
        pasted_ = 0;
        return fail("Clipboard unavailable: " + copy.error().sentence, copy.error().kind);
    }
    system_clock().sleep(before_paste);
    const auto pressed = press_paste(text, std::move(stop));
    pasted_ = *copy;
    users_text_ = std::move(before);
    give_back_later(*copy);
    return pressed;
}

Result<> Keyboard::press_paste(std::string_view text, std::stop_token stop) {
    const std::string program = windows_.describe(windows_.foreground()).program;
    if (app_kind_for_exe(program) != AppKind::terminal) return press_key_combo("ctrl+v");
    if (is_old_terminal(program)) return type_unicode_text(text, std::move(stop));
    return press_key_combo("ctrl+shift+v");
}

// Pastes may follow each other before the first one's restore: what counts is what the user had before all of
// them.
std::optional<std::string> Keyboard::users_text() {
    if (pasted_ != 0 && clipboard_.still_holds(pasted_)) return std::move(users_text_);
    auto text = clipboard_.text();
    if (!text) return std::nullopt;
    return std::move(*text);
}

void Keyboard::give_back_later(Clipboard::Copy pasted) {
    const auto pasted_at = system_clock().steady_now();
    restores_.add([this, pasted, pasted_at](std::stop_token stop) {
        const auto age = [&] { return system_clock().steady_now() - pasted_at; };
        while (age() < before_restore || (age() < slowest_paste && !clipboard_.was_read(pasted))) {
            if (!system_clock().sleep(10ms, stop)) break;
        }
        std::lock_guard lock(pasting_);
        if (pasted_ != pasted) return; // a newer paste does it
        pasted_ = 0;
        if (users_text_ && clipboard_.still_holds(pasted)) (void)clipboard_.set_text(*users_text_);
        users_text_.reset();
    });
}

std::vector<std::string> split_key_combos(std::string_view keys) { return pieces_of(keys, ","); }

} // namespace zizo
