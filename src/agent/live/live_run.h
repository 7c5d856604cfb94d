#pragma once

#include "agent/live/voice.h"
#include "agent/mandate.h"
#include "agent/run/calls/standing.h"
#include "agent/run/run_services.h"
#include "agent/state/ledger.h"
#include "desktop/desktop_state.h"

namespace zizo {

// A live run at work: what outlasts its connections.
struct LiveRun {
    const RunServices& services;
    const UserSession user;
    const std::string id, task;
    const bool with_voice;
    const std::stop_token stop;
    const std::chrono::steady_clock::time_point started = services.clock.steady_now();
    LiveVoice voice{};

    std::optional<std::string> handle{}; // with which the server takes the conversation up again
    bool task_sent = false;              // on any connection
    int reconnects = 0;
    std::string last_said{};               // by the model
    std::vector<std::string> said_since{}; // by both, in order: "User: Take the second one."

    struct Done {
        std::string summary;
        bool success;
    };
    std::optional<Done> done{}; // the model has called task_done

    DesktopState desktop{.shared = &services.shared_desktop};
    const std::shared_ptr<Mandate> mandate = std::make_shared<Mandate>();
    RunLedger ledger{};
    std::string conversation{}; // before it began
    bool needs_a_yes = false;   // see tool.h
    Standing standing{{}};
    std::vector<std::string> actions{}; // "✓ Opening mousepad"
    std::uint32_t action_count = 0;     // also those beyond the limit
    std::string failed_call{};          // the last one, if it failed
    std::uint32_t failures_of_that = 0; // in a row

    void hear(std::string words) {
        said_since.push_back("User: " + words);
        ledger.user_words.push_back(std::move(words));
        standing.user_has_spoken();
    }
    std::string status() const {
        return with_voice ? "Live: watching your screen and listening" : "Live: watching your screen";
    }
    bool is_out_of_time() const { return services.clock.steady_now() - started > 28min; }
};

} // namespace zizo
