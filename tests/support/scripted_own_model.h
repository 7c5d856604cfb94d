/*
 * Sets up the user's own model with its settings, events and workers around one scripted server,
 * so a test can chat with it without a real model. The free functions build streamed answers from
 * delta events, answers() makes the server give one to each chat, and chats() returns what the
 * program sent there. A test that runs into long pauses can pass an ImpatientClock.
 */
#pragma once

#include "base/text.h"
#include "models/own/direct_chats.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"

namespace zizo {

// Real time, with a hundredth of every pause.
class ImpatientClock final : public Clock {
public:
    // The time itself is not sped up: a pause of 5 seconds takes 50 milliseconds, and the clock
    // moves on by just these.
    std::chrono::system_clock::time_point now() const override { return system_clock().now(); }
    std::chrono::steady_clock::time_point steady_now() const override { return system_clock().steady_now(); }
    bool sleep(Milliseconds duration, std::stop_token stop = {}) override {
        return system_clock().sleep(duration / 100, std::move(stop));
    }
};

// An answer of a chat-completions server, in these pieces.
inline ServedResponse event_stream(std::vector<std::string> pieces) {
    // The pieces are copied into the stream, which runs after this function has returned. Nothing
    // is added to them, so the closing "[DONE]" has to be among them.
    return {.content_type = "text/event-stream", .stream = [pieces](const auto& send, std::stop_token) {
                for (const std::string& piece : pieces)
                    send(piece);
            }};
}
inline std::string delta_event(const Json& delta) {
    // The empty line ends the event. A delta of {"content":"Hi"} becomes data:
    // {"choices":[{"delta":{"content":"Hi"}}]}.
    return "data: " + write_json({{"choices", Json::array({{{"delta", delta}}})}}) + "\n\n";
}
inline ServedResponse model_says(std::string_view text) {
    return event_stream({delta_event({{"content", text}}), "data: [DONE]\n\n"});
}

// The user's own model, set up and running. One server answers as the test wants: for the model, for Kaggle
// below /kaggle and for the relay.
struct ScriptedOwnModel {
    // Only a reference to the clock is kept, so it must live longer than this object.
    explicit ScriptedOwnModel(Clock& clock = system_clock()) : clock(clock) {
        server.on("GET /api/tags", R"({"models":[{"name":"other"},{"name":"research:latest"}]})");
        set([&](ResearchConfig& config) {
            config = {.kaggle_username = "ana",
                      .kaggle_token = "kaggle-token-1234",
                      .chat_model = "my_ai",
                      .access_key = "access-key-5678",
                      .last_url = server.url() + "//"};
        });
    }
    // The model, the settings and the addresses are destroyed before the workers, being declared
    // after them, so the work has to be over before that begins.
    ~ScriptedOwnModel() { workers.finish(20s); }

    void set(const std::function<void(ResearchConfig&)>& edit) {
        // The comma runs the edit and then gives the success that change() expects.
        settings.change([&](ResearchConfig& config) { return edit(config), Result<>(); }).value();
    }
    void answers(ServedResponse response) {
        server.on("POST /v1/chat/completions", [response](const ServedRequest&) { return response; });
    }
    std::vector<Json> bodies_sent_to(std::string_view path) const {
        std::vector<Json> bodies;
        // A body that is not JSON is kept as null, so the list has one entry for each request to
        // that path.
        for (const ServedRequest& request : server.requests())
            if (request.path == path) bodies.push_back(parse_json(request.body).value_or(Json()));
        return bodies;
    }
    std::vector<Json> chats() const { return bodies_sent_to("/v1/chat/completions"); }

    Clock& clock;
    ScriptedBackend server;
    RecordedEvents events;
    Workers workers;
    // The members from here on take references to those above, so their order has to stay.
    ResearchSettings settings{server.secrets, server.folder()};
    OwnModelAddresses addresses{.kaggle = server.url() + "/kaggle", .relay = server.url()};
    OwnModel model{server.http, settings, events, workers, addresses, clock};
    DirectChats direct{model, events};
};

} // namespace zizo
