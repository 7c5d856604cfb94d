#include "models/completion.h"

#include "backend/failure_texts.h"
#include "base/text.h"
#include "net/event_stream.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <map>

namespace zizo {

namespace {

// A text, or from some servers a list of parts.
std::string content_of(const Json& message) {
    std::string text = text_member(message, "content").value_or("");
    for (const Json& part : list_member(message, "content"))
        text += text_member(part, "text").value_or("");
    return text;
}

// Calls come in pieces too: those of one index belong together.
class CallPieces {
public:
    void take(const Json& piece, std::int64_t place) {
        const Json* function = member(piece, "function");
        if (!function) return;
        const std::string id = text_member(piece, "id").value_or("");
        const std::string name = text_member(*function, "name").value_or("");
        const std::string arguments = arguments_of(*function);

        std::vector<Call>& calls = by_index_[integer_member(piece, "index").value_or(place)];
        // Some servers give all calls of an answer the same index, or none.
        const bool has_new_id = !calls.empty() && !id.empty() && id != calls.back().id;
        const bool begins =
            calls.empty() || (has_new_id && !name.empty() && name != calls.back().name) ||
            (!name.empty() && parse_json(calls.back().arguments) && (!is_blank(arguments) || has_new_id));
        if (begins) calls.push_back({{}, id});
        if (calls.back().name.empty()) calls.back().name = name;
        calls.back().arguments += arguments;
    }

    // Some servers send each call once more at the end.
    std::vector<CompletedCall> named() && {
        std::vector<CompletedCall> all;
        std::set<std::array<std::string, 3>> seen;
        for (auto& [index, calls] : by_index_) {
            for (Call& call : calls) {
                const bool is_repeated =
                    !is_blank(call.id) && !seen.insert({call.id, call.name, call.arguments}).second;
                if (!call.name.empty() && !is_repeated) all.push_back(std::move(call));
            }
        }
        return all;
    }

private:
    static std::string arguments_of(const Json& function) {
        const Json* arguments = member(function, "arguments");
        if (!arguments || arguments->is_null()) return "";
        return arguments->is_string() ? arguments->get<std::string>() : write_json(*arguments);
    }

    struct Call : CompletedCall {
        std::string id;
    };
    std::map<std::int64_t, std::vector<Call>> by_index_;
};

class Answer {
public:
    using OnPiece = std::function<void(CompletionPiece, std::string_view)>;
    explicit Answer(const OnPiece& on_piece) : on_piece_(on_piece) {}

    bool has_ended() const { return completion_.end != Completion::End::untold; }

    // False when nothing more is wanted.
    bool take_streamed(std::string_view bytes) {
        return events_.take(bytes, [this](std::string_view data) { return take_event(data); });
    }

    Result<> take_whole(std::string_view body) {
        const auto reply = parse_json(body);
        if (reply) {
            read(*reply, "message");
            ends(Completion::End::whole);
        } else if (body.starts_with("data:") || body.contains("\ndata:")) { // a stream that is not called one
            take_streamed(body);
        } else {
            return fail("it is no answer in the chat-completions format.", FailureKind::refused);
        }
        return {};
    }

    Result<Completion> finished() && {
        take_streamed("\n"); // a last line may lack its end
        if (failure_) return fail(*failure_, FailureKind::refused);
        completion_.calls = std::move(calls_).named();
        return std::move(completion_);
    }

private:
    bool take_event(std::string_view data) {
        if (data == "[DONE]") {
            ends(Completion::End::whole);
            return false;
        }
        if (const auto event = parse_json(data)) read(*event, "delta");
        return !failure_;
    }

    void ends(Completion::End end) {
        if (completion_.end == Completion::End::untold) completion_.end = end;
    }

    void read(const Json& reply, std::string_view part) {
        if (const Json* error = member(reply, "error"); error && !error->is_null()) {
            failure_ = error->is_string() ? error->get<std::string>()
                                          : text_member(*error, "message").value_or(write_json(*error));
            return;
        }
        if (auto model = text_member(reply, "model")) completion_.model = std::move(*model);
        if (const Json* usage = member(reply, "usage"))
            if (const auto tokens = integer_member(*usage, "completion_tokens"))
                completion_.completion_tokens = tokens;
        const Json& choices = list_member(reply, "choices");
        if (choices.empty()) return;
        if (const Json* message = member(choices[0], part)) read_message(*message);
        if (const std::string reason = text_member(choices[0], "finish_reason").value_or(""); !reason.empty())
            ends(reason == "length" ? Completion::End::at_the_limit : Completion::End::whole);
    }

