#include "overlay/quill_hands.h"

#include "base/comes_to_be.h"
#include "base/text.h"
#include "overlay/application_window.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds before_copy = 40ms, between_looks = 10ms, after_paste = 80ms;
constexpr Milliseconds time_for_copy = 450ms, slowest_program = 5s, answer_when_idle = 50ms,
                       time_to_put_in = 300ms, time_to_mark = 1s, a_moment = 200ms;
constexpr Milliseconds time_to_hear = 400ms;
constexpr int most_copies = 3, most_corrections = 8;

} // namespace

std::unexpected<Failure> clipboard_unavailable(const Failure& why) {
    return fail("Clipboard unavailable: " + why.sentence, why.kind);
}

std::string with_line_feeds(std::string text) {
    return replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n");
}

QuillHands::QuillHands(const QuillDesktop& desktop, const DesktopWindow& window, UsersKeys* users_keys,
                       std::stop_token stop)
    : QuillDesktop(desktop), window(window), users_keys(users_keys), stop(std::move(stop)),
      keys(keyboard.text_keys_of(window, this->stop)) {
    if (users_keys)
        waiting_ = std::jthread([users_keys](const std::stop_token& done) {
            while (users_keys->have_waited() < longest_wait && system_clock().sleep(a_moment, done))
                users_keys->wait_anew();
        });
    const bool is_known = keys.is_document || keys.meaning != TextKeys::Meaning::text;
    if (!is_known) field = keyboard.text_in(window, this->stop);
}

Result<> QuillHands::pause(Milliseconds duration) const {
    if (!system_clock().sleep(duration, stop)) return fail("Stopped.", FailureKind::stopped);
    return {};
}

Result<> QuillHands::extend_selection(std::string_view arrow, std::size_t steps) const {
    TRY(has_stayed_in_front());
    return input.press_repeatedly(*key_named("shift"), *key_named(arrow), steps, stop);
}

// LibreOffice acts on an arrow later than on a letter that comes after it, and tells of a selection as long
// as it has one.
void QuillHands::let_go() const {
    (void)press("right");
    const auto is_let_go = [&] { return clipboard.selected_in(window.id).empty(); };
    if (window.traits().is_late_with_letters && reads_keys())
        comes_to_be(is_let_go, time_to_put_in, between_looks);
}

Result<std::string> QuillHands::copy() const {
    const std::chrono::nanoseconds now = system_clock().now().time_since_epoch();
    const std::string marker = fmt::format("\u200Bzizo-quill-{}", now.count());
    if (const auto marked = clipboard.set_passing_text(marker); !marked)
        return clipboard_unavailable(marked.error());
    TRY(pause(before_copy));
    // A busy LibreOffice drops the shortcut, or hears of our marker only after its own copy and then throws
    // that away. Only there does PRIMARY tell: browsers keep it without a selection.
    const auto is_dropped = [&](const Copied& copied) {
        return (copied.anything && !copied.text) ||
               (copied.text.value_or("").empty() && window.traits().is_late_with_letters &&
                !clipboard.selected_in(window.id).empty());
    };
    Copied copied = TRY(copy_over(marker));
    for (int tries = 1; tries < most_copies && is_dropped(copied); ++tries)
        copied = TRY(copy_over(marker));
    return copied.text.value_or("");
}

// It stays selected if it could be copied.
Result<std::string> QuillHands::copy_from_begin(Result<std::string> (QuillHands::*copy)() const) const {
    const auto select_and_copy = [&]() -> Result<std::string> {
        TRY(press("shift+" + std::string(keys.to_begin)));
        TRY(pause(after_select));
        return (this->*copy)();
    };
    auto copied = select_and_copy();
    if (!copied) let_go();
    return copied;
}

Result<std::string> QuillHands::copy_up_to_caret() const {
    return copy_from_begin(&QuillHands::copy_selection);
}

Result<std::string> QuillHands::copy_all() const {
    TRY(press(keys.to_end));
    return copy_from_begin(&QuillHands::copy); // only in an empty text nothing is selected then
}

Result<ClipboardContent> QuillHands::last_copy() const {
    auto copy = clipboard.content();
    return copy ? std::move(copy) : clipboard_unavailable(copy.error());
}

// Browsers still tell what was marked when nothing is any more, but not to screen readers.
bool QuillHands::has_selected(std::string_view line) const {
    const auto is_told = [&] {
        const auto told = field && !keys.copies_line ? field->has_selection(stop) : std::nullopt;
        return told.value_or(copies_no_line_ || with_line_feeds(clipboard.selected_in(window.id)) == line);
    };
    return comes_to_be(is_told, time_to_mark, between_looks, stop);
}

// Many editors, those of web pages too, copy the line of the caret where nothing is selected, some without
// its end.
Result<std::string> QuillHands::copy_selection() const {
    auto copied = TRY(copy());
    copies_no_line_ |= copied.empty();
    const std::string line = with_line_feeds(copied);
    const bool is_one_line = line.find('\n') >= line.size() - 1 && !line.empty();
    const bool is_known = keys.is_editor || keys.is_document;
    if (!is_one_line || (is_known && !line.ends_with('\n'))) return copied;
    return has_selected(line) ? copied : std::string();
}

