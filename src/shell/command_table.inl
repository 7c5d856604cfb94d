#pragma once

#include <concepts>
#include <optional>
#include <tuple>
#include <type_traits>

namespace zizo::command_row {

// What a function takes and returns.

template<class Function>
struct Signature : Signature<decltype(&Function::operator())> {};

template<class Returned, class... Parameters>
struct Signature<Returned (*)(Parameters...)> {
    using Values = std::tuple<std::remove_cvref_t<Parameters>...>;
};
template<class Object, class Returned, class... Parameters>
struct Signature<Returned (Object::*)(Parameters...)> : Signature<Returned (*)(Parameters...)> {};
template<class Object, class Returned, class... Parameters>
struct Signature<Returned (Object::*)(Parameters...) const> : Signature<Returned (*)(Parameters...)> {};

// The same when the object is given: a plain function takes it first.
template<class Function>
struct SignatureWithObject : Signature<Function> {};
template<class Returned, class Object, class... Parameters>
struct SignatureWithObject<Returned (*)(Object&, Parameters...)> : Signature<Returned (*)(Parameters...)> {};

template<class T>
constexpr bool is_supplied = std::same_as<T, CallingWindow> || std::same_as<T, std::stop_token>;

template<class T>
constexpr bool is_optional = false;
template<class T>
constexpr bool is_optional<std::optional<T>> = true;
template<class T>
constexpr bool is_list = false;
template<class T>
constexpr bool is_list<std::vector<T>> = true;
template<class T>
constexpr bool is_result = false;
template<class T>
constexpr bool is_result<Result<T>> = true;
template<class T>
constexpr bool is_later = std::invocable<T, std::stop_token>;

// Parameters as the pages' types write them.

std::string without_namespace(std::string_view pretty_function);

template<class T>
std::string record_name() {
    return without_namespace(__PRETTY_FUNCTION__);
}

template<class T>
std::string page_type() {
    if constexpr (std::same_as<T, Json>)
        return "unknown";
    else if constexpr (std::same_as<T, bool>)
        return "boolean";
    else if constexpr (std::is_arithmetic_v<T>)
        return "number";
    else if constexpr (std::same_as<T, std::string>)
        return "string";
    else if constexpr (is_list<T>)
        return page_type<typename T::value_type>() + "[]";
    else
        return record_name<T>();
}

template<class T>
void describe(std::vector<std::string>& parameters, const std::string_view*& key) {
    if constexpr (is_optional<T>)
        parameters.push_back(std::string(*key++) + "?: " + page_type<typename T::value_type>());
    else if constexpr (!is_supplied<T>)
        parameters.push_back(std::string(*key++) + ": " + page_type<T>());
}

// The answer as JSON text, now or later.

template<class Returned>
using Answer = std::conditional_t<is_later<Returned>, Later<std::string>, Result<std::string>>;

template<class T>
Answer<T> answer_text(T&& answer) {
    if constexpr (is_later<T>) {
        return [later = std::move(answer)](std::stop_token stop) mutable {
            return answer_text(later(std::move(stop)));
        };
    } else if constexpr (is_result<T>) {
        if (!answer) return std::unexpected(answer.error());
        if constexpr (std::is_void_v<typename T::value_type>)
            return "null";
        else
            return answer_text(std::move(*answer));
    } else if constexpr (std::same_as<T, JsonText>) {
        return std::move(answer.text);
    } else {
        return write_record(answer);
    }
}

void check_keys(std::string_view command, std::size_t keys, std::size_t parameters);

} // namespace zizo::command_row

namespace zizo {

// What a page gave, taken parameter by parameter in their order. Each take() answers false from the first on
// that cannot be used.
class Arguments {
public:
    Arguments(const Command& command, const CallingWindow& window, std::string_view text,
              std::stop_token stop);

    bool take(CallingWindow& window);
    bool take(std::stop_token& stop);
    template<class T>
    bool take(T& value) {
        return take(&json_records::read_untyped<T>, &value);
    }
    // The answer to a call that cannot be made.
    template<class Answer>
    Answer refused() const {
        const std::unexpected refusal(*refusal_);
        if constexpr (std::same_as<Answer, Later<std::string>>)
            return [refusal](std::stop_token) { return refusal; };
        else
            return refusal;
    }

private:
    bool take(json_records::ReadFunction read, void* value);
    bool refuse(std::string_view key, std::string_view reason);

    const Command& command_;
    const CallingWindow& window_;
    std::stop_token stop_;
    Json given_;
    std::size_t next_ = 0;
    std::optional<Failure> refusal_;
};

} // namespace zizo

namespace zizo::command_row {

template<class Function, class... Values>
Command make_command(std::string_view name, Runs runs, Keys keys, Function function, std::tuple<Values...>*) {
    Command made{std::string(name), runs, {}, {}, {}};
    check_keys(name, keys.size(), (0 + ... + !is_supplied<Values>));
    [[maybe_unused]] const std::string_view* key = keys.begin();
    (describe<Values>(made.parameters, key), ...);

    using Returned = std::invoke_result_t<Function, Values...>;
    const auto call = [function = std::move(function)](Arguments& arguments) -> Answer<Returned> {
        std::tuple<Values...> values;
        const auto take_all = [&](Values&... value) { return (arguments.take(value) && ...); };
        if (!std::apply(take_all, values)) return arguments.refused<Answer<Returned>>();
        if constexpr (std::is_void_v<Returned>) {
            std::apply(function, std::move(values));
            return "null";
        } else {
            return answer_text(std::apply(function, std::move(values)));
        }
    };
    if constexpr (is_later<Returned>)
        made.begin_at_once = call;
    else
        made.run = call;
    return made;
}

} // namespace zizo::command_row

namespace zizo {

template<class Function>
Command command(std::string_view name, Runs runs, Keys keys, Function function) {
    using Values = typename command_row::Signature<Function>::Values;
    return command_row::make_command(name, runs, keys, std::move(function), static_cast<Values*>(nullptr));
}

template<class Object, class Function>
Command command(std::string_view name, Runs runs, Keys keys, Object& object, Function function) {
    using Values = typename command_row::SignatureWithObject<Function>::Values;
    const auto call = [&object, function](auto&&... values) {
        return std::invoke(function, object, std::forward<decltype(values)>(values)...);
    };
    return command_row::make_command(name, runs, keys, call, static_cast<Values*>(nullptr));
}

} // namespace zizo
