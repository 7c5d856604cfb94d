/*
 * Looks up a tool by name and runs it with a context made afresh from the fields, so a test can
 * change them between calls. An unknown name gives an error outcome.
 */
#pragma once

#include "agent/tool.h"
#include "desktop/desktop_state.h"
#include "support/scripted_backend.h"

namespace zizo {

// Calls tools as a run does.
class ToolCalls {
public:
    ToolSet tools;
    std::string run_id = "main";
    UserSession user = nobody();
    std::stop_source stop;
    std::shared_ptr<Mandate> mandate = std::make_shared<Mandate>();
    DesktopState desktop;

    ToolOutcome call(std::string name, Json arguments = Json::object()) {
        const ToolCallContext context{run_id, user, stop.get_token(), desktop, mandate};
        const Tool* tool = tools.find(name);
        ToolOutcome outcome =
            tool ? tool->execute_tool(context, arguments) : tool_error("Unknown tool: " + name);
        // A later call finds the newest screenshot in the desktop state. The cast assigns only the
        // Screenshot part of the picture.
        if (outcome.screenshot) static_cast<Screenshot&>(desktop.picture) = *outcome.screenshot;
        return outcome;
    }
};

} // namespace zizo
