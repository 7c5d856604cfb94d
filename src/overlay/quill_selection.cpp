#include "overlay/quill_selection.h"

#include "base/line_changes.h"
#include "base/text.h"
#include "desktop/text_keys.h"
#include "overlay/copied_text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds before_copy = 40ms, between_looks = 25ms, after_select = 80ms;
constexpr Milliseconds time_for_copy = 450ms, time_to_mark = 300ms, slowest_program = 5s;
constexpr Milliseconds time_to_hear = 400ms; // of a page that hears a moment later what is selected
constexpr Milliseconds answer_when_idle = 50ms;
// Selecting takes a key for each character, and a program some seconds for as many as these.
constexpr std::size_t most_selected_by_keys = 10'000;
constexpr int most_corrections = 8, most_copies = 3;
constexpr std::string_view one_paragraph_each =
    "Your app copies its paragraphs as one line - select one paragraph at a time.";
constexpr std::string_view other_paragraphs =
    "Your app might tear a text that has other paragraphs than before - copy the text and paste it where you "
    "need it.";

constexpr std::string_view not_all_replaced = "Not every paragraph could be replaced in your app, and the "
                                              "rest is as it was - select one paragraph at a "
                                              "time.";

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
auto keeping_users_copy(Clipboard& clipboard, Work work) -> decltype(work()) {
    auto kept = clipboard.content();
    if (!kept) return clipboard_unavailable(kept.error());
    auto result = work();
    (void)clipboard.set_content(std::move(*kept));
    return result;
}

std::string selecting(std::string_view way) { return "shift+" + std::string(way); }

std::string_view without_line_ends(std::string_view text) {
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}
std::string_view without_indent(std::string_view line) {
    return line.substr(std::min(line.find_first_not_of(' '), line.size()));
}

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

// Of a line and its mended form: one after the other they make up the whole.
struct Piece {
    bool differs = false;
    std::string_view old, mended;
};

// Whole words.
std::vector<Piece> in_pieces(std::string_view line, std::string_view mended) {
    const auto with_words_in_lines = [](std::string_view text) {
        return replace_all(std::string(text), " ", "\n \n");
    };
    const std::string old_words = with_words_in_lines(line), new_words = with_words_in_lines(mended);
    const auto compared = compare_lines(old_words, new_words);
    if (!compared) return {{true, line, mended}};
    std::vector<Piece> pieces;
    const char *old_at = line.data(), *mended_at = mended.data();
    for (const auto& [kind, word] : *compared) {
        const bool differs = kind != ComparedLine::Kind::kept;
        if (pieces.empty() || pieces.back().differs != differs)
            pieces.push_back({differs, {old_at, 0}, {mended_at, 0}});
        if (kind != ComparedLine::Kind::added) old_at += word.size();
        if (kind != ComparedLine::Kind::removed) mended_at += word.size();
        Piece& piece = pieces.back();
        piece.old = {piece.old.data(), old_at};
        piece.mended = {piece.mended.data(), mended_at};
    }
    return pieces;
}

} // namespace

std::string with_line_feeds(std::string text) {
    return replace_all(replace_all(std::move(text), "\r\n", "\n"), "\r", "\n");
}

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
    const Place place{window, keyboard_.text_keys_of(window, stop)};
    const TextKeys& keys = place.keys;
    if (keys.copy.empty()) {
        TakenText marked{clipboard_.selected_in(window.id)};
        if (marked.text.empty() && keys.meaning == TextKeys::Meaning::unknown)
            return fail("No text found. Click into the text you are writing and try again, or copy it and "
                        "paste it here.");
        return marked;
    }
    return keeping_users_copy(clipboard_, [&]() -> Result<TakenText> {
        std::string selected;
        if (!keys.copies_line || !clipboard_.selected_in(window.id).empty())
            selected = TRY(copy_selection(place, stop));
        if (selected.empty() && keys.is_document)
            return fail(
                "Select the text that you want checked - with the whole document its pictures, tables "
                "and styles would be replaced.");
        if (selected.empty()) return take_whole_field(place, stop);
        const CopiedText copied = described(clipboard_.content().value_or(ClipboardContent()));
        if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
        TakenText taken{std::move(selected)};
        taken.has_more = !keys.is_editor && copied.has_things;
        taken.is_in_page = !keys.is_document && clipboard_.form("text/html");
        taken.outlasts_paste = clipboard_.form("TK_APPLICATION").has_value();
        return taken;
    });
}

