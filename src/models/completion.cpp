#include "models/completion.h"

#include "backend/failure_texts.h"
#include "base/text.h"
#include "net/event_stream.h"

#include <map>

namespace zizo {

namespace {

class Answer {
public:
    using OnPiece = std::function<void(CompletionPiece, std::string_view)>;
    explicit Answer(const OnPiece& on_piece) : on_piece_(on_piece) {}

    // False after the last one.
    bool take_event(std::string_view data) {
        if (data == "[DONE]") return false;
        const auto event = parse_json(data);
        if (event) read(*event, "delta");
        return !failure_;
    }
    void take_whole(const Json& reply) { read(reply, "message"); }

    Result<Completion> finished() && {
        if (failure_) return fail(*failure_);
        for (auto& [index, call] : calls_)
            if (!call.name.empty()) completion_.calls.push_back(std::move(call));
        return std::move(completion_);
    }

private:
    void read(const Json& reply, std::string_view part) {
        if (const Json* error = member(reply, "error"); error && !error->is_null()) {
            failure_ = text_member(*error, "message").value_or(write_json(*error));
            return;
        }
        if (auto model = text_member(reply, "model")) completion_.model = std::move(*model);
        if (const Json* usage = member(reply, "usage"))
            if (const auto tokens = integer_member(*usage, "completion_tokens"))
                completion_.completion_tokens = tokens;
        const Json& choices = list_member(reply, "choices");
        const Json* message = choices.empty() ? nullptr : member(choices[0], part);
        if (message) read_message(*message);
    }

    void read_message(const Json& message) {
        std::string reasoning = text_member(message, "reasoning").value_or("");
        if (reasoning.empty()) reasoning = text_member(message, "reasoning_content").value_or("");
        if (!reasoning.empty()) {
            completion_.reasoning_characters += count_characters(reasoning);
            on_piece_(CompletionPiece::reasoning, reasoning);
        }
        if (const auto text = text_member(message, "content"); text && !text->empty()) {
            completion_.text += *text;
            on_piece_(CompletionPiece::text, *text);
        }
        std::int64_t place = 0;
        for (const Json& call : list_member(message, "tool_calls"))
            read_call(call, place++);
    }

    // A call comes in pieces too: those of one index belong together.
    void read_call(const Json& piece, std::int64_t place) {
        const Json* function = member(piece, "function");
        if (!function) return;
        CompletedCall& call = calls_[integer_member(piece, "index").value_or(place)];
        if (call.name.empty()) call.name = text_member(*function, "name").value_or("");
        const Json* arguments = member(*function, "arguments");
        if (arguments && !arguments->is_null())
            call.arguments += arguments->is_string() ? arguments->get<std::string>() : write_json(*arguments);
    }

    const OnPiece& on_piece_;
    Completion completion_;
    std::map<std::int64_t, CompletedCall> calls_;
    std::optional<std::string> failure_;
};

HttpRequest to_http(const CompletionServer& server, Json request, Milliseconds limit) {
    request["stream"] = true;
    HttpRequest message;
    message.method = "POST";
    message.url = server.url.substr(0, server.url.find_last_not_of('/') + 1) + "/chat/completions";
    message.headers = {{"Content-Type", "application/json"}};
    if (!server.key.empty()) message.headers.push_back({"Authorization", "Bearer " + server.key});
    message.body = write_json(request);
    message.total_limit = limit;
    return message;
}

} // namespace

Result<Completion> complete_chat(HttpClient& http, const CompletionServer& server, Json request,
                                 const std::function<void(CompletionPiece, std::string_view)>& on_piece,
                                 std::stop_token stop, Milliseconds limit) {
    Answer answer(on_piece);
    EventStream events;
    std::string whole;
    bool streams = false;
    const auto read_head = [&](const HttpResponse& head) {
        streams = head.succeeded() && head.header("content-type").value_or("").contains("event-stream");
        return true;
    };
    const auto read_piece = [&](std::string_view bytes) {
        if (streams)
            return events.take(bytes, [&](std::string_view data) { return answer.take_event(data); });
        whole += bytes;
        return true;
    };
    const HttpResponse response =
        TRY(http.stream(to_http(server, std::move(request), limit), read_head, read_piece, stop));
    if (!response.succeeded()) return refusal(response, to_valid_utf8(whole));
    if (!streams) answer.take_whole(TRY(parse_json(whole)));
    return std::move(answer).finished();
}

} // namespace zizo
