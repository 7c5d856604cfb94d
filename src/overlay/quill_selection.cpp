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

// A text and its mended form in parts that take each other's place: lines, and from where only one of them
// has an empty line or an end, all that is left.
struct Parts {
    std::vector<std::string_view> old, mended;
};

Parts in_parts(std::string_view text, std::string_view mended) {
    Parts parts{split(without_line_ends(text), "\n"), split(without_line_ends(mended), "\n")};
    auto& [old_lines, new_lines] = parts;
    const auto [old_end, new_end] =
        std::ranges::mismatch(old_lines, new_lines, {}, &std::string_view::empty, &std::string_view::empty);
    if (old_end == old_lines.end() && new_end == new_lines.end()) return parts;
    std::size_t last = static_cast<std::size_t>(old_end - old_lines.begin());
    do
        last -= last > 0 ? 1 : 0;
    while (last > 0 && old_lines[last].empty());
    for (auto* lines : {&old_lines, &new_lines}) {
        const std::string_view& end = lines->back();
        const char* const begin = (*lines)[last].data();
        const std::string_view rest(begin, static_cast<std::size_t>(end.data() + end.size() - begin));
        lines->resize(last);
        lines->push_back(rest);
    }
    return parts;
}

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
        std::string selected;
        if (!keys.copies_line || !hands_.clipboard.selected_in(window.id).empty())
            selected = TRY(copy_selection(place, stop));
        if (selected.empty() && keys.is_document) return take_letter(place, stop);
        if (selected.empty()) return take_whole_field(place, stop);
        const CopiedText copied = hands_.last_copy();
        if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
        return TakenText{.text = std::move(selected),
                         .has_more = !keys.is_editor && copied.has_things,
                         .is_in_page = hands_.is_in_page(place),
                         .outlasts_paste = hands_.clipboard.form("TK_APPLICATION").has_value()};
    });
}

// All of a document that holds nothing but plain paragraphs.
Result<TakenText> QuillSelection::take_letter(const Place& place, Stop stop) {
    const auto is_more = [] {
        return fail("Select the text that you want checked - with the whole document its pictures, tables "
                    "and styles would be replaced.");
    };
    if (lower_case(place.window.class_name) != "libreoffice-writer") return is_more();
    TRY(hands_.press(selecting(place.keys.to_begin)));
    TRY(pause(after_select, stop));
    const std::size_t before_caret = count_characters(with_line_feeds(TRY(copy_selection(place, stop))));
    TakenText taken{.text = TRY(copy_all(place, stop)), .whole_field = true};
    const CopiedText copied = hands_.last_copy();
    // An arrow goes on from where the selection was made to.
    TRY(hands_.press(place.keys.to_begin));
    if (before_caret > 0)
        TRY(hands_.extend_selection("right", before_caret - 1, stop, {{*key_named("right")}}));
    if (is_blank(taken.text)) return TakenText();
    return copied.is_plain_letter ? Result<TakenText>(taken) : is_more();
}

// In two parts, from the caret: a selection that is left behind would be replaced by the user's next key.
Result<TakenText> QuillSelection::take_whole_field(const Place& place, Stop stop) {
    const auto& [window, keys, field] = place;
    TakenText taken{.whole_field = true};
    for (const auto& [end, back_to_caret] :
         {std::pair(keys.to_begin, "right"), std::pair(keys.to_end, "left")}) {
        const std::string marked_before = keys.copies_line ? hands_.clipboard.selected_in(window.id) : "";
        TRY(hands_.press(selecting(end)));
        TRY(pause(after_select, stop));
        if (keys.copies_line && hands_.clipboard.selected_in(window.id) == marked_before) continue;
        const auto part = TRY(copy_selection(place, stop));
        if (part.empty()) continue;
        if (hands_.clipboard.form("TK_APPLICATION")) { // where the caret has gone along
            taken = {.text = TRY(copy_all(place, stop)), .whole_field = true, .outlasts_paste = true};
            TRY(hands_.press("ctrl+end"));
            break;
        }
        TRY(hands_.press(back_to_caret));
        const CopiedText copied = hands_.last_copy();
        if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
        taken.is_in_page = hands_.is_in_page(place);
        taken.has_more |= !keys.is_editor && copied.is_formatted;
        if (taken.has_more && !taken.is_in_page)
            return fail("Select the text that you want checked - with all of it its links, pictures and "
                        "formatting would be replaced.");
        if (!taken.text.empty() && part.starts_with(taken.text)) { // the caret was left where the first began
            taken.text = TRY(copy_all(place, stop));
            TRY(hands_.press(keys.to_end));
            break;
        }
        taken.text += part;
    }
    return is_blank(taken.text) ? TakenText() : taken;
}

Result<> QuillSelection::replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                                 std::stop_token stop, UsersKeys* users_keys) {
    const Place place = hands_.place_in(window, stop);
    TRY(can_replace_where_keys_are(place.keys.meaning));
    std::string wanted = with_line_feeds(taken.text);
    const Parts parts = in_parts(wanted, text);
    const bool has_more_lines = parts.mended.back().contains('\n');
    const bool is_together = !taken.is_in_page || has_more_lines || parts.old.back().contains('\n');
    if (taken.has_more && is_together) return would_be_lost();
    // A page may have an editor for code, or tell nothing of whether it takes keys for text.
    const bool is_by_lines = taken.is_in_page && !(is_together && place.keys.completes);
    if (is_by_lines && has_more_lines && place.keys.line_break.empty())
        return fail(std::string(other_paragraphs));
    const bool selected = TRY(keeping_users_copy(hands_.clipboard, [&]() -> Result<bool> {
        if (taken.whole_field) return select_whole_field(wanted, place, stop);
        const bool is_selected = TRY(select_again(wanted, place, stop));
        if (is_selected && is_together) TRY(leave_out_last_break(wanted, text, place, stop));
        return is_selected;
    }));
    if (!selected)
        return fail("The original text is no longer selected in your app - select it there and try again.");
    TRY(hands_.has_stayed_in_front(window));
    if (is_by_lines && (taken.has_more || wanted.contains('\n') || text.contains('\n')))
        return QuillLines(hands_, place, taken, users_keys, stop).replace(parts.old, parts.mended);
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
