#include "overlay/quill_selection.h"

#include "base/text.h"
#include "desktop/text_keys.h"
#include "overlay/quill_lines.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds between_looks = 25ms, after_select = 80ms, time_to_mark = 300ms;
// Selecting takes a key for each character, and a program some seconds for as many as these.
constexpr std::size_t most_selected_by_keys = 10'000;
constexpr int most_corrections = 8;
constexpr std::string_view one_paragraph_each =
    "Your app copies its paragraphs as one line - select one paragraph at a time.";
constexpr std::string_view other_paragraphs =
    "Your app might tear a text that has other paragraphs than before - copy the text and paste it where you "
    "need it.";

// The clipboard is left alone when its owner hangs: what it holds could not be given back.
template<class Work>
auto keeping_users_copy(Clipboard& clipboard, Work work) -> decltype(work()) {
    auto kept = clipboard.content();
    if (!kept) return clipboard_unavailable(kept.error());
    auto result = work();
    (void)clipboard.set_content(std::move(*kept));
    return result;
}

std::string selecting(std::string_view way) { return "shift+" + std::string(way); }

} // namespace

// A paste would only add to the command line of a terminal, and run it at a line end.
Result<> can_replace_where_keys_are(TextKeys::Meaning meaning) {
    using enum TextKeys::Meaning;
    if (meaning == shell_commands)
        return fail("A terminal's text can't be replaced - copy the text and paste it where you need it.");
    if (meaning == editor_commands)
        return fail("This editor takes keys for commands - copy the text and paste it where you need it.");
    if (meaning == unknown)
        return fail(
            "Your app doesn't tell where its text is, so nothing can be replaced there - copy the text "
            "and paste it where you need it.");
    return {};
}

std::unexpected<Failure> would_be_lost() {
    return fail(
        "The original text also holds a link, a picture, a mention or the like, which would be lost - "
        "select only the words beside it, or copy the text and paste it where you need it.");
}

Result<TakenText> QuillSelection::take(const DesktopWindow& window, std::stop_token stop) {
    const Place place = hands_.place_in(window, stop);
    const TextKeys& keys = place.keys;
    if (keys.copy.empty()) {
        TakenText marked{hands_.clipboard.selected_in(window.id)};
        if (marked.text.empty() && keys.meaning == TextKeys::Meaning::unknown)
            return fail("No text found. Click into the text you are writing and try again, or copy it and "
                        "paste it here.");
        return marked;
    }
    return keeping_users_copy(hands_.clipboard, [&]() -> Result<TakenText> {
        const auto caret = hands_.told_caret(place, stop);
        std::string selected;
        if (!caret && (!keys.copies_line || !hands_.clipboard.selected_in(window.id).empty()))
            selected = TRY(copy_selection(place, stop));
        if (selected.empty()) return take_whole_field(place, caret, stop);
        const CopiedText copied = hands_.last_copy();
        if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
        return TakenText{.text = std::move(selected),
                         .has_more = !keys.is_editor && copied.has_things,
                         .is_formatted = !keys.is_editor && copied.is_formatted,
                         .is_in_page = hands_.is_in_page(place),
                         .outlasts_paste = hands_.clipboard.form("TK_APPLICATION").has_value()};
    });
}

// In one piece: of what stands at either side of the caret some pages leave out the line end between.
Result<TakenText> QuillSelection::take_whole_field(const Place& place, std::optional<UsersCaret> caret,
                                                   Stop stop) {
    const TextKeys& keys = place.keys;
    const auto is_more = [] {
        return fail("Select the text that you want checked - with all of it its links, pictures and "
                    "formatting would be replaced.");
    };
    if (keys.is_document && lower_case(place.window.class_name) != "libreoffice-writer") return is_more();
    if (!caret) caret = TRY(copy_up_to_caret(place, stop));
    TakenText taken{.text = TRY(copy_all(place, stop)), .whole_field = true, .caret = *caret};
    const CopiedText copied = hands_.last_copy();
    taken.is_in_page = hands_.is_in_page(place);
    taken.outlasts_paste = hands_.clipboard.form("TK_APPLICATION").has_value();
    taken.has_more = keys.is_document ? !copied.is_plain_letter : !keys.is_editor && copied.is_formatted;
    taken.is_formatted = taken.has_more;
    if (!taken.text.empty()) TRY(hands_.press("right")); // the user's next key would replace what is selected
    if (!caret->told_by) taken.caret.text = with_line_feeds(taken.text);
    TRY(hands_.put_back(taken.caret, taken.caret.text, place, stop));
    if (is_blank(taken.text)) return TakenText();
    if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
    return taken.has_more && !taken.is_in_page ? is_more() : Result<TakenText>(taken);
}

