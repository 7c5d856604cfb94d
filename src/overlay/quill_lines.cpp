#include "overlay/quill_lines.h"

#include "base/text.h"

#include <algorithm>
#include <ranges>

namespace zizo {

namespace {

constexpr Milliseconds time_to_hear = 400ms; // of a page that hears a moment later what is selected
constexpr Milliseconds slowest_program = 5s;
constexpr int most_corrections = 8;
constexpr std::string_view not_all_replaced = "Not every paragraph could be replaced in your app, and the "
                                              "rest is as it was - select one paragraph at a time.";

std::string_view without_indent(std::string_view line) {
    return line.substr(std::min(line.find_first_not_of(' '), line.size()));
}

// In characters, of a copied line in that which is told. The end of what is selected there isn't always told
// right.
std::size_t place_in(const FieldText::Line& told, std::string_view line) {
    return to_characters(told.text).find(to_characters(with_plain_blanks(line)), told.from);
}

} // namespace

Result<> QuillLines::replace(std::span<const MendedPart> parts) {
    auto users_copy = hands_.clipboard.content();
    if (!users_copy) return clipboard_unavailable(users_copy.error());
    users_copy_ = std::move(*users_copy);
    const auto history = hands_.activity.keep_history();
    begun_ = system_clock().steady_now();
    find_in_field(parts);
    if (!field_) TRY(hands_.press("left")); // to where the selection begins
    for (std::size_t i = 0; std::ranges::any_of(parts.subspan(i), &MendedPart::differs); ++i, ++breaks_) {
        const auto& [old, mended] = parts[i];
        if (old.empty() || (field_ && (is_blank(old) || old == mended))) continue;
        if (const auto undisturbed = has_gone_undisturbed(); !undisturbed) {
            if (hands_.users_keys_have_waited() > 0ms) go_behind_text();
            return undisturbed;
        }
        // It stays selected from its copy to its paste.
        const auto users_keys = field_ ? hands_.input.hold_users_keys() : nullptr;
        if (field_) spot_ = spots_[i];
        if (const auto done = mend(old, mended); !done) {
            go_behind_text();
            return done;
        }
        breaks_ = 0;
    }
    go_behind_text();
    if (has_left_words_)
        return fail("The words in a link, a mention or the like are as they were - change them in your app.");
    return {};
}

// Where his next words belong if he has selected it.
void QuillLines::go_behind_text() {
    if (!field_ || taken_.whole_field) return;
    spot_ = end_;
    (void)select_ahead(0);
}

// Only where it tells as selected just what it has copied.
void QuillLines::find_in_field(std::span<const MendedPart> parts) {
    const auto& field = hands_.field;
    if (!field) return;
    known_ = field->lines(hands_.stop);
    const auto is_selected = &FieldText::Line::has_selected_text;
    auto known = known_.begin();
    for (const std::string_view part : parts | std::views::transform(&MendedPart::old)) {
        spots_.emplace_back();
        for (bool is_first = true; std::string_view line : split(part, "\n")) {
            if (is_blank(line)) continue;
            known = std::ranges::find_if(known, known_.end(), is_selected);
            if (known == known_.end()) return;
            std::size_t begin = place_in(*known, line);
            if (begin == std::string::npos) begin = place_in(*known, line = without_indent(line));
            if (begin == std::string::npos) return;
            const auto number = std::size_t(known - known_.begin());
            Spot& spot = spots_.back();
            if (std::exchange(is_first, false))
                spot = {.line = number, .letter = begin, .text = part.contains('\n') ? part : line};
            spot.more_lines = number - spot.line;
            spot.end = begin + count_characters(line);
            end_ = {.line = number, .letter = spot.end};
            ++known;
        }
    }
    if (std::ranges::any_of(known, known_.end(), is_selected)) return;
    const FieldText::Line& first = *std::ranges::find_if(known_, is_selected);
    if (field->select(first, first.from, first.from + 1, hands_.stop)) field_ = field;
}

// Several lines can't be selected in a field at once, and of links and their like it tells less than a copy.
Result<> QuillLines::mend_by_keys(std::string_view mended, const std::function<Result<>()>& work) {
    TRY(select_ahead(0));
    const auto field = std::exchange(field_, nullptr);
    breaks_ = 0;
    const auto done = work();
    field_ = field;
    if (field_) TRY(look_again(mended));
    return done;
}

Result<> QuillLines::mend(std::string_view line, std::string_view mended) {
    if (field_ && line.contains('\n')) return mend_by_keys(mended, [&] { return mend(line, mended); });
    const auto found = find_next_line(line);
    const auto copied = taken_.is_formatted ? hands_.last_copy() : CopiedText();
    (void)hands_.clipboard.set_content(users_copy_); // which the paste gives back later
    TRY(has_gone_undisturbed());
    const auto [text, keys] = TRY(found);
    const bool has_things = TRY(copied).is_formatted;
    if (keys == 0) return fail(std::string(not_all_replaced));
    const std::string_view new_text = text == line ? mended : without_indent(mended);
    if (text == new_text) return pass(keys);
    if (has_things) {
        auto words = mended_words(text, new_text);
        while (field_ && !words.back().differs()) // it tells where the next line is
            words.pop_back();
        return mend_by_keys(new_text, [&] { return mend_words(text, words); });
    }
    TRY(put_in(keys, text, new_text));
    return field_ ? look_again(new_text) : Result<>();
}

// What else the line holds stays as it is.
Result<> QuillLines::mend_words(std::string_view line, std::span<const MendedPart> parts) {
    const auto find = [&](std::string_view words) -> Result<std::size_t> {
        const std::size_t keys = TRY(keys_over(words));
        if (keys > 0 || !is_prompt_) return keys;
        is_prompt_ = false; // they are there, so the page is busy
        return keys_over(words);
    };
    for (const MendedPart& part : parts) {
        const auto& [old, text] = part;
        const bool differs = part.differs();
        const auto found = old.empty() ? Result<std::size_t>(0) : find(old);
        const bool is_looked_at = found && *found > 0 && differs;
        // With a letter more, which tells a mention apart.
        const auto ahead = is_looked_at ? copy_ahead(*found + 1, to_hear_) : std::string();
        const auto copied = is_looked_at ? hands_.last_copy() : CopiedText();
        (void)hands_.clipboard.set_content(users_copy_);
        TRY(ahead);
        const bool has_things = TRY(copied).has_things;
        const std::size_t keys = TRY(found);
        if (keys == 0 && !old.empty()) return fail(std::string(not_all_replaced));
        TRY(has_gone_undisturbed());
        has_left_words_ |= has_things;
        TRY(!differs || has_things ? pass(keys) : put_in(keys, old, text, old != line));
    }
    return {};
}

Result<> QuillLines::has_gone_undisturbed() const {
    const Milliseconds waited = hands_.users_keys_have_waited();
    const bool has_pressed = hands_.activity.history().user_pressed_in(hands_.window.id) > begun_;
    if (waited > 0ms ? waited < QuillHands::longest_wait : !has_pressed) return hands_.has_stayed_in_front();
    return fail(
        "You went on writing in your app, so not every paragraph was replaced - select the others and "
        "check them again.",
        FailureKind::stopped);
}

Result<QuillLines::Found> QuillLines::find_next_line(std::string_view line) {
    if (field_) {
        // It needn't be copied again to know that, unless there may be more than letters.
        if (selects_told_ && !taken_.is_formatted) return Found{spot_.text, count_characters(spot_.text)};
        if (const std::size_t keys = TRY(keys_over(spot_.text)); keys > 0) return Found{spot_.text, keys};
        TRY(hands_.press("left")); // the page knows of another selection, but the caret is there
        field_.reset();
        breaks_ = 0;
        to_hear_ = 0ms;
    }
    if (breaks_ == 0) return line_at_caret(line);
    for (; breaks_ > 0; --breaks_) {
        TRY(has_gone_undisturbed());
        TRY(hands_.extend_selection("right", 0, {{*key_named("right")}})); // alone: not with a Shift of his
        if (const Found found = TRY(line_at_caret(line)); found.keys > 0) return found;
    }
    return Found();
}

Result<QuillLines::Found> QuillLines::line_at_caret(std::string_view line) {
    // Firefox indents what it copies of lists and quotations.
    for (const std::string_view text : {line, without_indent(line)}) {
        TRY(has_gone_undisturbed());
        if (const std::size_t keys = TRY(keys_over(text)); keys > 0) return Found{text, keys};
        if (text == without_indent(line)) break;
    }
    return Found();
}

// A key may pass several characters, as of an emoji, so what is copied is corrected until it fits. Only what
// a page has had time to hear of can be corrected.
Result<std::size_t> QuillLines::keys_over(std::string_view line) {
    const auto is_related = [&](std::string_view text) {
        return !text.empty() && (text.starts_with(line) || line.starts_with(text));
    };
    std::size_t keys = count_characters(line), fitting = 0;
    if (field_) {
        selects_told_ = to_hear_ == 0ms && with_line_feeds(TRY(copy_ahead(keys, 0ms))) == line;
        if (selects_told_) return keys;
        to_hear_ = time_to_hear;
        selects_told_ = with_line_feeds(TRY(copy_ahead(keys, to_hear_))) == line;
        return selects_told_ ? keys : 0;
    }
    std::string at_once;
    if (!is_late_) {
        at_once = with_line_feeds(TRY(copy_ahead(keys, 0ms)));
        is_prompt_ |= at_once == line;
        to_hear_ = is_prompt_ ? 0ms : time_to_hear;
        if (at_once == line) return keys;
        if (is_prompt_ && !is_related(without_line_ends(at_once))) return 0;
    }
    for (int round = 0; round < most_corrections && keys > 0; ++round) {
        const std::string copied = with_line_feeds(TRY(copy_ahead(keys, to_hear_)));
        // There the caret goes astray when the next key comes too early.
        if (round == 0) is_late_ |= copied != at_once && !is_prompt_;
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

// The user's next key would replace what is selected, so that lasts only until the program has copied it,
// unless his keys wait.
Result<std::string> QuillLines::copy_ahead(std::size_t letters, Milliseconds to_hear) {
    const std::string marker = TRY(hands_.mark_clipboard());
    if (to_hear == 0ms && !field_) {
        TRY(select_ahead(letters, {{*key_named("ctrl"), *key_named("c")}, {*key_named("left")}}));
        return TRY(hands_.wait_for_copy(marker)).text.value_or("");
    }
    TRY(select_ahead(letters));
    TRY(hands_.pause(to_hear));
    const auto copied = TRY(hands_.copy_over(marker));
    if (!field_) TRY(hands_.press("left"));
    return copied.text.value_or("");
}

Result<> QuillLines::select_ahead(std::size_t letters, const std::vector<std::vector<Key>>& then) {
    if (!field_) return hands_.extend_selection("right", letters, then);
    hands_.input.wait_until_keys_are_read(slowest_program,
                                          hands_.stop); // a page may change its selection for one
    bool is_last_by_key = false;
    const auto select = [&] {
        if (spot_.line >= known_.size()) return false;
        const FieldText::Line& line = known_[spot_.line];
        std::size_t end = std::min(spot_.letter + letters, line.letters.size());
        is_last_by_key = line.is_ended_by_part && end == line.letters.size();
        if (is_last_by_key) --end;
        return field_->select(line, std::min(spot_.letter, end), end, hands_.stop);
    };
    if (!select()) { // a page may have made its paragraphs anew
        known_ = field_->lines(hands_.stop);
        if (!select()) return fail(std::string(not_all_replaced));
    }
    if (!is_last_by_key) return {};
    return letters > 0 ? hands_.extend_selection("right", 1) : hands_.press("right");
}

Result<> QuillLines::pass(std::size_t letters) {
    return field_ ? Result<>() : hands_.extend_selection("right", letters, {{*key_named("right")}});
}

// Once that is selected a key of the user's would replace it, so the text comes in any case.
Result<> QuillLines::put_in(std::size_t keys, std::string_view wanted, std::string_view text,
                            bool is_in_line) {
    TRY(select_ahead(keys));
    TRY(hands_.pause(to_hear_));
    const WindowId window = hands_.window.id;
    const auto type = [&](std::string_view line) {
        // Tab goes to the next control.
        return hands_.keyboard.type_unicode_text(replace_all(std::string(line), "\t", "    "), hands_.stop,
                                                 window, Pace::of_program);
    };
    // Where a key might send what is there, new lines are pasted.
    const auto lines = hands_.keys.line_break.empty() ? std::vector{text} : split(text, "\n");
    // Some pages tear several lines when one is pasted over them, others join a line that is typed over to
    // the one before. And a browser's caret may go behind all bold words when one of them is pasted.
    if (text.empty())
        TRY(hands_.keyboard.press_key_combo("delete", window));
    else if (lines.front() == wanted)
        TRY(hands_.keyboard.press_key_combo("right", window));
    else if (lines.front().contains('\n'))
        TRY(hands_.keyboard.paste_text(text, hands_.stop));
    else if (wanted.empty() || wanted.contains('\n') || is_in_line)
        TRY(type(lines.front()));
    else
        TRY(hands_.paste_over(wanted, lines.front()));
    for (const std::string_view line : std::span(lines).subspan(1)) {
        TRY(hands_.keyboard.press_keys(split_key_combos(hands_.keys.line_break), hands_.stop, window));
        TRY(type(line));
    }
    return {};
}

// A page tells a moment later what has become of its text.
Result<> QuillLines::look_again(std::string_view mended) {
    constexpr Milliseconds time_to_tell = 300ms, between_looks = 10ms;
    const auto length_of = [&](std::size_t line) {
        return line < known_.size() ? known_[line].letters.size() : 0;
    };
    const std::size_t lines = known_.size(), behind_end = length_of(end_.line) - end_.letter;
    const auto more_lines = std::size_t(std::ranges::count(mended, '\n'));
    const std::size_t wanted_lines = lines - spot_.more_lines + more_lines;
    const std::size_t wanted = (more_lines > 0 ? 0 : spot_.letter) +
                               count_characters(mended.substr(mended.rfind('\n') + 1)) +
                               length_of(spot_.line + spot_.more_lines) - spot_.end;
    for (auto waited = 0ms; waited < time_to_tell; waited += between_looks) {
        if (auto now = field_->lines(hands_.stop); !now.empty()) known_ = std::move(now);
        if (known_.size() == wanted_lines && length_of(spot_.line + more_lines) == wanted) break;
        TRY(hands_.pause(between_looks));
    }
    for (Spot& spot : spots_)
        if (spot.line > spot_.line) spot.line += known_.size() - lines;
    end_.line += known_.size() - lines;
    end_.letter = length_of(end_.line) - std::min(behind_end, length_of(end_.line));
    return {};
}

} // namespace zizo
