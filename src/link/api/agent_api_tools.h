#pragma once

#include "agent/tool.h"
#include "link/bridge.h"

#include <atomic>
#include <cstdint>
#include <stop_token>
#include <string>

namespace zizo {

Json agent_api_tools_list(bool allow_desktop); // as agent_api_tools.json describes them

// What other agents can have done: tasks in the user's browser, and on his desktop when he allows it.
class AgentApiTools {
public:
    explicit AgentApiTools(Bridge& bridge) : bridge_(bridge) {}

    // The result of "tools/call". A failure is one too.
    Json agent_api_tools_call(bool allow_desktop, const Json& params, std::stop_token client_left,
                              std::stop_token stop);

private:
    Result<std::string> call(std::string_view tool, const ToolArguments& arguments, bool allow_desktop,
                             std::stop_token client_left, std::stop_token stop);
    std::string zizo_status(bool allow_desktop) const;
    Result<std::string> browser_task(const std::optional<std::string>& instruction,
                                     const ToolArguments& arguments, std::stop_token stop);
    Result<std::string> browser_task_result(const std::string& id, const ToolArguments& arguments,
                                            std::stop_token stop);
    Result<std::string> browser_task_steer(const std::string& id, const ToolArguments& arguments);
    Result<std::string> desktop_task(const ToolArguments& arguments, std::stop_token stop);
    std::string next_source() { return "api:" + std::to_string(++task_counter_); }

    Bridge& bridge_;
    std::atomic<std::uint64_t> task_counter_ = 0;
};

} // namespace zizo
