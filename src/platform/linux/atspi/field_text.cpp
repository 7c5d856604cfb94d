// The lines of a text through AT-SPI's Text interface. In a page each paragraph is an element of its own, and
// so are links and whatever else stands among the words.
#include "platform/field_text.h"

#include "base/comes_to_be.h"
#include "base/text.h"
#include "platform/linux/atspi/accessible_answers.h"
#include "platform/linux/atspi/selected_text.h"

#include <algorithm>
#include <list>

namespace zizo {

using namespace bus_interface;

namespace {

constexpr Milliseconds slowest_program = 1s, time_to_select = 300ms, between_looks = 5ms;
// A text with more parts makes lines() return nothing instead of a text with gaps.
constexpr std::size_t most_parts = 2'000;
constexpr char32_t embedded = U'\uFFFC'; // stands for an element in the text of the one around it
constexpr char32_t filler = U'\uFEFF';   // Firefox counts an emoji as two

// A node of the tree that read() fills. The answers write into it through references, so it has to
// stay in place until the conversation is finished.
struct Part {
    ElementReference reference;
    std::string display{}; // none: it stands as it is in the text of the one around it
    std::u32string text{};
    TextRange selected{};
    std::int64_t caret = -1; // it isn't here
    // A list, because questions under way hold references to earlier parts, which must not move
    // when the next one is added.
    std::list<Part> parts{};
};

// The pointers lead into `part.parts` and last only as long as that list does.
std::vector<const Part*> embedded_in(const Part& part) {
    std::vector<const Part*> inner;
    for (const Part& each : part.parts)
        if (!each.display.empty()) inner.push_back(&each);
    return inner;
}

std::size_t count_embedded(const Part& part) { return std::size_t(std::ranges::count(part.text, embedded)); }

// Firefox begins to tell how a page shows its parts when it is asked for the first time.
bool is_told_whole(const Part& part) {
    // Two signs in the text but only one child with a display is not whole yet, and lines() then
    // reads everything again. A child without a display was never read, so its empty text passes.
    return embedded_in(part).size() >= count_embedded(part) && std::ranges::all_of(part.parts, is_told_whole);
}

// Flattens the tree of parts into lines, in reading order. One line is open at a time in `line_`;
// end_line() stores it and opens the next for the same part.
class LineCollector {
public:
    void add(const Part& part) {
        begin_line(part);
        add_letters(part, nullptr);
        end_line(part, std::int32_t(part.text.size()));
    }
    std::vector<FieldText::Line> lines() && {
        // The index is valid because the line that was open when the caret was noted has been
        // stored since.
        if (caret_) lines_[caret_->first].caret = caret_->second;
        return std::move(lines_);
    }

private:
    // In a line of another element all of it has one place there, which is that of `holder`.
    void add_letters(const Part& part, const FieldText::Letter* holder) {
        const std::vector<const Part*> inner = embedded_in(part);
        // The sign of a list's item comes first.
        std::size_t next = inner.size() - std::min(count_embedded(part), inner.size());
        std::int32_t at = -1;
        for (const char32_t character : part.text) {
            note_caret(part, ++at);
            // For "ab", an inline link "xy" and "c", the places are a 0-1, b 1-2, x and y both
            // 2-3, and c 3-4.
            const FieldText::Letter letter = holder ? *holder : FieldText::Letter{at, at + 1};
            if (character == filler) {
                // The letter before takes in the filler's place: an emoji at 4 with a filler at 5
                // spans 4 to 6. A filler that begins a line is dropped.
                if (!line_.letters.empty()) line_.letters.back().to = letter.to;
            } else if (character == embedded && next < inner.size()) {
                const Part& found = *inner[next++];
                // Inside a holder even a block stays in the line, since its letters have no place
                // of their own in the outer element.
                if (holder || found.display.starts_with("inline")) {
                    add_letters(found, &letter);
                } else {
                    line_.is_ended_by_part = true;
                    end_line(part, at);
                    add(found);
                    // add() leaves a line open for the inner part, so the rest of the text needs
                    // one that names this part again.
                    begin_line(part);
                }
            } else if (character == U'\n' && !holder) {
                // In "ab\r\ncd" the line ends at 2, before the return, although the newline is at
                // 3. Within a holder a newline is kept as a letter and the line goes on.
                end_line(part, at - has_return_before(part, at));
            } else if (character != embedded && character != U'\r') {
                add_letter(character, letter, at >= part.selected.from && at < part.selected.to);
            }
        }
        // A caret beyond the counted characters still lands at the end. For "a" and an emoji there
        // are two characters, but a caret told as 3 matches max(2, 3).
        note_caret(part, std::max(at + 1, std::int32_t(part.caret))); // Qt counts an emoji as two
    }