// In two parts, from the caret: a selection that is left behind would be replaced by the user's next key.
Result<TakenText> QuillSelection::take_whole_field(const Place& place, Stop stop) {
    const auto& [window, keys] = place;
    TakenText taken{.whole_field = true};
    for (const auto& [end, back_to_caret] :
         {std::pair(keys.to_begin, "right"), std::pair(keys.to_end, "left")}) {
        const std::string marked_before = keys.copies_line ? clipboard_.selected_in(window.id) : "";
        TRY(keyboard_.press_key_combo(selecting(end)));
        TRY(pause(after_select, stop));
        if (keys.copies_line && clipboard_.selected_in(window.id) == marked_before) continue;
        const auto part = TRY(copy_selection(place, stop));
        if (part.empty()) continue;
        if (clipboard_.form("TK_APPLICATION")) { // where the caret has gone along
            taken = {.text = TRY(copy_all(place, stop)), .whole_field = true, .outlasts_paste = true};
            TRY(keyboard_.press_key_combo("ctrl+end"));
            break;
        }
        TRY(keyboard_.press_key_combo(back_to_caret));
        const CopiedText copied = described(clipboard_.content().value_or(ClipboardContent()));
        if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
        taken.is_in_page = clipboard_.form("text/html").has_value();
        taken.has_more |= !keys.is_editor && copied.is_formatted;
        if (taken.has_more && !taken.is_in_page)
            return fail("Select the text that you want checked - with all of it its links, pictures and "
                        "formatting would be replaced.");
        if (!taken.text.empty() && part.starts_with(taken.text)) { // the caret was left where the first began
            taken.text = TRY(copy_all(place, stop));
            TRY(keyboard_.press_key_combo(keys.to_end));
            break;
        }
        taken.text += part;
    }
    return is_blank(taken.text) ? TakenText() : taken;
}

Result<> QuillSelection::replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                                 std::stop_token stop) {
    const Place place{window, keyboard_.text_keys_of(window, stop)};
    TRY(can_replace_where_keys_are(place.keys.meaning));
    std::string wanted = with_line_feeds(taken.text);
    std::optional<Parts> parts; // of a page's text
    const bool selected = TRY(keeping_users_copy(clipboard_, [&]() -> Result<bool> {
        if (!TRY(taken.whole_field ? select_whole_field(wanted, place, stop)
                                   : select_again(wanted, place, stop)))
            return false;
        if (!place.keys.is_editor && !place.keys.is_document && clipboard_.form("text/html"))
            parts = in_parts(wanted, text);
        const bool has_more_lines = parts && parts->mended.back().contains('\n');
        const bool is_together = !parts || has_more_lines || parts->old.back().contains('\n');
        if (taken.has_more && is_together)
            return would_be_lost();
        else if (is_together && place.keys.completes)
            parts.reset(); // an editor for code, or nothing that tells that it takes keys for text
        else if (has_more_lines && place.keys.line_break.empty())
            return fail(std::string(other_paragraphs));
        if (is_together && !taken.whole_field) TRY(leave_out_last_break(wanted, text, place, stop));
        return true;
    }));
    if (!selected)
        return fail("The original text is no longer selected in your app - select it there and try again.");
    TRY(has_stayed_in_front(window));
    if (parts && (taken.has_more || wanted.contains('\n') || text.contains('\n')))
        return replace_lines(parts->old, parts->mended, taken.has_more, place, stop);
    if (taken.outlasts_paste) TRY(keyboard_.press_key_combo("delete"));
    return paste_over(wanted, text, place, stop);
}

Result<> QuillSelection::has_stayed_in_front(const DesktopWindow& window) {
    if (windows_.foreground() == window.id) return {};
    return fail("Couldn't switch back to your app - click into it and try again.");
}

