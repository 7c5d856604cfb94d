#include "overlay/quill_hands.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr Milliseconds before_copy = 40ms, between_looks = 10ms, after_paste = 80ms;
constexpr Milliseconds time_for_copy = 450ms, slowest_program = 5s, answer_when_idle = 50ms,
                       time_to_put_in = 300ms;
constexpr int most_copies = 3;

Result<std::optional<std::string>> wait_for_other_text(Clipboard& clipboard, std::string_view marker,
                                                       Milliseconds limit, const std::stop_token& stop) {
    const auto deadline = system_clock().steady_now() + limit;
    while (system_clock().steady_now() < deadline) {
        if (const auto text = clipboard.text(); text && *text != marker) return *text;
        TRY(pause(between_looks, stop));
    }
    return std::nullopt;
}

std::string text_of(const std::vector<FieldText::Line>& lines) {
    std::string text;
    for (const FieldText::Line& line : lines)
        text += (&line == lines.data() ? "" : "\n") + line.text;
    return text;
}

std::string letters_in(std::string text) {
    text = with_plain_blanks(text);
    std::erase_if(text, [](char character) { return is_blank({&character, 1}); });
    return text;
}

} // namespace

Result<> pause(Milliseconds duration, const std::stop_token& stop) {
    if (!system_clock().sleep(duration, stop)) return fail("Stopped.", FailureKind::stopped);
    return {};
}

std::unexpected<Failure> clipboard_unavailable(const Failure& why) {
    return fail("Clipboard unavailable: " + why.sentence, why.kind);
}

std::string with_line_feeds(std::string text) {
    return replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n");
}

std::string with_plain_blanks(std::string_view text) { return replace_all(std::string(text), "\u00A0", " "); }

QuillHands::Place QuillHands::place_in(const DesktopWindow& window, Stop stop) const {
    const TextKeys keys = keyboard.text_keys_of(window, stop);
    const bool is_known = keys.is_document || keys.meaning != TextKeys::Meaning::text;
    return {window, keys, is_known ? nullptr : field_text_in(window, stop)};
}

Result<> QuillHands::extend_selection(std::string_view arrow, std::size_t steps, Stop stop,
                                      const std::vector<std::vector<Key>>& then) const {
    return input.press_repeatedly(*key_named("shift"), *key_named(arrow), steps, stop, then);
}

Result<std::string> QuillHands::copy(const DesktopWindow& window, Stop stop) const {
    const std::string marker = TRY(mark_clipboard(stop));
    // A busy LibreOffice drops the shortcut, or hears of our marker only after its own copy and then throws
    // that away. Only there does PRIMARY tell: browsers keep it without a selection.
    const auto is_dropped = [&](const Copied& copied) {
        return (copied.anything && !copied.text) ||
               (copied.text.value_or("").empty() && window.traits().is_late_with_letters &&
                !clipboard.selected_in(window.id).empty());
    };
    Copied copied = TRY(copy_over(marker, stop));
    for (int tries = 1; tries < most_copies && is_dropped(copied); ++tries)
        copied = TRY(copy_over(marker, stop));
    return copied.text.value_or("");
}

Result<std::string> QuillHands::mark_clipboard(Stop stop) const {
    const std::chrono::nanoseconds now = system_clock().now().time_since_epoch();
    std::string marker = fmt::format("\u200Bzizo-quill-{}", now.count());
    if (const auto marked = clipboard.set_passing_text(marker); !marked)
        return clipboard_unavailable(marked.error());
    TRY(pause(before_copy, stop));
    return marker;
}

Result<QuillHands::Copied> QuillHands::copy_over(std::string_view marker, Stop stop) const {
    TRY(press("ctrl+c"));
    return wait_for_copy(marker, stop);
}

Result<QuillHands::Copied> QuillHands::wait_for_copy(std::string_view marker, Stop stop) const {
    if (auto copied = TRY(wait_for_other_text(clipboard, marker, time_for_copy, stop)))
        return Copied{true, std::move(copied)};
    // A busy program has a selection all the same, and its late copy would pass for the answer to a later
    // key.
    const auto asked = system_clock().steady_now();
    if (!input.wait_until_keys_are_read(slowest_program, stop))
        return fail("Your app doesn't answer - try again when it does.", FailureKind::timed_out);
    // Its time begins only now: it may act on a shortcut well after it has read it.
    if (system_clock().steady_now() - asked > answer_when_idle)
        if (auto copied = TRY(wait_for_other_text(clipboard, marker, time_for_copy, stop)))
            return Copied{true, std::move(copied)};
    const auto text = clipboard.text();
    if (!text && text.error().kind == FailureKind::timed_out) return clipboard_unavailable(text.error());
    if (!text) return Copied{true, std::nullopt};
    return *text != marker ? Copied{true, *text} : Copied();
}

