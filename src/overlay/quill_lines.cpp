#include "overlay/quill_lines.h"

#include "base/comes_to_be.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds slowest_program = 5s, slowest_page = 1s, time_to_tell = 300ms, between_looks = 10ms;

std::unexpected<Failure> not_all_replaced() {
    return fail("Not every paragraph could be replaced in your app, and the rest is as it was - select one "
                "paragraph at a time.");
}

std::string_view without_indent(std::string_view line) {
    return line.substr(std::min(line.find_first_not_of(' '), line.size()));
}

std::string with_plain_blanks(std::string_view line) { return replace_all(std::string(line), "\u00A0", " "); }

// What both ways to a line need.
struct PageWork {
    Result<> goes_undisturbed() const;
    Result<CopiedText> last_copy() const;
    Result<> put_in(std::string_view wanted, std::string_view text, bool is_in_line = false) const;
    Result<> mend_words(std::string_view line, std::string_view mended, bool has_things);
    Result<bool> have_things(std::string_view words) const;

    const QuillHands& hands;
    const ClipboardContent users_copy; // which a paste gives back later
    const bool is_formatted;
    const std::shared_ptr<void> history = hands.activity.keep_history();
    const DesktopHistory::Time begun = system_clock().steady_now();
    bool has_left_words = false; // that a plain text can't take the place of
};

Result<> PageWork::goes_undisturbed() const {
    const Milliseconds waited = hands.users_keys_have_waited();
    const bool has_pressed = hands.activity.history().user_pressed_in(hands.window.id) > begun;
    if (waited > 0ms ? waited < QuillHands::longest_wait : !has_pressed) return hands.has_stayed_in_front();
    return fail(
        "You went on writing in your app, so not every paragraph was replaced - select the others and "
        "check them again.",
        FailureKind::stopped);
}

// The user's own one is there again after it.
Result<CopiedText> PageWork::last_copy() const {
    const auto copied = is_formatted ? hands.last_copy() : ClipboardContent();
    (void)hands.clipboard.set_content(users_copy);
    return described(TRY(copied));
}

// Over what is selected. A key of the user's would replace that, so the text comes in any case.
Result<> PageWork::put_in(std::string_view wanted, std::string_view text, bool is_in_line) const {
    const WindowId window = hands.window.id;
    const auto type = [&](std::string_view line) {
        // Tab goes to the next control.
        return hands.keyboard.type_unicode_text(replace_all(std::string(line), "\t", "    "), hands.stop,
                                                window, Pace::of_program);
    };
    // Where a key might send what is there, new lines are pasted.
    const auto lines = hands.keys.line_break.empty() ? std::vector{text} : split(text, "\n");
    // Some pages tear several lines when one is pasted over them, others join a line that is typed over to
    // the one before. And a browser's caret may go behind all bold words when one of them is pasted.
    if (text.empty())
        TRY(hands.keyboard.press_key_combo("delete", window));
    else if (lines.front() == wanted)
        TRY(hands.keyboard.press_key_combo("right", window));
    else if (lines.front().contains('\n'))
        TRY(wanted.empty() ? hands.keyboard.paste_text(text, hands.stop, {}, {window, true})
                           : hands.paste_over(wanted, text));
    else if (wanted.empty() || wanted.contains('\n') || is_in_line)
        TRY(type(lines.front()));
    else
        TRY(hands.paste_over(wanted, lines.front()));
    for (const std::string_view line : std::span(lines).subspan(1)) {
        TRY(hands.keyboard.press_keys(split_key_combos(hands.keys.line_break), hands.stop, window));
        TRY(type(line));
    }
    return {};
}

// What else the line holds stays as it is.
Result<> PageWork::mend_words(std::string_view line, std::string_view mended, bool has_things) {
    TRY(hands.press("left"));
    for (const MendedPart& part : mended_words(line, mended)) {
        const auto& [old, text] = part;
        TRY(goes_undisturbed());
        const bool is_left = has_things && part.differs() && TRY(have_things(old));
        has_left_words |= is_left;
        const auto is_selected = hands.select_from_caret(old);
        (void)last_copy();
        if (!TRY(is_selected)) return not_all_replaced();
        TRY(part.differs() && !is_left ? put_in(old, text, old != line) : hands.press("right"));
    }
    return {};
}