Result<> QuillSelection::paste_over(std::string_view wanted, std::string_view text, const Place& place,
                                    Stop stop) {
    if (place.keys.is_editor) return keyboard_.paste_text(text, stop);
    // A browser fetches it also for a page that takes none, and such a page copies its selection again. So
    // does GTK 4 for a moment, before it puts in what it has fetched. The text stays on the clipboard
    // meanwhile: a page fetches it several times.
    return keyboard_.paste_text(text, stop, [&]() -> Result<> {
        for (int copies = 0; copies < most_copies; ++copies) {
            const Copied copied = TRY(copy_over(text, stop));
            if (copied.anything) (void)clipboard_.set_passing_text(std::string(text));
            const std::string selected = with_line_feeds(copied.text.value_or(""));
            if (without_line_ends(selected) != without_line_ends(wanted)) return {};
            TRY(pause(after_select, stop));
        }
        return Keyboard::not_taken();
    });
}

// Each page makes something else of a pasted line end: a paragraph, an empty one too, a torn one, or new
// blocks beside the old ones. So what stands between them stays, and each line is replaced by itself. Where
// the mended text has other paragraphs, the rest of it is typed.
Result<> QuillSelection::replace_lines(std::span<const std::string_view> lines,
                                       std::span<const std::string_view> mended, bool has_more,
                                       const Place& place, Stop stop) {
    const auto users_copy = clipboard_.content();
    if (!users_copy) return clipboard_unavailable(users_copy.error());
    const auto history = activity_.keep_history();
    Walk walk{.place = place, .begun = system_clock().steady_now(), .users_copy = *users_copy};
    TRY(keyboard_.press_key_combo("left")); // to where the selection begins
    for (std::size_t i = 0; i < lines.size() && !std::ranges::equal(lines.subspan(i), mended.subspan(i));
         ++i) {
        if (!lines[i].empty()) {
            const auto found = find_next_line(lines[i], walk, stop);
            (void)clipboard_.set_content(*users_copy); // which the paste gives back later
            TRY(has_gone_undisturbed(walk));
            const auto [line, keys] = TRY(found);
            if (keys == 0) return fail(std::string(not_all_replaced));
            TRY(has_stayed_in_front(place.window));
            const std::string_view text = line == lines[i] ? mended[i] : without_indent(mended[i]);
            if (line == text) {
                TRY(extend_selection("right", keys, stop, {{*key_named("right")}}));
            } else if (has_more) {
                TRY(replace_words(line, text, walk, stop));
            } else {
                // From here on a key of the user's replaces the line, so the mended one comes in any case.
                TRY(extend_selection("right", keys, stop));
                TRY(pause(walk.to_hear, stop));
                TRY(put_in(line, text, place, stop));
            }
            walk.breaks = 0;
        }
        ++walk.breaks;
    }
    if (walk.has_left_words)
        return fail("The words in a link, a mention or the like are as they were - change them in your app.");
    return {};
}

// What else the line holds stays as it is.
Result<> QuillSelection::replace_words(std::string_view line, std::string_view mended, Walk& walk,
                                       Stop stop) {
    const auto find = [&](std::string_view words) -> Result<std::size_t> {
        const std::size_t keys = TRY(keys_over(words, walk, stop));
        if (keys > 0 || !walk.is_prompt) return keys;
        walk.is_prompt = false; // they are there, so the page is busy
        return keys_over(words, walk, stop);
    };
    for (const auto& [differs, old, text] : in_pieces(line, mended)) {
        const auto found = old.empty() ? Result<std::size_t>(0) : find(old);
        bool has_things = false;
        if (found && *found > 0 && differs) { // with a letter more, which tells a mention apart
            TRY(copy_from_caret(*found + 1, walk.to_hear, stop));
            has_things = described(clipboard_.content().value_or(ClipboardContent())).has_things;
        }
        (void)clipboard_.set_content(walk.users_copy);
        const std::size_t keys = TRY(found);
        if (keys == 0 && !old.empty()) return fail(std::string(not_all_replaced));
        TRY(has_gone_undisturbed(walk));
        TRY(has_stayed_in_front(walk.place.window));
        walk.has_left_words |= has_things;
        if (!differs || has_things) {
            TRY(extend_selection("right", keys, stop, {{*key_named("right")}}));
            continue;
        }
        TRY(extend_selection("right", keys, stop));
        TRY(pause(walk.to_hear, stop));
        if (old.empty())
            TRY(keyboard_.type_unicode_text(text, stop, walk.place.window.id, Pace::of_program));
        else if (text.empty())
            TRY(keyboard_.press_key_combo("delete", walk.place.window.id));
        else
            TRY(put_in(old, text, walk.place, stop));
    }
    return {};
}