std::optional<std::string> QuillHands::told_selection(const Place& place, Stop stop) const {
    if (!place.field) return std::nullopt;
    const auto lines = place.field->lines(stop);
    if (lines.empty()) return std::nullopt;
    std::string selected;
    for (const FieldText::Line& line : lines)
        if (line.has_selected_text())
            selected += (selected.empty() ? "" : "\n") +
                        from_characters(to_characters(line.text).substr(line.from, line.to - line.from));
    return selected;
}

// An editor in a page may tell only what of its text is in sight.
std::optional<UsersCaret> QuillHands::told_caret(const Place& place, Stop stop) const {
    if (!place.field || place.keys.completes) return std::nullopt;
    const auto lines = place.field->lines(stop);
    const auto has_caret = [](const FieldText::Line& line) { return line.caret.has_value(); };
    const auto is_selected = [](const FieldText::Line& line) { return line.to > 0; };
    const auto written = std::ranges::find_if(lines, has_caret);
    if (written == lines.end() || std::ranges::any_of(lines, is_selected)) return std::nullopt;
    UsersCaret caret{text_of(lines), *written->caret, place.field};
    for (auto line = lines.begin(); line != written; ++line)
        caret.place += line->letters.size() + 1;
    return is_blank(caret.text) ? std::nullopt : std::optional(caret);
}

Result<> QuillHands::put_back(const UsersCaret& caret, std::string_view now, const Place& place,
                              Stop stop) const {
    input.wait_until_keys_are_read(slowest_program, stop);
    std::vector<FieldText::Line> lines;
    // A page tells a moment later what has become of its text.
    for (auto waited = 0ms; caret.told_by && waited < time_to_put_in; waited += between_looks) {
        lines = caret.told_by->lines(stop);
        if (letters_in(text_of(lines)) == letters_in(std::string(now))) break;
        TRY(pause(between_looks, stop));
    }
    const std::string text = caret.told_by ? text_of(lines) : std::string(now);
    std::size_t letter = place_in_mended(caret.place, caret.text, text);
    if (letter >= count_characters(text)) return press(place.keys.to_end);
    for (const FieldText::Line& line : lines) {
        if (letter <= line.letters.size()) {
            (void)caret.told_by->select(line, letter, letter, stop);
            return {};
        }
        letter -= line.letters.size() + 1;
    }
    TRY(press(place.keys.to_begin));
    return input.press_repeatedly({}, *key_named("right"), letter, stop);
}

Result<> QuillHands::paste_over(std::string_view wanted, std::string_view text, const Place& place,
                                Stop stop) const {
    if (place.keys.is_editor) return keyboard.paste_text(text, stop);
    const bool is_told = !told_selection(place, stop).value_or("").empty();
    // A browser fetches it also for a page that takes none, and such a page copies its selection again. So
    // does GTK 4 for a moment, before it puts in what it has fetched. The text stays on the clipboard
    // meanwhile: a page fetches it several times.
    return keyboard.paste_text(text, stop, [&]() -> Result<> {
        for (auto waited = 0ms; is_told && waited < time_to_put_in; waited += between_looks) {
            if (told_selection(place, stop) == "") return {};
            TRY(pause(between_looks, stop));
        }
        for (int copies = 0; copies < most_copies; ++copies) {
            const Copied copied = TRY(copy_over(text, stop));
            if (copied.anything) (void)clipboard.set_passing_text(std::string(text));
            const std::string selected = with_line_feeds(copied.text.value_or(""));
            if (without_line_ends(selected) != without_line_ends(wanted)) return {};
            TRY(pause(after_paste, stop));
        }
        return Keyboard::not_taken();
    });
}

Result<> QuillHands::has_stayed_in_front(const DesktopWindow& window) const {
    if (windows.foreground() == window.id) return {};
    return fail("Couldn't switch back to your app - click into it and try again.");
}

} // namespace zizo
