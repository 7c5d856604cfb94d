#include "net/loopback.h"

#include "base/files.h"
#include "base/log.h"
#include "net/whose_socket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <unistd.h>
#include <utility>

namespace zizo {

namespace {

// Waits for one of `events`, or for the end of the connection, which the next call on the socket will tell.
Result<> wait_for(int descriptor, short events, std::chrono::steady_clock::time_point deadline) {
    // The time left is worked out anew on each round, so signals do not lengthen the wait. It is
    // rounded up, as 0.4 ms cut to 0 would make the loop spin. One poll() lasts an hour at most: a
    // limit of two hours takes further rounds. With no time left it still looks once, so a ready
    // socket is not reported as timed out.
    for (;;) {
        const auto left =
            std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now()).count();
        pollfd wanted{descriptor, events, 0};
        const int ready = poll(&wanted, 1, static_cast<int>(std::clamp<std::int64_t>(left, 0, 3'600'000)));
        if (ready > 0) return {};
        if (ready < 0 && errno != EINTR) return system_failure();
        if (ready == 0 && left <= 0) return fail("timed out", FailureKind::timed_out);
    }
}

std::chrono::steady_clock::time_point after(Milliseconds limit) {
    return std::chrono::steady_clock::now() + limit;
}

} // namespace

Socket::~Socket() { close(descriptor_); }

Result<std::string> Socket::read(Milliseconds limit) {
    TRY(wait_for(descriptor_, POLLIN, after(limit)));
    std::string bytes(64 * 1024, '\0');
    const auto count = recv(descriptor_, bytes.data(), bytes.size(), 0);
    if (count < 0) return system_failure();
    // A count of 0 means that the other side has finished, and gives the empty string by which
    // callers know it.
    bytes.resize(static_cast<std::size_t>(count));
    return bytes;
}

Result<std::size_t> Socket::write_some(std::string_view bytes, Milliseconds limit) {
    TRY(wait_for(descriptor_, POLLOUT, after(limit)));
    // MSG_NOSIGNAL turns a broken connection into an error instead of a signal that would end the
    // process. MSG_DONTWAIT keeps a large send from blocking beyond the limit once the buffer is
    // full.
    const auto count = send(descriptor_, bytes.data(), bytes.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    if (count < 0 && errno != EAGAIN && errno != EINTR) return system_failure();
    // A send that was interrupted or found no room counts as 0 bytes written, not as a failure.
    return static_cast<std::size_t>(std::max<ssize_t>(count, 0));
}

void Socket::finish() {
    shutdown(descriptor_, SHUT_WR);
    const auto deadline = after(2s);
    // What still comes is read and dropped. A silent client costs 500 ms; one that keeps sending
    // holds us for 2.5 s at most, since the last read may begin just before the deadline.
    while (std::chrono::steady_clock::now() < deadline) {
        const auto rest = read(500ms);
        if (!rest || rest->empty()) return;
    }
}

void Socket::shut_down() { shutdown(descriptor_, SHUT_RDWR); }

bool Socket::is_other_end_of_this_user() const {
    sockaddr_in theirs{}, ours{};
    socklen_t size = sizeof theirs;
    getpeername(descriptor_, reinterpret_cast<sockaddr*>(&theirs), &size);
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&ours), &size);
    return is_connected_by_this_user(theirs, ours);
}

// The thread keeps the bare descriptor, so the socket must outlive the watch.
ClientWatch::ClientWatch(const Socket& socket, std::stop_token stop)
    : either_(std::move(stop), left_.get_token()),
      watching_([this, connection = socket.descriptor()](std::stop_token end) { watch(connection, end); }) {
    // Whoever has gone already is told of at once: what is ready would be handed to nobody.
    pollfd gone{socket.descriptor(), POLLRDHUP, 0};
    if (poll(&gone, 1, 0) > 0) left_.request_stop();
}

void ClientWatch::watch(int connection, std::stop_token end) {
    const StopDescriptor ended(end);
    // Requests or data that arrive do not wake this, as only the hang-up is asked for. A client
    // that has merely shut down its sending side counts as gone too. The second entry wakes the
    // thread when the watch is destroyed.
    pollfd events[] = {{connection, POLLRDHUP, 0}, {ended.get(), POLLIN, 0}};
    while (poll(events, std::size(events), -1) < 0 && errno == EINTR)
        continue;
    // If only the watch itself has ended, the client is still there and the token must not stop.
    if (events[0].revents != 0) left_.request_stop();
}

