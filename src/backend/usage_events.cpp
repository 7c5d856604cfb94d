/*
 * Collects usage events while the user shares them and posts them from a worker in the background.
 * analytics_queue_event() filters the parameters, appends to waiting_ and starts flush() unless
 * one is already due; flush() waits four seconds, then empties the queue in batches. lock_ guards
 * the queue, the flag and the session times, and is let go while a batch is sent, so that queuing
 * need not wait for the network.
 */
#include "backend/usage_events.h"

#include "base/encoding.h"
#include "base/files.h"
#include "base/text.h"
#include "settings/window_preferences.h"

#include <algorithm>

namespace zizo {

namespace {

constexpr std::size_t most_waiting = 200, most_in_a_batch = 20;
constexpr std::int64_t quiet_between_sessions = 1800; // seconds

// Nothing that could be something the user wrote.
Json harmless(const Json& parameters) {
    // Parameters that are no object, such as the null from analytics_track(), give an empty
    // object.
    Json kept = Json::object();
    if (!parameters.is_object()) return kept;
    for (const auto& [name, value] : parameters.items()) {
        const auto* text = value.get_ptr<const std::string*>();
        // "dark" is kept, "dark mode" is dropped for its space, and so is a text of more than 64
        // bytes.
        const bool is_word =
            text && text->size() <= 64 && std::ranges::none_of(to_characters(*text), is_white_space);
        if (value.is_boolean() || value.is_number() || is_word) kept[name] = value;
    }
    return kept;
}

} // namespace

UsageEvents::UsageEvents(BackendClient& client, const WindowPreferences& preferences, Workers& workers,
                         std::string version, const std::optional<fs::path>& folder, Clock& clock)
    : client_(client), preferences_(preferences), workers_(workers), version_(std::move(version)),
      id_file_(folder ? *folder / "analytics_id" : fs::path()), clock_(clock) {}

void UsageEvents::analytics_queue_event(const std::string& name, const Json& parameters) {
    if (!preferences_.load_window_prefs().share_usage_stats) return;
    const std::int64_t now = clock_.unix_milliseconds() / 1000;

    const std::lock_guard held(lock_);
    waiting_.push_back({{"name", name}, {"params", harmless(parameters)}});
    // The 201st event pushes out the oldest.
    if (waiting_.size() > most_waiting) waiting_.pop_front();
    // A pause of exactly 1800 seconds still belongs to the session; 1801 begin a new one.
    if (session_start_ == 0 || now - last_event_ > quiet_between_sessions) session_start_ = now;
    last_event_ = now;
    if (!std::exchange(flush_is_due_, true))
        workers_.run([this, user = client_.present_user()](std::stop_token stop) { flush(user, stop); });
}

void UsageEvents::flush(const UserSession& user, std::stop_token stop) {
    const bool in_time = clock_.sleep(4s, stop);
    std::unique_lock held(lock_);
    // Cleared under the lock before the queue is emptied, so that an event queued from here on
    // starts a flush of its own and is not left behind.
    flush_is_due_ = false;
    while (in_time && !waiting_.empty()) {
        Json events = Json::array();
        while (!waiting_.empty() && events.size() < most_in_a_batch) {
            events.push_back(std::move(waiting_.front()));
            waiting_.pop_front();
        }
        const std::string session_id = std::to_string(session_start_);
        held.unlock();
        if (!preferences_.load_window_prefs().share_usage_stats) return; // the user has changed his mind
        const Json batch = {{"app", "desktop"},           {"appVersion", version_},
                            {"clientId", client_id()},    {"events", std::move(events)},
                            {"platform", "linux-x86_64"}, {"sessionId", session_id}};
        const BackendRequest request{.path = "/api/analytics/collect", .body = batch, .limit = 5s};
        const bool is_his = user.is_signed_in() && !user.has_left();
        (void)(is_his ? user.send(request, stop) : client_.send(request, stop));
        held.lock();
    }
}

std::string UsageEvents::client_id() {
    // A second flush may begin while the first is still sending; both must get the same id.
    std::call_once(id_known_, [this] {
        const auto stored = id_file_.empty() ? Result<std::string>() : read_file(id_file_, 1000);
        id_ = stored && is_valid_utf8(*stored) ? std::string(trim(*stored)) : "";
        // A stored id of up to seven bytes counts as none and is replaced.
        if (id_.size() > 7) return;
        id_ = random_uuid();
        if (!id_file_.empty()) (void)replace_file(id_file_, id_, Access::only_the_owner);
    });
    return id_;
}

} // namespace zizo
