#pragma once

#include "models/chat_completions.h"

#include <optional>
#include <string_view>
#include <vector>

namespace zizo {

// The calls that a text ends in: <tool_call>{"name": "read_file", "arguments": {"path": "a.txt"}}</tool_call>
struct WrittenCall : CompletedCall {
    std::string_view written; // as it stands between the tags
};
struct WrittenCalls {
    std::string_view text; // before them
    std::vector<WrittenCall> calls;
    bool all_readable = true; // else some hold no call that one could make out
};
// Whoever writes more behind them waits for no result, and what stands in a code fence, a quotation or
// thoughts is only shown. None: the text ends in no others.
std::optional<WrittenCalls> calls_at_the_end(std::string_view text);

} // namespace zizo
