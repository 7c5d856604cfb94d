#include "models/written_calls.h"

#include "base/regular_expression.h"
#include "base/text.h"
#include "models/call_forms.h"

#include <algorithm>

namespace zizo {

namespace {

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

// <think>, <thinking>, [THINK], ◁think▷: each model has its own.
bool is_thought_behind(std::string_view text) {
    static const RegularExpression mark(
        R"([<\[◁](/?)[\w|:]{0,20}(?:think|thought|reasoning)[\w|:]{0,20}[>\]▷])",
        RegularExpression::Case::ignored);
    const auto marks = mark.find_all(text);
    return !marks.empty() && marks.back().groups[1]->empty();
}

// Without any mark an answer may well look like a call: an object of a name and more. So it has to be the
// whole reply, and to name a tool that there is.
std::optional<WrittenCalls> unmarked_calls(std::string_view text, std::span<const std::string> offered) {
    const std::size_t begin = std::min(text.find_first_of("{["), text.size());
    if (!is_blank(text.substr(0, begin))) return std::nullopt;
    ReadCalls read = read_calls(text.substr(begin));
    const auto is_offered = [&](const WrittenCall& call) {
        return std::ranges::find(offered, call.name) != offered.end();
    };
    if (read.calls.empty() || !read.all_readable || !std::ranges::all_of(read.calls, is_offered) ||
        !is_blank(text.substr(begin + read.size)))
        return std::nullopt;
    return WrittenCalls{text.substr(0, begin), std::move(read.calls)};
}

} // namespace

std::optional<WrittenCalls> calls_at_the_end(std::string_view text, std::span<const std::string> offered) {
    for (std::size_t at = 0; (at = text.find_first_of("<[", at)) != text.npos;) {
        const std::size_t mark = call_mark_at(text.substr(at)).size();
        ReadCalls read = mark ? read_calls(text.substr(at)) : ReadCalls();
        if (read.calls.empty() && read.all_readable) { // "The tag <tool_call> opens it" is no call
            at += std::max<std::size_t>(mark, 1);
            continue;
        }
        const std::string_view before = text.substr(0, at);
        at += read.size;
        if (!is_blank(text.substr(at))) continue;
        if (is_shown_behind(before) || is_thought_behind(before)) return std::nullopt;
        return WrittenCalls{before, std::move(read.calls), read.all_readable};
    }
    return unmarked_calls(text, offered);
}

bool is_call_in_fence(std::string_view text, std::span<const std::string> offered) {
    constexpr std::string_view fence = "```";
    text = trim(text);
    const std::size_t begin = text.find('\n'), end = text.rfind(fence);
    if (!text.starts_with(fence) || !text.ends_with(fence) || begin >= end) return false;
    const auto calls = calls_at_the_end(text.substr(begin, end - begin), offered);
    return calls && is_blank(calls->text);
}

} // namespace zizo
