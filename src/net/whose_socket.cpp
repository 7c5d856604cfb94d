// Linux's sock_diag(7).
#include "net/whose_socket.h"

#include "base/descriptor.h"
#include "net/url.h"

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cerrno>
#include <unistd.h>

namespace zizo {

namespace {

// Asks the kernel over netlink which user owns one end of an IPv4 TCP connection or a listening
// port on this machine, and compares that with the user of this process. The three functions at
// the end all rest on owner_of_socket(). Where the kernel gives no usable answer, a connection
// counts as this user's and a port as not taken by another.
enum class Owner { this_user, another_user, nobody, unknown };

// Of the socket that stands between the two ends; one that listens has no other.
Owner owner_of_socket(const sockaddr_in& its_end, const sockaddr_in& other_end) {
    struct {
        nlmsghdr head{.nlmsg_len = sizeof(nlmsghdr) + sizeof(inet_diag_req_v2),
                      .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                      .nlmsg_flags = NLM_F_REQUEST};
        // All state bits are set, so the state of the socket doesn't matter.
        inet_diag_req_v2 wanted{.sdiag_family = AF_INET, .sdiag_protocol = IPPROTO_TCP, .idiag_states = ~0U};
    } question;
    question.wanted.id = {.idiag_sport = its_end.sin_port,
                          .idiag_dport = other_end.sin_port,
                          .idiag_src = {its_end.sin_addr.s_addr},
                          .idiag_dst = {other_end.sin_addr.s_addr},
                          .idiag_cookie = {INET_DIAG_NOCOOKIE, INET_DIAG_NOCOOKIE}};
    struct {
        nlmsghdr head;
        union {
            nlmsgerr failure;
            inet_diag_msg socket;
        };
        // Room for the attributes that may follow the message. They aren't read, and recv() cuts
        // off what doesn't fit.
        char attributes[512];
    } answer{};

    const Descriptor system(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    if (send(system.get(), &question, sizeof question, 0) < 0) return Owner::unknown;
    if (recv(system.get(), &answer, sizeof answer, 0) < ssize_t(sizeof answer.head)) return Owner::unknown;
    if (answer.head.nlmsg_type == SOCK_DIAG_BY_FAMILY)
        return answer.socket.idiag_uid == getuid() ? Owner::this_user : Owner::another_user;
    return answer.failure.error == -ENOENT ? Owner::nobody : Owner::unknown;
}

} // namespace

// Their end goes first, as it is their socket whose owner is wanted; the other way round the
// answer would be about our own.
bool is_connected_by_this_user(const sockaddr_in& their_end, const sockaddr_in& our_end) {
    const Owner owner = owner_of_socket(their_end, our_end);
    return owner == Owner::this_user || owner == Owner::unknown; // who has left can't be asked any more
}

bool is_taken_by_another_user(std::uint16_t port) {
    const sockaddr_in server{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    // A listening socket has no other end, so address and port stay zero.
    return owner_of_socket(server, {}) == Owner::another_user;
}

bool leads_to_another_user(const std::string& address) {
    const auto url = parse_url(address);
    return url && url->is_this_machine() && is_taken_by_another_user(url->port);
}

} // namespace zizo
