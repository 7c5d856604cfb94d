/*
 * Runs WebSocket clients against a WebSocketServer, and against a RawServer where a test needs a
 * peer that falls silent. A request first passes through a hook, which lets it in with nullopt or
 * answers it with a response; an admitted connection then goes to a handler that is given the
 * socket. The tests tell apart three outcomes of receive: a message, an orderly end as an empty
 * optional, and an error with a kind. Servers listen on port 0, so an address can be built from
 * port() only after listen has returned.
 */
#include "net/connect.h"
#include "net/web_socket.h"
#include "raw_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fcntl.h>
#include <future>

using namespace zizo;

namespace {

// Port 0 lets the system pick a free port, so tests that run side by side don't collide.
constexpr std::uint16_t any_port[] = {0};

std::string url_of(const WebSocketServer& server) {
    return "ws://127.0.0.1:" + std::to_string(server.port()) + "/link?x=1";
}

std::optional<ServedResponse> let_in(const ServedRequest&) { return std::nullopt; }

// Returns on both outcomes without a message: !message is a failure, a requested stop among them,
// and !*message is an orderly close.
void echo(WebSocket socket, const ServedRequest&, std::stop_token stop) {
    for (;;) {
        const auto message = socket.receive(60s, stop);
        if (!message || !*message) return;
        (void)socket.send((*message)->data, (*message)->binary);
    }
}

TEST(WebSocket, CarriesTextAndBytesBothWays) {
    const auto server = WebSocketServer::listen(any_port, let_in, echo);
    auto socket = WebSocket::connect(url_of(*server), {});
    ASSERT_TRUE(socket) << socket.error().sentence;
    const std::string large(5'000'000, 'x');
    ASSERT_TRUE(socket->send("grüß dich"));
    // The length is given because a string made from the bare literal would end at its leading
    // zero byte and be empty.
    ASSERT_TRUE(socket->send(std::string("\0\xff", 2), true));
    ASSERT_TRUE(socket->send(large));
    // Three messages went out before the first is read, so the echoes must wait and come back in
    // order, each with its own binary flag.
    auto message = socket->receive(10s).value().value();
    EXPECT_EQ(message.data, "grüß dich");
    EXPECT_FALSE(message.binary);
    message = socket->receive(10s).value().value();
    EXPECT_EQ(message.data, std::string("\0\xff", 2));
    EXPECT_TRUE(message.binary);
    EXPECT_EQ(socket->receive(10s).value().value().data, large);
}

TEST(WebSocket, BreaksWhenNotEvenAPingIsAnswered) {
    const auto server = WebSocketServer::listen(any_port, let_in, echo);
    // A network that is lost right after the handshake.
    const RawServer relay([&](RawServer::Peer& client) {
        const auto url = parse_url(url_of(*server)).value();
        const Descriptor onward = connect_to(url, 20s, {}).value();
        // Setting the flags to 0 clears O_NONBLOCK, so that reads and writes on this connection
        // block. The flags belong to the open connection and so hold for the duplicate made next
        // as well.
        fcntl(onward.get(), F_SETFL, 0);
        RawServer::Peer behind(dup(onward.get()));
        // One head goes each way, the request and then the answer, which completes the handshake.
        // Nothing is forwarded afterwards, so pings stay unanswered while the connection remains
        // open.
        behind.write(client.read_head());
        client.write(behind.read_head());
        client.wait_until_gone();
    });
    auto socket =
        WebSocket::connect("ws://127.0.0.1:" + std::to_string(relay.port()), {.silence_limit = 200ms});
    ASSERT_TRUE(socket) << socket.error().sentence;
    // The silence limit of 200 ms must end this long before the 60 s are over, hence the kind
    // other and not timed_out.
    EXPECT_EQ(socket->receive(60s).error().kind, FailureKind::other);
}

TEST(WebSocket, GoesOnAfterATimeOutAndAStop) {
    const auto server = WebSocketServer::listen(any_port, let_in, echo);
    auto socket = WebSocket::connect(url_of(*server), {});
    ASSERT_TRUE(socket);
    EXPECT_EQ(socket->receive(10ms).error().kind, FailureKind::timed_out);
    std::stop_source stop;
    // The stop may come before the receive below begins or while it waits; both must end in
    // stopped.
    std::jthread stopper([&] { stop.request_stop(); });
    EXPECT_EQ(socket->receive(60s, stop.get_token()).error().kind, FailureKind::stopped);
    // Neither the time-out nor the stop may have cost the connection, so the same socket still
    // gets its echo.
    ASSERT_TRUE(socket->send("still there"));
    EXPECT_EQ(socket->receive(10s).value().value().data, "still there");
}

TEST(WebSocket, TellsAClosedConnectionFromABrokenOne) {
    const auto server = WebSocketServer::listen(
        any_port, let_in, [](WebSocket socket, const auto&, std::stop_token) { socket.close(); });
    auto closed = WebSocket::connect(url_of(*server), {});
    ASSERT_TRUE(closed);
    const auto end = closed->receive(10s);
    ASSERT_TRUE(end) << end.error().sentence;
    // An orderly end is a value that holds nothing, which is why the result itself is tested for
    // success first.
    EXPECT_EQ(*end, std::nullopt);
    EXPECT_FALSE(closed->close_reason());

    // The answer to the key that the client sent cannot be scripted, so the break comes from a server that
    // ends.
    std::optional<WebSocketServer> ending = std::move(
        WebSocketServer::listen(any_port, let_in, [](WebSocket socket, const auto&, std::stop_token) {
            (void)socket.receive(60s);
        }).value());
    auto broken = WebSocket::connect(url_of(*ending), {});
    ASSERT_TRUE(broken);
    // The optional allows the server to be destroyed in mid-test. The client must then get an
    // error: an orderly end would count as a value and fail the next check.
    ending.reset();
    EXPECT_FALSE(broken->receive(10s));
    EXPECT_FALSE(broken->send("anybody?"));
}

TEST(WebSocket, ClosesWhileTheOtherSideTalks) {
    const auto server = WebSocketServer::listen(any_port, let_in, echo);
    for (int round = 0; round < 20; ++round) {
        WebSocket socket = WebSocket::connect(url_of(*server), {}).value();
        // Round 0 sends one message and round 19 sends twenty. No echo is read, so close meets a
        // varying number of them under way.
        for (int count = 0; count <= round; ++count)
            ASSERT_TRUE(socket.send("an echo is on its way"));
        socket.close();
        EXPECT_FALSE(socket.send("anybody?"));
    }
}

TEST(WebSocket, AdmitsOnlyWhomTheServerWants) {
    const auto extensions_only = [](const ServedRequest& request) -> std::optional<ServedResponse> {
        if (request.header("origin") == "chrome-extension://ours") return std::nullopt;
        ServedResponse refusal;
        refusal.status = 403;
        refusal.body = "origin not allowed";
        return refusal;
    };
    const auto server = WebSocketServer::listen(any_port, extensions_only, echo);
    WebSocket::Options options;
    options.headers = {{"Origin", "https://example.com"}};
    const auto stranger = WebSocket::connect(url_of(*server), options);
    ASSERT_FALSE(stranger);
    // The status that the hook chose reaches the client in the error of the failed connect.
    EXPECT_EQ(stranger.error().status, 403);
    options.headers = {{"Origin", "chrome-extension://ours"}};
    EXPECT_TRUE(WebSocket::connect(url_of(*server), options));
}

TEST(WebSocket, AnswersAPlainRequestWithWhatTheServerHasToSay) {
    const auto probe = [](const ServedRequest& request) -> std::optional<ServedResponse> {
        // A handshake carries an Upgrade header and goes on to the handler; a plain request is
        // answered here.
        if (request.header("upgrade")) return std::nullopt;
        ServedResponse answer;
        answer.status = 204;
        // A 204 response has no body, so there is no content type to name.
        answer.content_type.clear();
        answer.headers = {{"Access-Control-Allow-Origin", "*"}};
        return answer;
    };
    const auto server = WebSocketServer::listen(any_port, probe, echo);
    HttpRequest request;
    request.url = "http://127.0.0.1:" + std::to_string(server->port());
    const auto answer = HttpClient().send(request);
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->status, 204);
    EXPECT_EQ(answer->header("access-control-allow-origin"), "*");
}

TEST(WebSocket, FailsToConnectInTimeAndByKind) {
    // Takes the request and never answers, so the connect can end only by its own limit of 200 ms.
    RawServer silent([](auto& peer) { peer.read_head(), peer.wait_until_gone(); });
    WebSocket::Options options;
    options.connect_limit = 200ms;
    const std::string address = "127.0.0.1:" + std::to_string(silent.port());
    EXPECT_EQ(WebSocket::connect("ws://" + address, options).error().kind, FailureKind::timed_out);
    EXPECT_FALSE(WebSocket::connect("wss://" + address, options));
    EXPECT_FALSE(WebSocket::connect("http://" + address, options));
    // The line break inside the value would otherwise start a new header line in the request.
    options.headers = {{"Authorization", "a\r\nb"}};
    EXPECT_FALSE(WebSocket::connect("ws://" + address, options));
}

} // namespace
