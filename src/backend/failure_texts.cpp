#include "backend/failure_texts.h"

#include "base/text.h"

#include <algorithm>
#include <charconv>

namespace zizo {

namespace {

// Markup, JSON and a proxy's technical texts help nobody.
bool is_made_for_people(std::string_view message) {
    static constexpr std::string_view technical[] = {"http status", "exceeded the quota", "<html",
                                                     "<!doctype"};
    const std::string lower = lower_case(message);
    return !message.empty() && !message.contains("{\"") && !message.contains("[\"") &&
           std::ranges::none_of(technical, [&](std::string_view mark) { return lower.contains(mark); }) &&
           count_characters(message) <= 300;
}

std::string message_in(std::string_view body) {
    const auto json = parse_json(body);
    if (!json || !json->is_object()) return std::string(body);
    const Json* message = member(*json, "error");
    if (!message) message = member(*json, "message");
    return message && message->is_string() ? message->get<std::string>() : std::string(body);
}

} // namespace

std::optional<std::uint64_t> seconds_asked_for(const HttpResponse& response) {
    std::string_view text = trim(response.header("retry-after").value_or(""));
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint64_t seconds = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), seconds);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return seconds;
}

std::string backend_network_error_text(const Failure& failure, bool is_on_this_machine) {
    switch (failure.kind) {
    case FailureKind::timed_out:
        return "The AI timed out - Zizo's models are very busy right now. Try again in a moment.";
    case FailureKind::unreachable:
        if (is_on_this_machine)
            return "Can't reach Rudi Ruru: the backend on this computer isn't running. Quit Zuze Vuvurar and "
                   "start it again.";
        return "Can't reach Rudi Ruru. Check your internet connection and try again.";
    case FailureKind::stopped:
        return "Stopped.";
    default:
        return "Network error: " + failure.sentence;
    }
}

std::string backend_error_text(int status, std::string_view body) {
    const std::string message(trim(message_in(body)));
    if (is_made_for_people(message)) return message;
    if (status == 402 || status >= 500)
        return "Zizo is having trouble on its side right now. Your account and chats are safe - please try "
               "again in a few minutes.";
    return "Rudi Ruru could not handle that request. Please try again.";
}

std::unexpected<Failure> refusal(const HttpResponse& response, std::string sentence) {
    constexpr std::uint64_t a_year = 365 * 24 * 3600; // more would overflow whoever adds it to a time
    Failure failure{std::move(sentence), FailureKind::http_status, response.status, std::nullopt};
    if (const auto seconds = seconds_asked_for(response))
        failure.retry_after = std::chrono::seconds(std::min(*seconds, a_year));
    return std::unexpected(std::move(failure));
}

Result<> check_success(const HttpResponse& response, std::string_view what_failed, Reason reason) {
    if (response.succeeded()) return {};
    std::string sentence = fmt::format("{} ({})", what_failed, response.status);
    if (reason == Reason::told) sentence += ": " + backend_error_text(response.status, response.body);
    return refusal(response, std::move(sentence));
}

Result<Json> read_reply(const HttpResponse& response, std::string_view sentence) {
    auto reply = parse_json(response.body);
    if (!reply) reply.error().sentence.insert(0, sentence);
    return reply;
}

} // namespace zizo
