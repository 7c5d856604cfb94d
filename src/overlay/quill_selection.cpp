#include "overlay/quill_selection.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr Milliseconds before_copy = 40ms, between_looks = 25ms, after_select_all = 80ms;
constexpr Milliseconds time_for_selection = 450ms, time_for_field = 600ms, slowest_program = 5s;
constexpr Milliseconds answer_when_idle = 50ms;
// Selecting takes a key for each character, and a program some seconds for as many as these.
constexpr std::size_t most_selected_by_keys = 10'000;
constexpr int most_corrections = 8;

std::unexpected<Failure> clipboard_unavailable(const Failure& why) {
    return fail("Clipboard unavailable: " + why.sentence, why.kind);
}

Result<> pause(Milliseconds duration, const std::stop_token& stop) {
    if (!system_clock().sleep(duration, stop)) return fail("Stopped.", FailureKind::stopped);
    return {};
}

Result<std::optional<std::string>> wait_for_other_text(Clipboard& clipboard, std::string_view marker,
                                                       Milliseconds limit, const std::stop_token& stop) {
    const auto deadline = system_clock().steady_now() + limit;
    while (system_clock().steady_now() < deadline) {
        if (const auto text = clipboard.text(); text && *text != marker) return *text;
        TRY(pause(between_looks, stop));
    }
    return std::nullopt;
}

// The clipboard is left alone when its owner hangs: what it holds could not be given back.
template<class Work>
auto keeping_users_text(Clipboard& clipboard, Work work) -> decltype(work()) {
    const auto kept = clipboard.text();
    if (!kept && kept.error().kind == FailureKind::timed_out) return clipboard_unavailable(kept.error());
    auto result = work();
    (void)clipboard.set_text(kept.value_or(""));
    return result;
}

} // namespace

std::string with_line_feeds(std::string text) {
    return replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n");
}

Result<TakenText> QuillSelection::take(const DesktopWindow& window, std::stop_token stop) {
    return keeping_users_text(clipboard_, [&]() -> Result<TakenText> {
        auto selected = TRY(copy_selection_via_clipboard(time_for_selection, stop));
        // A busy LibreOffice may drop the shortcut. Not for all: browsers keep PRIMARY without a selection.
        if (selected.empty() && window.program == "soffice.bin" && !clipboard_.selected_in(window.id).empty())
            selected = TRY(copy_selection_via_clipboard(time_for_selection, stop));
        if (!selected.empty()) return TakenText{std::move(selected), false};
        auto all = TRY(copy_whole_field(stop));
        return is_blank(all) ? TakenText() : TakenText{std::move(all), true};
    });
}

Result<bool> QuillSelection::select_again(const TakenText& taken, std::stop_token stop) {
    const std::string wanted = with_line_feeds(taken.text);
    return keeping_users_text(clipboard_, [&]() -> Result<bool> {
        const auto selected = with_line_feeds(TRY(copy_selection_via_clipboard(time_for_selection, stop)));
        if (selected == wanted) return true;
        if (!taken.whole_field && !selected.empty()) return false;
        if (!taken.whole_field && count_characters(wanted) <= most_selected_by_keys)
            return select_beside_caret(wanted, stop);

        const auto all = with_line_feeds(TRY(copy_whole_field(stop)));
        if (all == wanted) return true;
        if (!all.empty()) TRY(keyboard_.press_key_combo("right")); // the user's next key would replace it all
        return false;
    });
}

// Empty when the program copies nothing.
Result<std::string> QuillSelection::copy_selection_via_clipboard(Milliseconds limit,
                                                                 const std::stop_token& stop) {
    const std::chrono::nanoseconds now = system_clock().now().time_since_epoch();
    const std::string marker = fmt::format("\u200Bzizo-quill-{}", now.count());
    if (const auto marked = clipboard_.set_text(marker); !marked)
        return clipboard_unavailable(marked.error());
    TRY(pause(before_copy, stop));
    auto copied = TRY(copy_over(marker, limit, stop));
    // A busy LibreOffice hears of our marker only after its own copy, and then throws that away.
    if (!copied) copied = TRY(copy_over(marker, limit, stop));
    return copied.value_or("");
}

// None when the marker is gone, but no text has come in its place.
Result<std::optional<std::string>> QuillSelection::copy_over(std::string_view marker, Milliseconds limit,
                                                             const std::stop_token& stop) {
    TRY(keyboard_.press_key_combo("ctrl+c"));
    if (auto copied = TRY(wait_for_other_text(clipboard_, marker, limit, stop))) return copied;
    // A busy program has a selection all the same, and its late copy would pass for the answer to a later
    // key.
    const auto asked = system_clock().steady_now();
    if (!input_.wait_until_keys_are_read(slowest_program, stop))
        return fail("Your app doesn't answer - try again when it does.", FailureKind::timed_out);
    // Its time begins only now: it may act on a shortcut well after it has read it.
    if (system_clock().steady_now() - asked > answer_when_idle)
        if (auto copied = TRY(wait_for_other_text(clipboard_, marker, limit, stop))) return copied;
    const auto text = clipboard_.text();
    if (!text && text.error().kind == FailureKind::timed_out) return clipboard_unavailable(text.error());
    if (!text) return std::nullopt;
    return *text != marker ? *text : std::string();
}

Result<std::string> QuillSelection::copy_whole_field(const std::stop_token& stop) {
    TRY(keyboard_.press_key_combo("ctrl+a"));
    TRY(pause(after_select_all, stop));
    return copy_selection_via_clipboard(time_for_field, stop);
}

// A dropped selection leaves the caret at one of its ends. A key may pass several characters, as of an emoji,
// so what is selected is read and corrected until it fits.
Result<bool> QuillSelection::select_beside_caret(std::string_view wanted, const std::stop_token& stop) {
    for (const bool leftwards : {true, false}) {
        const std::string_view away = leftwards ? "left" : "right", back = leftwards ? "right" : "left";
        const auto begins_with = [&](std::string_view text, std::string_view part) { // seen from the caret
            return leftwards ? text.ends_with(part) : text.starts_with(part);
        };
        std::string selected;
        for (int round = 0; round < most_corrections; ++round) {
            const std::size_t has = count_characters(selected), needs = count_characters(wanted);
            TRY(has < needs ? extend_selection(away, needs - has, stop)
                            : extend_selection(back, has - needs, stop));
            const auto before = std::exchange(
                selected, with_line_feeds(TRY(copy_selection_via_clipboard(time_for_selection, stop))));
            if (selected == wanted) return true;
            if (selected == before || (!begins_with(selected, wanted) && !begins_with(wanted, selected)))
                break;
        }
        if (!selected.empty()) TRY(keyboard_.press_key_combo(back)); // the caret is where it was
    }
    return false;
}

Result<> QuillSelection::extend_selection(std::string_view arrow, std::size_t steps,
                                          const std::stop_token& stop) {
    return input_.press_repeatedly(*key_named("shift"), *key_named(arrow), steps, stop);
}

} // namespace zizo
