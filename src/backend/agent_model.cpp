#include "backend/agent_model.h"

#include "backend/chat.h"
#include "backend/failure_texts.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "base/text.h"
#include "net/event_stream.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr std::string_view signed_out = "Not signed in - open the Zuze Vuvurar window and try again.";
constexpr std::string_view expired = "Session expired - please try again.";

std::string failed_step(int status, std::string_view body, std::string_view wait = "") {
    return fmt::format("Agent step failed ({}){}: {}", status, wait, backend_error_text(status, body));
}

// An answer as it comes: each event is a piece, a failure or the end.
class AnswerStream {
public:
    explicit AnswerStream(const std::function<void(std::string_view)>& on_piece) : on_piece_(on_piece) {}

    // False when nothing more is wanted.
    bool take(std::string_view bytes) {
        return events_.take(bytes, [this](std::string_view data) { return read(data); });
    }

    Result<std::string> answer() const {
        if (failure_) return std::unexpected(*failure_);
        if (!finished_ && answer_.empty()) return fail("The AI stream ended without an answer - try again.");
        return answer_;
    }

private:
    bool read(std::string_view data) {
        const auto event = parse_json(data);
        if (!event) return true;
        if (const auto piece = text_member(*event, "delta")) {
            answer_ += *piece;
            on_piece_(*piece);
        } else if (text_member(*event, "error")) {
            const auto given = integer_member(*event, "status");
            const int status = given && *given >= 0 && *given <= UINT16_MAX ? static_cast<int>(*given) : 500;
            failure_ = Failure{failed_step(status, data), FailureKind::http_status, status, std::nullopt};
            finished_ = true;
        } else if (bool_member(*event, "done") == true) {
            answer_ = text_member(*event, "text").value_or(answer_);
            finished_ = true;
        }
        return !finished_;
    }

    const std::function<void(std::string_view)>& on_piece_;
    EventStream events_;
    std::string answer_;
    std::optional<Failure> failure_;
    bool finished_ = false;
};

std::string body_of(const AgentStepRequest& request) {
    Json others = {{"system", request.system}, {"model", chat_model_name()}};
    if (request.profile) others["profile"] = *request.profile;
    if (request.prompt_context) others["promptContext"] = *request.prompt_context;
    if (request.thinking_budget) others["thinkingBudget"] = *request.thinking_budget;
    std::vector<std::string_view> pieces = request.contents;
    pieces.insert(pieces.begin(), R"({"contents":)");
    const std::string middle = write_json(others);
    pieces.insert(pieces.end(), {",", std::string_view(middle).substr(1, middle.size() - 2), R"(,"tools":)",
                                 request.tools, "}"});

    std::size_t size = 0;
    for (const std::string_view piece : pieces)
        size += piece.size();
    std::string body;
    body.reserve(size);
    for (const std::string_view piece : pieces)
        body += piece;
    return body;
}

} // namespace

Result<Json> backend_agent_step(const UserSession& user, const AgentStepRequest& request,
                                std::stop_token stop) {
    const std::string body = body_of(request);
    const BackendRequest message{.path = "/api/agent/step",
                                 .written_body = body,
                                 .limit = request.limit,
                                 .signed_out = signed_out,
                                 .expired = expired};

    auto response = user.send(message, stop);
    if (!response && response.error().kind == FailureKind::unreachable) {
        system_clock().sleep(800ms, stop);
        response = user.send(message, stop);
    }
    if (!response) return std::unexpected(response.error());
    if (!response->succeeded()) {
        const auto seconds = seconds_asked_for(*response);
        const std::string wait = seconds ? fmt::format(" [retry-after={}]", *seconds) : "";
        return refusal(*response, failed_step(response->status, response->body, wait));
    }
    return read_reply(*response, "Failed to parse agent step response: ");
}

Result<std::optional<std::string>> backend_agent_stream(const UserSession& user, const std::string& system,
                                                        const Json& contents,
                                                        std::optional<std::uint32_t> thinking_budget,
                                                        const std::function<void(std::string_view)>& on_piece,
                                                        std::stop_token stop) {
    Json body = {{"system", system}, {"contents", contents}, {"model", chat_model_name()}};
    if (thinking_budget) body["thinkingBudget"] = *thinking_budget;
    AnswerStream answer(on_piece);
    const HttpResponse response = TRY(user.stream(
        {.path = "/api/agent/stream",
         .body = std::move(body),
         .headers = {{"Accept", "text/event-stream"}},
         .signed_out = signed_out,
         .expired = expired},
        [&](std::string_view piece) { return answer.take(piece); }, stop));
    if (response.status == 404) return std::nullopt;
    if (!response.succeeded()) return refusal(response, failed_step(response.status, response.body));
    return TRY(answer.answer());
}

std::optional<std::string> backend_memory_context(const UserSession& user, std::string_view text,
                                                  std::stop_token stop) {
    const auto response =
        user.send({.method = "GET",
                   .path = "/api/memory/context?q=" + form_encode(first_characters(text, 600)),
                   .limit = 1800ms},
                  stop);
    if (!response || !response->succeeded()) return std::nullopt;
    const auto reply = parse_json(response->body);
    const auto context = reply ? text_member(*reply, "context") : std::nullopt;
    if (!context || is_blank(*context)) return std::nullopt;
    return std::string(trim(*context));
}

Result<std::optional<LiveToken>> backend_live_token(const UserSession& user, const Json& prompt_context,
                                                    std::stop_token stop) {
    const HttpResponse response = TRY(user.send(
        {.path = "/api/agent/live-token", .body = Json{{"promptContext", prompt_context}}, .limit = 15s},
        stop));
    if (response.status == 404 || response.status == 503) return std::nullopt;
    TRY(check_success(response, "Live session token failed", Reason::told));
    const Json reply = TRY(read_reply(response, "Failed to parse live token: "));
    LiveToken token{text_member(reply, "token").value_or(""), text_member(reply, "wsUrl").value_or(""),
                    text_member(reply, "model"), text_member(reply, "system")};
    if (token.token.empty() || token.ws_url.empty()) return std::nullopt;
    return token;
}

} // namespace zizo
