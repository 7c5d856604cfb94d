/*
 * Turns XML into a row of events, one for each call of next(), from a text held by the caller or
 * from a source that fills a buffer in pieces. rest_ is the window on what is still unread: next()
 * picks a reader by its first characters, the reader has find_end look for the end of the markup
 * and load more if needed, and take() moves the window on. Open names are kept to check end tags
 * against. Damage gives an error event and stays noted in found_damage_. Events hold views, so
 * with a source they must be used or copied before the next call.
 */
#include "workspace/documents/xml_reader.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace zizo {

namespace {

constexpr std::size_t nowhere = std::string_view::npos;
constexpr std::size_t smallest_load = 64 * 1024;
// Checked against what is waiting before a load, so the window itself can still grow to about
// twice this.
constexpr std::size_t longest_markup = 40 * 1024 * 1024; // of a source; nothing sound comes near it

constexpr bool is_space(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\r'; }

std::string_view without_spaces_at_end(std::string_view text) {
    while (!text.empty() && is_space(text.back()))
        text.remove_suffix(1);
    return text;
}

// Nearly every tag with attributes ends in a closing quote. Where that is certain, nobody has to look at
// every character, which is most of the time that a large sheet takes.
bool is_surely_the_end(std::string_view tag) {
    // With r="A1"> the quote has a "1" before it and must be a closing one. With r="> it has an
    // equals sign before it, so this ">" may belong to the value and the slow search decides. An
    // apostrophe anywhere rules out the short way, because the double quote could then stand
    // inside a value in single quotes.
    if (tag.size() < 3 || tag[tag.size() - 2] != '"' || tag.find('\'') != nowhere) return false;
    const char before = tag[tag.size() - 3]; // an opening quote has an equals sign before it
    return before != '=' && !is_space(before);
}

// Behind the ">" that ends a start tag: one between quotes does not.
std::size_t end_of_start_tag(std::string_view text) {
    const std::size_t first = text.find('>');
    if (first == nowhere) return nowhere;
    if (is_surely_the_end(text.substr(0, first + 1))) return first + 1;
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
    std::size_t depth = 0;
    // The text begins with "<", so the depth is at least 1 when the first ">" comes. A document
    // type with one declaration inside counts 1, 2, 1, 0 and ends at the last ">".
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '<') ++depth;
        if (text[at] == '>' && --depth == 0) return at + 1;
    }
    return nowhere;
}

// Takes what stands between "&" and ";". Both "#65" and "#x41" give "A"; names other than the five
// known ones give nothing.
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
    // Digits must fill the whole name: "#", "#12z" and numbers too large for 32 bits all fail
    // here. Zero, surrogates and what lies beyond Unicode are refused after that.
    if (error != std::errc() || end != name.data() + name.size()) return std::nullopt;
    const bool is_character = number != 0 && number <= 0x10FFFF && (number < 0xD800 || number > 0xDFFF);
    return is_character ? std::optional<char32_t>(number) : std::nullopt;
}

// Gives nothing as soon as one reference is unknown or has no semicolon. What a reference yields
// is not looked at again, so an escaped ampersand followed by "lt;" stays those four characters
// and does not become "<".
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

XmlReader::XmlReader(std::string_view text) : rest_(text) {}
XmlReader::XmlReader(Source source) : source_(std::move(source)) {}

