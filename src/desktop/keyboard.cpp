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

Result<> Keyboard::press_keys(std::span<const std::string> combos, std::stop_token stop,
                              const std::function<Result<>()>& may_go_on) {
    for (const std::string& combo : combos) {
        if (&combo != combos.data()) {
            if (!system_clock().sleep(between_combos, stop)) return fail("Stopped.", FailureKind::stopped);
            if (may_go_on) TRY(may_go_on());
        }
        TRY(press_key_combo(combo));
    }
    return {};
}

Result<> Keyboard::paste_text(std::string_view text, std::stop_token stop) {
    const std::string program = windows_.describe(windows_.foreground()).program;
    if (is_old_terminal(program)) return type_unicode_text(text, std::move(stop));

    std::lock_guard lock(pasting_);
    // A busy program would get this text in place of the last one too.
    if (pasted_ && !wait_until_read(*pasted_, stop)) return fail("Stopped.", FailureKind::stopped);
    auto before = users_text();
    const auto copy = clipboard_.set_text(std::string(text));
    if (!copy) {
        if (before) (void)clipboard_.set_text(*before);
        pasted_.reset();
        return fail("Clipboard unavailable: " + copy.error().sentence, FailureKind::unreachable);
    }
    const bool goes_on = system_clock().sleep(before_paste, stop);
    pasted_ = {*copy, system_clock().steady_now(), clipboard_.times_read()};
    users_text_ = std::move(before);
    give_back_later(*pasted_);
    if (!goes_on) return fail("Stopped.", FailureKind::stopped);
    return press_key_combo(app_kind_for_exe(program) == AppKind::terminal ? "ctrl+shift+v" : "ctrl+v");
}

Result<Keyboard::Entered> Keyboard::paste_or_type(std::string_view text, std::stop_token stop) {
    const auto pasted = paste_text(text, stop);
    if (pasted) return Entered::by_paste;
    if (pasted.error().kind != FailureKind::unreachable) return std::unexpected(pasted.error());
    TRY(type_unicode_text(text, std::move(stop)));
    return Entered::by_keys;
}

// False when the stop came first.
bool Keyboard::wait_until_read(const Paste& paste, const std::stop_token& stop) {
    while (clipboard_.times_read() == paste.reads_before && clipboard_.still_holds(paste.copy) &&
           system_clock().steady_now() - paste.at < slowest_paste) {
        if (!system_clock().sleep(10ms, stop)) return false;
    }
    return true;
}

// Pastes may follow each other before the first one's restore: what counts is what the user had before all of
// them.
std::optional<std::string> Keyboard::users_text() {
    if (pasted_ && clipboard_.still_holds(pasted_->copy)) return std::move(users_text_);
    auto text = clipboard_.text();
    if (!text) return std::nullopt;
    return std::move(*text);
}

void Keyboard::give_back_later(Paste paste) {
    restores_.add([this, paste](std::stop_token stop) {
        system_clock().sleep(
            std::chrono::ceil<Milliseconds>(paste.at + before_restore - system_clock().steady_now()), stop);
        wait_until_read(paste, stop);
        std::lock_guard lock(pasting_);
        if (!pasted_ || pasted_->copy != paste.copy) return; // a newer paste does it
        pasted_.reset();
        if (users_text_ && clipboard_.still_holds(paste.copy)) (void)clipboard_.set_text(*users_text_);
        users_text_.reset();
    });
}

std::vector<std::string> split_key_combos(std::string_view keys) { return pieces_of(keys, ","); }

} // namespace zizo
