// MCP's Streamable HTTP transport: each message is a POST, answered with JSON or with server-sent events.
#include "agent/mcp/transport.h"
#include "base/text.h"
#include "base/waiting.h"
#include "net/event_stream.h"
#include "net/http_client.h"

#include <fmt/format.h>

#include <thread>

namespace zizo {

namespace {

// Stops after a while, however busy a stream is kept.
class Alarm {
public:
    explicit Alarm(Milliseconds limit)
        : timer_([this, limit](std::stop_token over) {
              if (system_clock().sleep(limit, over)) source_.request_stop();
          }) {}
    std::stop_token token() const { return source_.get_token(); }

private:
    // Declared before timer_, because members are destroyed in reverse: the thread is stopped and
    // joined while the source it uses still exists.
    std::stop_source source_;
    std::jthread timer_;
};

// A single message is wrapped in an array, so that it and a batch go the same way. A body that is
// no JSON becomes a null message and ends as no reply.
std::optional<Json> reply_in(std::string_view body, const Json& request) {
    Json messages = parse_json(body).value_or(Json());
    if (!messages.is_array()) messages = Json::array({std::move(messages)});
    for (Json& message : messages)
        if (is_mcp_reply_to(message, request)) return std::move(message);
    return std::nullopt;
}

class HttpTransport final : public McpTransport {
public:
    HttpTransport(const McpServerConfig& config, HttpClient& http) : config_(config), http_(http) {}

    // Sends one request and waits for its reply, which post() finds among the events or reply_in()
    // finds in the finished body. The order of the checks below decides which failure is reported.
    Result<Json> exchange(const Json& request, Milliseconds limit, std::stop_token stop) override {
        // The loss stays visible after the failed exchange, so that the caller can ask
        // has_lost_session(). The next exchange, normally the new handshake, then goes out without
        // the old id.
        if (std::exchange(has_lost_session_, false)) session_id_.reset();
        const Alarm alarm(limit);
        const AnyStop stop_or_alarm(stop, alarm.token());
        Answer answer;
        const auto response = post(request, limit, answer, stop_or_alarm.token());
        // Comes first because on_event breaks off the stream once it has the reply, so `response`
        // no longer matters.
        if (answer.reply) return std::move(*answer.reply);
        // Asked before the failure is looked at, since failure_of() takes a stop for the alarm's
        // and would report the user's as a time-out.
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (!response) return failure_of(response.error(), answer);
        if (!response->succeeded()) return refusal(response->status, answer.body);
        // on_piece gave up at this size, so the body is incomplete and must not be parsed as if it
        // were whole.
        if (answer.bytes > longest_mcp_message)
            return fail("HTTP read error: the answer is larger than 64 MiB");
        if (auto reply = reply_in(answer.body, request)) return std::move(*reply);
        return fail("the server sent no reply for this request");
    }

    // Nobody waits for an answer to a notification: a failure is dropped, and a response matters
    // just for the session id it may carry. on_event calls this too, while the stream of an
    // exchange is still open.
    void notify(const Json& notification, std::stop_token stop) override {
        if (const auto response = http_.send(request_for(notification, 10s), std::move(stop)))
            note_session(*response);
    }

    bool is_alive() const override { return !is_unreachable_ && !has_lost_session_; }
    bool has_lost_session() const override { return has_lost_session_; }

private:
    // Filled by the callbacks in post() and read by exchange() afterwards. `bytes` counts both
    // kinds of answer, while `body` stays empty for an event stream.
    struct Answer {
        bool has_begun = false, is_event_stream = false;
        std::size_t bytes = 0;
        std::string body;          // of any other
        std::optional<Json> reply; // among the events
    };

    HttpRequest request_for(const Json& message, Milliseconds limit) const {
        HttpRequest request{.method = "POST",
                            .url = std::string(trim(*config_.url)),
                            .headers = {{"Content-Type", "application/json"},
                                        {"Accept", "application/json, text/event-stream"}},
                            .body = write_json(message),
                            .total_limit = limit};
        for (const auto& [name, value] : config_.headers)
            request.headers.push_back({name, value});
        // Once a response has named a session, the requests after it carry its id, until
        // exchange() drops it.
        if (session_id_) request.headers.push_back({"Mcp-Session-Id", *session_id_});
        return request;
    }