    static int has_return_before(const Part& part, std::int32_t at) {
        return at > 0 && part.text[std::size_t(at - 1)] == U'\r' ? 1 : 0;
    }

    // What is around a part has it there too, and the part itself tells it later.
    void note_caret(const Part& part, std::int32_t at) {
        // Called before the letter at `at` is added, so the number of letters so far is the
        // caret's index in the line.
        if (part.caret == at) caret_ = {lines_.size(), line_.letters.size()};
    }

    // Text and letters grow by one character each, and place_of() relies on their indexes being
    // the same.
    void add_letter(char32_t character, const FieldText::Letter& letter, bool is_selected) {
        // `to` is 0 only until the first selected letter, so `from` is set once while `to` moves
        // on behind each further one.
        if (is_selected && line_.to == 0) line_.from = line_.letters.size();
        append_character(line_.text, character == U'\u00A0' ? U' ' : character);
        line_.letters.push_back(letter);
        if (is_selected) line_.to = line_.letters.size();
    }

    void begin_line(const Part& part) { line_ = {.element = part.reference}; }

    void end_line(const Part& part, std::int32_t at) {
        line_.end = at;
        lines_.push_back(std::move(line_));
        begin_line(part);
    }

    std::vector<FieldText::Line> lines_;
    FieldText::Line line_;
    std::optional<std::pair<std::size_t, std::size_t>> caret_; // the line, and the letter in it
};

// Each call opens its own conversation. The callbacks write into locals by reference, so finish()
// has to come before those are read or go out of scope.
class ToldText : public FieldText {
public:
    explicit ToldText(ElementReference field) : field_(std::move(field)) {}

    std::vector<Line> lines(std::stop_token stop) override {
        constexpr int most_looks = 5;
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        for (int looks = 0; looks < most_looks; ++looks) {
            // Each look starts from an empty tree, so nothing from an incomplete one is carried
            // over.
            Part whole{field_};
            std::size_t count = 0;
            read(bus, whole, count);
            if (!bus.finish() || count > most_parts) return {};
            if (!is_told_whole(whole)) {
                system_clock().sleep(between_looks);
                continue;
            }
            LineCollector collector;
            collector.add(whole);
            return std::move(collector).lines();
        }
        return {};
    }

    bool select(const Line& line, std::size_t from, std::size_t to, std::stop_token stop) override {
        // `from` and `to` are indexes of letters in the line, not offsets in the element;
        // place_of() translates them.
        if (from > to || to > line.letters.size()) return false;
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        const Place place = place_of(line, from, to);
        // Chromium does nothing where that is selected as far as it knows, and a page may have added to it.
        if (from < to && is_selected(bus, place))
            (void)select(bus, {place.element, place.from, place.from, place.emoji}, stop);
        return select(bus, place, stop);
    }

    // A document has it in its paragraphs.
    std::optional<bool> has_selection(std::stop_token stop) override {
        constexpr std::int64_t most_paragraphs = 1'000;
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        std::optional<bool> selected;
        const auto note = [&selected](TextRange range) {
            // One range that isn't empty settles it as true. If nobody tells a range, the result
            // stays none, which differs from false.
            selected = selected.value_or(false) || range.from != range.to;
        };
        ask_selected_range(bus, field_, note);
        ask_children_of(bus, field_, most_paragraphs, [&](const std::vector<ElementReference>& children) {
            for (const ElementReference& child : children)
                ask_selected_range(bus, child, note);
        });
        bus.finish();
        return selected;
    }

    std::optional<std::string> line_before_caret(std::stop_token stop) override {
        constexpr std::int32_t longest = 2000;
        const auto place = std::int32_t(caret(stop).place);
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        std::optional<std::string> line;
        const auto take = [&line](DBusMessage* answer) {
            const std::string before = readable(BusAnswer(answer).text());
            // Without a newline find_last_of gives npos, and adding 1 wraps to 0, which keeps
            // everything. "one\ntwo" gives "two". A line longer than `longest` loses its
            // beginning.
            if (answer) line = before.substr(before.find_last_of('\n') + 1);
        };
        // With a negative place nothing is asked and the result is none.
        if (place >= 0) bus.ask(field_, text, "GetText", take, std::max(place - longest, 0), place);
        bus.finish();
        return line;
    }

    Caret caret(std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        Caret caret{field_};
        bus.ask_property(field_, text, "CaretOffset", into(caret.place, property_number));
        bus.finish();
        return caret;
    }

    bool put_caret(std::int64_t place, std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        return select(bus, {field_, std::int32_t(place), std::int32_t(place)}, stop);
    }

