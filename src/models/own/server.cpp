// Ollama's list of models and its chat-completions endpoint.
#include "models/own/server.h"

#include "base/text.h"
#include "models/own/requests.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>

namespace zizo {

namespace {

constexpr std::string_view model_name = "research"; // the kernel script calls it so

Json body_of(MyAiRequest& request, const ResearchConfig& config) {
    Json body = {{"model", model_name},
                 {"stream_options", {{"include_usage", true}}},
                 {"temperature", config.temperature},
                 {"top_p", config.top_p}};
    body["messages"] = std::move(request.messages);
    if (request.tools && !request.tools->empty()) body["tools"] = std::move(*request.tools);
    if (!request.thinking) body["reasoning_effort"] = "none";
    if (const auto most = request.max_tokens.value_or(config.max_answer_tokens)) body["max_tokens"] = most;
    return body;
}

std::string refusal_text(const Failure& failure) {
    if (has_server_gone(failure))
        return "Your model server is not running any more (its Kaggle session ended). It will start again "
               "when you use it.";
    if (failure.status == 401)
        return "Your model rejected the access key (the server was started with a different key). Press "
               "Start to restart it.";
    if (failure.status == 404)
        return "Your model server is up but the model is not loaded yet - give it a minute.";
    return fmt::format("Your model answered HTTP {}: {}", failure.status,
                       first_characters(failure.sentence, 160));
}

std::string failure_text(const Failure& failure) {
    switch (failure.kind) {
    case FailureKind::stopped:
        return "Stopped.";
    case FailureKind::http_status:
        return refusal_text(failure);
    case FailureKind::unreachable:
        return "Could not reach your model: " + failure.sentence;
    case FailureKind::timed_out:
        return "Your model stopped answering for 5 minutes.";
    case FailureKind::refused:
        return "Your model could not answer: " + failure.sentence;
    default:
        return "The connection to your model dropped: " + failure.sentence;
    }
}

} // namespace

Result<ProbedModel> my_ai_probe(HttpClient& http, const ResearchConfig& config, std::stop_token stop) {
    if (config.last_url.empty()) return fail("no server address yet");
    const auto start = std::chrono::steady_clock::now();
    const auto response = http.send(
        own_model_request("GET", config.last_url, "/api/tags", config.access_key, 8s), std::move(stop));
    if (!response) return fail("not reachable: " + response.error().sentence, response.error().kind);
    if (response->status == 401) return fail("the server rejected the access key");
    if (!response->succeeded()) return fail(fmt::format("not running (HTTP {})", response->status));

    const Json listed = TRY(parse_json(without_secrets(response->body, config)));
    for (const Json& model : list_member(listed, "models")) {
        const std::string name = text_member(model, "name").value_or("");
        if (name.starts_with(model_name))
            return ProbedModel{std::uint64_t((std::chrono::steady_clock::now() - start) / 1ms), name};
    }
    return fail("the server is up but the model is not loaded yet");
}

std::string ask_server_to_end(HttpClient& http, const ResearchConfig& config, std::stop_token stop) {
    const auto response = http.send(
        own_model_request("POST", config.last_url, "/__shutdown", config.access_key, 10s), std::move(stop));
    if (!response) return "The server was already unreachable.";
    if (response->succeeded()) return "Stop requested - the Kaggle session ends within a minute.";
    return fmt::format("This server has no remote stop; it sleeps by itself after {} idle minutes.",
                       config.idle_minutes);
}

std::vector<Json> research_chat_messages(std::span<const ChatMsg> conversation, std::string_view system) {
    constexpr std::size_t most_bytes = 40'000;
    std::vector<Json> messages; // the newest first
    std::size_t size = system.size();
    for (const ChatMsg& message : conversation | std::views::reverse) {
        if (message.role != "user" && message.role != "assistant") continue;
        size += message.content.size();
        if (size > most_bytes && !messages.empty()) break;
        messages.push_back(to_json_value(message));
    }
    while (!messages.empty() && messages.back()["role"] == "assistant")
        messages.pop_back();
    if (!is_blank(system)) messages.push_back({{"role", "system"}, {"content", system}});
    std::ranges::reverse(messages);
    return messages;
}

Result<MyAiChatResult> my_ai_chat_stream(HttpClient& http, const ResearchConfig& config, MyAiRequest request,
                                         std::stop_token stop) {
    const CompletionServer server{
        .url = config.last_url.substr(0, config.last_url.find_last_not_of('/') + 1) + "/v1",
        .key = config.access_key,
        .user_agent = own_model_user_agent,
        .connect_limit = own_model_connect_limit};
    const auto start = std::chrono::steady_clock::now();
    auto answer = complete_chat(http, server, body_of(request, config), request.on_piece, std::move(stop));
    if (answer)
        return MyAiChatResult{
            std::move(*answer),
            std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count()};

    Failure& failure = answer.error();
    if (failure.status == 400 && request.tools && failure.sentence.contains("tools"))
        return fail(
            "Your model does not support tool calls with its current template, so it cannot drive the "
            "agent. Chat mode still works.",
            FailureKind::refused);
    failure.sentence = without_secrets(std::move(failure.sentence), config);
    failure.sentence = failure_text(failure);
    return std::unexpected(std::move(failure));
}

bool has_server_gone(const Failure& failure) {
    return failure.status == 502 || failure.status == 503 || failure.status == 504 || failure.status == 530;
}

} // namespace zizo
