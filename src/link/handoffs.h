#pragma once

#include "link/bridge_state.h"
#include "link/link_config.h"
#include "link/link_services.h"
#include "link/link_tasks.h"

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The tasks that the browser hands to the desktop: two run at a time, as "browser:<id>", the others wait in
// their order. News of a task goes to the browser that gave it. When that has gone, one that is linked later
// may be it again, and one that was there beside it never is: it would have done twice what was done already.
class Handoffs {
public:
    Handoffs(const LinkServices& services, BridgeState& connections, LinkSettings& settings, LinkTasks& tasks)
        : services_(services), connections_(connections), settings_(settings), tasks_(tasks) {}

    // The browser's frames "desktop_task", "desktop_cancel" and "status_request".
    void link_desktop_task(ConnectionId from, const Json& frame);
    void link_desktop_cancel(ConnectionId from, const Json& frame);
    void link_status_reply(ConnectionId from, const Json& frame);

    void link_forward_progress(std::string_view payload); // of "agent-progress", whichever run it is of

    void browser_has_left(ConnectionId browser);
    void browser_is_linked(ConnectionId browser);

    bool cancel(const std::string& id); // true: it was running, and ends in a moment
    void give_up_tasks_of(ConnectionId browser);
    void give_up_all();
    void user_leaves(); // what still waits was asked of him

private:
    struct Handoff {
        std::string id;       // as we call it: two browsers may number their tasks alike
        std::string their_id; // as the browser that gave it does
        std::string task, prompt;
        UserSession user; // who was at the program when it came
        ConnectionId giver = 0;
        std::set<ConnectionId> strangers{}; // that were linked when it left
        bool runs = false;
        std::uint32_t told_position = 0;
    };
    // For a browser that has gone, maybe in the moment in which it was told.
    using Time = std::chrono::steady_clock::time_point;
    struct KeptResult {
        Handoff of;
        Json fields;
        Time ended;
        std::optional<Time> giver_told{};
        bool was_handed_on = false; // to one that may be the giver
    };
    using Wanted = std::function<bool(const Handoff&)>;
    void give_up(const Wanted& wanted);
    void run(const Handoff& handoff, std::shared_ptr<ActiveRun> registration, std::stop_token stop);

    // With the lock held, which keeps the frames and events of a task in their order.
    Handoff* find(std::string_view id);
    Handoff* find_given(ConnectionId from, std::string_view their_id, std::string_view task = {});
    KeptResult* find_kept(ConnectionId from, std::string_view their_id, std::string_view task);
    bool may_be_giver(ConnectionId browser, const Handoff& handoff) const;
    void tell_result(KeptResult& result);
    void forget_old_results();
    std::string free_id(const std::string& their_id);
    void move_up();
    void start(Handoff& handoff);
    bool withdraw(const Wanted& wanted, const char* why); // of those that wait
    void link_desktop_result(std::string id, const Result<std::string>& outcome);
    std::optional<ConnectionId> whom_it_concerns(const Handoff& handoff); // none: nobody who is there
    // Gives the one that was told.
    std::optional<ConnectionId> tell_browser(const Handoff& handoff, std::string_view type,
                                             Json fields = Json::object());

    const LinkServices& services_;
    BridgeState& connections_;
    LinkSettings& settings_;
    LinkTasks& tasks_;

    std::mutex lock_;
    std::vector<Handoff> handoffs_; // in the order in which they came
    std::vector<KeptResult> results_;
};

} // namespace zizo
