#pragma once

#include <chrono>
#include <expected>
#include <optional>
#include <string>
#include <type_traits>
#include <utility>

namespace zizo {

// What happened, for code that has to decide what to do next. Nobody reads it out of the sentence.
enum class FailureKind {
    other,
    stopped,     // somebody asked for the end
    timed_out,   // the other side was there but did not finish in time
    unreachable, // nobody answered
    http_status, // a server refused; Failure::status says how
    declined,    // the user was asked, and said no
    answered,    // he said something else, which comes with what he says next
    refused,     // a rule forbids it
    told_apart,  // without a sentence: whoever has refused it says why when he is asked
};

struct Failure {
    std::string sentence; // shown to the user or the model as it stands
    FailureKind kind = FailureKind::other;
    int status = 0;                                  // of an HTTP answer, with http_status
    std::optional<std::chrono::seconds> retry_after; // what the server asked us to wait
    // The end of the sentence, where that tells a model what to do now. Nobody else is told.
    std::string advice{};
};

// std::expected, under a type of our own so that dropping one doesn't compile. `(void)` says that it is
// meant.
template<class T = void>
struct [[nodiscard]] Result : std::expected<T, Failure> {
    using Expected = std::expected<T, Failure>;

    Result() = default;

    // Not by inheriting the constructors: GCC 12 forgets which of those are explicit.
    template<class U = T>
        requires(!std::is_same_v<std::remove_cvref_t<U>, Result> && std::is_convertible_v<U, Expected>)
    Result(U&& value) : Expected(std::forward<U>(value)) {}

    // The one of std::expected fits both ways round.
    template<class U>
        requires(!std::is_base_of_v<Expected, U>)
    friend constexpr bool operator==(const Result& result, const U& value) {
        return result.has_value() && *result == value;
    }
};

inline std::unexpected<Failure> fail(std::string sentence, FailureKind kind = FailureKind::other) {
    return std::unexpected(Failure{std::move(sentence), kind, 0, std::nullopt});
}

inline std::unexpected<Failure> fail(std::string what, std::string advice,
                                     FailureKind kind = FailureKind::other) {
    what.append(" ").append(advice);
    return std::unexpected(Failure{std::move(what), kind, 0, std::nullopt, std::move(advice)});
}

// The value of a Result, or the way out: `auto text = TRY(read_file(path));`
#define TRY(expression)                                                                                      \
    ({                                                                                                       \
        auto&& try_result = (expression);                                                                    \
        if (!try_result) return std::unexpected(std::move(try_result).error());                              \
        std::move(try_result).value();                                                                       \
    })

} // namespace zizo
