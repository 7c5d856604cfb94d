#include "agent/tools/catalogue.h"

#include "base/embedded_file.h"
#include "platform/wording.h"

#include <set>

EMBED_FILE(catalogue, "agent/tools/catalogue.json")

namespace zizo {

namespace {

Json worded(Json value) {
    static const Json shells_elsewhere = {"powershell", "pwsh", "cmd", "wsl"};
    if (value == shells_elsewhere) return {"bash", "pwsh"};
    if (value.is_string()) return wording(value.get<std::string>());
    if (value.is_structured())
        for (Json& part : value)
            part = worded(std::move(part));
    return value;
}

const Json& declarations() {
    static const Json all = worded(parse_json(catalogue()).value());
    return all;
}

} // namespace

Json builtin_tool_declarations(const ToolSet& tools) {
    Json offered = Json::array();
    for (const Json& declaration : declarations()) {
        const auto& name = declaration.at("name").get_ref<const std::string&>();
        if (tools.has(name) || name == "update_plan") offered.push_back(declaration);
    }
    return offered;
}

bool is_built_in_tool(std::string_view tool) {
    static const std::set<std::string, std::less<>> names = [] {
        std::set<std::string, std::less<>> found{"create_skill"};
        for (const Json& declaration : declarations())
            found.insert(declaration.at("name").get<std::string>());
        return found;
    }();
    return names.contains(tool);
}

std::string_view tool_param_type(std::string_view tool, std::string_view argument) {
    for (const Json& declaration : declarations()) {
        if (declaration.at("name").get_ref<const std::string&>() != tool) continue;
        const Json* declared = member(declaration.at("parameters").at("properties"), argument);
        if (!declared) return {};
        return declared->at("type").get_ref<const std::string&>();
    }
    return {};
}

} // namespace zizo
