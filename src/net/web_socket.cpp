// WebSocket (RFC 6455) on Boost.Beast and Boost.Asio.
#include "net/web_socket.h"

#include "base/text.h"
#include "net/connect.h"
#include "net/loopback.h"
#include "net/url.h"

#include <boost/asio/buffer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <netinet/in.h>
#include <sys/socket.h>

#include <condition_variable>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <thread>

namespace zizo {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = boost::beast::websocket;
using Tcp = asio::ip::tcp;

namespace {

// Runs each WebSocket, as client or server, on a thread of its own that alone works the stream
// once the connection is in use. Callers post an operation to it through carry_out() and wait
// under the shared lock for its outcome, a limit or a stop. Incoming messages are read ahead into
// a queue, from which receive() takes them; reading pauses while too many bytes wait. A client
// passes through TCP, TLS for wss and the handshake before a WebSocket is made of it, and the
// server side rebuilds the request it has already read so that Beast can accept it.
constexpr std::size_t most_waiting =
    16 * 1024 * 1024; // received and not yet taken; then the other side has to wait

constexpr char connection_gone[] = "the connection is gone";

// Asio has to be told the protocol of a descriptor it did not open, so the family is asked of the
// socket itself. release() hands the descriptor over to the returned socket, which closes it from
// then on.
Tcp::socket adopt(asio::io_context& context, Descriptor connection) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    getsockname(connection.get(), reinterpret_cast<sockaddr*>(&address), &size);
    const Tcp protocol = address.ss_family == AF_INET6 ? Tcp::v6() : Tcp::v4();
    return Tcp::socket(context, protocol, connection.release());
}

} // namespace

// What both kinds of connection share: the messages that wait for whoever receives.
struct WebSocket::Connection {
    virtual ~Connection() = default;
    virtual Result<> send(std::string_view data, bool binary, Milliseconds limit, std::stop_token stop) = 0;
    virtual void read_on() = 0;
    virtual void set_largest_message(std::size_t bytes) = 0;
    virtual void close() = 0;

    // Guards the fields below and the broken_off_ of StreamConnection; whoever changes what others
    // wait for notifies `changed`.
    std::mutex lock;
    std::condition_variable_any changed;
    std::deque<WebSocketMessage> received;
    // The sum of the sizes in `received`; both change together under the lock.
    std::size_t received_bytes = 0;
    // Set by the read handler when it starts no further read, and cleared by receive(), which then
    // starts one. So two reads are never under way at once, which Beast doesn't allow.
    bool reading_paused = false;
    std::optional<Result<>> end; // a value when it was closed, a failure when it broke
    std::optional<CloseReason> close_reason;
};

namespace {

// A thread of its own carries out everything that happens on the connection; the others ask it to and wait.
template<class Stream>
class StreamConnection final : public WebSocket::Connection {
public:
    template<class... Arguments>
    explicit StreamConnection(Descriptor connection, std::size_t largest_message, Arguments&... arguments)
        : work_(context_.get_executor()), stream_(adopt(context_, std::move(connection)), arguments...),
          thread_([this] { work_until_broken_off(); }) {
        // The thread already runs here, but nothing has been posted to it yet, so the stream can
        // still be set up from outside.
        stream_.read_message_max(largest_message);
        stream_.control_callback([this](websocket::frame_type kind, beast::string_view) {
            farewell_came_ |= kind == websocket::frame_type::close;
        });
    }

    // The thread uses the other members, so it has to be gone before they are. close() returns
    // early on a connection that has already ended, hence break_off() in any case: without it the
    // work guard would keep run() going and join() would wait forever.
    ~StreamConnection() override {
        close();
        break_off();
        thread_.join();
    }

    websocket::stream<Stream>& stream() { return stream_; }

