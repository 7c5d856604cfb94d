/*
 * Sorts what a model's server reports as failed by its cause, and turns it into a status and a
 * sentence for the program. The tests read the status and search the text for telling words; the
 * picture tests ask is_about_length() too, so that a conversation that is too long is not taken
 * for a refused picture. for_the_program() tries the causes in a fixed order and returns at the
 * first that fits. Where the server's own words help, they pass through message_in() and reason()
 * first.
 */
#include "local-backend/model_failures.h"

#include "base/regular_expression.h"
#include "base/text.h"
#include "net/url.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr auto any_case = RegularExpression::Case::ignored;

// {"error": {"message": …}}, {"error": …}, {"detail": […]} and so on, also as the only one of a list.
std::string message_in(const Json& value) {
    if (value.is_string()) return value.get<std::string>();
    if (value.is_array()) return value.empty() ? "" : message_in(value[0]);
    // The first key found decides, even if its value holds no text: {"error": {"message": "Busy"}}
    // goes through "error" to "message" and gives "Busy".
    for (const char* key : {"message", "error", "detail", "msg"}) {
        if (const Json* inner = member(value, key)) return message_in(*inner);
    }
    return "";
}

// What the server says, as the end of a sentence. The program shows nothing that holds markup or JSON.
std::string reason(const Failure& failure, const CompletionServer& server) {
    static const RegularExpression technical(R"((?s)(?:[{\[]+"|<html|<!doctype).*)", any_case);
    const auto body = parse_json(failure.sentence);
    std::string said = technical.replace_all(body ? message_in(*body) : failure.sentence, "");
    // This comes before the shortening, which could cut the key in two and leave a piece that no
    // longer matches.
    if (!server.key.empty()) said = replace_all(std::move(said), server.key, "…");
    // The result brings its own punctuation, "." or ": …", so callers append it to a sentence that
    // has no full stop.
    return is_blank(said) ? "." : ": " + truncate_ellipsis(trim(said), 160);
}

} // namespace

bool is_about_length(const Failure& failure) {
    static const RegularExpression too_long(
        "context[ _](length|size|window)|too many tokens|prompt is too long|maximum number of tokens",
        any_case);
    // A 429 is left out because a rate limit may also speak of too many tokens.
    return failure.status == 413 || (failure.status != 429 && too_long.found_in(failure.sentence));
}

bool is_about_order(const Failure& failure) {
    static const RegularExpression order(R"(\broles?\b)", any_case);
    return order.found_in(failure.sentence);
}

bool may_be_about_pictures(const Failure& failure) {
    static constexpr int other_reasons[] = {401, 403, 404, 408, 413, 429, 502, 503, 504};
    // A plain 400 or 500 counts even if its text names no picture; a 503 has a likelier reason and
    // does so only if its text names one.
    return is_about_pictures(failure) ||
           (failure.kind == FailureKind::http_status && !is_about_length(failure) &&
            std::ranges::find(other_reasons, failure.status) == std::end(other_reasons));
}

bool is_about_pictures(const Failure& failure) {
    static const RegularExpression pictures("image|vision|multi-?modal|content.{0,20}must be a string",
                                            any_case);
    return failure.status != 429 && !is_about_length(failure) && pictures.found_in(failure.sentence);
}

Failure for_the_program(const Failure& failure, const CompletionServer& server) {
    if (failure.kind == FailureKind::stopped) return failure;
    const auto with = [&](int status, std::string sentence) {
        return Failure{std::move(sentence), FailureKind::http_status, status, failure.retry_after};
    };
    if (!server.url.contains("://") || !parse_url(server.url))
        return with(400, "ZIZO_MODEL_URL is no address. It looks like http://127.0.0.1:11434/v1.");
    if (failure.kind == FailureKind::unreachable)
        return with(502,
                    "The model cannot be reached. Is its server running at the address in ZIZO_MODEL_URL?");
    if (failure.kind == FailureKind::timed_out) return with(504, "The model took too long to answer.");
    // Told as a 400, because a 401 would sign the user out over the model's key.
    if (failure.status == 401 || failure.status == 403)
        return with(400, "The model's server does not accept the key in ZIZO_MODEL_KEY.");

    const std::string why = reason(failure, server);
    if (is_about_length(failure)) return with(413, "This is more than the model can hold" + why);
    if (failure.kind != FailureKind::http_status)
        return with(502, "The model's server did not answer properly" + why);
    if (failure.status == 404 || failure.status == 405)
        return with(400, "The model's server does not know the name in ZIZO_MODEL or the address in "
                         "ZIZO_MODEL_URL, which mostly ends in /v1" +
                             why);
    // These keep their number, so that the program can try again: 503 stays 503, while 422 becomes
    // 400.
    const bool may_pass = failure.status == 408 || failure.status == 429 || failure.status >= 500;
    return with(may_pass ? failure.status : 400,
                fmt::format("The model's server refused ({}){}", failure.status, why));
}

} // namespace zizo