    void read_message(const Json& message) {
        std::string reasoning = text_member(message, "reasoning").value_or("");
        if (reasoning.empty()) reasoning = text_member(message, "reasoning_content").value_or("");
        if (!reasoning.empty()) {
            completion_.reasoning_characters += count_characters(reasoning);
            on_piece_(CompletionPiece::reasoning, reasoning);
        }
        if (const std::string text = content_of(message); !text.empty()) {
            completion_.text += text;
            on_piece_(CompletionPiece::text, text);
        }
        std::int64_t place = 0;
        for (const Json& call : list_member(message, "tool_calls"))
            calls_.take(call, place++);
    }

    const OnPiece& on_piece_;
    EventStream events_;
    Completion completion_;
    CallPieces calls_;
    std::optional<std::string> failure_;
};

HttpRequest to_http(const CompletionServer& server, Json request, Milliseconds limit) {
    constexpr std::string_view endpoint = "/chat/completions";
    request["stream"] = true;
    HttpRequest message;
    message.method = "POST";
    message.url = server.url.substr(0, server.url.find_last_not_of('/') + 1);
    if (!message.url.ends_with(endpoint)) message.url += endpoint;
    message.headers = {{"Content-Type", "application/json"}};
    if (!server.key.empty()) message.headers.push_back({"Authorization", "Bearer " + server.key});
    if (!server.user_agent.empty()) message.headers.push_back({"User-Agent", std::string(server.user_agent)});
    message.body = write_json(request);
    message.connect_limit = server.connect_limit;
    message.total_limit = limit;
    return message;
}

} // namespace

bool MarkedEnds::is_cut_off(const std::string& server, const Completion& answer) {
    const std::lock_guard held(lock_);
    if (answer.end == Completion::End::untold) return servers_.contains(server);
    servers_.insert(server);
    return answer.end == Completion::End::at_the_limit;
}

Json agent_turn(const Completion& answer) {
    Json turn = {{"parts", agent_parts(answer.text, answer.calls)}};
    if (!answer.is_cut_off) return turn;
    turn["cutOff"] = true;
    // The rest may begin a new line.
    if (Json& parts = turn["parts"]; !parts.empty() && parts[0].contains("text"))
        parts[0]["text"].get_ref<std::string&>() += answer.text.substr(trim_end(answer.text).size());
    return turn;
}

std::string with_remark(std::string answer, std::string_view remark) {
    const auto is_fence = [](std::string_view line) { return trim_start(line).starts_with("```"); };
    if (std::ranges::count_if(split_lines(answer), is_fence) % 2 == 1) answer += "\n```";
    return fmt::format("{}\n\n> {}", answer, remark);
}

Result<Completion> complete_chat(HttpClient& http, const CompletionServer& server, Json request,
                                 const std::function<void(CompletionPiece, std::string_view)>& on_piece,
                                 std::stop_token stop, Milliseconds limit) {
    constexpr Milliseconds time_for_the_count = 5s;
    Answer answer(on_piece);
    std::string whole;
    bool streams = false;
    const auto read_head = [&](const HttpResponse& head) {
        streams = head.succeeded() && head.header("content-type").value_or("").contains("event-stream");
        return true;
    };
    HttpRequest message = to_http(server, std::move(request), limit);
    const auto read_piece = [&](std::string_view bytes) {
        if (!streams) {
            whole += bytes;
            return true;
        }
        const bool goes_on = answer.take_streamed(bytes);
        // Only the count of its tokens may follow, and some servers then forget to hang up.
        if (answer.has_ended()) message.total_limit = std::min(limit, time_for_the_count);
        return goes_on;
    };
    const auto exchange = [&]() -> Result<HttpResponse> {
        auto response = http.stream(message, read_head, read_piece, stop);
        const bool is_whole =
            !response && response.error().kind == FailureKind::timed_out && answer.has_ended();
        return is_whole ? HttpResponse{.status = 200} : std::move(response);
    };
    const HttpResponse response = TRY(exchange());
    if (!response.succeeded()) return refusal(response, to_valid_utf8(whole));
    if (!streams) TRY(answer.take_whole(whole));
    return std::move(answer).finished();
}

} // namespace zizo