    // `start` begins an operation and is given what to call at its end.
    template<class Start>
    Result<> carry_out(Start start, Milliseconds limit, std::stop_token stop = {}) {
        // The posted operation refers to this variable, to `ended` and to the caller's data, all
        // on the stack of the waiting thread. So this method returns only when the operation has
        // ended or broken_off_ tells that no handler will run any more.
        std::optional<beast::error_code> outcome;
        const auto ended = [&](beast::error_code error, auto&&...) {
            const std::lock_guard held(lock);
            outcome = error;
            changed.notify_all();
        };
        asio::post(context_, [&] { start(ended); });
        std::unique_lock held(lock);
        const auto has_ended = [&] { return outcome || broken_off_; };
        // Given up means that the whole connection is broken off, not just this operation. The
        // second wait has no limit, because the operation may still be using the caller's data.
        // Should it end well in the meantime, the result is a failure all the same, as the
        // connection is gone.
        if (!changed.wait_for(held, stop, limit, has_ended)) {
            held.unlock();
            break_off();
            held.lock();
            changed.wait(held, has_ended);
            if (stop.stop_requested()) return fail("stopped", FailureKind::stopped);
            return fail("timed out", FailureKind::timed_out);
        }
        // The thread ended before the operation did, so there is no error code to report.
        if (!outcome) return fail(connection_gone);
        if (*outcome) return fail(outcome->message());
        return {};
    }

    Result<> send(std::string_view data, bool binary, Milliseconds limit, std::stop_token stop) override {
        // Beast takes one write at a time, and binary() has to hold for the very message that
        // follows. The limit counts from when this message has its turn.
        const std::lock_guard one_at_a_time(sending_);
        return carry_out(
            [&](auto ended) {
                stream_.binary(binary);
                stream_.async_write(asio::buffer(data.data(), data.size()), ended);
            },
            limit, std::move(stop));
    }

    void read_on() override {
        // receive() calls this with the lock held; post() only queues the read and never runs it
        // in the caller.
        asio::post(context_, [this] { read_next(); });
    }

    void set_largest_message(std::size_t bytes) override {
        asio::post(context_, [this, bytes] { stream_.read_message_max(bytes); });
    }

    void close() override {
        {
            const std::lock_guard held(lock);
            if (end) return;
            // Set before the farewell is sent, so that those who wait in receive() wake at once
            // and an error of the read that follows can't turn the end into a failure. A second
            // call finds it set and returns.
            end = Result<>();
            changed.notify_all();
        }
        (void)carry_out([&](auto ended) { stream_.async_close(websocket::close_code::none, ended); }, 1s);
    }

private:
    void work_until_broken_off() {
        // Because of work_ this doesn't return when there is merely nothing to do, but only after
        // the stop() in break_off().
        context_.run();
        const std::lock_guard held(lock);
        broken_off_ = true;
        // For a connection broken off before a read could note its end; otherwise receive() would
        // wait out its limit.
        if (!end) end = fail(connection_gone);
        changed.notify_all();
    }

    void read_next() {
        // The buffer takes its size from the string when it is made. It is made anew for each
        // message, since the string was emptied behind the old one's back.
        buffer_.emplace(arriving_);
        stream_.async_read(*buffer_, [this](beast::error_code error, std::size_t) {
            const std::lock_guard held(lock);
            if (error) {
                note_end(error);
            } else {
                // Counted before the exchange below empties the string.
                received_bytes += arriving_.size();
                received.push_back({std::exchange(arriving_, {}), stream_.got_binary()});
                // A message is queued whole even when it passes the mark. With 10 MiB waiting, one
                // of 6 MiB brings the sum to 16 MiB and pauses reading; when the first is taken, 6
                // MiB remain and reading goes on.
                reading_paused = received_bytes >= most_waiting;
                // Safe under the lock, as Asio doesn't call the handler from within async_read.
                if (!reading_paused) read_next();
            }
            changed.notify_all();
        });
    }

