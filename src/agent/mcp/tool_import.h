#pragma once

#include "base/json.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// An MCP server's tools as a model can be told of them.
namespace zizo {

struct McpTool {
    std::string name;         // for the model: "mcp__server__tool"
    std::string server, tool; // as the user and the server call them
    std::string description;
    Json parameters;
};

// Adds what a server has listed, under names that are not taken yet. Returns how many.
std::size_t import_mcp_tools(const std::string& server, std::span<const Json> listed,
                             std::vector<McpTool>& tools);

// The subset of JSON Schema that models take. What it cannot say becomes a text that holds JSON. References
// lead into `root`, the whole of the schema.
Json sanitize_input_schema(const Json& schema, const Json& root, int depth = 0);

// What a model has written for such parameters, as the server wants it: those texts are values again.
Json arguments_for_server(Json written, const Json& parameters);

// Those that have something to do with the query, the best first; all for a query without words.
std::vector<McpTool> rank_mcp_tools(std::string_view query, const std::optional<std::string>& server,
                                    std::span<const McpTool> tools);

} // namespace zizo
