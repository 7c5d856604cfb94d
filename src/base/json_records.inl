#pragma once

#include <array>
#include <concepts>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

// How records cross to JSON and back. The walk itself stands once in json.cpp and knows no types: the
// templates only tell it where the fields of a record lie and how each of them is read and written. That
// keeps the many records of the program cheap to compile.
namespace zizo::json_records {

// Each function below that answers bool has said why to the Refusal when it answers false.
class Refusal;
struct RepeatedKeys;

struct Reading {
    const RepeatedKeys& repeated_keys;
    Refusal& refusal;
};

using ReadFunction = bool (*)(Reading&, const Json&, void* value);

struct FieldToRead {
    std::string_view name;
    void* value;
    ReadFunction read;
    bool may_be_missing;
};

bool refuse(Reading& reading, std::string_view reason);
bool refuse_element(Reading& reading, std::size_t index); // the reason is known, this is where
bool read_record(Reading& reading, const Json& json, std::span<const FieldToRead> fields);
bool read_signed(Reading& reading, const Json& json, std::int64_t least, std::int64_t most,
                 std::int64_t& value);
bool read_unsigned(Reading& reading, const Json& json, std::uint64_t most, std::uint64_t& value);
bool read_boolean(Reading& reading, const Json& json, bool& value);
bool read_double(Reading& reading, const Json& json, double& value);
bool read_float(Reading& reading, const Json& json, float& value);
bool read_text(Reading& reading, const Json& json, std::string& value);
const std::string* text_in(Reading& reading, const Json& json);   // null: refused
const Json::array_t* list_in(Reading& reading, const Json& json); // null: refused
const Json::array_t* list_in(Reading& reading, const Json& json, std::size_t count);
const Json::object_t* object_in(Reading& reading, const Json& json); // null: refused

Result<> read_whole(std::string_view text, ReadFunction read, void* value);
Result<> read_whole(const Json& json, ReadFunction read, void* value);

// Writes one value after the other; knows where commas, line breaks and blanks belong.
class Writer {
public:
    enum class Form { compact, pretty };
    explicit Writer(Form form) : pretty_(form == Form::pretty) {}

    void open(char bracket);
    void next(); // before each element and each key
    void key(std::string_view name);
    void close(char bracket);

    void null() { text_ += "null"; }
    void boolean(bool value) { text_ += value ? "true" : "false"; }
    void signed_integer(std::int64_t value);
    void unsigned_integer(std::uint64_t value);
    void number(double value);
    void number(float value);
    void text(std::string_view value);
    void json(const Json& value);

    std::string take() { return std::move(text_); }

private:
    void line_break();

