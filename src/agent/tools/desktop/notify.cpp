#include "agent/tools/desktop/notify.h"

namespace zizo {

void add_notify_tool(ToolSet& tools, Notifications& notifications) {
    tools.add("notify", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        const Json* title = arguments.value("title");
        const auto shown =
            notifications.show(title && title->is_string() ? title->get<std::string>() : "Zizo",
                               arguments.text("message"), context.stop);
        return shown ? tool_ok("Notification shown.")
                     : tool_error("could not show a notification: " + shown.error().sentence);
    });
}

} // namespace zizo
