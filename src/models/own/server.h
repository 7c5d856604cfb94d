#pragma once

#include "models/completion.h"
#include "models/own/config.h"

#include <functional>
#include <span>

// What we ask of the model's server: Ollama behind the proxy of kernel_script.proxy.py, at `last_url`.
namespace zizo {

struct ProbedModel {
    std::uint64_t latency_ms = 0;
    std::string name;
};
// Whether it answers and has the model loaded. A failure is a few words in lower case.
Result<ProbedModel> my_ai_probe(HttpClient& http, const ResearchConfig& config, std::stop_token stop);

// Gives a line for the log that tells what came of it.
std::string ask_server_to_end(HttpClient& http, const ResearchConfig& config, std::stop_token stop);

struct ChatMsg {
    std::string role, content;

    FIELDS(ChatMsg, role, content)
};
// The newest of what the user and the model have said, as far as a small model can hold it.
std::vector<Json> research_chat_messages(std::span<const ChatMsg> conversation, std::string_view system);

struct MyAiRequest {
    std::vector<Json> messages;
    bool thinking = false;
    std::optional<std::uint32_t> max_tokens{}; // none: as the user has set it
    std::optional<Json> tools{};
    std::function<void(CompletionPiece, std::string_view)> on_piece = [](CompletionPiece, std::string_view) {
    };
};
struct MyAiChatResult : Completion {
    double seconds = 0;
};
// A model that cannot call tools, or that gives up in the middle, fails as `refused`.
Result<MyAiChatResult> my_ai_chat_stream(HttpClient& http, const ResearchConfig& config, MyAiRequest request,
                                         std::stop_token stop);
bool has_server_gone(const Failure& failure); // of the chat: the tunnel has nobody behind it any more

} // namespace zizo