Result<> QuillSelection::has_gone_undisturbed(const Walk& walk) {
    if (activity_.history().user_pressed_in(walk.place.window.id) <= walk.begun) return {};
    return fail(
        "You went on writing in your app, so not every paragraph was replaced - select the others and "
        "check them again.",
        FailureKind::stopped);
}

Result<QuillSelection::Line> QuillSelection::find_next_line(std::string_view line, Walk& walk, Stop stop) {
    if (walk.breaks == 0) return line_at_caret(line, walk, stop);
    for (; walk.breaks > 0; --walk.breaks) {
        TRY(has_gone_undisturbed(walk));
        TRY(extend_selection("right", 0, stop, {{*key_named("right")}})); // alone: not with a Shift of his
        if (const Line found = TRY(line_at_caret(line, walk, stop)); found.keys > 0) return found;
    }
    return Line();
}

Result<QuillSelection::Line> QuillSelection::line_at_caret(std::string_view line, Walk& walk, Stop stop) {
    // Firefox indents what it copies of lists and quotations.
    for (const std::string_view text : {line, without_indent(line)}) {
        TRY(has_gone_undisturbed(walk));
        if (const std::size_t keys = TRY(keys_over(text, walk, stop)); keys > 0) return Line{text, keys};
        if (text == without_indent(line)) break;
    }
    return Line();
}

// A key may pass several characters, as of an emoji, so what is copied is corrected until it fits. Only what
// a page has had time to hear of can be corrected.
Result<std::size_t> QuillSelection::keys_over(std::string_view line, Walk& walk, Stop stop) {
    const auto is_related = [&](std::string_view text) {
        return !text.empty() && (text.starts_with(line) || line.starts_with(text));
    };
    std::size_t keys = count_characters(line), fitting = 0;
    std::string at_once;
    if (!walk.is_late) {
        at_once = with_line_feeds(TRY(copy_from_caret(keys, 0ms, stop)));
        walk.is_prompt |= at_once == line;
        walk.to_hear = walk.is_prompt ? 0ms : time_to_hear;
        if (at_once == line) return keys;
        if (walk.is_prompt && !is_related(without_line_ends(at_once))) return 0;
    }
    for (int round = 0; round < most_corrections && keys > 0; ++round) {
        const std::string copied = with_line_feeds(TRY(copy_from_caret(keys, walk.to_hear, stop)));
        // There the caret goes astray when the next key comes too early.
        if (round == 0) walk.is_late |= copied != at_once && !walk.is_prompt;
        if (copied == line) return keys;
        const std::string_view text = without_line_ends(copied);
        if (text == line) { // and where the next one begins, or this page ends each copy so
            fitting = keys--;
            continue;
        }
        const std::size_t has = count_characters(text), needs = count_characters(line);
        if (fitting > 0 || !is_related(text) || has == needs) break;
        // Some pages go several letters by each key.
        keys = has >= needs + keys ? keys * needs / has : keys + needs - has;
    }
    return fitting;
}

Result<> QuillSelection::put_in(std::string_view wanted, std::string_view text, const Place& place,
                                Stop stop) {
    const auto type = [&](std::string_view line) {
        // Tab goes to the next control.
        return keyboard_.type_unicode_text(replace_all(std::string(line), "\t", "    "), stop,
                                           place.window.id, Pace::of_program);
    };
    const auto lines = split(text, "\n");
    // Some pages tear several lines when one is pasted over them, others join a line that is typed over to
    // the one before.
    if (wanted.contains('\n'))
        TRY(type(lines.front()));
    else
        TRY(paste_over(wanted, lines.front(), place, stop));
    for (const std::string_view line : std::span(lines).subspan(1)) {
        TRY(keyboard_.press_keys(split_key_combos(place.keys.line_break), stop, place.window.id));
        TRY(type(line));
    }
    return {};
}

