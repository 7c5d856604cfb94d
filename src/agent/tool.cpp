/*
 * Turns tool calls into labels, reads their arguments and keeps the set of tools. A ToolSet is
 * filled with add(); after that, offer_only_while() and offer_argument_only_while() can tie a tool
 * or an argument to a condition, and do nothing for a name that hasn't been added. declarations()
 * asks those conditions anew each time, but find() doesn't, so a tool that isn't offered can still
 * be found and run.
 */
#include "agent/tool.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

namespace zizo {

namespace {

// What stands for "query:60" or "path|a file" in a label.
std::string shown_argument(std::string_view place_holder, const Json& args) {
    // Before "|" stands the name with its form, after it the text for a missing argument.
    // "query:60" cuts `query` at 60 characters; a form that is none of the words below has to be a
    // number, or std::stoul throws.
    const auto choices = split(place_holder, "|"), parts = split(choices.front(), ":");
    const std::string_view name = parts.front(), form = parts.size() > 1 ? parts[1] : "";
    if (form == "integer") return std::to_string(integer_member(args, name).value_or(0));
    if (form == "number") return fmt::format("{}", number_member(args, name).value_or(0));
    if (form == "count") {
        const Json* list = member(args, name);
        // What is no list counts as one, and so does a missing argument.
        return std::to_string(list && list->is_array() ? list->size() : 1);
    }
    std::string text = text_member(args, name).value_or(std::string(choices.size() > 1 ? choices[1] : ""));
    return form.empty() ? text : truncate_chars_note(text, std::stoul(std::string(form)));
}

} // namespace

std::string ToolCall::label() const {
    if (tool->label.empty()) return name;
    std::string text;
    std::string_view rest = tool->label;
    // "Read {path|a file}" without a path gives "Read a file". Each "{" in a label needs its "}",
    // since the loop moves on from the closing one.
    for (std::size_t open; (open = rest.find('{')) != std::string_view::npos;) {
        const std::size_t close = rest.find('}', open);
        text.append(rest.substr(0, open))
            .append(shown_argument(rest.substr(open + 1, close - open - 1), args));
        rest.remove_prefix(close + 1);
    }
    return text.append(rest);
}

std::string ToolCall::subject() const {
    if (tool->effect == Effect::unknown) return name;
    std::vector<std::string> texts;
    for (const std::string& argument : tool->subject)
        texts.push_back(text_member(args, argument).value_or(""));
    return join(texts, " ");
}

std::vector<std::string> ToolCall::paths() const {
    std::vector<std::string> written;
    // Blank paths are left out, so the result may be shorter than the tool's list of path
    // arguments.
    for (const std::string& argument : tool->paths)
        if (std::string path = text_member(args, argument).value_or(""); !is_blank(path))
            written.push_back(std::move(path));
    return written;
}

std::string ToolArguments::text(std::string_view key) const { return text_member(args_, key).value_or(""); }

std::optional<std::string> ToolArguments::trimmed(std::string_view key) const {
    // `kept` is a view, so the whole text has to live until the copy is made.
    const std::string whole = text(key);
    const std::string_view kept = trim(whole);
    return kept.empty() ? std::nullopt : std::optional(std::string(kept));
}

bool ToolArguments::flag(std::string_view key) const { return bool_member(args_, key).value_or(false); }

std::optional<std::uint64_t> ToolArguments::count(std::string_view key) const {
    const Json* found = value(key);
    if (!found || !found->is_number_integer()) return std::nullopt;
    // The unsigned check comes first, as a number beyond the range of int64_t could look negative.
    // -1 gives none instead of wrapping to a huge count.
    if (!found->is_number_unsigned() && found->get<std::int64_t>() < 0) return std::nullopt;
    return found->get<std::uint64_t>();
}

std::uint64_t ToolArguments::count(std::string_view key, std::uint64_t otherwise, std::uint64_t least,
                                   std::uint64_t most) const {
    // The default is clamped too. With the limits 1 and 100, 500 becomes 100, but -3 gives the
    // default and not 1. `least` must not exceed `most`.
    return std::clamp(count(key).value_or(otherwise), least, most);
}

std::optional<std::int64_t> ToolArguments::integer(std::string_view key) const {
    return integer_member(args_, key);
}

std::optional<double> ToolArguments::number(std::string_view key) const { return number_member(args_, key); }

const Json* ToolArguments::value(std::string_view key) const { return member(args_, key); }

ToolOutcome Tool::execute_tool(const ToolCallContext& context, const Json& args) const {
    // A std::exception from an executor becomes the outcome of the call, so that one failing tool
    // doesn't end its caller. Exceptions of other types pass through.
    try {
        return executor(context, ToolArguments(args));
    } catch (const std::exception& failure) {
        return tool_error(std::string("task failed: ") + failure.what());
    }
}

void ToolSet::add(std::string_view name, ToolExecutor executor) {
    // A name that the catalogue lacks fails here, when the set is filled, and not at the first
    // call.
    if (!is_built_in_tool(name)) throw std::logic_error(fmt::format("The catalogue has no tool {}.", name));
    add({tool_record(name), std::move(executor)});
}

void ToolSet::add(ToolDeclaration declaration, Effect effect, ToolExecutor executor,
                  std::vector<std::filesystem::path> folders) {
    ToolRecord record{.declaration = std::move(declaration), .effect = effect, .folders = std::move(folders)};
    record.does_work = record.brings_data = record.keeps_gist = effect == Effect::unknown; // it may
    add({std::move(record), std::move(executor)});
}

void ToolSet::add(Tool tool) {
    // A tool of the same name gives way together with its conditions, so these have to be set
    // after the last add(). Pointers that find() gave for it are no longer valid.
    tools_.remove_if(
        [&](const Tool& known) { return known.record.declaration.name == tool.record.declaration.name; });
    tools_.push_back(std::move(tool));
}

void ToolSet::offer_only_while(std::string_view name, std::function<bool()> holds) {
    for (Tool& tool : tools_)
        if (tool.record.declaration.name == name) tool.is_offered = holds;
}

void ToolSet::offer_argument_only_while(std::string_view name, std::string argument,
                                        std::function<bool()> holds) {
    for (Tool& tool : tools_)
        if (tool.record.declaration.name == name) tool.arguments_offered[argument] = holds;
}

const Tool* ToolSet::find(std::string_view name) const {
    const auto found =
        std::ranges::find_if(tools_, [&](const Tool& tool) { return tool.record.declaration.name == name; });
    return found == tools_.end() ? nullptr : &*found;
}

Json ToolSet::declarations() const {
    Json all = Json::array();
    const auto offer = [&](const Tool& tool) {
        if (tool.is_offered && !tool.is_offered()) return;
        // A fresh value for each answer, so an argument that is taken out now can come back when
        // its condition holds again.
        Json declaration = to_json_value(tool.record.declaration);
        for (const auto& [argument, is_offered] : tool.arguments_offered)
            if (!is_offered()) declaration["parameters"]["properties"].erase(argument);
        all.push_back(std::move(declaration));
    };
    // Built-in tools come in the catalogue's order, whatever the order of add(); the others follow
    // as they were added.
    for (const ToolRecord& built_in : built_in_tools())
        if (const Tool* tool = find(built_in.declaration.name)) offer(*tool);
    for (const Tool& tool : tools_)
        if (!is_built_in_tool(tool.record.declaration.name)) offer(tool);
    return all;
}

Json builtin_tool_declarations(const ToolSet& tools) {
    // Works on a copy, so the caller's set stays as it is. The executor can be left empty because
    // only the declarations are used.
    ToolSet all = tools;
    all.add("update_plan", {});
    return all.declarations();
}

} // namespace zizo
