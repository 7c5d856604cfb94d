/*
 * Drives HttpClient against local servers and checks what it makes of failures, packed bodies,
 * redirects, limits and requests to stop. A RawServer runs the test's function on a thread of its
 * own, so the tests line up both sides with promises or by waiting for the answer. Its count of
 * connections shows whether one was opened or used again. The last test takes an HttpServer
 * instead, which records the requests as it has parsed them.
 */
#include "net/http_client.h"
#include "net/http_server.h"
#include "raw_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

using namespace zizo;
using testing::HasSubstr;
using testing::Not;

namespace {

HttpRequest get(std::string url) {
    HttpRequest request;
    request.url = std::move(url);
    return request;
}

TEST(HttpClient, TellsFailuresApartByKind) {
    HttpClient client;
    struct Case {
        const char* what;
        std::function<void(RawServer::Peer&)> server;
        FailureKind kind;
    };
    // The first wait_until_gone takes in the request and returns false; the second one then blocks
    // until the client hangs up. One call alone would drop the connection and give the kind
    // "other".
    const Case cases[] = {
        {"answers nothing at all", [](auto& peer) { peer.wait_until_gone(), peer.wait_until_gone(); },
         FailureKind::timed_out},
        {"stops in the middle",
         [](auto& peer) {
             // Nine bytes are promised and four sent, so the client has to go on waiting for five
             // more until its limit ends it.
             peer.read_head(), peer.write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"),
                 peer.wait_until_gone();
         },
         FailureKind::timed_out},
        {"drops the connection", [](auto& peer) { peer.read_head(); }, FailureKind::other},
        {"drops it in the middle",
         [](auto& peer) { peer.read_head(), peer.write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf"); },
         FailureKind::other},
        {"answers garbage", [](auto& peer) { peer.read_head(), peer.write("\x01\x02 what?\n\n"); },
         FailureKind::other},
    };
    for (const Case& the : cases) {
        RawServer server(the.server);
        // The secret stands in the address so that the check below can show that error sentences
        // don't repeat the query.
        HttpRequest request = get(server.url("/?token=secret"));
        request.total_limit = 300ms;
        const auto answer = client.send(request);
        ASSERT_FALSE(answer) << the.what;
        EXPECT_EQ(answer.error().kind, the.kind) << the.what << ": " << answer.error().sentence;
        EXPECT_THAT(answer.error().sentence, Not(HasSubstr("secret")));
    }
}

TEST(HttpClient, UnpacksWhatAServerHasPacked) {
    // gzip of 100,000 times "a"
    const std::string packed = [] {
        // Reading byte by byte into a string keeps the zero bytes that packed data may hold.
        std::string bytes;
        FILE* pipe = popen("head -c 100000 /dev/zero | tr '\\0' a | gzip -n", "r");
        for (int byte; (byte = fgetc(pipe)) != EOF;)
            bytes += char(byte);
        pclose(pipe);
        return bytes;
    }();
    // The function answers one request and returns, which closes the connection. Each send below
    // therefore gets a new one, and the header tells the client not to keep the old.
    RawServer server([&](auto& peer) {
        peer.read_head();
        peer.write("HTTP/1.1 200 OK\r\nContent-Encoding: gzip\r\nConnection: close\r\nContent-Length: " +
                   std::to_string(packed.size()) + "\r\n\r\n" + packed);
    });
    HttpClient client;
    const auto page = client.send(get(server.url("/page")));
    ASSERT_TRUE(page) << page.error().sentence;
    EXPECT_EQ(page->body, std::string(100'000, 'a'));
    // The length that came with the answer counts packed bytes and would be wrong for the unpacked
    // body.
    EXPECT_FALSE(page->header("content-length"));
    // A path that ends in .tar.gz names a packed file, so its body has to arrive as it was sent,
    // despite the gzip header and the query after the name.
    EXPECT_EQ(client.send(get(server.url("/page.tar.gz?a")))->body, packed);

    HttpRequest small = get(server.url("/page"));
    // The packed bytes are far fewer than 50,000 and the unpacked ones are 100,000, so this fails
    // only if the limit counts what comes out of the unpacking.
    small.largest_body = 50'000;
    EXPECT_EQ(client.send(small).error().sentence, "the answer is too large");
}

TEST(HttpClient, CallsAServerUnreachableWhenNoConnectionStood) {
    HttpClient client;
    std::uint16_t free_port = 0;
    {
        // The temporary server is gone at the end of this statement. Its port was free a moment
        // ago and now has no listener, so connecting is refused.
        free_port = RawServer([](auto&) {}).port();
    }
    const auto refused = client.send(get("http://127.0.0.1:" + std::to_string(free_port)));
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().kind, FailureKind::unreachable);

    // The handshake of an encrypted connection belongs to connecting, also when the limit for the whole ends
    // it.
    RawServer silent([](auto& peer) { peer.wait_until_gone(); });
    // The silent server accepts the connection but never answers the handshake. The same limit
    // gives timed_out in the first test, where the request had already been sent.
    HttpRequest request = get("https://127.0.0.1:" + std::to_string(silent.port()));
    request.total_limit = 300ms;
    const auto late = client.send(request);
    ASSERT_FALSE(late);
    EXPECT_EQ(late.error().kind, FailureKind::unreachable);
}

TEST(HttpClient, EndsAtOnceWhenAskedToStop) {
    HttpClient client;
    std::promise<void> asked;
    RawServer server([&](auto& peer) {
        peer.read_head();
        // The stop is asked for only after the request has arrived, so it meets a client that is
        // waiting for an answer and not one that is still connecting.
        asked.set_value();
        peer.wait_until_gone();
    });
    std::stop_source stop;
    std::jthread stopper([&] {
        asked.get_future().wait();
        stop.request_stop();
    });
    const auto answer = client.send(get(server.url()), stop.get_token());
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().kind, FailureKind::stopped);
}

TEST(HttpClient, SendsNothingThatWasStoppedBefore) {
    HttpClient client;
    RawServer server([](auto& peer) { peer.read_head(); });
    std::stop_source stop;
    stop.request_stop();
    // The server counts each connection that it accepts, so a single try out of the twenty that
    // slipped through would show in the count below.
    for (int i = 0; i < 20; ++i)
        EXPECT_EQ(client.send(get(server.url()), stop.get_token()).error().kind, FailureKind::stopped);
    EXPECT_EQ(server.connections(), 0);
}

TEST(HttpClient, CountsTheSizeWhileReading) {
    HttpClient client;
    RawServer endless([](auto& peer) {
        peer.read_head();
        // Without a Content-Length the client can't know the size beforehand and has to count. The
        // loop below ends when the client hangs up and write fails.
        peer.write("HTTP/1.1 200 OK\r\n\r\n");
        const std::string piece(100'000, 'x');
        while (peer.write(piece)) {
        }
    });
    HttpRequest request = get(endless.url());
    request.largest_body = 1'000'000;
    const auto answer = client.send(request);
    ASSERT_FALSE(answer);
    EXPECT_EQ(answer.error().sentence, "the answer is too large");
}

TEST(HttpClient, MakesAFastServerWaitForASlowReader) {
    HttpClient client;
    // The server's thread adds to this while the reader's callback reads it, so it has to be
    // atomic.
    std::atomic<std::size_t> sent = 0;
    constexpr std::size_t whole = 40'000'000;
    RawServer server([&](auto& peer) {
        peer.read_head();
        peer.write("HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(whole) + "\r\n\r\n");
        const std::string piece(100'000, 'x');
        while (sent < whole && peer.write(piece))
            sent += piece.size();
    });
    std::size_t received = 0, sent_meanwhile = 0;
    const auto on_piece = [&](std::string_view piece) {
        // Only the first piece is held up. During the pause the server can send no more than the
        // buffers on the way take in, if the client stops reading as well.
        if (received == 0) {
            std::this_thread::sleep_for(200ms); // time enough for all of it, if nothing held it back
            sent_meanwhile = sent;
        }
        received += piece.size();
        return true;
    };
    const auto answer =
        client.stream(get(server.url()), [](const HttpResponse& head) { return head.succeeded(); }, on_piece);
    ASSERT_TRUE(answer) << answer.error().sentence;
    EXPECT_EQ(received, whole);
    // Bytes waiting in socket buffers count as sent, so the bound is half of the 40,000,000 and
    // not something close to zero.
    EXPECT_LT(sent_meanwhile, whole / 2);
}

TEST(HttpClient, StreamsEachPieceAsItComesAndEndsWhenTheReaderHasEnough) {
    HttpClient client;
    std::promise<void> first_seen;
    std::promise<bool> left;
    RawServer server([&](auto& peer) {
        peer.read_head();
        peer.write("HTTP/1.1 200 OK\r\n\r\nfirst");
        // The server holds back the second part until the reader has seen the first. A client that
        // gathered pieces before handing them on would leave both sides waiting.
        first_seen.get_future().wait();
        peer.write("second");
        left.set_value(peer.wait_until_gone());
    });
    std::vector<std::string> pieces;
    const auto on_piece = [&](std::string_view piece) {
        pieces.emplace_back(piece);
        // A promise can be set only once, hence the check for the first piece. The second piece
        // makes the next line return false, which ends the stream without making it an error.
        if (pieces.size() == 1) first_seen.set_value();
        return pieces.size() < 2;
    };
    const auto answer = client.stream(get(server.url()), [](const HttpResponse&) { return true; }, on_piece);
    ASSERT_TRUE(answer);
    EXPECT_THAT(pieces, testing::ElementsAre("first", "second"));
    // True means that the client closed the connection and sent nothing more on it.
    EXPECT_TRUE(left.get_future().get());
}

TEST(HttpClient, UsesAConnectionAgainFromAnotherThread) {
    HttpClient client;
    RawServer server([](auto& peer) {
        while (!peer.read_head().empty())
            peer.write("HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok");
    });
    for (int i = 0; i < 3; ++i) {
        // The temporary thread is joined at the end of the statement, so the three requests come
        // one after the other, each from a new thread, and can share one connection.
        std::jthread([&] { EXPECT_EQ(client.send(get(server.url())).value().body, "ok"); });
    }
    EXPECT_EQ(server.connections(), 1);
}

TEST(HttpClient, KeepsCredentialsFromAnotherServerThatItIsRedirectedTo) {
    HttpClient client;
    std::string seen_by_stranger;
    RawServer stranger([&](auto& peer) {
        seen_by_stranger = peer.read_head();
        peer.write("HTTP/1.1 200 OK\r\nContent-Length: 8\r\n\r\nstranger");
    });
    // Both servers have the same host and differ only in their port, which is enough to make the
    // second a stranger. Its key in X-Api-Key must be held back like Authorization, while Accept
    // goes along.
    RawServer server([&](auto& peer) {
        peer.read_head();
        peer.write("HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: " + stranger.url("/next") +
                   "\r\n\r\n");
    });
    HttpRequest request = get(server.url());
    request.headers = {{"Authorization", "Bearer secret"}, {"X-Api-Key", "secret"}, {"Accept", "text/html"}};
    const auto answer = client.send(request);
    ASSERT_TRUE(answer) << answer.error().sentence;
    EXPECT_EQ(answer->body, "stranger");
    EXPECT_EQ(answer->final_url, stranger.url("/next"));
    EXPECT_THAT(seen_by_stranger, Not(HasSubstr("secret")));
    EXPECT_THAT(seen_by_stranger, HasSubstr("Accept: text/html"));
}

TEST(HttpClient, FollowsRedirectsOnlyAsFarAsTheyLeadSomewhereOnTheWeb) {
    HttpClient client;
    // The first two targets leave HTTP. The third stays on the same server but redirects again
    // each time, so the client has to give up by itself.
    for (const std::string target : {"file:///etc/passwd", "ftp://127.0.0.1/", "/again"}) {
        RawServer server([&](auto& peer) {
            while (!peer.read_head().empty())
                peer.write("HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: " + target + "\r\n\r\n");
        });
        EXPECT_FALSE(client.send(get(server.url()))) << target;
    }
}

TEST(HttpClient, SendsNothingThatHoldsAControlCharacter) {
    HttpClient client;
    RawServer server([](auto&) {});
    HttpRequest header = get(server.url());
    // Sent as it stands, the line break would end this header and start another. The whole request
    // is refused before a connection is opened, as the count below shows.
    header.headers = {{"Authorization", "Bearer a\r\nX-Evil: 1"}};
    EXPECT_FALSE(client.send(header));
    EXPECT_FALSE(client.send(get(server.url("/a\r\nb"))));
    EXPECT_EQ(server.connections(), 0);
}

TEST(HttpClient, SendsAddressBodyAndFormAsTheyStand) {
    HttpClient client;
    std::vector<ServedRequest> seen;
    auto server = HttpServer::listen(0, [&](const ServedRequest& request, std::stop_token) {
        seen.push_back(request);
        return ServedResponse{};
    });
    const std::string base = "http://127.0.0.1:" + std::to_string(server->port());
    // Neither the dots nor their escaped form may be resolved, and the plus must stay a plus,
    // since the server compares the target as it arrived.
    HttpRequest request = get(base + "/a/../b/%2e%2e/c?q=1+2");
    request.method = "DELETE";
    ASSERT_TRUE(client.send(request));
    request = get(base);
    request.method = "POST";
    // The length of 3 is given because a string made from the bare literal would stop at the zero
    // byte. With the rest the body has 3,000,003 bytes.
    request.body = std::string("a\0b", 3) + std::string(3'000'000, 'x');
    ASSERT_TRUE(client.send(request));
    request.body.clear();
    request.form = {{"model", "small", "", ""}, {"file", "RIFF", "clip.wav", "audio/wav"}};
    ASSERT_TRUE(client.send(request));

    ASSERT_EQ(seen.size(), 3u);
    EXPECT_EQ(seen[0].target, "/a/../b/%2e%2e/c?q=1+2");
    EXPECT_EQ(seen[0].method, "DELETE");
    EXPECT_FALSE(seen[0].header("content-type"));
    EXPECT_EQ(seen[1].body.size(), 3'000'003u);
    EXPECT_FALSE(seen[1].header("content-type"));
    EXPECT_THAT(seen[2].body, HasSubstr("filename=\"clip.wav\"\r\nContent-Type: audio/wav\r\n\r\nRIFF\r\n"));
}

} // namespace
