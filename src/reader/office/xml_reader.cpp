// A pull parser for XML that scans with SIMD (SSE2).
#include "reader/office/xml_reader.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstdint>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

namespace zizo {

namespace {

// Also serves as a length: taking this many characters takes all that is waiting.
constexpr std::size_t nowhere = std::string_view::npos;
constexpr std::size_t first_load = 4 * 1024, usual_load = 256 * 1024; // most parts are small
constexpr std::size_t longest_markup = 40 * 1024 * 1024; // of a source; nothing sound comes near it
// Counts the open elements. One more is reported as damage, which bounds the stack of names.
constexpr std::size_t deepest_element = 1'000'000;

// Of one character, or of many at once.
constexpr auto is_space = [](auto c) { return (c == ' ') | (c == '\t') | (c == '\n') | (c == '\r'); };
// The single "|" matters: on a vector it joins the results byte by byte, so one test serves both
// loops of find_first.
constexpr auto ends_a_text = [](auto c) { return (c == '<') | (c == '&'); };

// Where the first such character stands, or the size of the text. It looks at sixteen at once: searching
// short stretches is most of the time that a large sheet takes.
template<class Test>
[[gnu::always_inline]] inline std::size_t find_first(std::string_view text, std::size_t at, Test is_wanted) {
#ifdef __SSE2__
    // Runs only while sixteen whole bytes remain, so it does not read past the text; the plain
    // loop below does the rest.
    for (__v16qi characters; at + sizeof characters <= text.size(); at += sizeof characters) {
        std::memcpy(&characters, text.data() + at, sizeof characters);
        // Gives one bit for each byte, the lowest for the first. Hits at bytes 3 and 7 give binary
        // 10001000, whose three trailing zeros are the offset of the first hit.
        const unsigned found = _mm_movemask_epi8(std::bit_cast<__m128i>(is_wanted(characters)));
        if (found != 0) return at + std::countr_zero(found);
    }
#endif
    while (at < text.size() && !is_wanted(text[at]))
        ++at;
    return at;
}

// The names that come a million times have one letter, for which a call would be most of the work.
bool begins_with(std::string_view text, std::string_view name) {
    return name.size() == 1 ? text.starts_with(name[0]) : text.starts_with(name);
}

std::string_view without_spaces_at_end(std::string_view text) {
    while (!text.empty() && is_space(text.back()))
        text.remove_suffix(1);
    return text;
}

// Nearly every tag with attributes ends in a closing quote and has no other kind of quotes. Then its first
// ">" is its end, and nobody has to follow every quote. A stray quote passes unseen, so this is for streams
// alone.
std::size_t usual_end_of_start_tag(std::string_view text, std::size_t end_of_name) {
    const std::size_t end = find_first(text, end_of_name, [](auto c) { return (c == '>') | (c == '\''); });
    if (end == text.size() || text[end] != '>') return nowhere;
    // Steps back over the "/" of an empty element. In <c r="A1"> the ">" is at 9 and the quote at
    // 8, so the result is 10.
    const std::size_t quote = end - (text[end - 1] == '/' ? 2 : 1);
    if (quote <= end_of_name || text[quote] != '"') return nowhere;
    // A quote behind "=" or a space may open a value that holds the ">", as in <c r=">">. Such
    // tags go to end_of_start_tag, which follows the quotes.
    const bool opens = text[quote - 1] == '=' || is_space(text[quote - 1]);
    return opens ? nowhere : end + 1;
}

// Behind the ">" that ends a start tag: one between quotes does not.
std::size_t end_of_start_tag(std::string_view text) {
    char quote = 0;
    for (const char& c : text) {
        if (quote != 0)
            quote = c == quote ? 0 : quote;
        else if (c == '>')
            return &c - text.data() + 1;
        else if (c == '"' || c == '\'')
            quote = c;
    }
    return nowhere;
}

// A document type may hold declarations of its own.
std::size_t end_of_declaration(std::string_view text) {
    // The text must begin with "<", so the depth is at least 1 before a ">" lowers it. A
    // declaration nested in a document type takes it from 1 to 2 and back, and only the outer ">"
    // brings it to 0.
    std::size_t depth = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '<') ++depth;
        if (text[at] == '>' && --depth == 0) return at + 1;
    }
    return nowhere;
}

