/*
 * Marks a server's processes with an environment variable that holds a hash of its entry's
 * fingerprint, and finds their tree by the same pair.
 */
#include "agent/mcp/server_processes.h"

#include <fmt/format.h>

namespace zizo {

namespace {

constexpr const char* variable = "ZIZO_TOOL_SERVER";

// Computed from the entry alone, so start and lookup agree without a stored value.
std::string value_for(const McpServerConfig& config) { // the fingerprint holds secrets
    return fmt::format("{:x}", std::hash<std::string>()(mcp_fingerprint(config)));
}

} // namespace

Environment environment_of_server(const McpServerConfig& config) { return {{variable, value_for(config)}}; }

std::optional<RunningTree> processes_of_server(const McpServerConfig& config) {
    auto trees = process_trees_with(variable, value_for(config));
    return trees.size() == 1 ? std::optional(std::move(trees.front())) : std::nullopt;
}

} // namespace zizo
