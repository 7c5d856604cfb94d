/*
 * Checks HttpServer, the LoopbackListener and the test for ports of other users. Well-formed
 * requests go through HttpClient, while talk writes bytes that need not be HTTP and reads until
 * the connection ends, so its tests also rely on the server hanging up after the answer. Handlers
 * run on threads of the server, and promises tell the test how far they have come.
 */
#include "net/http_client.h"
#include "net/http_server.h"
#include "net/loopback.h"
#include "net/whose_socket.h"
#include "support/another_user.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <future>
#include <thread>
#include <unistd.h>

using namespace zizo;

namespace {

// Sends the bytes as they are and gives back all that comes.
std::string talk(std::uint16_t port, std::string_view bytes) {
    const int descriptor = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    EXPECT_EQ(connect(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    while (!bytes.empty()) {
        // MSG_NOSIGNAL turns writing to a closed connection into an error. Without it the signal
        // SIGPIPE would end the whole test program.
        const auto count = send(descriptor, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        // A server may refuse and hang up before it has read everything. That is no failure here,
        // because its answer can still be read below.
        if (count <= 0) break;
        bytes.remove_prefix(count);
    }
    std::string answer(1'000'000, '\0');
    std::size_t size = 0;
    // Reading ends when the server closes, on an error, or when the million bytes are full, since
    // recv with no room left gives 0.
    for (ssize_t count; (count = recv(descriptor, answer.data() + size, answer.size() - size, 0)) > 0;)
        size += count;
    close(descriptor);
    answer.resize(size);
    return answer;
}

ServedResponse hello(const ServedRequest&, std::stop_token) {
    ServedResponse response;
    response.body = "hello";
    return response;
}

TEST(HttpServer, RefusesWhatItCannotServe) {
    HttpServer::Options options;
    options.largest_body = 1000;
    // Port 0 lets the system choose a free one, which port() then tells.
    const std::uint16_t any = 0;
    const auto server = HttpServer::listen(std::span(&any, 1), hello, options);
    struct Case {
        std::string request, status;
    };
    // The body of 1001 bytes is one more than the limit set above, so it is the smallest that must
    // be refused.
    const Case cases[] = {
        {"GET / HTTP/1.1\r\nHost: x\r\n\r\n", "HTTP/1.1 200 "},
        {"good day\r\n\r\n", "HTTP/1.1 400 "},
        {"POST / HTTP/1.1\r\nContent-Length: 1001\r\n\r\n" + std::string(1001, 'x'), "HTTP/1.1 413 "},
        {"GET / HTTP/1.1\r\nCookie: " + std::string(200'000, 'x') + "\r\n\r\n", "HTTP/1.1 431 "},
    };
    for (const Case& the : cases)
        EXPECT_THAT(talk(server->port(), the.request), testing::StartsWith(the.status));
}

TEST(HttpServer, ShowsItsPageEvenToABrowserThatSendsMoreThanItReads) {
    const auto server = HttpServer::listen(0, hello);
    // Closing a TCP connection while received bytes lie unread sends a reset, which can destroy an
    // answer that is still on its way. The server has to deal with the 300,000 extra bytes before
    // it closes.
    const std::string answer = talk(server->port(), "GET / HTTP/1.1\r\n\r\n" + std::string(300'000, 'x'));
    EXPECT_TRUE(answer.ends_with("\r\n\r\nhello"));
}

TEST(HttpServer, ReadsParametersAsBrowsersSendThem) {
    ServedRequest request;
    // In the first value the plus becomes a space, %2B a plus and %25 a percent sign, while %zz is
    // no escape and stays: "1 2+%%zz". The first of two equal names wins, and a value begins after
    // the first equals sign.
    request.target = "/finish?a=1+2%2B%25%zz&token&a=second&b=x=y";
    request.path = "/finish";
    EXPECT_EQ(request.query("a"), "1 2+%%zz");
    EXPECT_EQ(request.query("token"), "");
    EXPECT_EQ(request.query("b"), "x=y");
    EXPECT_EQ(request.query("c"), std::nullopt);
}

TEST(HttpServer, FindsItsPortFreeAfterARestartAndTakesTheNextWhenItIsNot) {
    HttpClient client;
    HttpRequest request;
    std::uint16_t port = 0;
    {
        const auto first = HttpServer::listen(0, hello);
        port = first->port();
        request.url = "http://127.0.0.1:" + std::to_string(port);
        // A real request leaves a used connection behind, which the system may remember for a
        // while after the server has gone. That must not keep the port from being taken again.
        EXPECT_EQ(client.send(request).value().body, "hello");
    }
    const auto again = HttpServer::listen(port, hello);
    ASSERT_TRUE(again) << again.error().sentence;
    // The first port is held by the server above, so listening has to move on to 0 and get
    // another.
    const std::uint16_t ports[] = {port, 0};
    const auto beside = HttpServer::listen(ports, hello, {});
    ASSERT_TRUE(beside);
    EXPECT_NE(beside->port(), port);
}

TEST(LoopbackListener, HangsUpOnStrangersWithoutAWord) {
    for (const bool is_known : {true, false}) {
        const std::uint16_t any = 0;
        // The last function decides before the one that delivers is run. A stranger gets an empty
        // answer and no sign of what listens here.
        const LoopbackListener listener(
            LoopbackListener::bind({&any, 1}).value(),
            [](Socket& socket, std::stop_token stop) { deliver(socket, "hello", 1s, stop); },
            [&](const Socket&) { return is_known; });
        EXPECT_EQ(talk(listener.port(), ""), is_known ? "hello" : "");
    }
}

TEST(OtherUsersOfThisMachine, AreToldFromOurOwn) {
    if (!can_be_another_user()) GTEST_SKIP();
    const auto ours = HttpServer::listen(0, hello);
    constexpr char question[] = "GET / HTTP/1.1\r\n\r\n";
    EXPECT_THAT(talk(ours->port(), question), testing::EndsWith("hello"));
    as_another_user([&] { EXPECT_EQ(talk(ours->port(), question), ""); });

    // Result needs a value or an error from the start, so it holds an error until the other user
    // has bound the socket.
    Result<int> theirs = fail("");
    const std::uint16_t any = 0;
    // The socket belongs to the user who made it, even though the listener below runs in our own
    // process.
    as_another_user([&] { theirs = LoopbackListener::bind({&any, 1}); });
    std::uint16_t port = 0;
    {
        const LoopbackListener listener(theirs.value(), [](Socket&, std::stop_token) {});
        port = listener.port();
        EXPECT_TRUE(is_taken_by_another_user(port));
    }
    EXPECT_FALSE(is_taken_by_another_user(port));
    EXPECT_FALSE(is_taken_by_another_user(ours->port()));
}

TEST(HttpServer, StreamsUntilNobodyListensOrItEnds) {
    std::promise<void> nobody_listens;
    auto server = HttpServer::listen(0, [&](const ServedRequest& request, std::stop_token) {
        ServedResponse response;
        // The stream runs after the handler has returned, so whether it is endless is worked out
        // now and captured by value. The promise belongs to the test and outlives the server, so a
        // reference is enough for it.
        response.stream = [&, endless = request.path == "/endless"](const auto& send, std::stop_token stop) {
            send("one ");
            send("two");
            while (endless && send("more") && !stop.stop_requested()) {
            }
            if (endless) nobody_listens.set_value();
        };
        return response;
    });
    HttpClient client;
    HttpRequest request;
    request.url = "http://127.0.0.1:" + std::to_string(server->port()) + "/";
    EXPECT_EQ(client.send(request).value().body, "one two");
    request.url += "endless";
    // The reader has enough after one piece and the client hangs up. Then send returns false, the
    // loop ends and the promise is set; otherwise the wait below would never return.
    const auto enough = [](const auto&) { return false; };
    EXPECT_TRUE(client.stream(request, [](const auto&) { return true; }, enough));
    nobody_listens.get_future().wait();
}

TEST(HttpServer, EndsWhatItIsDoing) {
    std::promise<void> asked;
    auto server = HttpServer::listen(0, [&](const ServedRequest&, std::stop_token stop) {
        std::promise<void> stopped;
        // The handler answers only once it is told to stop, so "goodbye" can reach the client only
        // if the server still delivers it while ending.
        const std::stop_callback on_stop(stop, [&] { stopped.set_value(); });
        asked.set_value();
        stopped.get_future().wait();
        ServedResponse goodbye;
        goodbye.body = "goodbye";
        return goodbye;
    });
    HttpRequest request;
    request.url = "http://127.0.0.1:" + std::to_string(server->port());
    auto answer = std::async([&] { return HttpClient().send(request).value().body; });
    asked.get_future().wait();
    {
        // Moving the server into this block ends it at the closing brace, while the request is
        // still being handled.
        const HttpServer ends = std::move(*server);
    }
    EXPECT_EQ(answer.get(), "goodbye");
}

} // namespace
