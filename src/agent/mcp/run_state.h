#pragma once

#include "agent/mcp/registry.h"
#include "agent/mcp/server_processes.h"
#include "agent/mcp/tool_import.h"

namespace zizo {

// The MCP servers of one run. None is started before the run asks for it; when the run ends they go back to
// the registry.
class McpRunState {
public:
    McpRunState(McpRegistry& registry, std::vector<McpServerConfig> configs)
        : registry_(registry), configs_(std::move(configs)) {}
    McpRunState(const McpRunState&) = delete;
    ~McpRunState();

    std::vector<std::string> server_names() const;
    std::vector<std::filesystem::path> folders_of(std::string_view server) const; // folders_named_in()

    // Connects those that are not connected yet, or the named one alone, and imports their tools. A line for
    // each says how it went.
    std::vector<std::string> mcp_tools_to_declarations(std::stop_token stop,
                                                       const std::optional<std::string>& named = {});
    const std::vector<McpTool>& tools() const { return tools_; }

    // One that has died since its last call, or hangs since then, is started anew.
    Result<McpServerHandle*> running_server(const std::string& name, std::stop_token stop);

    // When the user stops the run: what its calls have left running there ends, together with the server.
    // What serves others goes on, and so does what has a window, where he may be at work. A sentence for
    // each.
    std::vector<std::string> end_what_calls_started(const std::set<pid_t>& processes_with_windows);

private:
    void take(const std::string& name, McpRegistry::Server server);

    McpRegistry& registry_;
    const std::vector<McpServerConfig> configs_;
    std::map<std::string, McpRegistry::Server> handles_; // by name
    std::map<std::string, RunningTree> found_;           // likewise: what ran there when the run got it
    std::vector<McpTool> tools_;
};

} // namespace zizo
