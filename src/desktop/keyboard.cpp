/*
 * Types text, presses key combinations and pastes through the clipboard, into the window that the
 * caller means. A paste borrows the clipboard: the user's content is put aside, the text set and
 * the paste keys pressed, and a background task gives the content back once the program has had
 * time to read. pasting_ guards this loan, of which there is one at a time, though a new paste may
 * take it over from the last. asking_ guards the last answer about which control has the keyboard;
 * it is reused for a moment, when the typing pace is chosen.
 */
#include "desktop/keyboard.h"

#include "base/comes_to_be.h"
#include "base/text.h"

namespace zizo {

namespace {

constexpr Milliseconds between_combos = 30ms;
constexpr Milliseconds before_paste = 60ms, before_restore = 450ms, between_looks = 5ms;
constexpr Milliseconds usual_paste = 1s, time_to_ask = 1s, slowest_program = 10s, longest_loan = 30s;
constexpr Milliseconds slowest_page = 5s, between_looks_at_loan = 25ms;

// Pieces are trimmed and empty ones dropped: "ctrl+a, , enter" split at commas gives "ctrl+a" and
// "enter".
std::vector<std::string> pieces_of(std::string_view text, std::string_view separator) {
    std::vector<std::string> pieces;
    for (std::string_view piece : split(text, separator)) {
        if (piece = trim(piece); !piece.empty()) pieces.emplace_back(piece);
    }
    return pieces;
}

// In a terminal they would end the paste early, and what follows would run.
std::string without_control_characters(std::string_view text) {
    std::string kept;
    for (const char32_t character : to_characters(text))
        if (!is_control(character) || character == U'\n' || character == U'\t')
            append_character(kept, character);
    return kept;
}

std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

} // namespace

Result<> Keyboard::type_unicode_text(std::string_view text, std::stop_token stop, const Addressee& only_in,
                                     std::optional<Pace> pace) {
    TRY(may_press_());
    // Has to come before the lock: pace_of may take asking_ itself, and the answer it leaves
    // behind is to be cleared as well.
    if (!pace) pace = pace_of(text, only_in.window, stop);
    {
        const std::lock_guard lock(asking_);
        last_answer_ = {}; // the text may lead to another control
    }
    return input_.type_text(text, std::move(stop), only_in, *pace);
}

// Nobody presses buttons by a long text.
Pace Keyboard::pace_of(std::string_view text, WindowId meant, const std::stop_token& stop) {
    constexpr std::size_t longest_entry = 80; // characters
    const DesktopWindow window = windows_.describe(meant != 0 ? meant : windows_.foreground());
    if (count_characters(text) > longest_entry) return Pace::of_program;
    // Handed over as a function, so that the program is asked only if the pace depends on it.
    return pace_in(window, [&] { return just_asked_in(window, stop); });
}

FocusedControl Keyboard::control_in(const DesktopWindow& window, const std::stop_token& stop) {
    // Asked without the lock, so that a slow program doesn't hold up others who need the last
    // answer.
    const FocusedControl control = focus_.control_in(window, stop);
    const std::lock_guard lock(asking_);
    last_answer_ = {window.id, system_clock().steady_now(), control};
    return control;
}

// For whoever types there right afterwards, and never for what must be certain.
FocusedControl Keyboard::just_asked_in(const DesktopWindow& window, const std::stop_token& stop) {
    constexpr Milliseconds a_moment = 500ms;
    {
        // The lock ends with this block, since control_in takes it again. An answer 400 ms old is
        // reused for the same window, one of 500 ms is not.
        const std::lock_guard lock(asking_);
        const bool is_fresh = system_clock().steady_now() - last_answer_.at < a_moment;
        if (last_answer_.window == window.id && is_fresh) return last_answer_.control;
    }
    return control_in(window, stop);
}

bool Keyboard::has_field(const DesktopWindow& window, const std::stop_token& stop) {
    using enum FocusedControl::Kind;
    const auto kind = just_asked_in(window, stop).kind;
    return kind == line || kind == lines || kind == terminal;
}

// Then none seems to have the keyboard.
bool Keyboard::types_into_cell(const DesktopWindow& window, const std::stop_token& stop) {
    if (!window.traits().hides_open_cells) return false;
    // Asks afresh: an answer from a moment ago may date from before the cell was opened.
    const auto kind = control_in(window, stop).kind;
    return kind == FocusedControl::Kind::unknown || kind == FocusedControl::Kind::somewhere;
}

Result<> Keyboard::press_key_combo(std::string_view combo, const Addressee& only_in) {
    std::vector<Key> keys;
    // Every name is looked up before a key goes down, so a combination with an unknown key fails
    // with nothing pressed.
    for (const std::string& name : pieces_of(combo, "+")) {
        const auto key = key_named(name);
        if (!key) return fail("unknown key: " + name);
        keys.push_back(*key);
    }
    if (keys.empty()) return fail("empty key combo");
    TRY(may_press_());
    return input_.press(keys, only_in);
}

Result<> Keyboard::press_keys(std::span<const std::string> combos, std::stop_token stop,
                              const Addressee& only_in) {
    return press_keys(combos, std::move(stop),
                      [&](const std::string&) -> Result<Addressee> { return only_in; });
}

Result<> Keyboard::press_keys(std::span<const std::string> combos, std::stop_token stop,
                              const Address& address) {
    // The address is asked for right before each combination, as an earlier one may have brought
    // another window forward. The first failure ends the row; what was pressed before it stays
    // done.
    for (const std::string& combo : combos) {
        // Pauses between combinations only: three of them take two pauses, 60 ms.
        if (&combo != combos.data() && !system_clock().sleep(between_combos, stop)) return stopped();
        TRY(press_key_combo(combo, TRY(address(combo))));
    }
    return {};
}

// Returns when the program has read the text, not when the clipboard is given back. `has_arrived`
// can then still turn the success into a failure, and `answers` may deal with a dialog in which
// the program asks about the lines.
Result<> Keyboard::paste_text(std::string_view text, std::stop_token stop,
                              const std::function<Result<>()>& has_arrived, Addressee only_in,
                              const std::function<bool()>& answers) {
    // With no window named, the one in front now is meant for the whole paste, even if another
    // comes forward before the keys are pressed.
    if (only_in.window == 0) only_in = {windows_.foreground(), true};
    const DesktopWindow window = windows_.describe(only_in.window);
    const TextKeys keys = text_keys_of(window, stop);
    if (keys.paste.empty())
        return fail("This editor takes keys for commands - copy the text and paste it there yourself.");

    auto users_keys = input_.hold_users_keys(); // his paste would come before ours; null: they wait already
    std::lock_guard lock(pasting_);
    // A busy program would get this text in place of the last one too.
    if (pasted_ && pasted_->hangs) TRY(wait_until_read(*pasted_, stop));
    // Gives the last paste up to a second for the reads still due, which would otherwise fetch the
    // new text. Going on without them is accepted.
    if (pasted_) is_read_within(*pasted_, pasted_->reads_due, usual_paste, stop);
    pasted_ = TRY(lend_clipboard(keys.may_run_lines() ? without_control_characters(text) : std::string(text),
                                 window.id));
    // Ends the wait of the last paste's restore task, which then finds a newer paste and leaves
    // the giving back to that one.
    newest_ = pasted_->copy;
    if (keys.pastes_marked) clipboard_.offer_as_marked();
    if (!system_clock().sleep(before_paste, stop)) {
        give_back(*pasted_);
        return stopped();
    }
    // The count to compare with has to be taken before the keys are pressed, or a quick program's
    // read would be missed.
    pasted_->reads_before = clipboard_.times_read_by(window.id);
    if (window.traits().reads_clipboard_twice) ++pasted_->reads_due;
    if (const auto pressed = press_key_combo(keys.paste, only_in); !pressed) {
        give_back(*pasted_); // nobody will fetch it
        return pressed;
    }
    // Taken before the full hold is dropped, so that no paste of the user's slips in between.
    // give_back ends it.
    users_pastes_ = input_.hold_users_keys_from(keys_that_paste());
    users_keys.reset();
    auto read = wait_until_read(*pasted_, stop);
    if (read && has_arrived) read = has_arrived();
    // Must be set before give_back_later, which copies the paste: it decides how long the loan may
    // last. The next paste also waits for one that hangs.
    pasted_->hangs = !read && read.error().kind == FailureKind::timed_out;
    give_back_later(*pasted_);
    // Looked for only where it can come, since has_asked waits up to a second for it.
    const bool may_ask = keys.asks_about_lines && text.find_first_of("\n\t") != text.npos;
    if (read && may_ask && has_asked(window, stop) && !(answers && answers()))
        return fail("Your app asks how to paste the text - answer it there.");
    return read;
}

// With a dialog: a spreadsheet about the columns, a terminal whether the lines may run.
bool Keyboard::has_asked(const DesktopWindow& window, const std::stop_token& stop) {
    const auto is_in_front = [&] {
        const DesktopWindow front = windows_.describe(windows_.foreground());
        // Only another window of the same process counts, not a program that the user has switched
        // to.
        return front.id != 0 && front.id != window.id && front.process == window.process;
    };
    return comes_to_be(is_in_front, time_to_ask, between_looks, stop);
}

Result<Keyboard::Entered> Keyboard::paste_or_type(std::string_view text, std::stop_token stop,
                                                  const Addressee& only_in,
                                                  const std::function<bool()>& answers) {
    const auto pasted = paste_text(text, stop, {}, only_in, answers);
    if (pasted) return Entered::by_paste;
    const bool is_plain_line = text.find_first_of("\n\t") == text.npos;
    // An unreachable clipboard is reported before the paste keys are pressed, so typing doesn't
    // bring the text twice. Text with line breaks or tabs isn't typed instead, as these could act
    // as keys there.
    if (pasted.error().kind != FailureKind::unreachable || !is_plain_line)
        return std::unexpected(pasted.error());
    TRY(type_unicode_text(text, std::move(stop), only_in));
    return Entered::by_keys;
}

// Pastes may follow each other before the first one's restore: what counts is what the user had before all of
// them.
Result<Keyboard::Paste> Keyboard::lend_clipboard(std::string text, WindowId window) {
    const auto unavailable = [](const Failure& why) {
        return fail("Clipboard unavailable: " + why.sentence, FailureKind::unreachable);
    };
    // While our own text is still in the clipboard, the user's content is already put aside.
    // Saving again would put our text in its place.
    if (!pasted_ || !is_lent(*pasted_)) {
        auto content = clipboard_.content();
        if (!content) return unavailable(content.error());
        users_content_ = std::move(*content);
    }
    const auto copy = clipboard_.set_passing_text(text);
    if (!copy) return unavailable(copy.error());
    return Paste{*copy, std::move(text), window};
}

// Some editors copy what they paste.
bool Keyboard::is_lent(const Paste& paste) {
    return clipboard_.still_holds(paste.copy) || clipboard_.text().value_or("") == paste.text;
}

// With 4 reads before the paste and 2 due, it is read from the 6th on.
bool Keyboard::is_read(const Paste& paste, std::uint64_t times) {
    // Some clipboard managers take every text over, and it is fetched from them.
    return clipboard_.times_read_by(paste.window) >= paste.reads_before + times ||
           !clipboard_.still_holds(paste.copy);
}

bool Keyboard::is_read_within(const Paste& paste, std::uint64_t times, Milliseconds limit,
                              const std::stop_token& stop) {
    return comes_to_be([&] { return is_read(paste, times); }, limit, between_looks, stop);
}

// Waits in steps: a second for the read, then up to 10 s for the program to get to its keys, then
// another second if it did. One that doesn't get to them is busy (timed_out); one that does but
// leaves the text alone has no place for it.
Result<> Keyboard::wait_until_read(const Paste& paste, const std::stop_token& stop) {
    if (is_read_within(paste, 1, usual_paste, stop)) return {};
    const bool answers = input_.wait_until_keys_are_read(slowest_program, stop);
    if (is_read_within(paste, 1, answers ? usual_paste : 0ms, stop)) return {};
    // Checked after the last look, so that a text that was read counts as pasted despite the stop.
    if (stop.stop_requested()) return stopped();
    if (!answers) return fail("Your app doesn't answer - try again when it does.", FailureKind::timed_out);
    return not_taken();
}

std::unexpected<Failure> Keyboard::not_taken() {
    return fail("Your app didn't take the text - click into the field where it belongs and try again.");
}

// Takes the paste by value, as pasted_ may be a newer one when the task runs. The loan ends at
// once for a newer paste, and otherwise after 5 s at the latest, or 30 s if the program hangs.
void Keyboard::give_back_later(Paste paste) {
    restores_.add([this, paste](std::stop_token stop) {
        // Who fetches the text only when he gets to it, or once more, would paste the user's own copy.
        const auto begin = system_clock().steady_now();
        auto last_read = begin;
        std::uint64_t reads = 0;
        const auto may_be_needed = [&] {
            if (newest_ != paste.copy) return false;
            const bool is_done = is_read(paste, paste.reads_due); // before the last read is looked for
            const auto now = system_clock().steady_now();
            if (std::exchange(reads, clipboard_.times_read_by(paste.window)) != reads) last_read = now;
            if (now > begin + (paste.hangs ? longest_loan : slowest_page)) return false;
            return !is_done || now < last_read + before_restore;
        };
        // A stop only cuts the wait short; the content is still given back below.
        while (may_be_needed() && system_clock().sleep(between_looks_at_loan, stop)) {
        }
        std::lock_guard lock(pasting_);
        if (pasted_ && pasted_->copy == paste.copy) give_back(paste); // else a newer paste does it
    });
}

// Callers hold pasting_. What has been copied since by someone else stays in the clipboard.
// `paste` may be *pasted_ itself, so it can't be used after the reset.
void Keyboard::give_back(const Paste& paste) {
    if (is_lent(paste)) (void)clipboard_.set_content(std::move(users_content_));
    pasted_.reset();
    users_pastes_.reset();
}

// 80 characters on one line still pass, 81 don't.
bool is_quickly_typed(std::string_view text) {
    constexpr std::size_t short_line = 80;
    return !text.contains('\n') && count_characters(text) <= short_line;
}

// "ctrl+a, delete" gives two combinations; press_key_combo later splits each at its plus signs.
std::vector<std::string> split_key_combos(std::string_view keys) { return pieces_of(keys, ","); }

} // namespace zizo