XmlEvent XmlReader::next() {
    // An empty window is the end only if nothing more can be loaded. Elements still open at that
    // point mean that the text was cut off, which counts as damage although the event is the plain
    // last one.
    if (rest_.empty() && !load_more()) {
        found_damage_ = found_damage_ || !open_lengths_.empty();
        return {};
    }
    if (rest_.front() == '&') return read_reference();
    if (rest_.front() != '<') return read_text();
    // The window may end right behind a "<", and the next character decides which reader it is. If
    // none comes, read_start finds no end and reports the damage.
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

// To be called after the start event of the element. Inner elements of the same name raise the
// depth, so with one of them inside, its end brings the depth from 1 to 0 and only the following
// end returns.
void XmlReader::skip_element(std::string_view name) {
    // A copy, since the name may be a view into the buffer that next() overwrites.
    const std::string skipped(name);
    for (std::size_t depth = 0;;) {
        const XmlEvent event = next();
        if (event.is_last()) return;
        if (event.kind == XmlEvent::Kind::start && event.name == skipped) ++depth;
        if (event.ends(skipped) && depth-- == 0) return;
    }
}

// Loads as much again as is waiting, so that long markup is searched a few times only.
bool XmlReader::load_more() {
    if (!source_ || rest_.size() > longest_markup) return false;
    const std::size_t waiting = rest_.size();
    const std::size_t size = waiting + std::max(waiting, smallest_load);
    if (loaded_.size() < size) {
        // rest_ still points into loaded_, so its text has to be copied over before the old buffer
        // goes.
        std::string larger(size, '\0');
        std::ranges::copy(rest_, larger.begin());
        loaded_ = std::move(larger);
    } else {
        // The buffer is large enough, so what is waiting moves to its front, over text that
        // earlier events may still point to.
        std::ranges::copy(rest_, loaded_.begin());
    }
    // The source may give less than asked for; only zero means that there is no more. It can be
    // asked again after that and has to answer zero again.
    const std::size_t added = source_(loaded_.data() + waiting, size - waiting);
    rest_ = std::string_view(loaded_).substr(0, waiting + added);
    return added > 0;
}

// Each try searches the window from its start, so the result counts from the beginning of the
// markup even after a load has moved it. It is `nowhere` when the source has run out or the markup
// is too long.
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

// Drops the first `end` characters: `nowhere` drops all that is loaded, and 0 is for callers that
// have already taken the markup.
XmlEvent XmlReader::damaged(std::size_t end) {
    take(end);
    found_damage_ = true;
    return {XmlEvent::Kind::error, {}, {}};
}

// Does not load more, so a text that crosses the end of the window comes as two or more events,
// which the caller has to join.
XmlEvent XmlReader::read_text() {
    const auto end = std::ranges::find_if(rest_, [](char c) { return c == '<' || c == '&'; });
    return {XmlEvent::Kind::text, {}, take(end - rest_.begin())};
}

XmlEvent XmlReader::read_reference() {
    // The search starts behind the "&" itself. Meeting "<" or another "&" first means that the
    // semicolon is missing; only what stands before it is dropped, so that reading goes on with
    // that markup.
    const std::size_t end = find_end([](std::string_view text) { return text.find_first_of(";<&", 1); });
    if (end == nowhere || rest_[end] != ';') return damaged(end);
    return {XmlEvent::Kind::reference, take(end + 1).substr(1, end - 1), {}};
}

XmlEvent XmlReader::read_declaration() {
    constexpr std::string_view character_data = "<![CDATA[", comment = "<!--", document_type = "<!DOCTYPE";
    // CDATA and DOCTYPE openings are both nine characters long and the comment's is shorter, so
    // this much is enough to tell them apart.
    while (rest_.size() < character_data.size() && load_more()) {
    }
    if (rest_.starts_with(comment)) return read_enclosed(XmlEvent::Kind::other, comment, "-->");
    if (rest_.starts_with(character_data))
        return read_enclosed(XmlEvent::Kind::character_data, character_data, "]]>");

    const bool is_known = equal_ignoring_ascii_case(rest_.substr(0, document_type.size()), document_type);
    const std::size_t end = find_end(end_of_declaration);
    // An unknown declaration is passed over as a whole, but still reported as damage.
    if (!is_known || end == nowhere) return damaged(end);
    take(end);
    return {XmlEvent::Kind::other, {}, {}};
}

XmlEvent XmlReader::read_enclosed(XmlEvent::Kind kind, std::string_view open, std::string_view close) {
    // Starts behind the opening, so that the dashes which open a comment cannot also count as
    // those that close it.
    const std::size_t end = find_end([&](std::string_view text) { return text.find(close, open.size()); });
    if (end == nowhere) return damaged(end);
    const std::string_view whole = take(end + close.size());
    return {kind, {}, whole.substr(open.size(), end - open.size())};
}

XmlEvent XmlReader::read_end() {
    const std::size_t end = find_end([](std::string_view text) { return text.find('>'); });
    if (end == nowhere) return damaged(end);
    const std::string_view name = without_spaces_at_end(take(end + 1).substr(2, end - 2));

    if (open_lengths_.empty()) return damaged(0);
    // The names stand one after another in one string. With "sheetrow" and the lengths 5 and 3,
    // the innermost begins at 8 - 3 = 5 and is "row".
    const std::size_t begin = open_names_.size() - open_lengths_.back();
    const bool is_innermost = std::string_view(open_names_).substr(begin) == name;
    // The innermost element is closed even if the name is wrong, so one bad end tag does not keep
    // it open for good.
    open_names_.resize(begin);
    open_lengths_.pop_back();
    if (!is_innermost) return damaged(0);
    return {XmlEvent::Kind::end, name, {}};
}

XmlEvent XmlReader::read_start() {
    const std::size_t end = find_end(end_of_start_tag);
    if (end == nowhere) return damaged(end);
    std::string_view inner = take(end).substr(1, end - 2);
    // The slash goes before the name is looked for, as it may follow the name directly. An empty
    // element has no end tag to come, so it is not put among the open ones.
    const bool is_empty = inner.ends_with('/');
    if (is_empty) inner.remove_suffix(1);

    const std::size_t name_length = std::ranges::find_if(inner, is_space) - inner.begin();
    const std::string_view name = inner.substr(0, name_length);
    if (!is_empty) {
        open_names_ += name;
        open_lengths_.push_back(name.size());
    }
    return {is_empty ? XmlEvent::Kind::empty : XmlEvent::Kind::start, name, inner.substr(name_length)};
}

// Moves on only after a whole attribute; name and value count only when it returns true. The value
// ends at the same kind of quote that opened it, so the other kind may stand inside. A malformed
// attribute ends the walk, and those behind it are not found.
bool XmlAttributes::next() {
    const char *at = rest_.data(), *const end = at + rest_.size();
    const auto skip_spaces = [&] {
        while (at != end && is_space(*at))
            ++at;
    };
    skip_spaces();
    const char* const name_begin = at;
    while (at != end && *at != '=' && !is_space(*at))
        ++at;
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

// The first one wins if a name comes twice. The value is a view into the event, with its
// references unresolved.
std::optional<std::string_view> xml_raw_attribute(const XmlEvent& element, std::string_view name) {
    for (XmlAttributes attributes(element); attributes.next();)
        if (attributes.name == name) return attributes.value;
    return std::nullopt;
}

std::optional<std::string> xml_attr_value(const XmlEvent& element, std::string_view name) {
    const auto raw = xml_raw_attribute(element, name);
    return raw ? std::optional(xml_resolved(*raw)) : std::nullopt;
}

// If one reference cannot be resolved, the whole value comes back as it was written.
std::string xml_resolved(std::string_view attribute_value) {
    return with_references_resolved(attribute_value).value_or(std::string(attribute_value));
}

// Without a colon rfind gives npos, and npos + 1 is 0, so the whole name stays.
std::string_view xml_local_name(std::string_view name) { return name.substr(name.rfind(':') + 1); }

// Character data gives nothing here, just as tags and unknown references do.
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
