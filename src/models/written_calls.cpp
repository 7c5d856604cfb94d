// The form that the Hermes models have made common.
#include "models/written_calls.h"

#include "base/json.h"
#include "base/text.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view opening = "<tool_call>", closing = "</tool_call>";

std::optional<WrittenCall> call_in(std::string_view block) {
    const auto call = parse_json(trim(block));
    if (!call) return std::nullopt;
    const auto name = text_member(*call, "name");
    if (!name || is_blank(*name)) return std::nullopt;
    const Json* arguments = member(*call, "arguments");
    if (!arguments) arguments = member(*call, "parameters");
    if (!arguments) return WrittenCall{{*name, "{}"}, block};
    return WrittenCall{
        {*name, arguments->is_string() ? arguments->get<std::string>() : write_json(*arguments)}, block};
}

struct Block {
    std::optional<WrittenCall> call;
    std::size_t size; // with its closing tag, which a model may leave out at the very end
};

// A text that it writes to a file may hold a closing tag too.
Block block_at_the_start_of(std::string_view text) {
    for (std::size_t end = text.find(closing); end != text.npos; end = text.find(closing, end + 1))
        if (auto call = call_in(text.substr(0, end))) return {std::move(call), end + closing.size()};
    if (auto call = call_in(text)) return {std::move(call), text.size()};
    const std::size_t end = text.find(closing);
    return {std::nullopt, end == text.npos ? text.size() : end + closing.size()};
}

// "The tag <tool_call> opens it" is no call.
bool begins_a_call(std::string_view text) {
    const std::string_view inside = trim_start(text);
    return inside.starts_with('{') || inside.starts_with('[') || inside.starts_with('<');
}

// Whether what follows the text stands in a code fence, or in a line that is quoted or indented as code is.
bool is_shown_behind(std::string_view text) {
    std::string_view fence; // the signs that have opened it
    const auto lines = split(text, "\n");
    for (const std::string_view line : lines) {
        const std::string_view marked = line.substr(std::min(line.find_first_not_of(" \t>*-"), line.size()));
        const std::size_t length = std::min(marked.find_first_not_of(marked.substr(0, 1)), marked.size());
        if (!marked.starts_with("```") && !marked.starts_with("~~~")) continue;
        if (fence.empty())
            fence = marked.substr(0, length);
        else if (marked.starts_with(fence) && is_blank(marked.substr(length)))
            fence = {};
    }
    const std::string_view last = lines.back();
    return !fence.empty() || trim_start(last).starts_with('>') || last.starts_with("    ") ||
           last.starts_with('\t') || last.ends_with('`');
}

bool is_thought_behind(std::string_view text) {
    const std::size_t begin = text.rfind("<think>"), end = text.rfind("</think>");
    return begin != text.npos && (end == text.npos || end < begin);
}

} // namespace

std::optional<WrittenCalls> calls_at_the_end(std::string_view text) {
    WrittenCalls found{.text = text};
    std::size_t behind = 0; // the last call
    for (std::size_t at = 0; (at = text.find(opening, at)) != text.npos;) {
        const std::string_view inside = text.substr(at + opening.size());
        if (!begins_a_call(inside)) {
            at += opening.size();
            continue;
        }
        if (found.text.size() == text.size() || !is_blank(text.substr(behind, at - behind)))
            found = {.text = text.substr(0, at)};
        Block block = block_at_the_start_of(inside);
        found.all_readable &= block.call.has_value();
        if (block.call) found.calls.push_back(std::move(*block.call));
        behind = at = at + opening.size() + block.size;
    }
    const bool ends_in_them = found.text.size() < text.size() && is_blank(text.substr(behind));
    if (!ends_in_them || is_shown_behind(found.text) || is_thought_behind(found.text)) return std::nullopt;
    return found;
}

} // namespace zizo
