/*
 * Lends out running MCP servers and starts those that are not at hand. A request first takes a
 * matching idle server out of the map; otherwise a worker checks or connects one and sends it back
 * through a Start. Runs return servers with mcp_registry_insert(), and mcp_registry_clear() closes
 * the map for good. lock_ guards the map and the closed flag, and is not held while a server is
 * started or ended.
 */
#include "agent/mcp/registry.h"

#include "base/waiting.h"

#include <fmt/format.h>

#include <thread>
#include <utility>

namespace zizo {

namespace {

using Start = OneAnswer<Result<McpRegistry::Server>>;

Result<McpRegistry::Server> no_server(Start::Missing why, Milliseconds waited) {
    if (why == Start::Missing::stopped) return fail("Stopped.", FailureKind::stopped);
    if (why == Start::Missing::dropped) return fail("start task failed: it could not be run");
    return fail(fmt::format("still starting after {}s - try again in a moment", waited / 1s),
                FailureKind::timed_out);
}

} // namespace

std::vector<Result<McpRegistry::Server>>
McpRegistry::mcp_get_or_start_servers(std::span<const McpServerConfig> configs, std::stop_token stop) {
    // One deadline for all: if the first server takes 5 of 8 seconds, the second has 3 left, not
    // another 8.
    const auto deadline = std::chrono::steady_clock::now() + start_wait_;
    std::vector<Start> starts(configs.size());
    for (std::size_t i = 0; i < configs.size(); ++i) {
        Server idle = take_idle(configs[i]);
        // A server whose last request went unanswered has to be pinged first, which may take
        // seconds, so that is left to a worker.
        if (idle && !idle->was_left_waiting()) {
            starts[i].sender().send(std::move(idle));
            continue;
        }
        // The configuration is copied, because the task may outlast this call and the caller's
        // span.
        workers_.run([this, idle, config = configs[i], answer = starts[i].sender()](std::stop_token end) {
            const Result<Server> server =
                idle && idle->mcp_server_answers(end)
                    ? idle
                    : Result<Server>(McpServerHandle::mcp_connect(config, http_, version_, std::move(end)));
            // If nobody waits for the answer any more, the new server goes to the idle ones, where
            // the next call finds it.
            if (!answer.send(server) && server) mcp_registry_insert(*server);
        });
    }
    std::vector<Result<Server>> servers;
    for (Start& start : starts) {
        // Rounded up, so that a remaining fraction of a millisecond does not become zero.
        auto server =
            start.wait(std::chrono::ceil<Milliseconds>(deadline - std::chrono::steady_clock::now()), stop);
        servers.push_back(server ? std::move(*server) : no_server(server.error(), start_wait_));
    }
    return servers;
}

// Here and below, a server ends when the lock is free again: that waits for a process.
McpRegistry::Server McpRegistry::take_idle(const McpServerConfig& config) {
    std::unique_lock held(lock_);
    // Extracting removes the entry under the lock, so two callers cannot get the same server.
    auto entry = idle_.extract(mcp_fingerprint(config));
    held.unlock();
    return entry && entry.mapped()->mcp_server_alive() ? std::move(entry.mapped()) : nullptr;
}

void McpRegistry::mcp_registry_insert(Server server) {
    constexpr std::size_t most = 12;
    if (!server->mcp_server_alive()) return;
    const std::lock_guard held(lock_);
    // The parameter outlives the guard, so a server that is not kept ends after the lock is
    // released.
    if (!is_closed_ && idle_.size() < most) idle_.try_emplace(mcp_fingerprint(server->config()), server);
}

void McpRegistry::mcp_registry_clear() {
    std::unique_lock held(lock_);
    is_closed_ = true;
    auto servers = std::exchange(idle_, {});
    held.unlock();
    // The threads are joined when the vector goes, so this takes about as long as the slowest
    // server, not the sum of all.
    std::vector<std::jthread> ends; // at once, for the program has little time left
    for (auto& [fingerprint, server] : servers)
        ends.emplace_back([ending = std::move(server)]() mutable { ending.reset(); });
}

} // namespace zizo
