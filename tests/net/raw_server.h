/*
 * Listens on a loopback port and runs the test's function with a Peer for each connection, on a
 * single thread. The function reads and writes raw bytes, and when it returns the Peer closes the
 * connection. Destroying the server shuts down the sockets, so that blocked calls return and the
 * thread can be joined.
 */
#pragma once

#include "base/descriptor.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include <atomic>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

// A server that answers whatever a test wants, also what no sane server would. One connection after the
// other.
class RawServer {
public:
    class Peer {
    public:
        explicit Peer(int descriptor) : descriptor_(descriptor) {}
        // The next request up to its blank line; empty when the other side is gone.
        std::string read_head() {
            // Reading one byte at a time takes nothing beyond the blank line, so a body or a next
            // request stays in the socket. If the other side leaves in the middle, the part read
            // so far is returned.
            std::string head;
            char byte = 0;
            while (!head.ends_with("\r\n\r\n") && recv(descriptor_.get(), &byte, 1, 0) == 1)
                head += byte;
            return head;
        }
        bool write(std::string_view bytes) {
            return ::send(descriptor_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) ==
                   static_cast<ssize_t>(bytes.size());
        }
        // False means that something arrived first, so a request has to be read before this can
        // wait for the end.
        bool wait_until_gone() { return read_head().empty(); }
        int descriptor() const { return descriptor_.get(); }

    private:
        zizo::Descriptor descriptor_;
    };

    explicit RawServer(std::function<void(Peer&)> talk)
        : listening_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        // The port is still 0 here, so the system picks one, and getsockname reads it back.
        bind(listening_.get(), reinterpret_cast<sockaddr*>(&address), size);
        listen(listening_.get(), 16);
        getsockname(listening_.get(), reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::jthread([this, talk = std::move(talk)] {
            for (int number; (number = accept4(listening_.get(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
                ++connections_;
                Peer peer(number);
                // Lets the destructor reach the connection in which the function may be blocked.
                current_ = number;
                talk(peer);
                current_ = -1;
            }
        });
    }
    ~RawServer() {
        shutdown(listening_.get(), SHUT_RDWR);
        if (const int number = current_; number >= 0) shutdown(number, SHUT_RDWR);
    }

    std::string url(std::string_view path = "/") const {
        return "http://127.0.0.1:" + std::to_string(port_) + std::string(path);
    }
    std::uint16_t port() const { return port_; }
    int connections() const { return connections_; }

private:
    zizo::Descriptor listening_;
    std::uint16_t port_ = 0;
    std::atomic<int> connections_ = 0, current_ = -1;
    // Declared last so that it is destroyed, and thereby joined, first, while the members that it
    // uses still exist.
    std::jthread thread_;
};