    void note_end(beast::error_code error) {
        // The first end stands, be it from close() or an earlier error. The caller holds the lock.
        if (end) return;
        // Many a server closes the connection so fast after its farewell that this ends in an error of its
        // own.
        if (!farewell_came_ && error != websocket::error::closed) {
            end = fail(error.message());
            return;
        }
        end = Result<>();
        const auto& reason = stream_.reason();
        // Without a code the other side gave no reason, and close_reason stays empty.
        if (reason.code != websocket::close_code::none)
            close_reason = {reason.code, std::string(reason.reason.data(), reason.reason.size())};
    }

    // Whatever is under way ends at once. Nobody waits for Beast to say so: a close that has crossed a
    // message of the other side may never end.
    void break_off() {
        // Posted, because the stream belongs to the thread that runs the context. On a context
        // already stopped it is never run, so a second call does no harm.
        asio::post(context_, [this] {
            using Limits = websocket::stream_base;
            stream_.set_option(
                Limits::timeout{Limits::none(), Limits::none(), false}); // ends the pings' timer
            beast::error_code ignored;
            beast::get_lowest_layer(stream_).shutdown(Tcp::socket::shutdown_both, ignored);
            beast::get_lowest_layer(stream_).close(ignored);
            // Handlers still pending are not called any more. run() returns, and
            // work_until_broken_off() wakes whoever waits for them.
            context_.stop();
        });
    }

    asio::io_context context_{1};
    asio::executor_work_guard<asio::io_context::executor_type> work_;
    websocket::stream<Stream> stream_;
    std::string arriving_; // where the message is written from the first, as it may be large
    std::optional<asio::dynamic_string_buffer<char, std::char_traits<char>, std::allocator<char>>> buffer_;
    bool farewell_came_ = false;
    bool broken_off_ = false; // under the lock; no operation ends any more
    std::mutex sending_;
    // Last, so that all the members its work uses exist before it starts.
    std::jthread thread_;
};

using PlainConnection = StreamConnection<Tcp::socket>;
using EncryptedConnection = StreamConnection<asio::ssl::stream<Tcp::socket>>;

template<class Connection>
Result<> shake_hands(Connection& connection, const Url& url, const WebSocket::Options& options,
                     Milliseconds limit, std::stop_token stop) {
    connection.stream().set_option(
        websocket::stream_base::decorator([headers = options.headers](websocket::request_type& request) {
            // set() replaces a field of the same name, so of two equal names in the options the
            // last value stays.
            for (const HttpHeader& header : headers)
                request.set(header.name, header.value);
        }));
    // The handshake gets no limit from Beast here, since carry_out() watches over it; only silence
    // is limited, with pings switched on.
    if (options.silence_limit)
        connection.stream().set_option(
            websocket::stream_base::timeout{websocket::stream_base::none(), *options.silence_limit, true});
    websocket::response_type answer; // which tells a status also where none has come
    bool is_declined = false;
    Result<> done = connection.carry_out(
        [&](auto ended) {
            connection.stream().async_handshake(answer, url.host + ":" + std::to_string(url.port), url.target,
                                                [&, ended](beast::error_code error) {
                                                    // Written before ended() wakes the waiting thread,
                                                    // which reads it after carry_out(). If the handler
                                                    // never runs it stays false.
                                                    is_declined = error == websocket::error::upgrade_declined;
                                                    ended(error);
                                                });
        },
        limit, stop);
    // Beast also declines answers below 300 that are no proper upgrade; those keep their ordinary
    // error. A 403 becomes http_status with status 403 and "HTTP error: 403".
    if (is_declined && answer.result_int() >= 300) {
        done.error().kind = FailureKind::http_status;
        done.error().status = static_cast<int>(answer.result_int());
        done.error().sentence = "HTTP error: " + std::to_string(answer.result_int());
    }
    return done;
}

Result<> encrypt(EncryptedConnection& connection, const std::string& host, Milliseconds limit,
                 std::stop_token stop) {
    auto& tls = connection.stream().next_layer();
    // Names the host in the TLS greeting, so that a server with several names can choose the
    // fitting certificate.
    SSL_set_tlsext_host_name(tls.native_handle(), host.c_str());
    // verify_peer alone checks only the chain of the certificate; this also demands that it was
    // issued for the host.
    tls.set_verify_callback(asio::ssl::host_name_verification(host));
    Result<> done = connection.carry_out(
        [&](auto ended) { tls.async_handshake(asio::ssl::stream_base::client, ended); }, limit, stop);
    // A stop or a time-out keeps its own kind; only the unspecific failures, such as a refused
    // certificate, become unreachable.
    if (!done && done.error().kind == FailureKind::other) done.error().kind = FailureKind::unreachable;
    return done;
}

} // namespace