// With a letter more, which tells a mention apart.
Result<bool> PageWork::have_things(std::string_view words) const {
    if (words.empty()) return false;
    const auto copied = [&]() -> Result<> {
        if (!TRY(hands.select_from_caret(words))) return not_all_replaced();
        TRY(hands.extend_selection("right", 1));
        TRY(hands.copy_until([&](std::string_view copied) { return copied != words; }));
        return {};
    }();
    const auto holds = last_copy();
    TRY(hands.press("left"));
    TRY(copied);
    return TRY(holds).has_things;
}

// From where the caret is.
class LinesByKeys {
public:
    explicit LinesByKeys(const QuillHands& hands) : hands_(hands) {}

    bool have_to_find(const MendedPart& part) const { return !part.old.empty(); }

    // As it is there; none: it isn't.
    Result<std::optional<std::string_view>> select(std::string_view line) {
        do {
            // Alone: not with a Shift of his.
            if (breaks_ > 0) TRY(hands_.input.press_repeatedly({}, *key_named("right"), 1, hands_.stop));
            // Firefox indents what it copies of lists and quotations.
            for (const std::string_view text : {line, without_indent(line)}) {
                if (!TRY(hands_.select_from_caret(text))) continue;
                breaks_ = 0;
                return std::optional(text);
            }
        } while (breaks_ > 0 && --breaks_ > 0);
        return std::nullopt;
    }

    void go_on(const MendedPart&) { ++breaks_; }

private:
    const QuillHands& hands_;
    std::size_t breaks_ = 0; // since the last line; several may be passed by one key
};

// As the page tells them to screen readers, counted from its last one: what follows them stays.
class ToldLines {
public:
    explicit ToldLines(const QuillHands& hands) : hands_(hands) {}

    // Whether it tells as selected just what it has copied, and lets that be selected.
    bool are_selected(std::span<const MendedPart> parts) {
        const auto lines = hands_.field ? hands_.field->lines(hands_.stop) : std::vector<FieldText::Line>();
        const auto next_after = [&](auto line) {
            return std::ranges::find_if(line, lines.end(), &FieldText::Line::has_selected_text);
        };
        count_ = lines.size();
        const auto first = next_after(lines.begin());
        auto told = first;
        for (const MendedPart& part : parts) {
            places_.emplace_back();
            for (std::string_view line : split(part.old, "\n")) {
                if (is_blank(line)) continue;
                if (told == lines.end()) return false;
                // The end of what is selected there isn't always told right.
                std::size_t letter = place_in(*told, line, told->from);
                if (letter == std::string::npos)
                    letter = place_in(*told, line = without_indent(line), told->from);
                if (letter == std::string::npos) return false;
                const auto from_end = std::size_t(lines.end() - told);
                if (places_.back().line.empty()) places_.back() = {line, from_end, letter};
                places_.back().last_from_end = from_end;
                told = next_after(told + 1);
            }
        }
        return first != told && told == lines.end() &&
               hands_.field->select(*first, first->from, first->from + 1, hands_.stop);
    }

    bool have_to_find(const MendedPart& part) const { return part.differs() && !is_blank(part.old); }

    Result<std::optional<std::string_view>> select(std::string_view text) {
        if (!text.contains('\n')) { // several can't be selected in a field at once
            text = places_[next_].line;
            const std::size_t letters = count_characters(text);
            TRY(select(0, letters));
            if (TRY(hands_.copy_until([&](std::string_view copied) { return copied == text; })) == text) {
                TRY(select(0, letters)); // anew: a page may change it for a key
                return std::optional(text);
            }
        }
        TRY(select(0, 0)); // some pages know of another selection than their field
        return TRY(hands_.select_from_caret(text)) ? std::optional(text) : std::nullopt;
    }

    // What was put in may come later than the next selection, and would replace that.
    void go_on(const MendedPart& part) {
        const auto& [text, from_end, letter, last_from_end] = places_[next_];
        const std::string last = with_plain_blanks(part.mended.substr(part.mended.rfind('\n') + 1));
        const auto more_lines = std::size_t(std::ranges::count(part.mended, '\n'));
        const std::size_t count = count_ + more_lines - (from_end - last_from_end);
        const auto is_told = [&] {
            const auto lines = hands_.field->lines(hands_.stop);
            count_ = lines.size();
            if (count_ != count) return false;
            const FieldText::Line& line = lines[count - last_from_end];
            return line.text.ends_with(last) &&
                   (more_lines > 0 || line.letters.size() == letter + count_characters(last));
        };
        if (have_to_find(part) && next_ + 1 < places_.size())
            comes_to_be(is_told, slowest_page, between_looks, hands_.stop);
        ++next_;
    }

