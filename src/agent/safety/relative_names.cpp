#include "agent/safety/relative_names.h"

#include "base/text.h"

#include <climits>
#include <filesystem>

namespace zizo {

namespace {

// A sentence is none.
bool may_be_relative(std::string_view text) {
    if (is_blank(text) || text.size() >= PATH_MAX || text.contains('\n') || text.contains("://"))
        return false;
    if (text.starts_with('/') || text.starts_with('~')) return false;
    return !text.contains(' ') || text.contains('/') ||
           std::filesystem::path(text).extension().string().size() > 1;
}

void add_names(const Json& value, std::vector<std::string>& names) {
    if (value.is_structured())
        for (const Json& member : value)
            add_names(member, names);
    if (!value.is_string()) return;
    const auto& text = value.get_ref<const std::string&>();
    // A list may come as text.
    if (const auto inner = text.starts_with('[') || text.starts_with('{') ? parse_json(text) : fail(""))
        add_names(*inner, names);
    else if (may_be_relative(text))
        names.push_back(std::filesystem::path(text).lexically_normal().string());
}

} // namespace

std::vector<std::string> relative_names(const ToolCall& call) {
    std::vector<std::string> names;
    if (call.tool->effect == Effect::unknown) add_names(call.args, names);
    return names;
}

} // namespace zizo
