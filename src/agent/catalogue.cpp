/*
 * Reads the embedded list of tools and finds a tool's record by its name.
 */
#include "agent/catalogue.h"

#include "base/embedded_file.h"

#include <algorithm>

EMBED_FILE(catalogue, "agent/catalogue.json")

namespace zizo {

namespace {

const ToolRecord* find_built_in(std::string_view name) {
    const auto tools = built_in_tools();
    const auto found =
        std::ranges::find_if(tools, [&](const ToolRecord& tool) { return tool.declaration.name == name; });
    return found == tools.end() ? nullptr : &*found;
}

} // namespace

std::span<const ToolRecord> built_in_tools() {
    // Parsed at the first call and kept until the program ends, so that spans, pointers and
    // references into it stay valid.
    static const auto all = read_json<std::vector<ToolRecord>>(catalogue()).value();
    return all;
}

bool is_built_in_tool(std::string_view name) { return find_built_in(name) != nullptr; }

const ToolRecord& tool_record(std::string_view name) {
    // Static because a reference to it is returned; its effect is Effect::unknown by default.
    static const ToolRecord unknown;
    const ToolRecord* found = find_built_in(name);
    return found ? *found : unknown;
}

} // namespace zizo
