/*
 * Turns pasted JSON into a list of server objects, checks it and hands it to the BackendClient,
 * and writes the client's list back as text. The text passes through read_servers, which brings
 * the accepted shapes to one array, and then each entry through check. Saving comes last, so one
 * bad entry leaves the earlier list as it was.
 */
#include "backend/mcp_servers.h"

#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

bool can_be_reached(const Json& server) {
    return !is_blank(text_member(server, "command").value_or("")) ||
           !is_blank(text_member(server, "url").value_or(""));
}

// Programs write {"mcpServers": {"name": {…}}}, {"mcp": {"servers": {…}}} or what else their makers liked,
// and people also copy the innermost object alone.
const Json& servers_in(const Json& given) {
    // can_be_reached tells a wrapper from a server that happens to have such a name: {"mcp":
    // {"command": "x"}} is one server called "mcp". For {"mcp": {"servers": {…}}} the function
    // descends twice. The result refers into `given`, which must outlive it.
    for (const char* key : {"mcpServers", "servers", "context_servers", "mcp"})
        if (const Json* inner = member(given, key); inner && inner->is_object() && !can_be_reached(*inner))
            return servers_in(*inner);
    return given;
}

Json servers_by_name(const Json& given) {
    Json list = Json::array();
    for (const auto& [name, server] : servers_in(given).items()) {
        if (!server.is_object()) continue;
        Json named = server;
        // The key wins over a "name" inside the object.
        named["name"] = name;
        // The first address found becomes "url": an existing "url" stays, and "serverUrl" goes
        // before "httpUrl".
        for (const char* key : {"serverUrl", "httpUrl"})
            if (!named.contains("url") && named.contains(key)) named["url"] = named[key];
        list.push_back(std::move(named));
    }
    return list;
}

// It would be saved, and never be there.
Result<> check(const Json& server) {
    const std::string name = text_member(server, "name").value_or("");
    if (is_blank(name)) return fail("Each MCP server needs a \"name\".");
    if (!can_be_reached(server))
        return fail(fmt::format("The MCP server \"{}\" has neither a \"command\" nor a \"url\".", name));
    return {};
}

Result<Json> read_servers(std::string_view text) {
    // Blank text is a valid empty list, so saving it removes the servers, whereas "{}" fails below
    // as holding none.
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
    for (const Json& server : servers)
        TRY(check(server));
    if (const auto saved = client.set_mcp_servers(servers); !saved)
        return fail("The servers could not be saved and last until the program ends: " +
                    saved.error().sentence);
    return fmt::format("Saved {} server(s).", servers.size());
}

} // namespace zizo
