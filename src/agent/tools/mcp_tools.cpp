/*
 * Lets a run find tools of MCP servers by words and call them like built-in ones. mcp_search asks
 * the servers for their tools, ranks them and adds the best to the run's own set; a later call of
 * one goes through call_mcp_tool, which sends it to its server and turns the answer into text. The
 * run state of the servers is held by reference in these tools and must outlive them.
 */
#include "agent/tools/mcp_tools.h"

#include "agent/progress.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// An image is named by its type, without its data. An item of a kind unknown here is given as its
// JSON, so nothing is lost silently.
std::string text_of_content(const Json& item) {
    const auto type = text_member(item, "type");
    if (type == "text") return text_member(item, "text").value_or("");
    if (type == "image")
        return fmt::format("[image returned: {}]", text_member(item, "mimeType").value_or("image"));
    const Json* resource = member(item, "resource");
    if (type != "resource" || !resource) return write_json(item);
    const auto text = text_member(*resource, "text");
    return fmt::format("\n[resource {}]{}", text_member(*resource, "uri").value_or(""),
                       text ? "\n" + *text : "");
}

std::string text_of_result(const Json& result) {
    std::string text;
    for (const Json& item : list_member(result, "content"))
        text += text_of_content(item) + "\n";
    const Json* structured = member(result, "structuredContent");
    // Structured content is used just when the items gave no text, and the whole result where
    // there is neither, so the model doesn't get an empty answer.
    if (is_blank(text)) text = write_json(structured ? *structured : result);
    return std::string(trim(text));
}

ToolOutcome call_mcp_tool(McpRunState& servers, const McpTool& tool, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    // The server is asked for at each call, not kept from the search, and a failure to get it is
    // the tool's error.
    const auto server = servers.running_server(tool.server, context.stop);
    if (!server) return tool_error(server.error());
    const McpServerHandle::Watched watched(**server, context.environment);
    const auto result = (*server)->mcp_request(
        "tools/call",
        {{"name", tool.tool}, {"arguments", arguments_for_server(arguments.all(), tool.parameters)}}, 90s,
        context.stop);
    if (!result) return tool_error(result.error());

    const std::string text = text_of_result(*result);
    std::string shown = without_secrets(text, (*server)->config());
    // The request itself went well, but the tool reports a failure: its text becomes the error.
    if (bool_member(*result, "isError") == true) return tool_error(std::move(shown));
    if (const auto json = parse_json(shown)) shown = write_json(*json); // people see one line of it
    return {.text = std::move(shown), .data = {{"result", spill_large_output("mcp", text, 6000)}}};
}

void gain(ToolSet& tools, McpRunState& servers, const McpTool& tool) {
    // A second search may find the same tool, and it is not added twice.
    if (tools.has(tool.name)) return;
    const std::string description =
        truncate_ellipsis_n(fmt::format("[MCP:{}] {}", tool.server, tool.description), 400);
    // The tool is bound as a copy, since the list it was found in may be gone when it is called.
    // What it does to the machine isn't known, hence the unknown effect.
    tools.add({tool.name, description, tool.parameters}, Effect::unknown,
              std::bind_front(call_mcp_tool, std::ref(servers), tool), servers.folders_of(tool.server));
}

// What there is, for a model whose words were not the servers' own.
std::string names_of(std::span<const McpTool> tools) {
    constexpr std::size_t longest = 3000;
    std::vector<std::string> names;
    std::ranges::transform(tools, std::back_inserter(names), &McpTool::tool);
    return truncate_ellipsis(join(names, ", "), longest);
}

// Loads at most 8 tools at once and 16 in a run, since each takes room among the declarations the
// model is given.
ToolOutcome mcp_search(McpRunState& servers, Events& events, const ToolCallContext& context,
                       const ToolArguments& arguments) {
    constexpr std::size_t most_in_a_run = 16, most_at_once = 8;
    emit_remark(events, context.run_id, "Connecting to MCP…");
    // Has to come before servers.tools() is read below. A stop in the meantime ends the search
    // before any tool is added.
    const auto lines = servers.mcp_tools_to_declarations(context.stop, arguments.trimmed("server"));
    if (context.stop.stop_requested()) return tool_error("Stopped.");

    const std::size_t loaded = std::ranges::count_if(
        servers.tools(), [&](const McpTool& tool) { return context.gained->has(tool.name); });
    // The inner minimum keeps the unsigned difference from wrapping: 12 loaded leave 4, and 20
    // would leave 0.
    const std::size_t room = most_in_a_run - std::min(loaded, most_in_a_run);
    auto found = rank_mcp_tools(arguments.text("query"), arguments.trimmed("server"), servers.tools());
    // The best come first, so cutting the end drops the weaker ones. Tools already loaded count
    // here too if they are found again.
    found.resize(std::min({found.size(), room, most_at_once}));

    Json listed = Json::array();
    for (const McpTool& tool : found) {
        gain(*context.gained, servers, tool);
        listed.push_back({{"name", tool.name},
                          {"server", tool.server},
                          {"about", truncate_chars_note(tool.description, 160)}});
    }
    // A full run is asked about first: its list is empty as well, and would else be told that
    // nothing matches.
    const std::string message =
        room == 0       ? "The MCP tool limit for this run is reached; use the tools already loaded."
        : found.empty() ? "No MCP tool matches these words. Search again with the name of one of these, or "
                          "continue with the built-in tools: " +
                              names_of(servers.tools())
                        : fmt::format("{} tool(s) are now callable by the names below.", found.size());
    Json data = {{"message", message}, {"tools", std::move(listed)}, {"servers", lines}};
    // The members are set in this order, so the text is written before data is moved away.
    return {.text = write_json(data), .data = std::move(data), .amount = counted(found.size(), "tool")};
}

} // namespace

void add_mcp_search_tool(ToolSet& tools_of_the_run, McpRunState& servers, Events& events) {
    const auto names = servers.server_names();
    // Without servers the run doesn't get the tool, and the model isn't offered a search that can
    // find nothing.
    if (names.empty()) return;
    ToolRecord record = tool_record("mcp_search");
    record.declaration.description = replace_all(record.declaration.description, "{}", join(names, ", "));
    tools_of_the_run.add(
        {std::move(record), std::bind_front(mcp_search, std::ref(servers), std::ref(events))});
}

} // namespace zizo
