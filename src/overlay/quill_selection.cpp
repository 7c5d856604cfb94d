#include "overlay/quill_selection.h"

#include "base/text.h"
#include "desktop/text_keys.h"
#include "overlay/quill_lines.h"
#include "overlay/writer_letter.h"

#include <algorithm>

namespace zizo {

namespace {

// Selecting takes a key for each character, and a program some seconds for as many as these.
constexpr std::size_t most_selected_by_keys = 10'000;
constexpr std::string_view one_paragraph_each =
    "Your app copies its paragraphs as one line - select one paragraph at a time.";

// The clipboard is left alone when its owner hangs: what it holds could not be given back.
template<class Work>
auto keeping_users_copy(Clipboard& clipboard, Work work) -> decltype(work()) {
    auto kept = clipboard.content();
    if (!kept) return clipboard_unavailable(kept.error());
    auto result = work();
    (void)clipboard.set_content(std::move(*kept));
    return result;
}

Result<UsersCaret> caret_by_copying(const QuillHands& hands) {
    const bool copies_line = hands.keys.copies_line;
    const std::string marked_before = copies_line ? hands.clipboard.selected_in(hands.window.id) : "";
    const std::string before = with_line_feeds(TRY(hands.copy_up_to_caret()));
    if (copies_line && hands.clipboard.selected_in(hands.window.id) == marked_before) return UsersCaret();
    return UsersCaret{.place = count_characters(before)};
}

Result<TakenText> with_what_it_holds(std::string text, bool whole_field, const QuillHands& hands) {
    const bool is_editor = hands.keys.is_editor;
    const CopiedText copied = described(TRY(hands.last_copy()));
    if (copied.has_lost_paragraphs) return fail(std::string(one_paragraph_each));
    return TakenText{.text = std::move(text),
                     .whole_field = whole_field,
                     .has_more = !is_editor && (whole_field ? copied.is_formatted : copied.has_things),
                     .is_formatted = !is_editor && copied.is_formatted,
                     .is_in_page = copied.has_html && !is_editor && !hands.keys.is_document,
                     .outlasts_paste = hands.clipboard.form("TK_APPLICATION").has_value()};
}

// In one piece: of what stands at either side of the caret some pages leave out the line end between.
Result<TakenText> take_whole_field(std::optional<UsersCaret> caret, const QuillHands& hands) {
    if (hands.keys.is_document) return TakenText{.has_more = true};
    if (!caret) caret = TRY(caret_by_copying(hands));
    const auto text = hands.copy_all();
    auto taken = with_what_it_holds(text.value_or(""), true, hands);
    if (text && !text->empty()) hands.let_go();
    caret->count_in(with_line_feeds(text.value_or("")));
    const auto put_back = caret->put_back(hands, caret->text);
    TRY(text);
    TRY(put_back);
    if (is_blank(*text)) return TakenText();
    if (taken) taken->caret = std::move(*caret);
    return taken;
}

Result<bool> select_whole_field(std::string_view wanted, const QuillHands& hands) {
    const auto is_wanted = [&](std::string_view copied) { return copied == wanted; };
    const auto selected = [&]() -> Result<bool> {
        return is_wanted(with_line_feeds(TRY(hands.copy_all()))) ||
               is_wanted(TRY(hands.copy_until(is_wanted)));
    }();
    if (!selected.value_or(false)) hands.let_go();
    return selected;
}

// The user may have clicked meanwhile, and GTK drops its selection as soon as a word is selected in any other
// program, Quill included.
Result<bool> select_again(std::string_view wanted, const QuillHands& hands) {
    const auto selected = with_line_feeds(TRY(hands.copy_selection()));
    if (selected == wanted) return true;
    if (!selected.empty() || count_characters(wanted) > most_selected_by_keys) return false;
    // Still selected, perhaps, though something else is marked by now: then this goes to where it begins.
    if (with_line_feeds(hands.clipboard.text().value_or("")) == wanted) TRY(hands.press("left"));
    // A dropped selection leaves the caret at one of its ends.
    for (const bool leftwards : {true, false})
        if (TRY(hands.select_from_caret(wanted, leftwards))) return true;
    return false;
}

Result<> replace_in(const QuillHands& hands, const TakenText& taken, std::string_view text) {
    const std::string wanted = with_line_feeds(taken.text);
    const auto parts = mended_lines(wanted, text);
    const auto has_lines = [&](std::string_view MendedPart::* side) {
        return std::ranges::any_of(parts, [&](std::string_view part) { return part.contains('\n'); }, side);
    };
    // What a page has of them can be selected together only with all that is in them.
    const bool is_together = !taken.is_in_page || has_lines(&MendedPart::old);
    if (taken.has_more && is_together) return would_be_lost();
    const bool selected = TRY(keeping_users_copy(hands.clipboard, [&] {
        return taken.whole_field ? select_whole_field(wanted, hands) : select_again(wanted, hands);
    }));
    if (!selected)
        return fail("The original text is no longer selected in your app - select it there and try again.");
    TRY(hands.has_stayed_in_front());
    // A page may have an editor for code, or tell nothing of whether it takes keys for text.
    const bool is_code = hands.keys.completes && (is_together || has_lines(&MendedPart::mended)),
               has_parts = taken.is_formatted || wanted.contains('\n') || text.contains('\n');
    if (taken.is_in_page && has_parts && !is_code) return replace_lines(hands, taken, parts);
    if (taken.outlasts_paste) TRY(hands.press("delete"));
    return hands.paste_over(wanted, text);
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

Result<TakenText> QuillSelection::take(const DesktopWindow& window, std::stop_token stop,
                                       UsersKeys* users_keys) {
    const QuillHands hands(desktop_, window, users_keys, std::move(stop));
    const TextKeys& keys = hands.keys;
    if (keys.copy.empty()) {
        TakenText marked{hands.clipboard.selected_in(window.id)};
        if (marked.text.empty() && keys.meaning == TextKeys::Meaning::unknown)
            return fail("No text found. Click into the text you are writing and try again, or copy it and "
                        "paste it here.");
        return marked;
    }
    return keeping_users_copy(hands.clipboard, [&]() -> Result<TakenText> {
        const auto caret = UsersCaret::told_in(hands);
        std::string selected;
        if (!caret && (!keys.copies_line || !hands.clipboard.selected_in(window.id).empty()))
            selected = TRY(hands.copy_selection());
        const bool is_letter = is_writer(window);
        if (selected.empty()) {
            auto taken = is_letter ? take_whole_letter(hands) : take_whole_field(caret, hands);
            if (taken && taken->has_more && !taken->is_in_page)
                return fail("Select the text that you want checked - with all of it its links, pictures and "
                            "formatting would be replaced.");
            return taken;
        }
        if (is_letter) selected = TRY(leave_out_last_line_ends(std::move(selected), hands));
        return with_what_it_holds(std::move(selected), false, hands);
    });
}

Result<> QuillSelection::replace(const DesktopWindow& window, const TakenText& taken, std::string_view text,
                                 std::stop_token stop, UsersKeys* users_keys) {
    const QuillHands hands(desktop_, window, users_keys, std::move(stop));
    TRY(can_replace_where_keys_are(hands.keys.meaning));
    const bool is_letter = is_writer(window);
    const auto replaced =
        replace_in(hands, taken, is_letter ? to_paste_into_letter(text) : std::string(text));
    const bool has_keys = hands.users_keys_have_waited() > 0ms;
    const bool is_writing = !replaced && replaced.error().kind == FailureKind::stopped && !has_keys;
    if (taken.whole_field && !is_writing && hands.has_stayed_in_front())
        TRY(is_letter ? put_caret_back(taken, replaced ? std::optional(text) : std::nullopt, hands)
                      : taken.caret.put_back(hands, text));
    if (replaced || !has_keys || !hands.has_stayed_in_front()) return replaced;
    // He goes on here, unless his keys would replace what is selected.
    const bool is_selected =
        !taken.whole_field && !(hands.field && hands.field->has_selection(hands.stop) == false);
    return is_selected ? replaced : fail(replaced.error().sentence, FailureKind::stopped);
}

} // namespace zizo
