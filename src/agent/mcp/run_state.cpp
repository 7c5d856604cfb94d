/*
 * Holds the servers that one run has connected, and the tools imported from them. take() stores
 * each server together with a record of the processes that ran there at that moment.
 * running_server() replaces a server that no longer answers, and end_what_calls_started() compares
 * the processes of now with that record to find what the calls have left behind. The destructor
 * hands the servers back to the registry.
 */
#include "agent/mcp/run_state.h"

#include "base/text.h"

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

std::vector<std::filesystem::path> McpRunState::folders_of(std::string_view server) const {
    const auto config = std::ranges::find(configs_, server, &McpServerConfig::name);
    return config == configs_.end() ? std::vector<std::filesystem::path>() : folders_named_in(*config);
}

std::vector<std::string> McpRunState::mcp_tools_to_declarations(std::stop_token stop,
                                                                const std::optional<std::string>& named) {
    std::vector<McpServerConfig> pending = configs_;
    const auto is_another = [&](const McpServerConfig& config) {
        return !equal_ignoring_ascii_case(config.name, *named);
    };
    // A name that fits no entry narrows nothing: all servers that are not connected yet are then
    // started.
    if (named && !std::ranges::all_of(configs_, is_another)) std::erase_if(pending, is_another);
    // Connected servers are left out, so a repeated call neither imports their tools twice nor
    // reports them again.
    std::erase_if(pending, [&](const McpServerConfig& config) { return handles_.contains(config.name); });
    auto servers = registry_.mcp_get_or_start_servers(pending, std::move(stop));

    std::vector<std::string> lines;
    // The registry answers in the order of `pending`, so the same index belongs to both.
    for (std::size_t i = 0; i < pending.size(); ++i) {
        const std::string& name = pending[i].name;
        if (!servers[i]) {
            lines.push_back(fmt::format("MCP '{}' skipped: {}", name, servers[i].error().sentence));
            continue;
        }
        // This moves the server into handles_, which is why it is looked up there for its tools.
        take(name, std::move(*servers[i]));
        const auto& server = handles_.at(name);
        lines.push_back(fmt::format("MCP '{}': connected, {} tool(s)", name,
                                    import_mcp_tools(name, server->tools(), tools_)));
    }
    return lines;
}

// The pointer stays the property of handles_. It holds until a later call replaces the server or
// the run ends.
Result<McpServerHandle*> McpRunState::running_server(const std::string& name, std::stop_token stop) {
    const auto known = handles_.find(name);
    if (known == handles_.end()) return fail(fmt::format("MCP server '{}' not running", name));
    // A reference to the map's slot, not a copy: take() below assigns to the same slot, so the
    // last line returns the new server.
    McpRegistry::Server& server = known->second;
    if (server->mcp_server_answers(stop)) return server.get();

    // The span points into the old server's configuration, so that server has to stay in handles_
    // until the new one is there. If the start fails it remains, and the next call tries again.
    auto anew =
        std::move(registry_.mcp_get_or_start_servers({&server->config(), 1}, std::move(stop)).front());
    if (!anew)
        return fail(fmt::format("MCP server '{}' not running: {}", name, anew.error().sentence),
                    anew.error().kind);
    take(name, std::move(*anew));
    return server.get();
}

void McpRunState::take(const std::string& name, McpRegistry::Server server) {
    // Erased first: if no processes can be had for the new server, the record of its predecessor
    // must not stand in for them. Being taken before the run makes a call, the record holds
    // nothing that its calls started.
    found_.erase(name);
    if (auto processes = processes_of_server(server->config())) found_.emplace(name, std::move(*processes));
    handles_[name] = std::move(server);
}

std::vector<std::string> McpRunState::end_what_calls_started(const std::set<pid_t>& processes_with_windows) {
    constexpr auto time_to_save = 800ms;
    std::vector<std::string> told;
    for (const auto& [name, found] : found_) {
        auto now = processes_of_server(handles_.at(name)->config());
        // Another mark means another tree than the one recorded, so the two lists of processes
        // cannot be compared.
        if (!now || now->mark != found.mark) continue;
        // With 10 and 11 recorded and 10, 11 and 15 running now, 15 is left as started since. If
        // nothing is left, the server is not touched.
        std::erase_if(now->processes, [&](pid_t id) { return found.processes.contains(id); });
        if (now->processes.empty()) continue;
        const bool has_window = std::ranges::any_of(
            now->processes, [&](pid_t id) { return processes_with_windows.contains(id); });
        // One new process with a window is enough to spare the whole tree, because the end below
        // is not limited to the new processes.
        if (has_window || serves_others(*now)) {
            told.push_back(fmt::format("What the tool server \"{}\" has started is still running.", name));
            continue;
        }
        // Takes the server along with what it started. handles_ keeps its entry, so
        // running_server() can start it anew from there.
        end_process_tree(0, now->mark, time_to_save);
        told.push_back(fmt::format(
            "What the tool server \"{}\" had started was ended too; a part of it may be done.", name));
    }
    return told;
}

} // namespace zizo