WebSocket::WebSocket(std::unique_ptr<Connection> connection) : connection_(std::move(connection)) {
    // Reading starts only here, when the handshake is over, as until then the stream carries no
    // messages.
    connection_->read_on();
}
// Defaulted in this file because unique_ptr needs the complete Connection to delete it. Assigning
// deletes the connection held before, which closes it.
WebSocket::WebSocket(WebSocket&&) noexcept = default;
WebSocket& WebSocket::operator=(WebSocket&&) noexcept = default;
WebSocket::~WebSocket() = default;

Result<WebSocket> WebSocket::connect(const std::string& address, const Options& options,
                                     std::stop_token stop) {
    const std::optional<Url> url = parse_url(address);
    if (!url || has_control_character(address) || (url->scheme != "ws" && url->scheme != "wss"))
        return fail("invalid address");
    TRY(check_headers(options.headers));

    // One deadline for all the steps together: of 15 s, 4 s spent on TCP and 3 s on TLS leave 8 s
    // for the handshake. Once it has passed, left() is zero or less and the next carry_out() times
    // out at once.
    const auto deadline = std::chrono::steady_clock::now() + options.connect_limit;
    const auto left = [&] {
        return std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now());
    };
    Descriptor tcp = TRY(connect_to(*url, options.connect_limit, stop));
    if (url->scheme == "ws") {
        auto connection = std::make_unique<PlainConnection>(std::move(tcp), options.largest_message);
        TRY(shake_hands(*connection, *url, options, left(), stop));
        return WebSocket(std::move(connection));
    }
    asio::ssl::context certificates(asio::ssl::context::tls_client);
    beast::error_code ignored; // without any certificate the verification fails, and says so
    certificates.set_default_verify_paths(ignored);
    certificates.set_verify_mode(asio::ssl::verify_peer);
    auto connection =
        std::make_unique<EncryptedConnection>(std::move(tcp), options.largest_message, certificates);
    // TLS has to stand before the WebSocket handshake, which already travels through it.
    TRY(encrypt(*connection, url->host, left(), stop));
    TRY(shake_hands(*connection, *url, options, left(), stop));
    return WebSocket(std::move(connection));
}

Result<> WebSocket::send(std::string_view data, bool binary, Milliseconds limit, std::stop_token stop) {
    return connection_->send(data, binary, limit, std::move(stop));
}

Result<std::optional<WebSocketMessage>> WebSocket::receive(Milliseconds limit, std::stop_token stop) {
    Connection& connection = *connection_;
    std::unique_lock held(connection.lock);
    const auto something_new = [&] { return connection.end || !connection.received.empty(); };
    connection.changed.wait_for(held, stop, limit, something_new);
    // A stop goes before a waiting message, which stays in the queue for the next call.
    if (stop.stop_requested()) return fail("stopped", FailureKind::stopped);
    if (!something_new()) return fail("timed out", FailureKind::timed_out);
    // The end shows only when the queue is empty, so messages that came before it are still
    // delivered. TRY passes on a broken connection as a failure; a closed one gives none.
    if (connection.received.empty()) {
        TRY(*connection.end);
        return std::nullopt;
    }
    WebSocketMessage message = std::move(connection.received.front());
    connection.received.pop_front();
    connection.received_bytes -= message.data.size();
    // The flag is cleared under the lock before the read is asked for, so that no other receiver
    // starts a second one.
    if (connection.reading_paused && connection.received_bytes < most_waiting) {
        connection.reading_paused = false;
        connection.read_on();
    }
    return message;
}

