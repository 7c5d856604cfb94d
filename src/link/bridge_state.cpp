#include "link/bridge_state.h"

#include "base/encoding.h"
#include "base/text.h"

#include <utility>

namespace zizo {

namespace {

std::string write_frame(std::string_view type, Json fields) {
    fields["type"] = type;
    fields["v"] = 1;
    return write_json(fields);
}

} // namespace

ConnectionId BridgeState::add(BridgeLine line) {
    const std::lock_guard held(lock_);
    const ConnectionId id = next_id_++;
    conns_.emplace(id, BridgeConn{std::move(line), replace_all(random_uuid(), "-", "")});
    if (!is_linked(current_)) current_ = id;
    make_room();
    return id;
}

// Every connection costs threads and descriptors. Strangers can neither use them up nor keep the door shut.
void BridgeState::make_room() {
    std::size_t unlinked = 0;
    for (auto newer = conns_.rbegin(); newer != conns_.rend(); ++newer)
        if (!newer->second.paired_via && ++unlinked > most_unlinked)
            newer->second.line.hang_up.request_stop();
}

bool BridgeState::remove(ConnectionId id) {
    const std::lock_guard held(lock_);
    conns_.erase(id);
    return lose(id) && !is_linked(current_);
}

// Whether it was the one that is spoken to. Then it is another one, a linked one if there is any.
bool BridgeState::lose(ConnectionId id) {
    if (current_ != id) return false;
    current_ = 0;
    for (const auto& [newer, connection] : conns_)
        if (connection.paired_via || !is_linked(current_)) current_ = newer;
    changed_.notify_all();
    return true;
}

void BridgeState::set_port(std::uint16_t port) {
    const std::lock_guard held(lock_);
    port_ = port;
}

void BridgeState::trust(ConnectionId id) {
    const std::lock_guard held(lock_);
    if (conns_.contains(id)) conns_.at(id).line.trust(true);
}

bool BridgeState::link(ConnectionId id, std::string_view via) {
    const std::lock_guard held(lock_);
    if (!conns_.contains(id)) return false;
    conns_.at(id).paired_via = via;
    conns_.at(id).line.trust(true);
    current_ = id;
    changed_.notify_all();
    return true;
}

void BridgeState::unlink(ConnectionId id) {
    const std::lock_guard held(lock_);
    if (!conns_.contains(id)) return;
    conns_.at(id).paired_via.reset();
    conns_.at(id).line.trust(false);
    lose(id);
}

void BridgeState::hang_up_strangers() {
    const std::lock_guard held(lock_);
    for (auto& [id, connection] : conns_)
        if (!connection.paired_via) connection.line.hang_up.request_stop();
}

void BridgeState::make_current(ConnectionId id) {
    const std::lock_guard held(lock_);
    if (is_linked(id)) current_ = id;
    changed_.notify_all();
}

bool BridgeState::is_linked(ConnectionId id) const { return conns_.contains(id) && conns_.at(id).paired_via; }

bool BridgeState::bridge_conn_linked(ConnectionId id) const {
    const std::lock_guard held(lock_);
    return is_linked(id);
}

std::vector<ConnectionId> BridgeState::linked_via(std::string_view via) const {
    const std::lock_guard held(lock_);
    std::vector<ConnectionId> ids;
    for (const auto& [id, connection] : conns_)
        if (connection.paired_via == via) ids.push_back(id);
    return ids;
}

std::set<ConnectionId> BridgeState::linked() const {
    const std::lock_guard held(lock_);
    std::set<ConnectionId> ids;
    for (const auto& [id, connection] : conns_)
        if (connection.paired_via) ids.insert(id);
    return ids;
}

ConnectionId BridgeState::current() const {
    const std::lock_guard held(lock_);
    return current_;
}

std::string BridgeState::challenge(ConnectionId id) const {
    const std::lock_guard held(lock_);
    return conns_.contains(id) ? conns_.at(id).challenge : "";
}

bool BridgeState::begin_proof(ConnectionId id) {
    const std::lock_guard held(lock_);
    return conns_.contains(id) && !std::exchange(conns_.at(id).proves, true);
}

void BridgeState::end_proof(ConnectionId id) {
    const std::lock_guard held(lock_);
    if (conns_.contains(id)) conns_.at(id).proves = false;
}

BridgeSnapshot BridgeState::bridge_snapshot() const {
    const std::lock_guard held(lock_);
    BridgeSnapshot snapshot{.connected = !conns_.empty(),
                            .linked = is_linked(current_),
                            .browsers = conns_.size(),
                            .port = port_};
    if (snapshot.linked) snapshot.via = conns_.at(current_).paired_via;
    for (const auto& [id, connection] : conns_)
        if (connection.paired_via) ++snapshot.linked_browsers;
    return snapshot;
}

bool BridgeState::bridge_wait_linked(Milliseconds limit, std::stop_token stop) const {
    std::unique_lock held(lock_);
    return changed_.wait_for(held, std::move(stop), limit, [this] { return is_linked(current_); });
}

bool BridgeState::bridge_send(ConnectionId id, std::string_view type, Json fields) {
    std::string frame = write_frame(type, std::move(fields));
    const std::lock_guard held(lock_);
    if (!is_linked(id)) return false;
    conns_.at(id).line.queue(std::move(frame));
    return true;
}

void BridgeState::reply(ConnectionId id, std::string_view type, Json fields) {
    std::string frame = write_frame(type, std::move(fields));
    const std::lock_guard held(lock_);
    if (conns_.contains(id)) conns_.at(id).line.queue(std::move(frame));
}

} // namespace zizo