    // Behind the last one.
    Result<> leave() {
        next_ = places_.size() - 1;
        const std::size_t end = count_characters(places_[next_].line);
        return select(end, end);
    }

private:
    struct Place {
        std::string_view line{}; // the first of a part that has text, as it is there
        std::size_t from_end = 0, letter = 0;
        std::size_t last_from_end = 0; // the last of them
    };

    static std::size_t place_in(const FieldText::Line& told, std::string_view line, std::size_t from) {
        return to_characters(told.text).find(to_characters(with_plain_blanks(line)), from);
    }

    // What is selected up to another paragraph in the same element takes the line end along, so the last
    // letter comes by key.
    Result<> select(std::size_t from, std::size_t to) {
        const auto& [text, from_end, letter, last_from_end] = places_[next_];
        bool is_last_by_key = false;
        const auto select = [&] {
            const auto lines = hands_.field->lines(hands_.stop);
            if (from_end == 0 || from_end > lines.size()) return false;
            const FieldText::Line& line = lines[lines.size() - from_end];
            if (place_in(line, text, letter) != letter) return false;
            is_last_by_key = line.is_ended_by_part && letter + to == line.letters.size();
            const std::size_t end = letter + to - is_last_by_key;
            return hands_.field->select(line, std::min(letter + from, end), end, hands_.stop);
        };
        // A page may change its selection for a key. It may also make its paragraphs anew, and tells a moment
        // later what has become of them.
        hands_.input.wait_until_keys_are_read(slowest_program, hands_.stop);
        if (!comes_to_be(select, time_to_tell, between_looks, hands_.stop)) return not_all_replaced();
        if (!is_last_by_key) return {};
        return from < to ? hands_.extend_selection("right", 1) : hands_.press("right");
    }

    const QuillHands& hands_;
    std::vector<Place> places_; // of each part
    std::size_t next_ = 0, count_ = 0;
};

// The next line.
template<class Lines>
Result<> mend(Lines& lines, PageWork& work, const MendedPart& part) {
    const auto selected = lines.select(part.old);
    const auto copied = work.last_copy();
    const auto line = TRY(selected);
    const CopiedText holds = TRY(copied);
    if (!line) return not_all_replaced();
    const std::string_view mended = *line == part.old ? part.mended : without_indent(part.mended);
    if (*line == mended) return work.hands.press("right");
    return holds.is_formatted ? work.mend_words(*line, mended, holds.has_things) : work.put_in(*line, mended);
}

template<class Lines>
Result<> mend_each(Lines& lines, PageWork& work, std::span<const MendedPart> parts) {
    for (; std::ranges::any_of(parts, &MendedPart::differs); parts = parts.subspan(1)) {
        // It stays selected from its copy to its paste.
        std::shared_ptr<UsersKeys> users_keys;
        if (lines.have_to_find(parts.front())) {
            TRY(work.goes_undisturbed());
            users_keys = work.hands.input.hold_users_keys();
            TRY(mend(lines, work, parts.front()));
        }
        lines.go_on(parts.front());
    }
    return {};
}

} // namespace

Result<> replace_lines(const QuillHands& hands, const TakenText& taken, std::span<const MendedPart> parts) {
    auto users_copy = hands.clipboard.content();
    if (!users_copy) return clipboard_unavailable(users_copy.error());
    PageWork work{hands, std::move(*users_copy), taken.is_formatted};
    ToldLines told(hands);
    Result<> replaced;
    if (told.are_selected(parts)) {
        replaced = mend_each(told, work, parts);
        // Where his next words belong if he has selected it. What was replaced last leaves him there.
        if (!taken.whole_field && !(replaced && parts.back().differs())) (void)told.leave();
    } else {
        TRY(hands.press("left")); // to where the selection begins
        LinesByKeys lines(hands);
        replaced = mend_each(lines, work, parts);
    }
    if (replaced && work.has_left_words)
        return fail("The words in a link, a mention or the like are as they were - change them in your app.");
    return replaced;
}

} // namespace zizo
