#include "agent/mcp/run_state.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

McpRunState::~McpRunState() {
    for (auto& [name, server] : handles_)
        registry_.mcp_registry_insert(std::move(server));
}

std::vector<std::string> McpRunState::server_names() const {
    std::vector<std::string> names;
    std::ranges::transform(configs_, std::back_inserter(names), &McpServerConfig::name);
    return names;
}

std::vector<std::string> McpRunState::mcp_tools_to_declarations(std::stop_token stop) {
    std::vector<McpServerConfig> pending = configs_;
    std::erase_if(pending, [&](const McpServerConfig& config) { return handles_.contains(config.name); });
    auto servers = registry_.mcp_get_or_start_servers(pending, std::move(stop));

    std::vector<std::string> lines;
    for (std::size_t i = 0; i < pending.size(); ++i) {
        const std::string& name = pending[i].name;
        if (!servers[i]) {
            lines.push_back(fmt::format("MCP '{}' skipped: {}", name, servers[i].error().sentence));
            continue;
        }
        const auto& server = handles_[name] = std::move(*servers[i]);
        lines.push_back(fmt::format("MCP '{}': connected, {} tool(s)", name,
                                    import_mcp_tools(name, server->tools(), tools_)));
    }
    return lines;
}

Result<McpServerHandle*> McpRunState::running_server(const std::string& name, std::stop_token stop) {
    const auto known = handles_.find(name);
    if (known == handles_.end()) return fail(fmt::format("MCP server '{}' not running", name));
    McpRegistry::Server& server = known->second;
    if (server->mcp_server_alive()) return server.get();

    auto anew =
        std::move(registry_.mcp_get_or_start_servers({&server->config(), 1}, std::move(stop)).front());
    if (!anew)
        return fail(fmt::format("MCP server '{}' not running: {}", name, anew.error().sentence),
                    anew.error().kind);
    server = std::move(*anew);
    return server.get();
}

} // namespace zizo
