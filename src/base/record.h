#pragma once

#include <string_view>
#include <tuple>
#include <type_traits>

// A JSON record is declared once, in the type itself:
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
    Value Record::*member;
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
constexpr Field<Record, Value> field(std::string_view name, Value Record::*member) {
    return {name, member};
}

template<class... Fields>
constexpr std::tuple<Fields...> record(Fields... fields) {
    return {fields...};
}

template<class T>
concept IsRecord = requires {
    T::fields();
};

// An enum that crosses as text has `constexpr auto names_of(Kind)` beside it, returning an array of
// std::pair<Kind, std::string_view>. Any other text refuses the whole.
template<class T>
concept IsNamedEnum = std::is_enum_v<T> && requires(T value) {
    names_of(value);
};

} // namespace zizo
