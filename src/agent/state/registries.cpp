/*
 * Keeps the running runs by id and passes stops and the user's updates on to them. A run enters
 * with register_active_run(), fetches updates while it works, closes with take_last_updates() and
 * leaves with unregister_run(). The lock guards the two maps but not browser_tasks_, so connect()
 * has to come before other threads cancel or steer. Mandates are kept apart from the runs and stay
 * when those unregister.
 */
#include "agent/state/registries.h"

#include "base/text.h"

#include <utility>

// A stop wakes whoever waits for it, in our thread, and the browser link has locks of its own: both are
// called without ours.
namespace zizo {

std::string helpers_of(std::string_view run_id) {
    // The id's own colons become dashes, and a last colon ends it: "main:2" gives "sub:main-2:",
    // which no helper of "main:21" begins with.
    return "sub:" + replace_all(std::string(run_id), ":", "-") + ":";
}

bool is_helper(std::string_view run_id) { return run_id.starts_with("sub:"); }

bool is_researcher(std::string_view run_id) { return is_helper(run_id) && run_id.ends_with(":researcher"); }

void RunRegistries::connect(BrowserTasks browser_tasks) { browser_tasks_ = std::move(browser_tasks); }

std::stop_token RunRegistries::register_active_run(std::string_view run_id) {
    const std::lock_guard held(lock_);
    Run& run = runs_[std::string(run_id)];
    // A stop source can't be reset. A new one keeps an earlier cancel from stopping the run that
    // comes now, while holders of the old token stay stopped.
    if (run.stop.stop_requested()) run.stop = std::stop_source();
    ++run.registered;
    run.takes_updates = true;
    return run.stop.get_token();
}

void RunRegistries::unregister_run(std::string_view run_id) {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    if (run != runs_.end() && --run->second.registered == 0) runs_.erase(run);
}

bool RunRegistries::is_active(std::string_view run_id) const {
    const std::lock_guard held(lock_);
    return runs_.contains(run_id);
}

std::vector<std::string> RunRegistries::agent_active_runs() const {
    const std::lock_guard held(lock_);
    std::vector<std::string> ids;
    for (const auto& [id, run] : runs_)
        ids.push_back(id);
    return ids;
}

void RunRegistries::cancel_run(std::string_view run_id) {
    // The copy made below shares the run's stop state, so it works even if the run unregisters
    // meanwhile. For an unknown id there is no state, and request_stop() does nothing.
    std::stop_source stop(std::nostopstate);
    {
        const std::lock_guard held(lock_);
        if (const auto run = runs_.find(run_id); run != runs_.end()) stop = run->second.stop;
    }
    stop.request_stop();
    if (browser_tasks_.cancel) browser_tasks_.cancel(run_id);
}

std::size_t RunRegistries::cancel_all_runs() {
    const auto ids = agent_active_runs();
    for (const std::string& id : ids)
        cancel_run(id);
    return ids.size();
}

bool RunRegistries::agent_steer(std::string_view run_id, std::string_view text) {
    const std::string_view update = trim(text);
    if (update.empty()) return false;
    const bool taken_in_the_browser = browser_tasks_.steer && browser_tasks_.steer(run_id, update);
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    if (run == runs_.end() || !run->second.takes_updates) return taken_in_the_browser;
    run->second.updates.emplace_back(update);
    const std::string helpers = helpers_of(run_id);
    // The map is sorted, so the helpers stand side by side from the first id that isn't less than
    // their prefix.
    for (auto helper = runs_.lower_bound(helpers);
         helper != runs_.end() && helper->first.starts_with(helpers); ++helper)
        helper->second.updates.emplace_back(update);
    return true;
}

std::vector<std::string> RunRegistries::take_user_updates(std::string_view run_id) {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    return run == runs_.end() ? std::vector<std::string>() : std::exchange(run->second.updates, {});
}

bool RunRegistries::has_user_updates(std::string_view run_id) const {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    return run != runs_.end() && !run->second.updates.empty();
}

std::vector<std::string> RunRegistries::take_last_updates(std::string_view run_id) {
    const std::lock_guard held(lock_);
    const auto run = runs_.find(run_id);
    if (run == runs_.end()) return {};
    // Decided under the same lock that empties the list, so no update slips in between. A waiting
    // update is returned and leaves the run open, so the caller has to ask again until nothing
    // comes.
    run->second.takes_updates = !run->second.updates.empty();
    return std::exchange(run->second.updates, {});
}

void RunRegistries::keep_mandate(std::shared_ptr<Mandate> mandate) {
    const std::lock_guard held(lock_);
    // The reference points into the mandate itself, not into the pointer that is moved. The
    // mandate must not be null.
    const std::string& id = mandate->id;
    mandates_.insert_or_assign(id, std::move(mandate));
}

std::shared_ptr<Mandate> RunRegistries::take_mandate(std::string_view id) {
    const std::lock_guard held(lock_);
    const auto kept = mandates_.find(id);
    if (kept == mandates_.end()) return nullptr;
    std::shared_ptr<Mandate> mandate = std::move(kept->second);
    mandates_.erase(kept);
    return mandate;
}

} // namespace zizo