Result<std::string> QuillHands::copy_until(const std::function<bool(std::string_view)>& is_wanted) const {
    const auto copied = with_line_feeds(TRY(copy_selection()));
    if (is_wanted(copied)) return copied;
    TRY(pause(time_to_hear));
    return with_line_feeds(TRY(copy_selection()));
}

// A key may pass several characters, as of an emoji, so what is selected is copied and corrected until it
// fits.
Result<bool> QuillHands::select_from_caret(std::string_view text, bool leftwards) const {
    const std::string_view away = leftwards ? "left" : "right", back = leftwards ? "right" : "left";
    const auto begins_with = [&](std::string_view whole, std::string_view part) { // seen from the caret
        return leftwards ? whole.ends_with(part) : whole.starts_with(part);
    };
    const std::size_t needs = count_characters(text);
    std::string selected;
    const auto fits = [&]() -> Result<bool> {
        std::size_t keys = 0;
        for (int round = 0; round < most_corrections && selected != text; ++round) {
            const std::size_t has = count_characters(selected);
            // Some pages go several letters by each key.
            const std::size_t by_key = keys > 0 ? std::max<std::size_t>(has / keys, 1) : 1;
            const std::size_t more = has < needs ? (needs - has) / by_key : 0,
                              less = has > needs ? (has - needs) / by_key : 0;
            TRY(more > 0 ? extend_selection(away, more) : extend_selection(back, less));
            keys += more - less;
            const auto is_wanted = [&](std::string_view copied) { return copied == text; };
            const auto before = std::exchange(selected, TRY(copy_until(is_wanted)));
            const bool is_part = begins_with(selected, text) || begins_with(text, selected);
            if (selected != text && without_line_ends(before) == text) { // it ends each copy so
                selected = text;
                TRY(extend_selection(away, 1));
            } else if (selected == before || !is_part) {
                return false;
            }
        }
        return selected == text;
    }();
    // A busy page copies nothing of what it has selected.
    const auto has_selected = [&] {
        return !fits || !selected.empty() || (field && field->has_selection(stop) == true);
    };
    if (!fits.value_or(false) && has_selected()) (void)press(back);
    return fits;
}

Result<QuillHands::Copied> QuillHands::copy_over(std::string_view marker) const {
    TRY(press("ctrl+c"));
    if (auto copied = TRY(wait_for_other_text(marker))) return Copied{true, std::move(copied)};
    // A busy program has a selection all the same, and its late copy would pass for the answer to a later
    // key.
    const auto asked = system_clock().steady_now();
    if (!reads_keys())
        return fail("Your app doesn't answer - try again when it does.", FailureKind::timed_out);
    // Its time begins only now: it may act on a shortcut well after it has read it.
    if (system_clock().steady_now() - asked > answer_when_idle)
        if (auto copied = TRY(wait_for_other_text(marker))) return Copied{true, std::move(copied)};
    const auto text = clipboard.text();
    if (!text && text.error().kind == FailureKind::timed_out) return clipboard_unavailable(text.error());
    if (!text) return Copied{true, std::nullopt};
    return *text != marker ? Copied{true, *text} : Copied();
}

Result<std::optional<std::string>> QuillHands::wait_for_other_text(std::string_view marker) const {
    const auto deadline = system_clock().steady_now() + time_for_copy;
    while (system_clock().steady_now() < deadline) {
        if (const auto text = clipboard.text(); text && *text != marker) return *text;
        TRY(pause(between_looks));
    }
    return std::nullopt;
}

// He may click or press Escape to end this.
bool QuillHands::reads_keys() const {
    for (auto waited = 0ms; waited < slowest_program; waited += a_moment) {
        if (input.wait_until_keys_are_read(a_moment, stop)) return true;
        if (users_keys_have_waited() >= longest_wait) break;
    }
    return false;
}

Result<> QuillHands::paste_over(std::string_view wanted, std::string_view text) const {
    const Addressee here{window.id, true};
    if (keys.is_editor) return keyboard.paste_text(text, stop, {}, here);
    const bool is_told = field && field->has_selection(stop) == true;
    // A browser fetches it also for a page that takes none, and such a page copies its selection again. So
    // does GTK 4 for a moment, before it puts in what it has fetched. The text stays on the clipboard
    // meanwhile: a page fetches it several times.
    const auto has_arrived = [&]() -> Result<> {
        for (auto waited = 0ms; is_told && waited < time_to_put_in; waited += between_looks) {
            if (field->has_selection(stop) == false) return {};
            TRY(pause(between_looks));
        }
        for (int copies = 0; copies < most_copies; ++copies) {
            const Copied copied = TRY(copy_over(text));
            if (copied.anything) (void)clipboard.set_passing_text(std::string(text));
            const std::string selected = with_line_feeds(copied.text.value_or(""));
            if (without_line_ends(selected) != without_line_ends(wanted)) return {};
            TRY(pause(after_paste));
        }
        return Keyboard::not_taken();
    };
    return keyboard.paste_text(text, stop, has_arrived, here);
}

Result<> QuillHands::has_stayed_in_front() const {
    return windows.foreground() == window.id ? Result<>() : ApplicationWindow::not_in_front();
}

} // namespace zizo
