#pragma once

#include "base/record.h"
#include "base/result.h"

#include <nlohmann/json.hpp>

#include <string>
#include <string_view>

namespace zizo {

// A free-form JSON value. Objects keep their keys in byte order; 2 and 2.0 stay apart.
using Json = nlohmann::json;

// Strict: one value, no byte-order mark, nothing after it, at most 128 levels deep. A key given twice keeps
// its last value in a free-form value and refuses a record. What is no Unicode text becomes U+FFFD; what we
// have stored is read with read_json.
Result<Json> parse_json(std::string_view text);

// Never throws: invalid UTF-8 in a text becomes U+FFFD.
std::string write_json(const Json& value);
std::string write_json_pretty(const Json& value); // two blanks, no last newline

// Members of a free-form object as the wrong-type-counts-as-absent rule has it.
const Json* member(const Json& object, std::string_view key); // null when it is no object or has no such key
std::optional<std::string> text_member(const Json& object, std::string_view key);
std::optional<bool> bool_member(const Json& object, std::string_view key);
std::optional<std::int64_t> integer_member(const Json& object, std::string_view key); // 2.0 is none
std::optional<double> number_member(const Json& object, std::string_view key);
const Json& list_member(const Json& object, std::string_view key); // an empty list when absent

// Records, as their fields() describes them (base/record.h). Also for booleans, numbers, texts, named enums,
// Json, and optionals, vectors, arrays, pairs (an array of two) and maps from text to any of them. All or
// nothing: the failure names the field and what is wrong with it, and never a value that was read.
template<class T>
Result<T> read_json(std::string_view text);
template<class T>
Result<T> from_json_value(const Json& value);
template<class T>
std::string write_record(const T& value); // compact, in declared order
template<class T>
std::string write_record_pretty(const T& value);
template<class T>
Json to_json_value(const T& value);

} // namespace zizo

#include "base/json_records.inl"
