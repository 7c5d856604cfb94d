#pragma once

#include <boost/preprocessor/seq/enum.hpp>
#include <boost/preprocessor/seq/transform.hpp>
#include <boost/preprocessor/variadic/to_seq.hpp>

#include <array>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

// A JSON record is declared once, in the type itself:
//
//     struct Place {
//         double x = 0, y = 0;
//         FIELDS(Place, x, y)
//     };
//
// With FIELDS_OR_DEFAULTS each may be missing. Where one of them is called otherwise in JSON or differs from
// the others in this, they are declared one by one:
//
//     struct ChatReply {
//         std::string text;
//         std::optional<std::string> conversation_id;
//
//         static constexpr auto fields() {
//             return record(field("text", &ChatReply::text),
//                           field("conversationId", &ChatReply::conversation_id));
//         }
//     };
//
// Reading accepts an object, or an array in field order. Unknown keys are skipped; a known key given twice, a
// wrong type or a number out of range refuses the whole. An optional field may be missing or null, any other
// has to be there, unless it is or_default(): then the value that the type gives it stands. Writing keeps the
// declared order.
namespace zizo {

template<class Record, class Value>
struct Field {
    std::string_view name;
    Value Record::* member;
    bool may_be_missing = false;       // the member keeps its initial value
    bool left_out_when_absent = false; // an empty optional or list is not written at all

    constexpr Field or_default() const {
        Field changed = *this;
        changed.may_be_missing = true;
        return changed;
    }
    constexpr Field left_out() const {
        Field changed = *this;
        changed.left_out_when_absent = true;
        return changed;
    }
};

template<class Record, class Value>
constexpr Field<Record, Value> field(std::string_view name, Value Record::* member) {
    return {name, member};
}

template<class... Fields>
constexpr std::tuple<Fields...> record(Fields... fields) {
    return {fields...};
}

// `each(_, what, argument)` for each of the arguments, with commas between.
#define FOR_EACH(each, what, ...)                                                                            \
    BOOST_PP_SEQ_ENUM(BOOST_PP_SEQ_TRANSFORM(each, what, BOOST_PP_VARIADIC_TO_SEQ(__VA_ARGS__)))

#define FIELD_OF_ITS_NAME(_, Record, member) field(#member, &Record::member)
#define FIELD_OR_DEFAULT(_, Record, member) field(#member, &Record::member).or_default()
#define FIELDS(Record, ...)                                                                                  \
    static constexpr auto fields() { return record(FOR_EACH(FIELD_OF_ITS_NAME, Record, __VA_ARGS__)); }
#define FIELDS_OR_DEFAULTS(Record, ...)                                                                      \
    static constexpr auto fields() { return record(FOR_EACH(FIELD_OR_DEFAULT, Record, __VA_ARGS__)); }

template<class T>
concept IsRecord = requires { T::fields(); };

// An enum that crosses as text has its names told beside it: NAMES(Kind, first, second). Any other text
// refuses the whole.
#define KIND_AND_NAME(_, Kind, name) std::pair(Kind::name, std::string_view(#name))
#define NAMES(Kind, ...)                                                                                     \
    constexpr auto names_of(Kind) { return std::array{FOR_EACH(KIND_AND_NAME, Kind, __VA_ARGS__)}; }

template<class T>
concept IsNamedEnum = std::is_enum_v<T> && requires(T value) { names_of(value); };

} // namespace zizo
