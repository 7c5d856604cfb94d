#pragma once

#include "backend/backend_client.h"
#include "base/clock.h"
#include "base/workers.h"

#include <cstdint>
#include <deque>
#include <filesystem>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

class WindowPreferences; // settings/window_preferences.h

// Counts how the program is used, while the user allows it. Events wait some seconds for others and are then
// sent together; what cannot be sent is forgotten. Never fails and never waits.
class UsageEvents {
public:
    UsageEvents(BackendClient& client, const WindowPreferences& preferences, Workers& workers,
                std::string version, const std::optional<std::filesystem::path>& folder,
                Clock& clock = system_clock());

    // Of the parameters only numbers, booleans and single words are kept.
    void analytics_queue_event(const std::string& name, const Json& parameters);

    // For the pages, which may have nothing to add.
    void analytics_track(const std::string& name, const std::optional<Json>& parameters) {
        analytics_queue_event(name, parameters.value_or(Json()));
    }

private:
    void flush(const UserSession& user, std::stop_token stop);
    std::string client_id();

    BackendClient& client_;
    const WindowPreferences& preferences_;
    Workers& workers_;
    const std::string version_;
    const std::filesystem::path id_file_;
    Clock& clock_;

    std::mutex lock_;
    std::deque<Json> waiting_;
    bool flush_is_due_ = false;
    std::int64_t last_event_ = 0, session_start_ = 0; // seconds since 1970

    std::once_flag id_known_;
    std::string id_;
};

} // namespace zizo
