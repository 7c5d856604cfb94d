#pragma once

#include "base/json.h"
#include "models/completion.h"

#include <atomic>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

// What answers the user: a model on a chat-completions server, or without one a few rules (rules.h).
class Answers {
public:
    struct Model {
        CompletionServer server;
        std::string name; // empty: the server has only one
    };
    Answers(HttpClient& http, std::optional<Model> model);

    // The conversation holds a role, a content and perhaps a picture (a data URL) for each message, the last
    // one to be answered. `known` is what the model should know of the user and the web. With `time_is_up`,
    // what the model has written until then is the answer.
    Result<std::string> chat(const Json& conversation, std::string_view known, std::stop_token time_is_up,
                             std::stop_token stop);

    // One model turn of the agent: an object with its `parts`, `promptVersion` and `modelUsed`, and `cutOff`
    // when more was to come.
    Result<Json> agent_step(const Json& request, std::string_view known, std::stop_token stop);
    // A turn without tools, handed on as it comes.
    Result<std::string> agent_answer(const Json& request,
                                     const std::function<void(std::string_view)>& on_piece,
                                     std::stop_token stop);

private:
    using OnPiece = std::function<void(std::string_view)>;
    using Messages = std::function<std::vector<Json>(Sight)>; // for a model with or without it

    Result<Json> listen(const Json& request, std::stop_token stop);
    // Shows the model the pictures, unless it refuses them.
    Result<Completion> ask(const Messages& messages, const Json& tools, const OnPiece& on_piece,
                           std::stop_token stop);
    Result<Completion> ask_once(std::vector<Json> messages, const Json& tools, Sight sight,
                                const OnPiece& on_piece, std::stop_token stop);

    HttpClient& http_;
    const std::optional<Model> model_;
    MarkedEnds ends_;
    enum class Sees { perhaps, yes, no };
    std::atomic<Sees> sees_ = Sees::perhaps;
    std::atomic<bool> is_strict_ = false; // about whose messages may follow each other
};

} // namespace zizo
