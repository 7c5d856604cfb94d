// JSON (RFC 8259) with nlohmann-json, and RapidJSON where texts are long.
#include "base/json.h"

#include "base/text.h"

#include <fmt/format.h>
#ifdef __SSE2__
#define RAPIDJSON_SSE2
#endif
#include <rapidjson/reader.h>

#include <algorithm>
#include <charconv>
#include <cmath>

namespace zizo {
namespace json_records {

// A tree keeps only the last value of a repeated key, which is what a free-form value wants. A record has to
// know that there was an earlier one. The earlier values live on, so that the address of an object means this
// object alone.
struct RepeatedKeys {
    // An object is known by the address of its `object_t`, which stays the same when the `Json`
    // that holds it is moved. So the list still fits the tree after `parse` has returned it.
    std::vector<std::pair<const Json::object_t*, std::string>> keys;
    std::vector<Json> earlier_values;

    bool contains(const Json::object_t& object, std::string_view key) const {
        return std::ranges::any_of(
            keys, [&](const auto& repeated) { return repeated.first == &object && repeated.second == key; });
    }
};

// Why a value was refused, and where. It names keys that we know, never what the input holds: that may be a
// secret.
class Refusal {
public:
    void because(std::string_view reason) { reason_ = reason; }
    // Called from the innermost value outwards, so each step goes in front of the earlier ones.
    // `b`, then `[2]`, then `a` give `a[2].b`: a dot is put between steps unless the later part
    // starts with a bracket.
    void inside(std::string_view step) {
        const bool needs_dot = !place_.empty() && place_.front() != '[';
        place_.insert(0, fmt::format("{}{}", step, needs_dot ? "." : ""));
    }
    std::string sentence() const {
        return place_.empty() ? reason_ : fmt::format("{} in `{}`", reason_, place_);
    }

private:
    std::string reason_, place_;
};

namespace {

// The parser calls itself for each level of nesting, so this limit also bounds the stack that it
// needs.
constexpr std::size_t deepest = 128;

// Strict: what we have stored, where anything else means that the file is damaged. Lenient: what others send.
enum class Spelling { strict, lenient };

// The UTF-16 unit that an escape such as "\\ud83c" stands for.
std::optional<unsigned> escaped_unit(std::string_view text, std::size_t at) {
    // The test of `at` comes first because `substr` throws beyond the end, and the caller asks for
    // a place one escape further on, which may lie there.
    if (at >= text.size() || !text.substr(at).starts_with("\\u")) return std::nullopt;
    const std::string_view digits = text.substr(at + 2, 4);
    unsigned unit = 0;
    const char* end = std::from_chars(digits.begin(), digits.end(), unit, 16).ptr;
    // Exactly four hex digits count: a text that ends early gives fewer, and at any other
    // character `from_chars` stops before the end.
    return digits.size() == 4 && end == digits.end() ? std::optional(unit) : std::nullopt;
}

// Programs in JavaScript cut texts by length, and leave half of an emoji: one escape of a pair.
void replace_half_pairs(std::string& text) {
    constexpr std::size_t length = 6;
    const auto is_first = [](unsigned unit) { return unit >= 0xD800 && unit < 0xDC00; };
    const auto is_second = [](unsigned unit) { return unit >= 0xDC00 && unit < 0xE000; };
    for (std::size_t at = 0; (at = text.find('\\', at)) != text.npos;) {
        const auto unit = escaped_unit(text, at);
        if (!unit) {
            at += 2;
        } else if (is_first(*unit) && is_second(escaped_unit(text, at + length).value_or(0))) {
            at += 2 * length;
        } else {
            // The replacement is as long as what it replaces, six bytes, so the text keeps its
            // length and the byte offsets in error messages still fit the input. A whole pair
            // never gets here; it was passed over as twelve bytes.
            if (is_first(*unit) || is_second(*unit)) text.replace(at, length, "\\ufffd");
            at += length;
        }
    }
}

// Takes what the parser finds and builds the tree, with what a tree alone forgets: repeated keys, and the
// depth. The names of its functions are the parser's.
class TreeBuilder {
public:
    TreeBuilder(Json& root, RepeatedKeys& repeated, Spelling spelling, std::size_t most_levels)
        : next_(&root), repeated_(repeated), spelling_(spelling), most_levels_(most_levels) {}