Result<UsersCaret> QuillSelection::copy_up_to_caret(const Place& place, Stop stop) {
    const bool copies_line = place.keys.copies_line;
    const std::string marked_before = copies_line ? hands_.clipboard.selected_in(place.window.id) : "";
    TRY(hands_.press(selecting(place.keys.to_begin)));
    TRY(pause(after_select, stop));
    if (copies_line && hands_.clipboard.selected_in(place.window.id) == marked_before) return UsersCaret();
    return UsersCaret{.place = count_characters(with_line_feeds(TRY(copy_selection(place, stop))))};
}

Result<> QuillSelection::replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                                 std::stop_token stop, UsersKeys* users_keys) {
    const Place place = hands_.place_in(window, stop);
    TRY(can_replace_where_keys_are(place.keys.meaning));
    const auto replaced = replace_in(place, taken, text, stop, users_keys);
    const bool has_keys = users_keys && users_keys->have_waited() > 0ms;
    const bool is_writing = !replaced && replaced.error().kind == FailureKind::stopped && !has_keys;
    if (taken.whole_field && !is_writing) TRY(hands_.put_back(taken.caret, text, place, stop));
    if (replaced || !has_keys || !hands_.has_stayed_in_front(window)) return replaced;
    // He goes on here, unless his keys would replace what is selected.
    const bool is_selected = !taken.whole_field && hands_.told_selection(place, stop) != "";
    return is_selected ? replaced : fail(replaced.error().sentence, FailureKind::stopped);
}

Result<> QuillSelection::replace_in(const Place& place, const TakenText& taken, std::string_view text,
                                    Stop stop, UsersKeys* users_keys) {
    std::string wanted = with_line_feeds(taken.text);
    const auto parts = mended_lines(wanted, text);
    const auto has_lines = [&](std::string_view MendedPart::*side) {
        return std::ranges::any_of(
            parts, [&](std::string_view part) { return part.contains('\n'); }, side);
    };
    // What a page has of them can be selected together only with all that is in them.
    const bool is_together = !taken.is_in_page || has_lines(&MendedPart::old);
    if (taken.has_more && is_together) return would_be_lost();
    // A page may have an editor for code, or tell nothing of whether it takes keys for text.
    const bool is_by_lines =
        taken.is_in_page && !(place.keys.completes && (is_together || has_lines(&MendedPart::mended)));
    const bool selected = TRY(keeping_users_copy(hands_.clipboard, [&]() -> Result<bool> {
        if (taken.whole_field) return select_whole_field(wanted, place, stop);
        const bool is_selected = TRY(select_again(wanted, place, stop));
        if (is_selected && (is_together || has_lines(&MendedPart::mended)))
            TRY(leave_out_last_break(wanted, text, place, stop));
        return is_selected;
    }));
    if (!selected)
        return fail("The original text is no longer selected in your app - select it there and try again.");
    TRY(hands_.has_stayed_in_front(place.window));
    if (is_by_lines && (taken.is_formatted || wanted.contains('\n') || text.contains('\n')))
        return QuillLines(hands_, place, taken, users_keys, stop).replace(parts);
    if (taken.outlasts_paste) TRY(hands_.press("delete"));
    return hands_.paste_over(wanted, text, place, stop);
}

// The user may have clicked meanwhile, and GTK drops its selection as soon as a word is selected in any other
// program, Quill included.
Result<bool> QuillSelection::select_again(std::string_view wanted, const Place& place, Stop stop) {
    const auto selected = with_line_feeds(TRY(copy_selection(place, stop)));
    if (selected == wanted) return true;
    if (!selected.empty() || count_characters(wanted) > most_selected_by_keys) return false;
    // Still selected, perhaps, though something else is marked by now: then this goes to where it begins.
    if (with_line_feeds(hands_.clipboard.text().value_or("")) == wanted) TRY(hands_.press("left"));
    // A dropped selection leaves the caret at one of its ends.
    for (const bool leftwards : {true, false})
        if (TRY(select_from_caret(wanted, leftwards, place, stop))) return true;
    return false;
}