// The user may have clicked meanwhile, and GTK drops its selection as soon as a word is selected in any other
// program, Quill included.
Result<bool> QuillSelection::select_again(std::string_view wanted, const Place& place, Stop stop) {
    const auto selected = with_line_feeds(TRY(copy_selection(place, stop)));
    if (selected == wanted) return true;
    if (!selected.empty() || count_characters(wanted) > most_selected_by_keys) return false;
    // Still selected, perhaps, though something else is marked by now: then this goes to where it begins.
    if (with_line_feeds(clipboard_.text().value_or("")) == wanted) TRY(keyboard_.press_key_combo("left"));
    return select_beside_caret(wanted, place, stop);
}

// A triple click in a page selects up to where the next paragraph begins. What is pasted over that runs into
// the next one there, or lands behind it.
Result<> QuillSelection::leave_out_last_break(std::string& wanted, std::string_view& text, const Place& place,
                                              Stop stop) {
    const std::string_view line = without_line_ends(wanted), mended = without_line_ends(text);
    if (mended.empty() || line.empty() || !wanted.contains('\n') || !clipboard_.form("text/html")) return {};
    const auto copy_after = [&](std::string_view arrow) -> Result<std::string> {
        TRY(extend_selection(arrow, 1, stop));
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
    if (!all.empty()) TRY(keyboard_.press_key_combo("right"));
    return false;
}

Result<std::string> QuillSelection::copy_all(const Place& place, Stop stop) {
    TRY(keyboard_.press_key_combo(place.keys.to_end));
    TRY(keyboard_.press_key_combo(selecting(place.keys.to_begin)));
    TRY(pause(after_select, stop));
    return copy_selection(place, stop);
}

// Empty when nothing is selected. Many editors, those of web pages too, copy the line of the caret then.
Result<std::string> QuillSelection::copy_selection(const Place& place, Stop stop) {
    auto copied = TRY(copy_selection_via_clipboard(place.window, stop));
    const bool is_one_line = copied.find('\n') + 1 == copied.size() && !copied.empty();
    if (!is_one_line) return copied;
    const std::string line = with_line_feeds(copied);
    const bool is_told = place.keys.copies_line || line == "\n";
    const bool is_selected =
        TRY(is_told ? is_marked(line, place.window, stop) : can_be_extended(line, place.window, stop));
    return is_selected ? copied : std::string();
}

Result<bool> QuillSelection::is_marked(std::string_view line, const DesktopWindow& window, Stop stop) {
    for (auto waited = 0ms; waited < time_to_mark; waited += between_looks) {
        if (with_line_feeds(clipboard_.selected_in(window.id)) == line) return true;
        TRY(pause(between_looks, stop));
    }
    return false;
}

// Browsers still tell what was marked when nothing is any more. But a selection grows or shrinks by a
// character, where otherwise that character alone would be selected.
Result<bool> QuillSelection::can_be_extended(std::string_view line, const DesktopWindow& window, Stop stop) {
    for (const auto& [there, back] : {std::pair("right", "left"), std::pair("left", "right")}) {
        TRY(extend_selection(there, 1, stop));
        const auto copied = with_line_feeds(TRY(copy_selection_via_clipboard(window, stop)));
        if (copied == line) continue; // at an end of the text
        TRY(extend_selection(back, 1, stop));
        const bool has_shrunk =
            line.contains(copied) && 2 * count_characters(copied) > count_characters(line);
        return copied.contains(line) || has_shrunk;
    }
    return is_marked(line, window, stop);
}

// The user's next key would replace what is selected, so that lasts only until the program has copied it.
Result<std::string> QuillSelection::copy_from_caret(std::size_t keys, Milliseconds to_hear, Stop stop) {
    const std::string marker = TRY(mark_clipboard(stop));
    if (to_hear == 0ms) {
        TRY(extend_selection("right", keys, stop,
                             {{*key_named("ctrl"), *key_named("c")}, {*key_named("left")}}));
        return TRY(wait_for_copy(marker, stop)).text.value_or("");
    }
    TRY(extend_selection("right", keys, stop));
    TRY(pause(to_hear, stop));
    const Copied copied = TRY(copy_over(marker, stop));
    TRY(keyboard_.press_key_combo("left"));
    return copied.text.value_or("");
}

Result<std::string> QuillSelection::mark_clipboard(Stop stop) {
    const std::chrono::nanoseconds now = system_clock().now().time_since_epoch();
    std::string marker = fmt::format("\u200Bzizo-quill-{}", now.count());
    if (const auto marked = clipboard_.set_passing_text(marker); !marked)
        return clipboard_unavailable(marked.error());
    TRY(pause(before_copy, stop));
    return marker;
}

Result<std::string> QuillSelection::copy_selection_via_clipboard(const DesktopWindow& window, Stop stop) {
    const std::string marker = TRY(mark_clipboard(stop));
    // A busy LibreOffice drops the shortcut, or hears of our marker only after its own copy and then throws
    // that away. Only there does PRIMARY tell: browsers keep it without a selection.
    const auto is_dropped = [&](const Copied& copied) {
        return (copied.anything && !copied.text) ||
               (copied.text.value_or("").empty() && window.program == "soffice.bin" &&
                !clipboard_.selected_in(window.id).empty());
    };
    Copied copied = TRY(copy_over(marker, stop));
    for (int tries = 1; tries < most_copies && is_dropped(copied); ++tries)
        copied = TRY(copy_over(marker, stop));
    return copied.text.value_or("");
}

Result<QuillSelection::Copied> QuillSelection::copy_over(std::string_view marker, Stop stop) {
    TRY(keyboard_.press_key_combo("ctrl+c"));
    return wait_for_copy(marker, stop);
}

Result<QuillSelection::Copied> QuillSelection::wait_for_copy(std::string_view marker, Stop stop) {
    if (auto copied = TRY(wait_for_other_text(clipboard_, marker, time_for_copy, stop)))
        return Copied{true, std::move(copied)};
    // A busy program has a selection all the same, and its late copy would pass for the answer to a later
    // key.
    const auto asked = system_clock().steady_now();
    if (!input_.wait_until_keys_are_read(slowest_program, stop))
        return fail("Your app doesn't answer - try again when it does.", FailureKind::timed_out);
    // Its time begins only now: it may act on a shortcut well after it has read it.
    if (system_clock().steady_now() - asked > answer_when_idle)
        if (auto copied = TRY(wait_for_other_text(clipboard_, marker, time_for_copy, stop)))
            return Copied{true, std::move(copied)};
    const auto text = clipboard_.text();
    if (!text && text.error().kind == FailureKind::timed_out) return clipboard_unavailable(text.error());
    if (!text) return Copied{true, std::nullopt};
    return *text != marker ? Copied{true, *text} : Copied();
}

// A dropped selection leaves the caret at one of its ends.
Result<bool> QuillSelection::select_beside_caret(std::string_view wanted, const Place& place, Stop stop) {
    for (const bool leftwards : {true, false})
        if (TRY(select_from_caret(wanted, leftwards, place, stop))) return true;
    return false;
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
        TRY(has < needs ? extend_selection(away, needs - has, stop)
                        : extend_selection(back, has - needs, stop));
        const auto before = std::exchange(selected, with_line_feeds(TRY(copy_selection(place, stop))));
        if (selected != wanted) { // some pages hear a moment later what is selected
            TRY(pause(after_select, stop));
            selected = with_line_feeds(TRY(copy_selection(place, stop)));
        }
        if (selected == wanted) return true;
        if (selected == before || (!begins_with(selected, wanted) && !begins_with(wanted, selected))) break;
    }
    if (!selected.empty()) TRY(keyboard_.press_key_combo(back)); // the caret is where it was
    return false;
}

Result<> QuillSelection::extend_selection(std::string_view arrow, std::size_t steps, Stop stop,
                                          const std::vector<std::vector<Key>>& then) {
    return input_.press_repeatedly(*key_named("shift"), *key_named(arrow), steps, stop, then);
}

} // namespace zizo
