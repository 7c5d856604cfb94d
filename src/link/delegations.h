#pragma once

#include "agent/state/project.h"
#include "agent/tool.h"
#include "link/bridge_memory.h"
#include "link/bridge_state.h"
#include "link/link_tasks.h"

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The tasks that we have handed to the browser, from their start until somebody collects what came of them.
// Each belongs to one connection: only that one is told of it, and only that one is believed.
class Delegations {
public:
    Delegations(BridgeState& connections, LinkTasks& tasks, BridgeMemory& memory, RunFiles& files,
                Events& events, Clock& clock)
        : connections_(connections), tasks_(tasks), memory_(memory), files_(files), events_(events),
          clock_(clock) {}

    // Gives the task's id. Waits a moment for a browser that is not linked yet. `source` is the run that
    // asks.
    Result<std::string> tool_delegate_to_browser(std::string_view source, std::string_view instruction,
                                                 const Json& options, std::stop_token stop);

    // The browser's text, its files being saved. Once for each task; one that outlasts the limit is given up,
    // and a stop gives up the result.
    Result<std::string> tool_check_browser_task(const std::string& id, std::chrono::seconds limit,
                                                std::stop_token stop);
    // The same, but after the limit or a stop the task goes on and can be collected later.
    enum class Missing { unknown, awaited_by_another, still_running };
    std::expected<Result<std::string>, Missing> collect(const std::string& id, Milliseconds limit,
                                                        std::stop_token stop);

    // They only ask the browser. Its answer ends the task.
    void bridge_cancel_browser_task(const std::string& id);
    bool bridge_steer_browser_task(const std::string& id, std::string_view text); // false: it does not run
    void cancel_tasks_of(std::string_view source);                                // and of its sub-agents
    bool steer_tasks_of(std::string_view source, std::string_view text);

    void bridge_fail_delegation(const std::string& id, Failure failure);
    void give_up_tasks_of(ConnectionId browser);
    void look_after_silent_tasks(); // every few seconds
    std::size_t tasks_running() const;

    // The browser's frames "result", "progress" and "status".
    void take_result(ConnectionId from, Json frame);
    void take_progress(ConnectionId from, const Json& frame);
    void link_browser_status(ConnectionId from, const Json& frame);

private:
    struct PendingDelegation {
        std::string id, source;
        ConnectionId conn_id;
    };
    struct Uncollected {
        std::chrono::steady_clock::time_point started;
        std::optional<Result<std::string>> outcome{};
        bool awaited = false;
    };
    std::vector<PendingDelegation> pending(const std::function<bool(const PendingDelegation&)>& wanted) const;
    std::optional<PendingDelegation> find_pending(std::string_view id) const;
    std::optional<PendingDelegation> task_of_frame(ConnectionId from, const Json& frame) const;
    void finish(const std::string& id, Result<std::string> outcome);

    BridgeState& connections_;
    LinkTasks& tasks_;
    BridgeMemory& memory_;
    RunFiles& files_;
    Events& events_;
    Clock& clock_;

    mutable std::mutex lock_;
    std::condition_variable_any answered_;
    std::vector<PendingDelegation> pending_delegations_;
    std::map<std::string, Uncollected> delegation_results_;
    std::uint16_t delegation_seq_ = 1;
};

// What the browser is given beside the instruction, out of a tool's arguments.
Json delegation_options(const ToolArguments& arguments);

} // namespace zizo