    bool Null() { return add(nullptr); }
    bool Bool(bool value) { return add(value); }
    bool Int(int value) { return add(value); }
    bool Uint(unsigned value) { return add(value); }
    bool Int64(std::int64_t value) { return add(value); }
    bool Uint64(std::uint64_t value) { return add(value); }
    bool Double(double value) { return add(value); }
    bool RawNumber(const char*, std::size_t, bool) { return false; } // only on request
    bool String(const char* text, std::size_t length, bool) {
        auto value = text_from({text, length});
        return value && add(std::move(*value));
    }
    bool StartObject() { return open(Json::object()); }
    bool StartArray() { return open(Json::array()); }
    bool EndObject(std::size_t) { return close(); }
    bool EndArray(std::size_t) { return close(); }

    bool Key(const char* name, std::size_t length, bool) {
        auto key = text_from({name, length});
        if (!key) return false;
        // The parser reports a key only directly inside an object, so the innermost open container
        // is one.
        auto& object = open_.back()->get_ref<Json::object_t&>();
        // For a known key this changes nothing and returns the old member. With {"a":1,"a":2}, the
        // 1 moves to `earlier_values`, "a" is noted as repeated, and the 2 then goes into the same
        // place.
        const auto [member, is_new] = object.try_emplace(std::move(*key));
        if (!is_new) {
            repeated_.keys.emplace_back(&object, member->first);
            repeated_.earlier_values.push_back(std::move(member->second));
        }
        next_ = &member->second;
        return true;
    }

    const std::string& refusal() const { return refusal_; }

private:
    // The parser does not look at the encoding.
    std::optional<std::string> text_from(std::string_view text) {
        // Valid text is copied as it is. Otherwise lenient reading repairs it, while strict
        // reading sets `refusal_` and returns nothing, upon which the callers return false and the
        // parser stops.
        if (is_valid_utf8(text)) return std::string(text);
        if (spelling_ == Spelling::lenient) return to_valid_utf8(text);
        refusal_ = "invalid JSON: a string is not Unicode text";
        return std::nullopt;
    }
    Json& place() {
        // The pointer serves for one value only: the root, or the member that `Key` has just made.
        // When it is null, the innermost container must be an array.
        if (next_) return *std::exchange(next_, nullptr);
        return open_.back()->get_ref<Json::array_t&>().emplace_back();
    }
    template<class Value>
    bool add(Value&& value) {
        place() = Json(std::forward<Value>(value));
        return true;
    }
    bool open(Json container) {
        // With a limit of 128, the 129th container inside one another is refused, before anything
        // is added to the tree.
        if (open_.size() == most_levels_) {
            refusal_ = fmt::format("JSON nested deeper than {} levels", most_levels_);
            return false;
        }
        // `place` comes before `push_back`, since it looks for the container around this one at
        // the end of `open_`.
        Json& here = place();
        here = std::move(container);
        open_.push_back(&here);
        return true;
    }
    bool close() {
        open_.pop_back();
        return true;
    }

