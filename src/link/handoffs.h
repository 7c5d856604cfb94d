#pragma once

#include "link/bridge_state.h"
#include "link/link_config.h"
#include "link/link_services.h"
#include "link/link_tasks.h"

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace zizo {

// The tasks that the browser hands to the desktop: two run at a time, as "browser:<id>", the others wait in
// their order. News of a task goes to the browser that gave it, or to the current one when that is gone.
class Handoffs {
public:
    Handoffs(const LinkServices& services, BridgeState& connections, LinkSettings& settings, LinkTasks& tasks)
        : services_(services), connections_(connections), settings_(settings), tasks_(tasks) {}

    // The browser's frames "desktop_task", "desktop_cancel" and "status_request".
    void link_desktop_task(ConnectionId from, const Json& frame);
    void link_desktop_cancel(const Json& frame);
    void link_status_reply(ConnectionId from, const Json& frame);

    void link_forward_progress(std::string_view payload); // of "agent-progress", whichever run it is of

    bool cancel(const std::string& id);           // true: it was running, and ends in a moment
    void withdraw_tasks_of(ConnectionId browser); // those that have not started
    void give_up_all();

private:
    struct Handoff {
        std::string id, task, prompt;
        std::uint32_t told_position = 0;
    };
    void run(const Handoff& handoff, std::shared_ptr<ActiveRun> registration, std::stop_token stop);

    // With the lock held, which keeps the frames and events of a task in their order.
    void move_up();
    void start(Handoff handoff);
    bool withdraw(const std::function<bool(const Handoff&)>& wanted, const char* why);
    void link_desktop_result(const std::string& id, const Result<std::string>& outcome);
    void tell_browser(const std::string& id, std::string_view type, Json fields = Json::object());

    const LinkServices& services_;
    BridgeState& connections_;
    LinkSettings& settings_;
    LinkTasks& tasks_;

    std::mutex lock_;
    std::map<std::string, ConnectionId> givers_; // of the tasks that wait or run
    std::deque<Handoff> queue_;
};

} // namespace zizo
