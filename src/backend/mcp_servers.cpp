#include "backend/mcp_servers.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// {"mcpServers": {"name": {…}}}, as other programs write it, also without the outer object.
Json servers_by_name(const Json& given) {
    const Json* servers = member(given, "mcpServers");
    if (!servers) servers = member(given, "servers");
    if (!servers || !servers->is_object()) servers = &given;
    Json list = Json::array();
    for (const auto& [name, server] : servers->items()) {
        if (!server.is_object()) continue;
        Json named = server;
        named["name"] = name;
        if (!named.contains("url") && named.contains("serverUrl")) named["url"] = named["serverUrl"];
        list.push_back(std::move(named));
    }
    return list;
}

Result<Json> read_servers(std::string_view text) {
    if (is_blank(text)) return Json::array();
    auto given = parse_json(trim(text));
    if (!given) return fail("Invalid JSON: " + given.error().sentence);
    if (given->is_array()) return given;
    if (!given->is_object())
        return fail("MCP servers must be a JSON array or an {\"mcpServers\": {…}} object.");
    Json list = servers_by_name(*given);
    if (list.empty()) return fail("No MCP servers found in that JSON.");
    return list;
}

} // namespace

std::string get_mcp_servers(BackendClient& client) { return write_json_pretty(client.mcp_servers()); }

Result<std::string> set_mcp_servers(BackendClient& client, const std::string& json) {
    const Json servers = TRY(read_servers(json));
    if (const auto saved = client.set_mcp_servers(servers); !saved)
        return fail("The servers could not be saved and last until the program ends: " +
                    saved.error().sentence);
    return fmt::format("Saved {} server(s).", servers.size());
}

} // namespace zizo