    // Events are read as they come: a server may wait for our answer to one, and need not end its stream.
    Result<HttpResponse> post(const Json& request, Milliseconds limit, Answer& answer,
                              const std::stop_token& stop) {
        EventStream events;
        const auto on_head = [&](const HttpResponse& head) {
            note_session(head);
            // The head arrives before the pieces and settles how they are read. An error status is
            // kept as a plain body even if it is called an event stream, so that refusal() can
            // quote it.
            answer.has_begun = true;
            answer.is_event_stream =
                head.succeeded() && head.header("content-type").value_or("").contains("text/event-stream");
            return true;
        };
        const auto on_event = [&](std::string_view data) {
            Json message = parse_json(data).value_or(Json());
            if (is_mcp_reply_to(message, request))
                answer.reply = std::move(message);
            else if (const auto ours = answer_to_mcp_server(message))
                notify(*ours, stop);
            // False ends the stream as soon as the reply is there; a server that keeps it open
            // would otherwise hold us until the limit.
            return !answer.reply;
        };
        const auto on_piece = [&](std::string_view piece) {
            // Counted before it is kept, so `body` stays within the limit. Events count towards
            // the same sum, which also bounds a stream that never ends.
            answer.bytes += piece.size();
            if (answer.bytes > longest_mcp_message) return false;
            if (answer.is_event_stream) return events.take(piece, on_event);
            answer.body += piece;
            return true;
        };
        auto response = http_.stream(request_for(request, limit), on_head, on_piece, stop);
        if (response && answer.is_event_stream) events.take("\n", on_event); // the last line may have no end
        return response;
    }

    void note_session(const HttpResponse& response) {
        // A response without the header leaves the known id as it is.
        if (const auto id = response.header("mcp-session-id")) session_id_ = *id;
    }

    std::unexpected<Failure> failure_of(const Failure& failure, const Answer& answer) {
        // exchange() has dealt with the caller's own stop, so one that arrives here is the
        // alarm's. A time-out leaves is_unreachable_ alone: a slow server still counts as alive.
        if (failure.kind == FailureKind::stopped || failure.kind == FailureKind::timed_out)
            return fail("timed out", FailureKind::timed_out);
        is_unreachable_ = failure.kind == FailureKind::unreachable;
        // Reads "HTTP read error: ..." once a head had arrived, and "HTTP error: ..." before that.
        return fail(fmt::format("HTTP {}error: {}", answer.has_begun ? "read " : "", failure.sentence),
                    failure.kind);
    }

    std::unexpected<Failure> refusal(int status, const std::string& body) {
        // The standard says 404 for a session that a restarted server doesn't know; many say 400.
        has_lost_session_ = session_id_ && (status == 400 || status == 404);
        const bool is_about_keys = status == 401 || status == 403;
        // The order matters. The first cut may split a character, so the text is made valid after
        // it; secrets go before the cut to 300, which could leave half of one that no longer
        // matches.
        const std::string said = without_secrets(to_valid_utf8(first_bytes(body, 64 * 1024)), config_);
        return fail(fmt::format(
            "HTTP {}{}: {}", status,
            is_about_keys ? " - check the server's API key / Authorization header in \"headers\"" : "",
            truncate_ellipsis_n(trim(said), 300)));
    }

    const McpServerConfig config_;
    HttpClient& http_;
    std::optional<std::string> session_id_;
    bool is_unreachable_ = false, has_lost_session_ = false;
};

} // namespace

Result<std::unique_ptr<McpTransport>> reach_mcp_address(const McpServerConfig& config, HttpClient& http) {
    const std::string_view url = trim(*config.url);
    if (!url.starts_with("http://") && !url.starts_with("https://"))
        return fail(fmt::format("\"url\" must start with http:// or https:// (got {})", url));
    return std::make_unique<HttpTransport>(config, http);
}

} // namespace zizo
