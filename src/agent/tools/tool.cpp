/*
 * Reads the arguments of a tool call by type and runs the tool that the call names. ToolArguments
 * only refers to the JSON, so it must not outlive the call. ToolSet looks the name up, wraps the
 * arguments, and turns an unknown name or a standard exception into an error outcome.
 */
#include "agent/tools/tool.h"

#include "base/text.h"

#include <algorithm>
#include <exception>

namespace zizo {

std::string ToolArguments::text(std::string_view key) const { return text_member(args_, key).value_or(""); }

std::optional<std::string> ToolArguments::trimmed(std::string_view key) const {
    const std::string whole = text(key);
    const std::string_view kept = trim(whole);
    return kept.empty() ? std::nullopt : std::optional(std::string(kept));
}

bool ToolArguments::flag(std::string_view key) const { return bool_member(args_, key).value_or(false); }

std::optional<std::uint64_t> ToolArguments::count(std::string_view key) const {
    const Json* found = value(key);
    if (!found || !found->is_number_integer()) return std::nullopt;
    // The unsigned case is tested first, because a value above the signed range would come out of
    // get<std::int64_t>() as a negative number.
    if (!found->is_number_unsigned() && found->get<std::int64_t>() < 0) return std::nullopt;
    return found->get<std::uint64_t>();
}

std::uint64_t ToolArguments::count(std::string_view key, std::uint64_t otherwise, std::uint64_t least,
                                   std::uint64_t most) const {
    // The default is clamped as well. With a default of 4096 and a range of 64 to 16384, 20 gives
    // 64, but -5 counts as absent and gives 4096.
    return std::clamp(count(key).value_or(otherwise), least, most);
}

std::optional<std::int64_t> ToolArguments::integer(std::string_view key) const {
    return integer_member(args_, key);
}

std::optional<double> ToolArguments::number(std::string_view key) const { return number_member(args_, key); }

const Json* ToolArguments::value(std::string_view key) const { return member(args_, key); }

// A second tool of the same name replaces the first.
void ToolSet::add(std::string name, Tool tool) { tools_.insert_or_assign(std::move(name), std::move(tool)); }

bool ToolSet::has(std::string_view name) const { return tools_.contains(name); }

ToolOutcome ToolSet::execute_tool(const ToolCallContext& context, const ToolCall& call) const {
    const auto tool = tools_.find(call.name);
    if (tool == tools_.end()) return tool_error("Unknown tool: " + call.name);
    // One tool's failure should end its call and not the run, so it goes back to the model as
    // text.
    try {
        return tool->second(context, ToolArguments(call.args));
    } catch (const std::exception& failure) {
        return tool_error(std::string("task failed: ") + failure.what());
    }
}

} // namespace zizo
