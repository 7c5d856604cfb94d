#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Reads XML event by event. A reader of our own: office files want it to go on behind damage, to tell entity
// references from text and <x/> from <x></x>, and to read gigabytes in little memory; no library does all
// that.
namespace zizo {

struct XmlEvent {
    enum class Kind {
        start,          // <name attributes>
        end,            // </name>
        empty,          // <name attributes/>; no end follows
        text,           // as it stands, with its white space; a long one may come in pieces
        reference,      // &name; or &#number;
        character_data, // <![CDATA[text]]>
        other,          // comments, declarations, processing instructions, the document type
        error,          // damage, or an end that isn't that of the innermost open element. Reading can go on.
        end_of_text,
    };
    Kind kind = Kind::end_of_text;
    std::string_view name;    // of an element, with its prefix; of a reference
    std::string_view content; // a text; an element's attributes

    bool opens() const { return kind == Kind::start || kind == Kind::empty; }
    bool opens(std::string_view element) const { return opens() && name == element; }
    bool is_last() const { return kind == Kind::error || kind == Kind::end_of_text; } // for most readers
    bool ends(std::string_view element) const { return kind == Kind::end && name == element; }
};

class XmlReader {
public:
    // Puts the next bytes of the text into the buffer and tells how many; 0 at its end.
    using Source = std::function<std::size_t(char* buffer, std::size_t size)>;

    explicit XmlReader(std::string_view text); // UTF-8, which must outlive the reader
    explicit XmlReader(Source source);
    XmlReader(XmlReader&&) = default; // a copy would point into the original

    // What an event points to stands until the next one. After the end of the text it stays at the end.
    XmlEvent next();

    // Goes on behind the end of the element whose start was the last event; also when damage comes first.
    void skip_element();
    // The same in a fraction of the time, but damage in it may pass unseen.
    void skip_element_unchecked();
    // A short cut for the usual cell: when these two tags follow with a plain text between them, it goes on
    // behind them and gives the text. Otherwise nothing is read.
    std::optional<std::string_view> take_plain_element(std::string_view start, std::string_view end);

    // What follows, as far as it is loaded, and a way over a part of it that holds whole elements only.
    std::string_view ahead() const { return rest_; }
    void pass(std::size_t length) { take(length); }

    // An error came up so far, or the text ended inside an element.
    bool found_damage() const { return found_damage_; }

private:
    bool load_more();
    void keep_open_names();
    template<class Find>
    std::size_t find_end(Find find);
    std::string_view take(std::size_t length);
    XmlEvent damaged(std::size_t end);
    XmlEvent read_text();
    XmlEvent read_reference();
    XmlEvent read_declaration();
    XmlEvent read_enclosed(XmlEvent::Kind kind, std::string_view open, std::string_view close);
    XmlEvent read_end();
    XmlEvent read_start();
    XmlEvent open_element(std::string_view tag, std::size_t behind_name);
    void close_innermost();

    std::string_view rest_; // what was not read yet
    Source source_;
    std::string loaded_;
    std::vector<std::string_view> open_names_; // of the open elements, the outermost first
    std::deque<std::string> kept_names_;       // those of them that are no longer loaded
    bool found_damage_ = false;
};

// One after the other, as they stand in the file. Ends early at damage.
class XmlAttributes {
public:
    explicit XmlAttributes(const XmlEvent& element) : rest_(element.content) {}
    // With a short cut for ` s="0"`, as the attributes of every cell are written.
    bool next() {
        if (rest_.size() < 5 || rest_[0] != ' ' || rest_[1] < 'a' || rest_[2] != '=' || rest_[3] != '"')
            return !rest_.empty() && read_any();
        const char *const begin = rest_.data() + 4, *const end = rest_.data() + rest_.size(), *at = begin;
        while (*at != '"')
            if (++at == end) return false;
        name = {rest_.data() + 1, 1};
        value = {begin, at};
        rest_ = {at + 1, end};
        return true;
    }
    std::string_view name, value;

private:
    bool read_any();

    std::string_view rest_;
};

// As it stands in the file, or with its references resolved. None when the element lacks it, or when damage
// among the attributes comes first. A reference that XML does not know leaves the value as it stands.
std::optional<std::string_view> xml_raw_attribute(const XmlEvent& element, std::string_view name);
std::optional<std::string> xml_attr_value(const XmlEvent& element, std::string_view name);
std::string xml_resolved(std::string_view attribute_value);

// Without its prefix.
inline std::string_view xml_local_name(std::string_view name) { return name.substr(name.rfind(':') + 1); }

// What a text or a reference says; none for anything else, and for a reference that XML does not know.
std::optional<std::string> xml_event_text(const XmlEvent& event);

} // namespace zizo
