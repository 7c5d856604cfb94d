#pragma once

#include "base/clock.h"
#include "base/json.h"
#include "models/chat_completions.h"
#include "net/http_client.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

struct CompletionServer {
    std::string url; // the last "/chat/completions" may be left out
    std::string key; // may be empty
    std::string_view user_agent{};
    Milliseconds connect_limit = 15s;
};

struct Completion {
    std::string text;
    std::vector<CompletedCall> calls;
    std::string model; // that answered, when the server tells
    std::size_t reasoning_characters = 0;
    std::optional<std::int64_t> completion_tokens{};
    enum class End {
        whole,
        at_the_limit, // of what the server lets a model write
        untold,       // the stream ended without a word: a server that is just so, or one that died
    } end = End::untold;
    bool is_cut_off = false; // as far as MarkedEnds can tell
};

// Tells a server that never marks the end of its streams from one whose stream has broken off. From any
// thread.
class MarkedEnds {
public:
    bool is_cut_off(const std::string& server, const Completion& answer);

private:
    std::mutex lock_;
    std::set<std::string> servers_; // that have marked one
};

// The agent's turn that it is: its `parts`, and `cutOff` when more was to come.
Json agent_turn(const Completion& answer);

// For people, who may have the rest.
std::string with_remark(std::string answer, std::string_view remark);
inline constexpr std::string_view cut_off_remark = "The answer was cut off here. Write “go on” for the rest.";

enum class CompletionPiece { reasoning, text };

// Asks a chat-completions server and hands on its answer as it comes. `request` holds the messages and
// whatever else the caller wants; a server that cannot stream answers at once. The limit is for each piece. A
// refusal's sentence is the server's own words, whatever they look like.
Result<Completion> complete_chat(HttpClient& http, const CompletionServer& server, Json request,
                                 const std::function<void(CompletionPiece, std::string_view)>& on_piece,
                                 std::stop_token stop, Milliseconds limit = 300s);

} // namespace zizo