    std::string text_;
    bool pretty_;
    bool first_ = true;
    std::size_t depth_ = 0;
};

struct FieldToWrite {
    std::string_view name;
    const void* value;
    void (*write)(Writer&, const void* value);
    bool left_out;
};

void write_record(Writer& writer, std::span<const FieldToWrite> fields);
Json to_tree(std::string_view written);

template<class T>
inline constexpr bool is_optional = false;
template<class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template<class T>
inline constexpr bool is_vector = false;
template<class T>
inline constexpr bool is_vector<std::vector<T>> = true;
template<class T>
inline constexpr bool is_array = false;
template<class T, std::size_t count>
inline constexpr bool is_array<std::array<T, count>> = true;
template<class T>
inline constexpr bool is_pair = false;
template<class First, class Second>
inline constexpr bool is_pair<std::pair<First, Second>> = true;
template<class T>
inline constexpr bool is_map = false;
template<class T, class Order>
inline constexpr bool is_map<std::map<std::string, T, Order>> = true;
template<class T>
inline constexpr bool no_json_form = false;

template<class T>
bool read_value(Reading& reading, const Json& json, T& value);

template<class T>
bool read_untyped(Reading& reading, const Json& json, void* value) {
    return read_value(reading, json, *static_cast<T*>(value));
}

template<IsRecord T>
bool read_fields(Reading& reading, const Json& json, T& record) {
    return std::apply(
        [&]<class... Fields>(const Fields&... fields) {
            const std::array<FieldToRead, sizeof...(Fields)> all = {
                FieldToRead{fields.name, &(record.*fields.member),
                            &read_untyped<std::remove_reference_t<decltype(record.*fields.member)>>,
                            fields.may_be_missing ||
                                is_optional<std::remove_reference_t<decltype(record.*fields.member)>>}...};
            return read_record(reading, json, all);
        },
        T::fields());
}

template<class T>
bool read_elements(Reading& reading, const Json& json, std::vector<T>& values) {
    const auto* list = list_in(reading, json);
    if (!list) return false;
    values.clear();
    values.reserve(list->size());
    for (std::size_t i = 0; i < list->size(); ++i) {
        T value{};
        if (!read_value(reading, (*list)[i], value)) return refuse_element(reading, i);
        values.push_back(std::move(value));
    }
    return true;
}

template<class Map>
bool read_members(Reading& reading, const Json& json, Map& values) {
    const auto* object = object_in(reading, json);
    if (!object) return false;
    values.clear();
    for (const auto& [key, member] : *object) {
        if (!read_value(reading, member, values[key])) return false;
    }
    return true;
}

template<IsNamedEnum T>
bool read_name(Reading& reading, const Json& json, T& value) {
    const std::string* text = text_in(reading, json);
    if (!text) return false;
    for (const auto& [candidate, name] : names_of(T{})) {
        if (*text != name) continue;
        value = candidate;
        return true;
    }
    return refuse(reading, "unknown name");
}

template<class T>
bool read_value(Reading& reading, const Json& json, T& value) {
    if constexpr (std::same_as<T, Json>) {
        value = json;
        return true;
    } else if constexpr (std::same_as<T, bool>) {
        return read_boolean(reading, json, value);
    } else if constexpr (std::signed_integral<T>) {
        std::int64_t wide = 0;
        if (!read_signed(reading, json, std::numeric_limits<T>::min(), std::numeric_limits<T>::max(), wide))
            return false;
        value = static_cast<T>(wide);
        return true;
    } else if constexpr (std::unsigned_integral<T>) {
        std::uint64_t wide = 0;
        if (!read_unsigned(reading, json, std::numeric_limits<T>::max(), wide)) return false;
        value = static_cast<T>(wide);
        return true;
    } else if constexpr (std::same_as<T, double>) {
        return read_double(reading, json, value);
    } else if constexpr (std::same_as<T, float>) {
        return read_float(reading, json, value);
    } else if constexpr (std::same_as<T, std::string>) {
        return read_text(reading, json, value);
    } else if constexpr (is_optional<T>) {
        value.reset();
        return json.is_null() || read_value(reading, json, value.emplace());
    } else if constexpr (is_vector<T>) {
        return read_elements(reading, json, value);
    } else if constexpr (is_array<T>) {
        const auto* list = list_in(reading, json, value.size());
        for (std::size_t i = 0; list && i < value.size(); ++i) {
            if (!read_value(reading, (*list)[i], value[i])) return refuse_element(reading, i);
        }
        return list != nullptr;
    } else if constexpr (is_pair<T>) {
        const auto* list = list_in(reading, json, 2);
        if (!list) return false;
        if (!read_value(reading, (*list)[0], value.first)) return refuse_element(reading, 0);
        return read_value(reading, (*list)[1], value.second) || refuse_element(reading, 1);
    } else if constexpr (is_map<T>) {
        return read_members(reading, json, value);
    } else if constexpr (IsRecord<T>) {
        return read_fields(reading, json, value);
    } else if constexpr (IsNamedEnum<T>) {
        return read_name(reading, json, value);
    } else {
        static_assert(no_json_form<T>, "no rule reads this type from JSON: give it fields() or names_of()");
    }
}

template<class T>
void write_value(Writer& writer, const T& value);

template<class T>
void write_untyped(Writer& writer, const void* value) {
    write_value(writer, *static_cast<const T*>(value));
}

template<class T>
bool is_absent(const T& value) {
    if constexpr (is_optional<T>)
        return !value.has_value();
    else if constexpr (is_vector<T> || is_map<T>)
        return value.empty();
    else
        return false;
}

template<IsRecord T>
void write_fields(Writer& writer, const T& record) {
    std::apply(
        [&]<class... Fields>(const Fields&... fields) {
            const std::array<FieldToWrite, sizeof...(Fields)> all = {
                FieldToWrite{fields.name, &(record.*fields.member),
                             &write_untyped<std::remove_cvref_t<decltype(record.*fields.member)>>,
                             fields.left_out_when_absent && is_absent(record.*fields.member)}...};
            write_record(writer, all);
        },
        T::fields());
}

template<class List>
void write_elements(Writer& writer, const List& values) {
    writer.open('[');
    for (const auto& value : values) {
        writer.next();
        write_value<typename List::value_type>(writer, value);
    }
    writer.close(']');
}

template<IsNamedEnum T>
std::string_view name_of(T value) {
    for (const auto& [candidate, name] : names_of(T{})) {
        if (candidate == value) return name;
    }
    return {};
}

template<class T>
void write_value(Writer& writer, const T& value) {
    if constexpr (std::same_as<T, Json>) {
        writer.json(value);
    } else if constexpr (std::same_as<T, std::nullptr_t>) {
        writer.null();
    } else if constexpr (std::same_as<T, bool>) {
        writer.boolean(value);
    } else if constexpr (std::signed_integral<T>) {
        writer.signed_integer(value);
    } else if constexpr (std::unsigned_integral<T>) {
        writer.unsigned_integer(value);
    } else if constexpr (std::floating_point<T>) {
        writer.number(value);
    } else if constexpr (std::convertible_to<const T&, std::string_view>) {
        writer.text(value);
    } else if constexpr (is_optional<T>) {
        if (value)
            write_value(writer, *value);
        else
            writer.null();
    } else if constexpr (is_vector<T> || is_array<T>) {
        write_elements(writer, value);
    } else if constexpr (is_pair<T>) {
        writer.open('[');
        writer.next();
        write_value(writer, value.first);
        writer.next();
        write_value(writer, value.second);
        writer.close(']');
    } else if constexpr (is_map<T>) {
        writer.open('{');
        for (const auto& [key, member] : value) {
            writer.key(key);
            write_value(writer, member);
        }
        writer.close('}');
    } else if constexpr (IsRecord<T>) {
        write_fields(writer, value);
    } else if constexpr (IsNamedEnum<T>) {
        writer.text(name_of(value));
    } else {
        static_assert(no_json_form<T>, "no rule writes this type as JSON: give it fields() or names_of()");
    }
}

template<class T>
std::string write_whole(const T& value, Writer::Form form) {
    Writer writer(form);
    write_value(writer, value);
    return writer.take();
}

} // namespace zizo::json_records

namespace zizo {

template<class T>
Result<T> read_json(std::string_view text) {
    T value{};
    if (auto read = json_records::read_whole(text, &json_records::read_untyped<T>, &value); !read) {
        return std::unexpected(std::move(read).error());
    }
    return value;
}

template<class T>
Result<T> from_json_value(const Json& json) {
    T value{};
    if (auto read = json_records::read_whole(json, &json_records::read_untyped<T>, &value); !read) {
        return std::unexpected(std::move(read).error());
    }
    return value;
}

template<class T>
std::string write_record(const T& value) {
    return json_records::write_whole(value, json_records::Writer::Form::compact);
}

template<class T>
std::string write_record_pretty(const T& value) {
    return json_records::write_whole(value, json_records::Writer::Form::pretty);
}

template<class T>
Json to_json_value(const T& value) {
    return json_records::to_tree(write_record(value));
}

} // namespace zizo
