/*
 * Plays the realtime model over a real web socket. The backend's answer to the token request leads
 * the program to the server here, which checks the token and queues each connection;
 * next_connection() hands them to the test in the order of their coming, as a LiveLine. With this
 * the test reads what the program sends and says what the model would. Usually accept_setup()
 * comes first on a new line, as the other ways of reading skip the setup.
 */
#pragma once

#include "base/json.h"
#include "net/web_socket.h"
#include "support/eventually.h"
#include "support/scripted_backend.h"

#include <deque>

namespace zizo {

// One connection of a live session, as the realtime model has it. What does not come in time throws.
class LiveLine {
public:
    explicit LiveLine(WebSocket socket) : socket_(std::move(socket)) {}

    Json next() {
        const auto message = socket_.receive(60s);
        // No message within the time and an empty one both end here, so a test fails with this
        // text instead of waiting forever.
        if (!message || !*message) throw std::runtime_error("The program says no more.");
        return parse_json((*message)->data).value();
    }
    // The value at that JSON pointer in the next message that has one.
    Json next(const std::string& pointer) {
        // Messages without the value are read and dropped, so a test has to ask for things in the
        // order in which they come. Each message has its own 60 seconds, not the search as a
        // whole.
        for (const Json::json_pointer wanted(pointer);;)
            if (const Json message = next(); message.contains(wanted)) return message[wanted];
    }
    std::string next_text() { return next("/clientContent/turns/0/parts/0/text"); }
    Json next_results() {
        Json results = Json::array();
        // One message can hold the results of several tools; they keep their order, but the ids
        // and names are left out.
        for (const Json& item : next("/toolResponse/functionResponses"))
            results.push_back(item["response"]);
        return results;
    }

    Json accept_setup() {
        const Json setup = next("/setup");
        send({{"setupComplete", Json::object()}});
        return setup;
    }
    void send(const Json& message) { socket_.send(write_json(message), true).value(); }
    // Text and end of turn go in one message, so each call is a whole turn of the model.
    void says(std::string_view text) {
        send({{"serverContent", {{"outputTranscription", {{"text", text}}}, {"turnComplete", true}}}});
    }
    void calls(std::vector<std::pair<std::string, Json>> tools) {
        Json calls = Json::array();
        // The id is the number of calls gathered so far: two tools get "0" and "1", and the next
        // message starts at "0" again.
        for (const auto& [name, args] : tools)
            calls.push_back({{"id", std::to_string(calls.size())}, {"name", name}, {"args", args}});
        send({{"toolCall", {{"functionCalls", calls}}}});
    }
    void call(std::string name, Json args) { calls({std::pair(std::move(name), std::move(args))}); }
    void gives_handle(std::string_view handle) {
        send({{"sessionResumptionUpdate", {{"newHandle", handle}}}});
    }
    void close() { socket_.close(); }

private:
    WebSocket socket_;
};

// A realtime model whose every word the test says itself. The backend hands out its address.
class ScriptedLiveServer {
public:
    explicit ScriptedLiveServer(ScriptedBackend& backend) {
        // The server is a member and already listens when this body runs, so its port can go into
        // the address.
        backend.on("POST /api/agent/live-token",
                   write_json({{"token", "live/token"},
                               {"wsUrl", "ws://localhost:" + std::to_string(server_.port()) + "/live"},
                               {"model", "realtime"},
                               {"system", "Be brief."}}));
    }

    LiveLine next_connection() {
        // Takes the lock anew for each look. Held throughout the wait, it would keep the server
        // from adding the connection that is waited for.
        const auto has_one = [this] {
            const std::lock_guard held(lock_);
            return !connections_.empty();
        };
        if (!eventually(has_one)) throw std::runtime_error("The program does not connect.");
        const std::lock_guard held(lock_);
        LiveLine line(std::move(connections_.front()));
        connections_.pop_front();
        return line;
    }

private:
    std::mutex lock_;
    std::deque<WebSocket> connections_;
    // Declared after the lock and the queue, because its handlers use both: they exist before it
    // starts and are destroyed after it.
    WebSocketServer server_ =
        WebSocketServer::listen(
            std::array<std::uint16_t, 1>{0},
            [](const ServedRequest& request) -> std::optional<ServedResponse> {
                // Only this target is let in. The slash of "live/token" must arrive as %2F, so a
                // program that does not encode the token gets a 401.
                if (request.target == "/live?access_token=live%2Ftoken") return std::nullopt;
                return ServedResponse{.status = 401};
            },
            [this](WebSocket socket, const ServedRequest&, std::stop_token stop) {
                {
                    const std::lock_guard held(lock_);
                    connections_.push_back(std::move(socket));
                }
                system_clock().sleep(1h, stop); // the connection would end with this call
            })
            .value();
};

} // namespace zizo