    bool is_beside_text(std::stop_token stop) override {
        BusConversation bus(bus_.connect(stop), slowest_program, stop);
        // Starts as a document, so that a field without a parent counts as not beside text.
        Role around = Role::document_text;
        bus.ask_property(field_, accessible, "Parent", [&](DBusMessage* answer) {
            if (const auto parent = property_reference(answer))
                bus.ask(*parent, accessible, "GetRole", into(around, role_in));
        });
        return bus.finish() && around != Role::document_text && around != Role::document_frame;
    }

private:
    // Offsets in the element's own count. It refers to the element of the line it was made from
    // and must not outlive that line.
    struct Place {
        const ElementReference& element;
        std::int32_t from = 0, to = 0;
        std::int32_t emoji =
            0; // before it; Chromium takes them off once more from where it tells a selection
    };

    // Browsers answer before their page has done it.
    static bool select(BusConversation& bus, const Place& place, const std::stop_token& stop) {
        const auto& [element, from, to, emoji] = place;
        if (from == to)
            bus.ask(element, text, "SetCaretOffset", ignored, from);
        else
            bus.ask(element, text, "SetSelection", ignored, std::int32_t{0}, from, to);
        bus.finish();
        // The answer to the request proves nothing yet, so the state is asked for again until it
        // fits or the time is up.
        return comes_to_be([&] { return is_selected(bus, place); }, time_to_select, between_looks, stop);
    }

    static bool is_selected(BusConversation& bus, const Place& place) {
        std::int64_t caret = -1;
        TextRange now;
        bus.ask_property(place.element, text, "CaretOffset", into(caret, property_number));
        ask_selected_range(bus, place.element, [&now](TextRange told) { now = told; });
        if (!bus.finish()) return false;
        const auto is_told_at = [&](std::int64_t told, std::int32_t wanted) {
            // With a wanted offset of 7 and two emoji before it, 5 to 7 are accepted.
            return told <= wanted && told >= wanted - place.emoji;
        };
        // For a caret the selection must also be empty, as a caret at the right place can be the
        // end of a selection.
        if (place.from == place.to) return now.from == now.to && is_told_at(caret, place.from);
        return now.from != now.to && is_told_at(now.from, place.from) && is_told_at(now.to, place.to);
    }

    static Place place_of(const Line& line, std::size_t from, std::size_t to) {
        const std::u32string before = to_characters(line.text).substr(0, to);
        const auto emoji = std::int32_t(
            std::ranges::count_if(before, [](char32_t character) { return character > U'\uFFFF'; }));
        // Behind the last letter there is none to take the place from, so the end of the line
        // serves.
        const std::int32_t begin = from < line.letters.size() ? line.letters[from].from : line.end;
        // With a at 0-1, an emoji at 1-3 and b at 3-4, choosing only the emoji gives 1 to 3.
        // Letters of an inline part share one place, so choosing one of them takes the whole part.
        return {line.element, begin, from < to ? line.letters[to - 1].to : begin, emoji};
    }

    // Asks without waiting; the answers lead to further questions down the tree, all within the
    // finish() in lines().
    static void read(BusConversation& bus, Part& part, std::size_t& count) {
        // The count goes past the limit before stopping, which is how lines() learns that parts
        // were left out.
        if (++count > most_parts) return;
        ask_selected_range(bus, part.reference, [&part](TextRange told) { part.selected = told; });
        bus.ask_property(part.reference, text, "CaretOffset", into(part.caret, property_number));
        const auto take_text = [&bus, &part, &count](DBusMessage* answer) {
            part.text = to_characters(BusAnswer(answer).text());
            // Without a sign no child stands among the words, which spares asking for children.
            if (!part.text.contains(embedded)) return;
            ask_children_of(bus, part.reference, [&](const std::vector<ElementReference>& children) {
                for (const ElementReference& child : children)
                    read_embedded(bus, part.parts.emplace_back(Part{child}), count);
            });
        };
        bus.ask(part.reference, text, "GetText", take_text, std::int32_t{0}, std::int32_t{-1});
    }

    static void read_embedded(BusConversation& bus, Part& part, std::size_t& count) {
        bus.ask(part.reference, accessible, "GetAttributes", [&](DBusMessage* answer) {
            for (BusAnswer all = BusAnswer(answer).inside(); !all.at_end();) {
                BusAnswer attribute = all.inside();
                // The first text() reads the attribute's name, the second its value, so their
                // order matters.
                if (attribute.text() == "display") part.display = attribute.text();
            }
            // Only now is it known whether the part counts; one without a display keeps an empty
            // text and is passed over by embedded_in().
            if (!part.display.empty()) read(bus, part, count);
        });
    }

    AccessibilityBus bus_;
    const ElementReference field_;
};

} // namespace

std::unique_ptr<FieldText> text_of(const ElementReference& field) {
    return std::make_unique<ToldText>(field);
}

} // namespace zizo
