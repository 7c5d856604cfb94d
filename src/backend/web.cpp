/*
 * Asks the backend to search the web, to read a page or to answer about a video, in each case with
 * one POST in the user's name. TRY hands a failure to the caller at once, so the later steps work
 * on a response that did come. The search returns the reply as it is, while the other two take
 * their texts out of it and treat a blank one as a failure.
 */
#include "backend/web.h"

#include "backend/failure_texts.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

Result<Json> backend_search(const UserSession& user, const std::string& query, std::stop_token stop,
                            Milliseconds limit) {
    const HttpResponse response =
        TRY(user.send({.path = "/api/agent/search", .body = Json{{"query", query}}, .limit = limit}, stop));
    TRY(check_success(response, "Search failed"));
    return read_reply(response, "Failed to parse search: ");
}

Result<FetchedPage> backend_fetch_page(const UserSession& user, const std::string& url,
                                       std::uint32_t most_characters, std::stop_token stop) {
    const Json body = {{"url", url}, {"maxChars", most_characters}};
    const HttpResponse response = TRY(user.send({.path = "/api/agent/fetch", .body = body}, stop));
    TRY(check_success(response, "Fetch failed"));
    const Json reply = TRY(read_reply(response, "Failed to parse fetch: "));
    const std::string text = text_member(reply, "text").value_or("");
    // A successful status does not suffice: with a blank text the reply's own `error` becomes the
    // failure.
    if (is_blank(text)) return fail(text_member(reply, "error").value_or("Nothing readable on that page"));
    return FetchedPage{text_member(reply, "title").value_or(""), text};
}

Result<std::string> backend_watch_video(const UserSession& user, const VideoQuestion& question,
                                        std::stop_token stop) {
    Json body = {{"url", question.url}, {"mode", question.mode}, {"question", question.question}};
    // A bound that was not given is left out of the body instead of being sent as null.
    if (question.start_seconds) body["startSec"] = *question.start_seconds;
    if (question.end_seconds) body["endSec"] = *question.end_seconds;
    const HttpResponse response =
        TRY(user.send({.path = "/api/agent/video", .body = std::move(body), .limit = 170s}, stop));
    // Read before the status is checked, because a refusal takes its words from the body.
    const Json reply = TRY(read_reply(response, "Failed to parse video reply: "));
    if (!response.succeeded())
        return refusal(
            response,
            text_member(reply, "error").value_or(fmt::format("Video failed ({})", response.status)));
    const std::string text = text_member(reply, "text").value_or("");
    if (is_blank(text)) return fail("The model returned nothing for this video.");
    return text;
}

} // namespace zizo
