#pragma once

#include "models/written_calls.h"

#include <cstddef>
#include <string_view>
#include <vector>

namespace zizo {

// The forms in which models are taught to write a call, where no server reads it for them:
//   <tool_call>{"name": "f", "arguments": {}}</tool_call>, also with a list of them
//   <tool_call><function=f><parameter=a>…</parameter></function></tool_call>
//   <tool_call>f<arg_key>a</arg_key><arg_value>…</arg_value></tool_call>
//   <|python_tag|>{"name": "f", "parameters": {}}, <function=f>{}</function>, [f(a="…")]
//   [TOOL_CALLS][{"name": "f", "arguments": {}}], [TOOL_CALLS]f[ARGS]{}
//   <｜tool▁call▁begin｜>f<｜tool▁sep｜>{}<｜tool▁call▁end｜>
//   <|tool_call_begin|>functions.f:0<|tool_call_argument_begin|>{}<|tool_call_end|>
//   <function_calls><invoke name="f"><parameter name="a">…</parameter></invoke></function_calls>
// They have in common that marks stand around a name and its arguments. So nobody has to know whose they are.
struct ReadCalls {
    std::vector<WrittenCall> calls;
    bool all_readable = true; // else some hold no call that one could make out, or are cut off
    std::size_t size = 0;     // up to where there are calls and marks
};
ReadCalls read_calls(std::string_view text);

// At the beginning of a text. Empty: none that speaks of calls.
std::string_view call_mark_at(std::string_view text);

} // namespace zizo
