// A lock file (flock) and a Unix domain socket.
#include "platform/single_instance.h"

#include "base/clock.h"
#include "base/descriptor.h"
#include "base/files.h"

#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <thread>

namespace zizo {

namespace {

constexpr const char* lock_name = "vedid-av.lock";
constexpr const char* socket_name = "vedid-av.socket";
constexpr Milliseconds answer_limit = 10s; // the first start may still be busy with starting

// Through the open folder, so that the length of its path does not matter.
sockaddr_un address_in(const Descriptor& folder) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    const std::string path = "/proc/self/fd/" + std::to_string(folder.get()) + "/" + socket_name;
    std::strncpy(address.sun_path, path.c_str(), sizeof address.sun_path - 1);
    return address;
}

Descriptor unix_socket() { return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

// The running program answers with one byte when it has taken notice.
bool tell(const Descriptor& folder) {
    const sockaddr_un address = address_in(folder);
    const Descriptor socket = unix_socket();
    if (connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return false;
    pollfd answer{socket.get(), POLLIN, 0};
    char byte;
    return poll(&answer, 1, answer_limit.count()) == 1 && read(socket.get(), &byte, 1) == 1;
}

} // namespace

struct SingleInstance::Claim {
    Descriptor folder, lock, socket;
    std::jthread thread;

    Result<> listen() {
        unlinkat(folder.get(), socket_name, 0); // of a program that had no time to remove it
        socket = unix_socket();
        const sockaddr_un address = address_in(folder);
        if (bind(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
            ::listen(socket.get(), 8) != 0)
            return fail(system_error_text(errno));
        return {};
    }
};

SingleInstance::SingleInstance() : claim_(std::make_unique<Claim>()) {}

SingleInstance::~SingleInstance() { step_down(); }

void SingleInstance::step_down() {
    if (!claim_->socket)
        return; // stepped down already, or a later start, which takes nothing away from the first
    shutdown(claim_->socket.get(), SHUT_RDWR); // ends the wait for the next start
    claim_->thread = {};
    unlinkat(claim_->folder.get(), socket_name, 0);
    claim_->socket = {};
}

Result<std::unique_ptr<SingleInstance>> SingleInstance::claim(const fs::path& folder) {
    std::unique_ptr<SingleInstance> first(new SingleInstance);
    Claim& claim = *first->claim_;
    claim.folder = Descriptor(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    claim.lock =
        Descriptor(openat(claim.folder.get(), lock_name, O_CREAT | O_RDWR | O_NOFOLLOW | O_CLOEXEC, 0600));
    if (claim.lock.get() < 0) return fail(system_error_text(errno));
    const auto limit = system_clock().steady_now() + answer_limit;
    while (flock(claim.lock.get(), LOCK_EX | LOCK_NB) != 0) {
        if (tell(claim.folder)) return nullptr;
        if (system_clock().steady_now() > limit)
            return fail("Zuze Vuvurar runs already, but does not answer.", FailureKind::timed_out);
        system_clock().sleep(50ms); // the other one does not listen yet, or is about to end
    }
    TRY(claim.listen());
    return first;
}

void SingleInstance::on_second_start(std::function<void()> started) {
    claim_->thread = std::jthread([&socket = claim_->socket, started = std::move(started)] {
        while (true) {
            const Descriptor other(accept4(socket.get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (other.get() < 0 && errno != EINTR && errno != ECONNABORTED) return;
            if (other.get() < 0) continue;
            started();
            [[maybe_unused]] const auto told = send(other.get(), "1", 1, MSG_NOSIGNAL);
        }
    });
}

std::optional<fs::path> session_folder() {
    const char* folder = std::getenv("XDG_RUNTIME_DIR");
    struct stat found{};
    if (!folder || *folder != '/' || stat(folder, &found) != 0) return std::nullopt;
    const bool ours_alone = S_ISDIR(found.st_mode) && found.st_uid == getuid() && (found.st_mode & 077) == 0;
    return ours_alone ? std::optional<fs::path>(folder) : std::nullopt;
}

} // namespace zizo
