#include "link/browser_tools.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// The run itself, or one of its sub-agents.
bool works_for_the_browser(std::string_view run_id) {
    return run_id.starts_with("browser:") || run_id.starts_with("sub:browser-");
}

Result<std::string> browser_result_text(Delegations& delegations, const ToolCallContext& context,
                                        const std::string& id) {
    return "Browser task result:\n" + TRY(delegations.tool_check_browser_task(id, 600s, context.stop));
}

Result<std::string> delegate_to_browser(Delegations& delegations, const ToolCallContext& context,
                                        const ToolArguments& arguments) {
    const auto instruction = arguments.trimmed("instruction");
    if (!instruction) return fail("delegate_to_browser needs an 'instruction' describing the web task.");
    if (works_for_the_browser(context.run_id))
        return fail("This task came from the browser agent - do the desktop part and return the result "
                    "instead of delegating back to the browser.");
    const std::string id = TRY(delegations.tool_delegate_to_browser(
        context.run_id, *instruction, delegation_options(arguments), context.stop));
    if (!arguments.flag("background")) return browser_result_text(delegations, context, id);
    return fmt::format("Started the browser task in the background (task_id: {}). Continue with other local "
                       "work, then call check_browser_task with this id to get the result.",
                       id);
}

} // namespace

void add_browser_tools(ToolSet& tools, Delegations& delegations) {
    tools.add("delegate_to_browser", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return tool_outcome(delegate_to_browser(delegations, context, arguments));
    });
    tools.add("check_browser_task", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        const auto id = arguments.trimmed("task_id");
        if (!id) return tool_error("check_browser_task needs the 'task_id' from delegate_to_browser.");
        return tool_outcome(browser_result_text(delegations, context, *id));
    });
}

} // namespace zizo