// A triple click in a page selects up to where the next paragraph begins. What is pasted over that runs into
// the next one there, or lands behind it.
Result<> QuillSelection::leave_out_last_break(std::string& wanted, std::string_view& text, const Place& place,
                                              Stop stop) {
    const std::string_view line = without_line_ends(wanted), mended = without_line_ends(text);
    if (mended.empty() || line.empty() || !wanted.contains('\n') || !hands_.clipboard.form("text/html"))
        return {};
    const auto copy_after = [&](std::string_view arrow) -> Result<std::string> {
        TRY(hands_.extend_selection(arrow, 1, stop));
        TRY(pause(after_select, stop));
        return with_line_feeds(TRY(copy_selection(place, stop)));
    };
    const std::string shorter = TRY(copy_after("left"));
    if (shorter == line && shorter != wanted) {
        wanted.resize(line.size());
        text = mended;
        return {};
    }
    const bool is_back = TRY(copy_after("right")) == wanted;
    if (is_back && shorter != wanted) return {};
    // It begins where the text does, and was made from its end.
    if (!is_back && shorter == wanted && TRY(copy_after("left")) == wanted) return {};
    // Marked blocks, which no arrow changes. A paste would come beside them.
    return fail("Your app can't replace these paragraphs together - select one paragraph at a time.");
}

Result<bool> QuillSelection::select_whole_field(std::string_view wanted, const Place& place, Stop stop) {
    const auto all = with_line_feeds(TRY(copy_all(place, stop)));
    if (all == wanted) return true;
    if (!all.empty()) TRY(hands_.press("right"));
    return false;
}

Result<std::string> QuillSelection::copy_all(const Place& place, Stop stop) {
    TRY(hands_.press(place.keys.to_end));
    TRY(hands_.press(selecting(place.keys.to_begin)));
    TRY(pause(after_select, stop));
    return copy_selection(place, stop);
}

// Empty when nothing is selected. Many editors, those of web pages too, copy the line of the caret then, some
// without its end.
Result<std::string> QuillSelection::copy_selection(const Place& place, Stop stop) {
    const auto& [window, keys, field] = place;
    auto copied = TRY(hands_.copy(window, stop));
    const std::string line = with_line_feeds(copied);
    const bool is_one_line = line.find('\n') >= line.size() - 1 && !line.empty();
    const bool has_end = line.ends_with('\n'), is_known = keys.is_editor || keys.is_document;
    if (!is_one_line || (is_known && !has_end)) return copied;
    const bool is_told = hands_.told_selection(place, stop) == with_plain_blanks(without_line_ends(line));
    const bool is_selected = TRY(keys.copies_line || line == "\n" ? is_marked(line, window, stop)
                                 : is_told                        ? Result<bool>(true)
                                                                  : can_be_extended(line, window, stop));
    return is_selected ? copied : std::string();
}

Result<bool> QuillSelection::is_marked(std::string_view line, const DesktopWindow& window, Stop stop) {
    for (auto waited = 0ms; waited < time_to_mark; waited += between_looks) {
        if (with_line_feeds(hands_.clipboard.selected_in(window.id)) == line) return true;
        TRY(pause(between_looks, stop));
    }
    return false;
}

// Browsers still tell what was marked when nothing is any more. But a selection grows or shrinks by a
// character, where otherwise that character alone would be selected.
Result<bool> QuillSelection::can_be_extended(std::string_view line, const DesktopWindow& window, Stop stop) {
    for (const auto& [there, back] : {std::pair("right", "left"), std::pair("left", "right")}) {
        TRY(hands_.extend_selection(there, 1, stop));
        const auto copied = with_line_feeds(TRY(hands_.copy(window, stop)));
        if (copied == line) continue; // at an end of the text
        TRY(hands_.extend_selection(back, 1, stop));
        const bool has_shrunk =
            line.contains(copied) && 2 * count_characters(copied) > count_characters(line);
        return copied.contains(line) || has_shrunk;
    }
    return is_marked(line, window, stop);
}

// A key may pass several characters, as of an emoji, so what is selected is read and corrected until it fits.
Result<bool> QuillSelection::select_from_caret(std::string_view wanted, bool leftwards, const Place& place,
                                               Stop stop) {
    const std::string_view away = leftwards ? "left" : "right", back = leftwards ? "right" : "left";
    const auto begins_with = [&](std::string_view text, std::string_view part) { // seen from the caret
        return leftwards ? text.ends_with(part) : text.starts_with(part);
    };
    std::string selected;
    for (int round = 0; round < most_corrections; ++round) {
        const std::size_t has = count_characters(selected), needs = count_characters(wanted);
        TRY(has < needs ? hands_.extend_selection(away, needs - has, stop)
                        : hands_.extend_selection(back, has - needs, stop));
        const auto before = std::exchange(selected, with_line_feeds(TRY(copy_selection(place, stop))));
        if (selected != wanted) { // some pages hear a moment later what is selected
            TRY(pause(after_select, stop));
            selected = with_line_feeds(TRY(copy_selection(place, stop)));
        }
        if (selected == wanted) return true;
        if (selected == before || (!begins_with(selected, wanted) && !begins_with(wanted, selected))) break;
    }
    if (!selected.empty()) TRY(hands_.press(back)); // the caret is where it was
    return false;
}

} // namespace zizo