void WebSocket::set_largest_message(std::size_t bytes) { connection_->set_largest_message(bytes); }

std::optional<WebSocket::CloseReason> WebSocket::close_reason() const {
    const std::lock_guard held(connection_->lock);
    return connection_->close_reason;
}

void WebSocket::close() { connection_->close(); }

// Answers each connection the listener hands over: reads the request, asks admit_, does the
// handshake and leaves the rest to serve_.
struct WebSocketServer::Server {
    Server(int descriptor, Admit admit, Serve serve, std::size_t largest_message)
        : admit_(std::move(admit)), serve_(std::move(serve)), largest_message_(largest_message),
          listener_(descriptor, [this](Socket& socket, std::stop_token stop) { answer(socket, stop); }) {}

    std::uint16_t port() const { return listener_.port(); }

private:
    void answer(Socket& socket, std::stop_token stop) {
        HttpServer::Options limits;
        limits.largest_body = 0;
        limits.idle_limit = 3s;
        const auto request = read_request(socket, limits, stop);
        if (!request) return;
        if (const auto refusal = admit_(*request)) {
            if (refusal->status != hang_up)
                write_response(socket, *request, *refusal, limits.idle_limit, stop);
            return;
        }
        // Wakes a serve_ that waits on the connection: shutting down the socket also takes effect
        // on the duplicate below, since both descriptors stand for the same socket.
        const std::stop_callback end_connection(stop, [&] { socket.shut_down(); });
        // The connection closes the descriptor it is given, while `socket` goes on using its own,
        // so it gets a duplicate. It isn't inherited by programs started later.
        Descriptor same(fcntl(socket.descriptor(), F_DUPFD_CLOEXEC, 0));
        auto connection = std::make_unique<PlainConnection>(std::move(same), largest_message_);
        if (accept(*connection, *request)) serve_(WebSocket(std::move(connection)), *request, stop);
    }

    // Refuses by itself what asks for no WebSocket.
    static bool accept(PlainConnection& connection, const ServedRequest& request) {
        // read_request() has already taken the request off the socket, where Beast would look for
        // it, so it is put together again and handed over.
        beast::http::request<beast::http::empty_body> message;
        message.method_string(request.method);
        message.target(request.target);
        message.version(11);
        // insert() keeps headers that occur several times, where set() would leave only the last.
        for (const HttpHeader& header : request.headers)
            message.insert(header.name, header.value);
        const auto start = [&](auto ended) { connection.stream().async_accept(message, ended); };
        return connection.carry_out(start, 10s).has_value();
    }

    Admit admit_;
    Serve serve_;
    std::size_t largest_message_;
    LoopbackListener listener_; // last: its threads use the others
};

Result<WebSocketServer> WebSocketServer::listen(std::span<const std::uint16_t> ports, Admit admit,
                                                Serve serve, std::size_t largest_message) {
    // Bound before the Server is made, so a failure returns before any thread has started.
    const int descriptor = TRY(LoopbackListener::bind(ports));
    return WebSocketServer(
        std::make_unique<Server>(descriptor, std::move(admit), std::move(serve), largest_message));
}

WebSocketServer::WebSocketServer(std::unique_ptr<Server> server) : server_(std::move(server)) {}
WebSocketServer::WebSocketServer(WebSocketServer&&) noexcept = default;
WebSocketServer& WebSocketServer::operator=(WebSocketServer&&) noexcept = default;
WebSocketServer::~WebSocketServer() = default;
std::uint16_t WebSocketServer::port() const { return server_->port(); }

} // namespace zizo