// Waits in steps of 250 ms so that a stop is noticed soon. With a limit of 30 s, 120 steps in a
// row may time out before it gives up. The stop is looked at only after such a step, so a client
// that keeps taking bytes still gets the rest.
bool deliver(Socket& socket, std::string_view bytes, Milliseconds idle_limit, std::stop_token stop) {
    constexpr Milliseconds step = 250ms;
    for (Milliseconds idle = 0ms; !bytes.empty();) {
        const auto count = socket.write_some(bytes, step);
        if (!count && count.error().kind != FailureKind::timed_out) return false;
        if (count) {
            bytes.remove_prefix(*count);
            idle = 0ms;
        } else if (idle += step; idle >= idle_limit || stop.stop_requested()) {
            return false;
        }
    }
    return true;
}

Result<int> LoopbackListener::bind(std::span<const std::uint16_t> ports) {
    // This failure remains only if `ports` is empty; otherwise the caller gets that of the last
    // port tried.
    Result<int> result = fail("no port given");
    for (const std::uint16_t port : ports) {
        const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        if (descriptor < 0) return system_failure();
        const int yes = 1; // else the port of a server that has just ended stays taken for a minute
        setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        // Both calls have to succeed: with reused addresses bind() can pass and listen() still
        // find the port taken.
        if (::bind(descriptor, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
            listen(descriptor, SOMAXCONN) == 0)
            return descriptor;
        // Before close(), which may change errno.
        result = system_failure();
        close(descriptor);
    }
    return result;
}

LoopbackListener::LoopbackListener(int descriptor, Serve serve, IsKnown is_known)
    : descriptor_(descriptor), serve_(std::move(serve)), is_known_(std::move(is_known)) {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    // Asked of the system, because a port of 0 lets it choose one.
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    // Started last, when all that the thread uses is in place.
    accepting_ = std::jthread([this](std::stop_token stop) { accept_connections(stop); });
}

LoopbackListener::~LoopbackListener() {
    // The stop comes before the wake-up, so that the accepting thread sees it and does not take
    // the failed accept for an error. The descriptor is closed only after the join, or its number
    // could be given to something else while still in use.
    accepting_.request_stop();
    shutdown(descriptor_, SHUT_RDWR); // wakes accept()
    accepting_.join();
    close(descriptor_);
    // No one adds to the list any more, so no lock is needed; holding it while waiting would block
    // the threads that want to mark themselves finished. All are asked to stop before the first is
    // waited for, so they end side by side.
    for (Served& served : served_)
        served.thread.request_stop();
    served_.clear(); // waits for each
}

void LoopbackListener::accept_connections(std::stop_token stop) {
    for (bool failing = false; !stop.stop_requested();) {
        const int connection = accept4(descriptor_, nullptr, nullptr, SOCK_CLOEXEC);
        if (connection >= 0) {
            failing = false;
            serve(connection);
        } else if (const int error = errno; error != EINTR && !stop.stop_requested()) {
            // A run of failures is logged once; the next accepted connection arms the message
            // again.
            if (!std::exchange(failing, true)) log("net", "accept error: " + system_error_text(error));
            std::this_thread::sleep_for(50ms); // the connection stays in the queue until there is room again
        }
        clear_finished();
    }
}

void LoopbackListener::serve(int connection) {
    const int yes = 1;
    // Small writes, such as a head or a short piece, go out at once instead of waiting for earlier
    // ones to be acknowledged.
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    // Held until the thread is stored, so that even a very short one cannot be marked finished
    // before that. The list keeps `served` in place while others come and go.
    const std::lock_guard held(lock_);
    Served& served = served_.emplace_back();
    served.thread = std::jthread([this, connection, &served](std::stop_token stop) {
        {
            Socket socket(connection);
            try {
                if (is_known_(socket)) serve_(socket, stop);
            } catch (const std::exception& exception) {
                log("net", exception.what());
            }
        }
        // The inner block has closed the socket by now. After this mark the entry may be taken
        // away, so nothing may use it later.
        const std::lock_guard held(lock_);
        served.finished = true;
    });
}

void LoopbackListener::clear_finished() {
    // Declared before the lock and so destroyed after it is released.
    std::list<Served> finished; // joined without the lock
    const std::lock_guard held(lock_);
    for (auto served = served_.begin(); served != served_.end();) {
        // Taken first, because splicing moves the entry into the other list and its successor
        // would be looked for there.
        const auto next = std::next(served);
        if (served->finished) finished.splice(finished.end(), served_, served);
        served = next;
    }
}

} // namespace zizo