    Json* next_; // where the next value goes; null: to the end of the innermost array
    // The containers not yet closed, outermost first. The pointers stay good because a container
    // gets no new element while one inside it is open.
    std::vector<Json*> open_;
    RepeatedKeys& repeated_;
    Spelling spelling_;
    std::size_t most_levels_;
    std::string refusal_;
};

// RapidJSON reads the text, because it passes over long strings (pictures, files) some fifty times faster
// than the parser that comes with the tree.
Result<Json> parse(std::string_view text, RepeatedKeys& repeated, Spelling spelling = Spelling::strict,
                   std::size_t most_levels = deepest) {
    // In situ, strings are decoded within the copy and handed over from there, which saves the
    // parser a buffer of its own. Full precision makes decimal numbers read back exactly as they
    // were written.
    constexpr unsigned flags = rapidjson::kParseInsituFlag | rapidjson::kParseFullPrecisionFlag;
    // It would take a zero byte for the end.
    if (const auto zero = text.find('\0'); zero != text.npos)
        return fail(fmt::format("invalid JSON at byte {}", zero));
    // It writes into its text as it goes, and reads up to a vector's width beyond the end.
    constexpr std::size_t vector_width = 16;
    std::string copy;
    copy.reserve(text.size() + vector_width);
    copy.append(text).append(vector_width, '\0');
    // Has to run before the parser, which refuses the first half of a pair that stands alone.
    if (spelling == Spelling::lenient) replace_half_pairs(copy);
    Json root;
    TreeBuilder builder(root, repeated, spelling, most_levels);
    rapidjson::InsituStringStream stream(copy.data());
    const auto result = rapidjson::Reader().Parse<flags>(stream, builder);
    // When the builder returns false, the parser reports an error too, but only with an offset. So
    // the builder's own reason is asked for first.
    if (!builder.refusal().empty()) return fail(builder.refusal());
    if (result.IsError()) return fail(fmt::format("invalid JSON at byte {}", result.Offset()));
    return root;
}

std::string_view kind_of(const Json& json) {
    switch (json.type()) {
    case Json::value_t::null:
        return "null";
    case Json::value_t::boolean:
        return "a boolean";
    case Json::value_t::number_integer:
    case Json::value_t::number_unsigned:
        return "an integer";
    case Json::value_t::number_float:
        return "a decimal number";
    case Json::value_t::string:
        return "a string";
    case Json::value_t::array:
        return "an array";
    default:
        return "an object";
    }
}

bool refuse_type(Reading& reading, const Json& json, std::string_view expected) {
    return refuse(reading, fmt::format("invalid type: {} instead of {}", kind_of(json), expected));
}

bool refuse_missing(Reading& reading, std::string_view name) {
    return refuse(reading, fmt::format("missing field `{}`", name));
}

bool read_field(Reading& reading, const Json& json, const FieldToRead& field) {
    // The reader that failed has already given the reason; only the name of the field is added on
    // the way out.
    if (field.read(reading, json, field.value)) return true;
    reading.refusal.inside(field.name);
    return false;
}

bool read_positions(Reading& reading, const Json::array_t& list, std::span<const FieldToRead> fields) {
    // A record may also come as an array, with its values in the order of `fields`. It may be
    // shorter if the rest can be missing: with three fields, [1, 2] is enough when the third is
    // optional.
    if (list.size() > fields.size()) return refuse(reading, "too many elements");
    for (std::size_t i = 0; i < fields.size(); ++i) {
        if (i < list.size()) {
            if (!read_field(reading, list[i], fields[i])) return false;
        } else if (!fields[i].may_be_missing) {
            return refuse_missing(reading, fields[i].name);
        }
    }
    return true;
}

} // namespace

bool refuse(Reading& reading, std::string_view reason) {
    reading.refusal.because(reason);
    return false;
}

bool refuse_element(Reading& reading, std::size_t index) {
    // For a list reader whose element has just been refused: it adds the index and passes the
    // false on, so that the caller can return it directly.
    reading.refusal.inside(fmt::format("[{}]", index));
    return false;
}

bool read_record(Reading& reading, const Json& json, std::span<const FieldToRead> fields) {
    if (const auto* list = json.get_ptr<const Json::array_t*>())
        return read_positions(reading, *list, fields);
    const auto* object = json.get_ptr<const Json::object_t*>();
    if (!object) return refuse_type(reading, json, "an object");
    // Goes by the fields, not by the members, so keys that no field names are passed over, even
    // when repeated.
    for (const FieldToRead& field : fields) {
        const auto member = object->find(field.name);
        if (member == object->end()) {
            // An optional field that is missing is not touched: its variable keeps the value it
            // had before.
            if (!field.may_be_missing) return refuse_missing(reading, field.name);
            continue;
        }
        if (reading.repeated_keys.contains(*object, field.name)) {
            return refuse(reading, fmt::format("repeated field `{}`", field.name));
        }
        if (!read_field(reading, member->second, field)) return false;
    }
    return true;
}

bool read_signed(Reading& reading, const Json& json, std::int64_t least, std::int64_t most,
                 std::int64_t& value) {
    if (!json.is_number_integer()) return refuse_type(reading, json, "an integer");
    // The unsigned form is asked for first, because the library also gives out a pointer to the
    // signed one for unsigned numbers. Null here means that the number is stored as signed.
    const auto* positive = json.get_ptr<const Json::number_unsigned_t*>();
    // Compared before the cast, which would turn 18446744073709551615 into -1. `most` must not be
    // negative, as it is cast as well.
    if (positive && *positive > static_cast<std::uint64_t>(most))
        return refuse(reading, "number out of range");
    value = positive ? static_cast<std::int64_t>(*positive) : *json.get_ptr<const Json::number_integer_t*>();
    // `value` is already set when the range is tested, so callers must not use it after a false.
    return (least <= value && value <= most) || refuse(reading, "number out of range");
}

bool read_unsigned(Reading& reading, const Json& json, std::uint64_t most, std::uint64_t& value) {
    // The form decides, not the value: 2.0 and 1e3 are decimal numbers to the parser and are
    // refused here.
    if (!json.is_number_integer()) return refuse_type(reading, json, "an integer");
    // A Json that was built in C++ may hold a positive number as a signed one.
    if (!json.is_number_unsigned() && json.get<std::int64_t>() < 0)
        return refuse(reading, "number out of range");
    value = json.get<std::uint64_t>();
    return value <= most || refuse(reading, "number out of range");
}

bool read_boolean(Reading& reading, const Json& json, bool& value) {
    if (!json.is_boolean()) return refuse_type(reading, json, "a boolean");
    value = json.get<bool>();
    return true;
}

bool read_double(Reading& reading, const Json& json, double& value) {
    // Integers are welcome too. Beyond 2^53 they may be rounded.
    if (!json.is_number()) return refuse_type(reading, json, "a number");
    value = json.get<double>();
    return true;
}

bool read_float(Reading& reading, const Json& json, float& value) {
    double wide = 0;
    if (!read_double(reading, json, wide)) return false;
    value = static_cast<float>(wide);
    // A number such as 1e39 fits a double but not a float, where it becomes infinite.
    return std::isfinite(value) || refuse(reading, "number out of range");
}

bool read_text(Reading& reading, const Json& json, std::string& value) {
    const std::string* text = text_in(reading, json);
    if (text) value = *text;
    return text != nullptr;
}

const std::string* text_in(Reading& reading, const Json& json) {
    // Points into the tree and copies nothing, so it is good only as long as `json` is. Null means
    // that the refusal has been noted.
    const auto* text = json.get_ptr<const std::string*>();
    if (!text) refuse_type(reading, json, "a string");
    return text;
}

const Json::array_t* list_in(Reading& reading, const Json& json) {
    const auto* list = json.get_ptr<const Json::array_t*>();
    if (!list) refuse_type(reading, json, "an array");
    return list;
}

const Json::array_t* list_in(Reading& reading, const Json& json, std::size_t count) {
    const auto* list = list_in(reading, json);
    // When it is no array at all, the reason is already set and must not be replaced by one about
    // the count.
    if (!list || list->size() == count) return list;
    refuse(reading, fmt::format("{} elements instead of {}", list->size(), count));
    return nullptr;
}

const Json::object_t* object_in(Reading& reading, const Json& json) {
    const auto* object = json.get_ptr<const Json::object_t*>();
    if (!object) refuse_type(reading, json, "an object");
    return object;
}

// The type behind `value` is known to `read` alone, so the two must belong together. After a
// failure, `value` may be partly filled.
Result<> read_whole(std::string_view text, ReadFunction read, void* value) {
    RepeatedKeys repeated;
    const Json json = TRY(parse(text, repeated));
    Refusal refusal;
    Reading reading{repeated, refusal};
    if (!read(reading, json, value)) return fail(refusal.sentence());
    return {};
}

Result<> read_whole(const Json& json, ReadFunction read, void* value) {
    // A tree no longer shows whether a key was repeated, so none is assumed.
    const RepeatedKeys none;
    Refusal refusal;
    Reading reading{none, refusal};
    if (!read(reading, json, value)) return fail(refusal.sentence());
    return {};
}

void Writer::line_break() {
    if (!pretty_) return;
    text_ += '\n';
    // Two spaces for each open bracket.
    text_.append(2 * depth_, ' ');
}

void Writer::open(char bracket) {
    text_ += bracket;
    ++depth_;
    // One flag serves all levels: it is true only between an opening bracket and the first
    // element.
    first_ = true;
}

void Writer::next() {
    // Has to be called once before each element; `key` does it for members, so their values follow
    // without it.
    if (!first_) text_ += ',';
    first_ = false;
    line_break();
}

void Writer::key(std::string_view name) {
    next();
    text(name);
    text_ += pretty_ ? ": " : ":";
}

void Writer::close(char bracket) {
    // Lowered before the line break, so that the bracket stands as deep as the line that opened
    // it.
    --depth_;
    // If nothing was written since the opening bracket, the two stay together, as in `[]`.
    if (!first_) line_break();
    // The closed container was itself an element of the one around it, so what follows needs a
    // comma: in `[[],1]` the one before the 1.
    first_ = false;
    text_ += bracket;
}

void Writer::signed_integer(std::int64_t value) { fmt::format_to(std::back_inserter(text_), "{}", value); }

void Writer::unsigned_integer(std::uint64_t value) { fmt::format_to(std::back_inserter(text_), "{}", value); }

namespace {

// The shortest text that reads back as the same number, and that tells a decimal number from an integer: 2.0,
// 1e-7.
template<class Number>
void append_number(std::string& text, Number value) {
    // JSON has no way to write infinity or NaN.
    if (!std::isfinite(value)) {
        text += "null";
        return;
    }
    const Number size = std::abs(value);
    // Between these bounds the fixed form is short enough for `digits`; 1e300 would take 301
    // characters.
    const bool plain = size == 0 || (size >= Number(1e-5) && size < Number(1e16));
    const auto form = plain ? std::chars_format::fixed : std::chars_format::scientific;
    char digits[64];
    const std::string_view written(digits, std::to_chars(digits, std::end(digits), value, form).ptr);
    if (plain) {
        text += written;
        // `to_chars` writes 2.0 as "2", which would be read back as an integer.
        if (written.find('.') == written.npos) text += ".0";
        return;
    }
    const std::size_t exponent = written.find('e') + 1;
    text += written.substr(0, exponent);
    if (written[exponent] == '-') text += '-';
    // Drops the plus sign and leading zeros: "1e-07" becomes "1e-7", and "1e+16" becomes "1e16". A
    // digit other than 0 is always found, as numbers with an exponent of 0 take the plain form.
    text += written.substr(written.find_first_not_of("+-0", exponent));
}

// Takes an unsigned byte, so that the bytes of UTF-8 beyond ASCII are not below 0x20 and pass
// unescaped. The single `|` makes all three tests without a branch.
bool needs_escape(unsigned char byte) { return (byte < 0x20) | (byte == '"') | (byte == '\\'); }

// Or the end. Pictures are long texts without any, so whole blocks are looked at first, which the compiler
// does for many bytes at once.
std::size_t next_escape(std::string_view text, std::size_t place) {
    constexpr std::size_t block = 32;
    for (; place + block <= text.size(); place += block) {
        unsigned char found = 0;
        for (std::size_t i = 0; i < block; ++i)
            found |= needs_escape(text[place + i]);
        if (found) break;
    }
    // Finds the exact place within the block that stopped the loop, or goes through the last bytes
    // that fill no block. With a quote at 40 in 70 bytes, the first block is passed over and this
    // starts at 32.
    while (place < text.size() && !needs_escape(text[place]))
        ++place;
    return place;
}

void append_escape(std::string& text, char character) {
    constexpr std::string_view with_letter = "\"\\\n\r\t\b\f", letters = "\"\\nrtbf";
    if (const std::size_t place = with_letter.find(character); place != with_letter.npos)
        text.append("\\").push_back(letters[place]);
    else
        fmt::format_to(std::back_inserter(text), "\\u{:04x}", static_cast<int>(character));
}

} // namespace

void Writer::number(double value) { append_number(text_, value); }

void Writer::number(float value) { append_number(text_, value); }

void Writer::text(std::string_view value) {
    // The repaired text lives until the inner call returns, which is long enough, as that call
    // copies it into `text_`.
    if (!is_valid_utf8(value)) return text(to_valid_utf8(value));
    text_ += '"';
    std::size_t written = 0;
    // Copies whole runs between escapes. For a"b it appends a, then the escaped quote, sets
    // `written` to 2, and leaves b to the append after the loop.
    for (std::size_t i = next_escape(value, 0); i < value.size(); i = next_escape(value, written)) {
        text_.append(value, written, i - written);
        append_escape(text_, value[i]);
        written = i + 1;
    }
    text_.append(value, written);
    text_ += '"';
}

void Writer::json(const Json& value) {
    switch (value.type()) {
    case Json::value_t::boolean:
        return boolean(value.get<bool>());
    case Json::value_t::number_integer:
        return signed_integer(value.get<std::int64_t>());
    case Json::value_t::number_unsigned:
        return unsigned_integer(value.get<std::uint64_t>());
    case Json::value_t::number_float:
        return number(value.get<double>());
    case Json::value_t::string:
        return text(value.get_ref<const std::string&>());
    case Json::value_t::array:
        open('[');
        for (const Json& element : value) {
            // Elements of an array need this call; members of an object get it from `key`.
            next();
            json(element);
        }
        return close(']');
    case Json::value_t::object:
        open('{');
        for (const auto& [name, member] : value.get_ref<const Json::object_t&>()) {
            key(name);
            json(member);
        }
        return close('}');
    default:
        // Also for the kinds that JSON has no form for, such as the library's binary values.
        return null();
    }
}

void write_record(Writer& writer, std::span<const FieldToWrite> fields) {
    writer.open('{');
    for (const FieldToWrite& field : fields) {
        // Skipped before the key is written, so a field left out leaves no comma behind.
        if (field.left_out) continue;
        writer.key(field.name);
        field.write(writer, field.value);
    }
    writer.close('}');
}

Json to_tree(std::string_view written) {
    RepeatedKeys repeated;
    // Without a limit on depth, since the writer has none either.
    return parse(written, repeated, Spelling::strict, SIZE_MAX)
        .value_or(nullptr); // our own text is always valid
}

} // namespace json_records

Result<Json> parse_json(std::string_view text) {
    json_records::RepeatedKeys repeated;
    // The list of repeated keys is dropped here, so the last value of a key counts without
    // complaint.
    return json_records::parse(text, repeated, json_records::Spelling::lenient);
}

std::string write_json(const Json& value) { return write_record(value); }

std::string write_json_pretty(const Json& value) { return write_record_pretty(value); }

// Null when the key is missing, but also when `object` is no object, so calls can be made on any
// value. The result points into `object` and must not outlive it.
const Json* member(const Json& object, std::string_view key) {
    const auto* members = object.get_ptr<const Json::object_t*>();
    if (!members) return nullptr;
    const auto found = members->find(key);
    return found == members->end() ? nullptr : &found->second;
}

std::optional<std::string> text_member(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    if (!value || !value->is_string()) return std::nullopt;
    return value->get_ref<const std::string&>();
}

std::optional<bool> bool_member(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    if (!value || !value->is_boolean()) return std::nullopt;
    return value->get<bool>();
}

std::optional<std::int64_t> integer_member(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    if (!value) return std::nullopt;
    // Whatever the strict reader refuses, such as a decimal number or a text, gives nothing here,
    // and the reason is dropped.
    const auto read = from_json_value<std::int64_t>(*value);
    return read ? std::optional(*read) : std::nullopt;
}

std::optional<double> number_member(const Json& object, std::string_view key) {
    const Json* value = member(object, key);
    // Integers count as well and are converted.
    if (!value || !value->is_number()) return std::nullopt;
    return value->get<double>();
}

const Json& list_member(const Json& object, std::string_view key) {
    // Lives as long as the program, so that the reference returned for a missing or unfit member
    // stays good. Otherwise it refers into `object`.
    static const Json none = Json::array();
    const Json* value = member(object, key);
    return value && value->is_array() ? *value : none;
}

} // namespace zizo