// Takes the name without "&" and ";". Both "#65" and "#x41" give "A".
std::optional<char32_t> referenced_character(std::string_view name) {
    static constexpr std::array<std::pair<std::string_view, char32_t>, 5> known = {
        {{"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"apos", '\''}, {"quot", '"'}}};
    for (const auto& [entity, character] : known)
        if (name == entity) return character;
    if (!name.starts_with('#')) return std::nullopt;

    const bool hexadecimal = name.starts_with("#x");
    name.remove_prefix(hexadecimal ? 2 : 1);
    std::uint32_t number = 0;
    const auto [end, error] =
        std::from_chars(name.data(), name.data() + name.size(), number, hexadecimal ? 16 : 10);
    // Rejects missing digits, numbers too large for 32 bits, and anything left behind the digits,
    // as in "#12z".
    if (error != std::errc() || end != name.data() + name.size()) return std::nullopt;
    // Zero, the surrogates and numbers above the Unicode range are no characters.
    const bool is_character = number != 0 && number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
    return is_character ? std::optional<char32_t>(number) : std::nullopt;
}

// Goes through the text once and does not look again at what it has resolved, so "&amp;lt;"
// becomes "&lt;" and not "<". One unknown or unfinished reference makes the whole result empty.
std::optional<std::string> with_references_resolved(std::string_view text) {
    std::string resolved;
    while (true) {
        const std::size_t reference = text.find('&');
        resolved += text.substr(0, reference);
        if (reference == nowhere) return resolved;
        text.remove_prefix(reference + 1);
        const std::size_t end = text.find(';');
        const auto character = referenced_character(text.substr(0, end));
        if (end == nowhere || !character) return std::nullopt;
        append_character(resolved, *character);
        text.remove_prefix(end + 1);
    }
}

} // namespace

// Without a source nothing is copied: the events point into this text, which has to outlive them.
XmlReader::XmlReader(std::string_view text) : rest_(text) {}
XmlReader::XmlReader(Source source) : source_(std::move(source)) {}

// With all of the reading inlined, but for the loading.
[[gnu::flatten]] XmlEvent XmlReader::next() {
    if (rest_.empty() && !load_more()) {
        // The input ended while elements were still open, so it was cut off.
        found_damage_ = found_damage_ || !open_names_.empty();
        return {};
    }
    if (rest_.front() == '&') return read_reference();
    if (rest_.front() != '<') return read_text();
    // The second character decides the kind of markup, and the loaded stretch may end right behind
    // the "<". If none follows, read_start finds no end and reports damage.
    if (rest_.size() < 2) load_more();
    switch (rest_.size() < 2 ? '\0' : rest_[1]) {
    case '/':
        return read_end();
    case '?':
        return read_enclosed(XmlEvent::Kind::other, "<?", "?>");
    case '!':
        return read_declaration();
    default:
        return read_start();
    }
}

// Call it right after a start event, while that element is the innermost. With three elements open
// it reads until two are left, or until an event that is the last.
void XmlReader::skip_element() {
    const std::size_t depth = open_names_.size();
    while (open_names_.size() >= depth && !next().is_last()) {
    }
}

// The next end of its name is its own, unless a start of that name, a comment or the like comes first.
void XmlReader::skip_element_unchecked() {
    const std::string_view name = open_names_.back();
    const std::size_t end_tag = name.size() + 3;
    for (std::size_t at = 0;; ++at) {
        at = find_first(rest_, at, [](auto c) { return c == '<'; });
        // The end tag may lie beyond what is loaded. Nothing has been taken yet, so skip_element
        // starts again at the content and loads as it goes.
        if (rest_.size() - at < end_tag) return skip_element();
        const std::string_view tag = rest_.substr(at, end_tag);
        if (tag[1] == '/' && tag.back() == '>' && begins_with(tag.substr(2), name)) {
            take(at + end_tag);
            return close_innermost();
        }
        // "<name/>" does not count as a start, because it has no end tag that could be mistaken
        // for the one wanted.
        const char behind_name = tag[1 + name.size()];
        const bool may_start = behind_name == '>' || is_space(behind_name);
        if (tag[1] == '!' || tag[1] == '?' || (may_start && begins_with(tag.substr(1), name)))
            return skip_element();
    }
}

// Takes an element without child elements or references in one step and puts no name on the stack.
// With "<v>" and "</v>", "<v>12</v>" gives "12". If it does not fit or is not wholly loaded,
// nothing is taken and next() can read it.
std::optional<std::string_view> XmlReader::take_plain_element(std::string_view start, std::string_view end) {
    if (!rest_.starts_with(start)) return std::nullopt;
    const std::size_t behind_text = find_first(rest_, start.size(), ends_a_text);
    if (!rest_.substr(behind_text).starts_with(end)) return std::nullopt;
    return take(behind_text + end.size()).substr(start.size(), behind_text - start.size());
}

// Loads as much again as is waiting, so that long markup is searched a few times only.
[[gnu::noinline]] bool XmlReader::load_more() {
    if (!source_ || rest_.size() > longest_markup) return false;
    // Must come before the buffer changes, as the newer names still point into it. Views in
    // earlier events are not kept, so with a source they hold only until the next load.
    keep_open_names();
    const std::size_t waiting = rest_.size();
    // Starts with 4 KiB of new room and doubles to 256 KiB. If more than that is waiting, the room
    // is as large as what waits: 300 KiB waiting makes a buffer of 600 KiB.
    const std::size_t size =
        waiting + std::max(waiting, std::clamp(2 * loaded_.size(), first_load, usual_load));
    if (loaded_.size() < size) {
        std::string larger(size, '\0');
        std::ranges::copy(rest_, larger.begin());
        loaded_ = std::move(larger);
    } else {
        std::ranges::copy(rest_, loaded_.begin());
    }
    // The source may deliver less than asked for; zero means its end.
    const std::size_t added = source_(loaded_.data() + waiting, size - waiting);
    rest_ = std::string_view(loaded_).substr(0, waiting + added);
    return added > 0;
}

// The kept strings belong to the outermost open names, in the same order. With five open and two
// kept, it copies the last three and points their views at the copies, so the strings must not
// move when more are added.
void XmlReader::keep_open_names() {
    for (std::size_t open = kept_names_.size(); open < open_names_.size(); ++open)
        open_names_[open] = kept_names_.emplace_back(open_names_[open]);
}

// Searches from the beginning again after each load, since a search keeps no state such as an open
// quote. It gives up when the source ends or the markup is too long.
template<class Find>
std::size_t XmlReader::find_end(Find find) {
    std::size_t end = find(rest_);
    while (end == nowhere && load_more())
        end = find(rest_);
    return end;
}

std::string_view XmlReader::take(std::size_t length) {
    const std::string_view taken = rest_.substr(0, length);
    rest_.remove_prefix(taken.size());
    return taken;
}

// Callers pass 0 when the faulty tag is already taken, and `nowhere` to drop all that is waiting.
XmlEvent XmlReader::damaged(std::size_t end) {
    take(end);
    found_damage_ = true;
    return {XmlEvent::Kind::error, {}, {}};
}

// Ends at the loaded stretch and does not load more, so one long text can arrive as several text
// events that the caller has to join.
XmlEvent XmlReader::read_text() {
    return {XmlEvent::Kind::text, {}, take(find_first(rest_, 1, ends_a_text))};
}

XmlEvent XmlReader::read_reference() {
    // Stopping at "<" and "&" too keeps a bare "&" from swallowing the markup behind it: of
    // "&a<b>" only "&a" is dropped.
    const std::size_t end = find_end([](std::string_view text) { return text.find_first_of(";<&", 1); });
    if (end == nowhere || rest_[end] != ';') return damaged(end);
    return {XmlEvent::Kind::reference, take(end + 1).substr(1, end - 1), {}};
}

XmlEvent XmlReader::read_declaration() {
    constexpr std::string_view character_data = "<![CDATA[", comment = "<!--", document_type = "<!DOCTYPE";
    // The openings of character data and of a document type are both nine characters long, so that
    // many are needed to tell them apart.
    while (rest_.size() < character_data.size() && load_more()) {
    }
    if (rest_.starts_with(comment)) return read_enclosed(XmlEvent::Kind::other, comment, "-->");
    if (rest_.starts_with(character_data))
        return read_enclosed(XmlEvent::Kind::character_data, character_data, "]]>");

    const bool is_known = equal_ignoring_ascii_case(rest_.substr(0, document_type.size()), document_type);
    const std::size_t end = find_end(end_of_declaration);
    if (!is_known || end == nowhere) return damaged(end);
    take(end);
    return {XmlEvent::Kind::other, {}, {}};
}

XmlEvent XmlReader::read_enclosed(XmlEvent::Kind kind, std::string_view open, std::string_view close) {
    // The search starts behind the opening, so the dashes of "<!-->" do not count as its close as
    // well.
    const std::size_t end = find_end([&](std::string_view text) { return text.find(close, open.size()); });
    if (end == nowhere) return damaged(end);
    const std::string_view whole = take(end + close.size());
    return {kind, {}, whole.substr(open.size(), end - open.size())};
}

XmlEvent XmlReader::read_end() {
    // Where the ">" must stand if this tag closes the innermost element without spaces: for "row"
    // at 5, as in "</row>". Otherwise the slower way below decides.
    const std::size_t usual_end = open_names_.empty() ? nowhere : open_names_.back().size() + 2;
    if (usual_end < rest_.size() && rest_[usual_end] == '>' &&
        begins_with(rest_.substr(2), open_names_.back())) {
        close_innermost();
        return {XmlEvent::Kind::end, take(usual_end + 1).substr(2, usual_end - 2), {}};
    }

    const std::size_t end = find_end([](std::string_view text) { return text.find('>'); });
    if (end == nowhere) return damaged(end);
    const std::string_view name = without_spaces_at_end(take(end + 1).substr(2, end - 2));
    if (open_names_.empty()) return damaged(0);
    // Compared before closing, because closing may destroy the kept string that the name points
    // to.
    const bool is_innermost = open_names_.back() == name;
    // A wrong end tag closes the innermost element too, and is then reported as damage.
    close_innermost();
    if (!is_innermost) return damaged(0);
    return {XmlEvent::Kind::end, name, {}};
}

void XmlReader::close_innermost() {
    // Equal sizes mean that the innermost name has a kept copy, which has to go with it.
    if (open_names_.size() == kept_names_.size()) kept_names_.pop_back();
    open_names_.pop_back();
}

XmlEvent XmlReader::read_start() {
    // Where char is signed, bytes beyond ASCII are negative and match as well. That only leads to
    // the slower way, which looks for the end of the name again.
    constexpr auto may_end_a_name = [](auto c) { return (c <= '\'') | (c == '>'); }; // spaces and quotes too
    const std::size_t behind_name = find_first(rest_, 1, may_end_a_name);
    const char next = behind_name < rest_.size() ? rest_[behind_name] : '\0';
    if (next == '>') return open_element(take(behind_name + 1), behind_name);
    const std::size_t usual_end =
        source_ && next == ' ' ? usual_end_of_start_tag(rest_, behind_name) : nowhere;
    if (usual_end != nowhere) return open_element(take(usual_end), behind_name);

    const std::size_t end = find_end(end_of_start_tag);
    if (end == nowhere) return damaged(end);
    const std::string_view tag = take(end);
    // The earlier position may be where the loaded stretch ended and not the name, so it is
    // searched anew in the whole tag.
    return open_element(tag, find_first(tag, 1, is_space));
}

XmlEvent XmlReader::open_element(std::string_view tag, std::size_t behind_name) {
    const bool is_empty = tag.ends_with("/>");
    tag.remove_suffix(is_empty ? 2 : 1);
    // In "<a/>" the search stopped at the ">", at 3, but without its last two characters the tag
    // has a length of 2. The smaller number keeps the "/" out of the name.
    behind_name = std::min(behind_name, tag.size());
    const std::string_view name = tag.substr(1, behind_name - 1), attributes = tag.substr(behind_name);
    if (is_empty) return {XmlEvent::Kind::empty, name, attributes};
    if (open_names_.size() == deepest_element) return damaged(0);
    // The view points into the current text or buffer until keep_open_names copies it.
    open_names_.push_back(name);
    return {XmlEvent::Kind::start, name, attributes};
}

// Reads one name and its quoted value, with spaces allowed around the "=". References in the value
// stay as written. At the end or at a malformed attribute it returns false and leaves the rest
// where it was, so `name` and `value` count only after true.
bool XmlAttributes::read_any() {
    const char *at = rest_.data(), *const end = at + rest_.size();
    const auto skip_spaces = [&] {
        while (at != end && is_space(*at))
            ++at;
    };
    skip_spaces();
    const char* const name_begin = at;
    at += find_first({at, end}, 0, [](auto c) { return is_space(c) | (c == '='); });
    name = std::string_view(name_begin, at);
    skip_spaces();
    if (at == end || *at++ != '=') return false;
    skip_spaces();
    if (at == end || (*at != '"' && *at != '\'')) return false;
    const char quote = *at++;
    const char* const value_begin = at;
    while (at != end && *at != quote)
        ++at;
    value = std::string_view(value_begin, at);
    if (at == end) return false;
    rest_ = std::string_view(at + 1, end);
    return true;
}

// The first attribute of that name wins, and the search ends at a malformed one. The result points
// into the element's text.
std::optional<std::string_view> xml_raw_attribute(const XmlEvent& element, std::string_view name) {
    for (XmlAttributes attributes(element); attributes.next();)
        if (attributes.name == name) return attributes.value;
    return std::nullopt;
}

std::optional<std::string> xml_attr_value(const XmlEvent& element, std::string_view name) {
    const auto raw = xml_raw_attribute(element, name);
    return raw ? std::optional(xml_resolved(*raw)) : std::nullopt;
}

// If one reference cannot be resolved, the value stays entirely as written, even where others
// could be.
std::string xml_resolved(std::string_view attribute_value) {
    if (!attribute_value.contains('&')) return std::string(attribute_value);
    return with_references_resolved(attribute_value).value_or(std::string(attribute_value));
}

// Character data gives nothing here, like an unknown reference, so callers that want it must look
// at the event itself.
std::optional<std::string> xml_event_text(const XmlEvent& event) {
    if (event.kind == XmlEvent::Kind::text) return std::string(event.content);
    if (event.kind != XmlEvent::Kind::reference) return std::nullopt;
    const auto character = referenced_character(event.name);
    if (!character) return std::nullopt;
    std::string text;
    append_character(text, *character);
    return text;
}

} // namespace zizo
