#pragma once

#include "models/chat_completions.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The calls that a text ends in: <tool_call>{"name": "read_file", "arguments": {"path": "a.txt"}}</tool_call>
// or any other form that models are taught (call_forms.h).
struct WrittenCall : CompletedCall {
    std::string_view written; // as it stands between its marks
};
struct WrittenCalls {
    std::string_view text; // before them
    std::vector<WrittenCall> calls;
    bool all_readable = true; // else some hold no call that one could make out
};
// Whoever writes more behind them waits for no result, and what stands in a code fence, a quotation or
// thoughts is only shown. Calls without any mark count only if they are all that is said, and of these tools.
// None: the text ends in no calls.
std::optional<WrittenCalls> calls_at_the_end(std::string_view text,
                                             std::span<const std::string> offered = {});
// Whether a code fence with calls is all that is said. Small models mean them, others show how one looks.
bool is_call_in_fence(std::string_view text, std::span<const std::string> offered);

} // namespace zizo
