/*
 * Writes one and the same tool call in many notations of language models, as input for tests. Each
 * notation is a template with the placeholders FUNC and PATH. The function fills in both and
 * returns one string for each template, in the order of the table.
 */
#pragma once

#include "base/text.h"

#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A call with a path and the content "5", as the models' own templates have it.
inline std::vector<std::string> call_in_each_form(std::string_view tool, std::string_view path) {
    // A comma ends a form, not a line: neighbouring literals without a comma between them are
    // joined into one. The forms differ in the key for the arguments, in their quotes, and in
    // whether an end marker follows. In JSON the content is a quoted string, while in several tag
    // forms the 5 stands bare and nothing in the text tells it from a number.
    static const std::string forms[] = {
        R"(<tool_call>
{"name": "FUNC", "arguments": {"path": "PATH", "content": "5"}}
</tool_call>)",
        R"(<tool_call>[{"name": "FUNC", "arguments": {"path": "PATH", "content": "5"}}])",
        "<tool_call>\n<function=FUNC>\n<parameter=path>\nPATH\n</parameter>\n<parameter=content>\n5\n</"
        "parameter>\n</function>\n"
        "</tool_call>",
        "<tool_call>FUNC\n<arg_key>path</arg_key>\n<arg_value>PATH</arg_value>\n<arg_key>content</"
        "arg_key>\n<arg_value>5</arg_value>\n"
        "</tool_call>",
        R"(<|python_tag|>{"name": "FUNC", "parameters": {"path": "PATH", "content": "5"}}<|eom_id|>)",
        R"(<|python_tag|>FUNC.call(path="PATH", content="5"))",
        R"(<|python_start|>[FUNC(path='PATH', content='5')]<|python_end|>)",
        R"(<function=FUNC>{"path": "PATH", "content": "5"}</function>)",
        R"([FUNC(path="PATH", content="5")])",
        R"({"type": "function", "name": "FUNC", "parameters": {"path": "PATH", "content": "5"}})",
        R"([TOOL_CALLS] [{"name": "FUNC", "arguments": {"path": "PATH", "content": "5"}}]</s>)",
        R"([TOOL_CALLS]FUNC{"path": "PATH", "content": "5"})",
        R"([TOOL_CALLS]FUNC[CALL_ID]Ab3[ARGS]{"path": "PATH", "content": "5"})",
        "<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>function<｜tool▁sep｜>FUNC\n```json\n{\"path\": "
        "\"PATH\", \"content\": \"5\"}\n```"
        "<｜tool▁call▁end｜><｜tool▁calls▁end｜>",
        R"(<｜tool▁calls▁begin｜><｜tool▁call▁begin｜>FUNC<｜tool▁sep｜>{"path": "PATH", "content": "5"}<｜tool▁call▁end｜>)",
        R"(<｜DSML｜function_calls>
<｜DSML｜invoke name="FUNC">
<｜DSML｜parameter name="path" string="true">PATH</｜DSML｜parameter>
<｜DSML｜parameter name="content" string="true">5</｜DSML｜parameter>
</｜DSML｜invoke>
</｜DSML｜function_calls>)",
        R"(<|tool_calls_section_begin|><|tool_call_begin|>functions.FUNC:0<|tool_call_argument_begin|>{"path": "PATH", "content": "5"})"
        "<|tool_call_end|><|tool_calls_section_end|>",
        R"(<minimax:tool_call><invoke name="FUNC"><parameter name="path">PATH</parameter><parameter name="content">5</parameter></invoke>)"
        "</minimax:tool_call>",
        R"(<|channel|>commentary to=functions.FUNC <|constrain|>json<|message|>{"path": "PATH", "content": "5"}<|call|>)",
        R"(<|tool_call|>[{"type": "function", "function": {"name": "FUNC", "arguments": {"path": "PATH", "content": "5"}}}]<|/tool_call|>)",
        R"(<|START_ACTION|>[{"tool_call_id": "0", "tool_name": "FUNC", "parameters": {"path": "PATH", "content": "5"}}]<|END_ACTION|>)",
    };
    std::vector<std::string> calls;
    for (const std::string& form : forms)
        calls.push_back(replace_all(replace_all(form, "FUNC", tool), "PATH", path));
    return calls;
}

} // namespace zizo
