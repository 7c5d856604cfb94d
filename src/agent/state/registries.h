#pragma once

#include "agent/mandate.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zizo {

// A run's helpers: "sub:main-2:1.3:worker" works for "main:2".
std::string helpers_of(std::string_view run_id); // how their ids begin
bool is_helper(std::string_view run_id);
bool is_researcher(std::string_view run_id); // a helper that may only look

// How the rest of the program talks to running runs, which it knows by their ids ("main:2", "copilot",
// "sub:...").
class RunRegistries {
public:
    // What the browser link adds: tasks that a run handed to the browser are cancelled and steered with it.
    struct BrowserTasks {
        std::function<void(std::string_view run_id)> cancel;
        std::function<bool(std::string_view run_id, std::string_view text)> steer;
    };
    void connect(BrowserTasks browser_tasks);

    // The run stops when the token does: on cancel_run() from now on. Who has other reasons to stop it adds
    // them with AnyStop (base/waiting.h). Runs that share an id share their stop, and each unregisters.
    std::stop_token register_active_run(std::string_view run_id);
    void unregister_run(std::string_view run_id);
    bool is_active(std::string_view run_id) const;
    std::vector<std::string> agent_active_runs() const; // in byte order

    void cancel_run(std::string_view run_id);
    std::size_t cancel_all_runs(); // how many were asked to stop

    // Its helpers hear it too. False: nobody took it.
    bool agent_steer(std::string_view run_id, std::string_view text);
    std::vector<std::string> take_user_updates(std::string_view run_id);
    bool has_user_updates(std::string_view run_id) const;
    // Before the run ends. When there are none, agent_steer() takes no more for it.
    std::vector<std::string> take_last_updates(std::string_view run_id);

    // Of runs that were interrupted, for those that go on with them. Null: not since the program has started.
    void keep_mandate(std::shared_ptr<Mandate> mandate);
    std::shared_ptr<Mandate> take_mandate(std::string_view id);

private:
    struct Run {
        std::stop_source stop;
        std::size_t registered = 0;
        std::vector<std::string> updates;
        bool takes_updates = true;
    };
    mutable std::mutex lock_;
    std::map<std::string, Run, std::less<>> runs_;
    std::map<std::string, std::shared_ptr<Mandate>, std::less<>> mandates_;
    BrowserTasks browser_tasks_;
};

// A run that is registered for as long as this lives.
class ActiveRun {
public:
    ActiveRun(RunRegistries& runs, std::string id)
        : runs_(runs), id_(std::move(id)), stop_(runs.register_active_run(id_)) {}
    ActiveRun(const ActiveRun&) = delete;
    ~ActiveRun() { runs_.unregister_run(id_); }

    std::stop_token stop() const { return stop_; }

private:
    RunRegistries& runs_;
    const std::string id_;
    const std::stop_token stop_;
};

} // namespace zizo
