#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "base/waiting.h"
#include "net/http_server.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>

// What the servers for this machine have in common. Only they include this.
namespace zizo {

// A connected socket. Every wait has a limit.
class Socket {
public:
    explicit Socket(int descriptor) : descriptor_(descriptor) {}
    Socket(const Socket&) = delete;
    Socket& operator=(const Socket&) = delete;
    ~Socket();

    Result<std::string> read(Milliseconds limit); // what has come; empty when the other side has finished
    Result<std::size_t> write_some(std::string_view bytes, Milliseconds limit);
    // Says that we have finished and lets the other side do so too: it would lose our last bytes if some of
    // its own were still unread when the socket closes.
    void finish();
    void shut_down();                       // ends every wait on it, from any thread
    bool is_other_end_of_this_user() const; // and not of somebody else on this machine
    int descriptor() const { return descriptor_; }

private:
    int descriptor_;
};

// Its token stops when the client has hung up, or when the other one stops.
class ClientWatch {
public:
    ClientWatch(const Socket& socket, std::stop_token stop);
    std::stop_token token() const { return either_.token(); }

private:
    void watch(int connection, std::stop_token end);

    std::stop_source left_;
    AnyStop either_;
    std::jthread watching_; // last: it uses the others
};

// Accepts connections to 127.0.0.1 and gives each a thread of its own. Other users of this machine, who reach
// it too, are strangers: their connections are closed without a word. Stops them all, and waits for them,
// when it is destroyed.
class LoopbackListener {
public:
    using Serve = std::function<void(Socket&, std::stop_token)>;
    using IsKnown = std::function<bool(const Socket&)>;

    static Result<int> bind(std::span<const std::uint16_t> ports); // the first free one; gives the descriptor
    LoopbackListener(int descriptor, Serve serve, IsKnown is_known = &Socket::is_other_end_of_this_user);
    ~LoopbackListener();
    std::uint16_t port() const { return port_; }

private:
    struct Served {
        std::jthread thread;
        bool finished = false;
    };
    void accept_connections(std::stop_token stop);
    void serve(int connection);
    void clear_finished();

    int descriptor_;
    std::uint16_t port_ = 0;
    Serve serve_;
    IsKnown is_known_;
    std::mutex lock_;
    std::list<Served> served_;
    std::jthread accepting_;
};

// Writes on while the other side takes something within the limit. Once we are asked to stop it gets little
// time more.
bool deliver(Socket& socket, std::string_view bytes, Milliseconds idle_limit, std::stop_token stop);

// One request, read whole. A stop ends the reading. A failure with http_status says how to refuse it.
Result<ServedRequest> read_request(Socket& socket, const HttpServer::Options& options, std::stop_token stop);
void write_response(Socket& socket, const ServedRequest& request, const ServedResponse& response,
                    Milliseconds idle_limit, std::stop_token stop);

} // namespace zizo
