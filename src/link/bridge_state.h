#pragma once

#include "base/clock.h"
#include "base/json.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

using ConnectionId = std::uint64_t; // from 1, never used again; 0 is nobody

inline constexpr char browser_disconnected[] = "The browser extension disconnected.";

// The event "bridge-status".
struct BridgeSnapshot {
    bool connected = false; // anybody
    bool linked = false;    // the current connection
    std::optional<std::string> via{};
    std::uint64_t browsers = 0, linked_browsers = 0;
    std::uint16_t port = 0;

    static constexpr auto fields() {
        using S = BridgeSnapshot;
        return record(field("connected", &S::connected), field("paired", &S::linked), field("via", &S::via),
                      field("browsers", &S::browsers), field("pairedBrowsers", &S::linked_browsers),
                      field("port", &S::port));
    }
};

// The way to a browser.
struct BridgeLine {
    std::function<void(std::string frame)> queue; // never waits
    std::stop_source hang_up{};
    std::function<void(bool linked)> trust = [](bool) {}; // strangers may send small frames alone
};

// The open connections, which of them are linked, and which is the current one: the one that gets what is for
// "the browser". From any thread.
class BridgeState {
public:
    static constexpr std::size_t most_unlinked = 64; // for one more the oldest has to leave

    ConnectionId add(BridgeLine line);
    bool remove(ConnectionId id); // true: it was the current one, and no linked one is left
    void set_port(std::uint16_t port);

    void trust(ConnectionId id);                      // with large frames; to link it does so too
    bool link(ConnectionId id, std::string_view via); // "code" or "account"; false: it has left
    void unlink(ConnectionId id);
    void hang_up_strangers(); // a browser comes back, and proves anew whose it is
    void make_current(ConnectionId id);

    bool bridge_conn_linked(ConnectionId id) const;
    std::vector<ConnectionId> linked_via(std::string_view via) const;
    std::set<ConnectionId> linked() const;
    ConnectionId current() const;
    std::string challenge(ConnectionId id) const;
    bool begin_proof(ConnectionId id); // false: it has left, or has another one judged
    void end_proof(ConnectionId id);
    BridgeSnapshot bridge_snapshot() const;
    bool bridge_wait_linked(Milliseconds limit, std::stop_token stop) const;

    // Only to a connection that is linked at this moment, so that nobody else learns anything. False: it is
    // not.
    bool bridge_send(ConnectionId id, std::string_view type, Json fields = Json::object());
    // What everybody may know, in answer to his own frame.
    void reply(ConnectionId id, std::string_view type, Json fields = Json::object());

private:
    struct BridgeConn {
        BridgeLine line;
        std::string challenge; // the nonce of its account proof
        std::optional<std::string> paired_via{};
        bool proves = false;
    };
    bool is_linked(ConnectionId id) const;
    void make_room();
    bool lose(ConnectionId id);

    mutable std::mutex lock_;
    mutable std::condition_variable_any changed_;
    std::map<ConnectionId, BridgeConn> conns_;
    ConnectionId current_ = 0, next_id_ = 1;
    std::uint16_t port_ = 0;
};

} // namespace zizo
