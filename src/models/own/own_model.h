#pragma once

#include "base/workers.h"
#include "models/own/deployment.h"
#include "models/own/settings.h"
#include "platform/events.h"

#include <mutex>

namespace zizo {

enum class DeployState { off, starting, ready, error };
NAMES(DeployState, off, starting, ready, error)

// The event "research-progress".
struct ResearchProgress {
    DeployState state = DeployState::off;
    std::string message{};
    std::vector<std::string> log{}; // the newest lines of the last start
    std::uint64_t elapsed_secs = 0; // of a start under way
    std::optional<std::uint64_t> latency_ms{};
    std::optional<std::string> model{};
    bool configured = false;

    FIELDS(ResearchProgress, state, message, log, elapsed_secs, latency_ms, model, configured)
};

struct ResearchTestResult {
    bool token_ok = false;
    std::optional<std::string> username{}, kernel_status{};
    bool server_ok = false;
    std::string message{};

    FIELDS(ResearchTestResult, token_ok, username, kernel_status, server_ok, message)
};

// The user's own model on a Kaggle GPU: its settings, whether it runs, and the way to it. From any thread but
// the window's. A deployment goes on in a worker, whether or not somebody waits for it.
class OwnModel {
public:
    OwnModel(HttpClient& http, ResearchSettings& settings, Events& events, Workers& workers,
             OwnModelAddresses addresses = {}, Clock& clock = system_clock());

    ResearchConfig config() const { return settings_.kaggle_config_load(); }
    ResearchConfigView research_config_get() const { return ResearchConfigView(config()); }
    Result<ResearchConfigView> research_config_set(const ConfigUpdate& update);

    Result<ResearchProgress> research_start(std::stop_token stop); // returns when it is under way
    ResearchProgress research_status(std::stop_token stop);        // after a look at the server
    Result<ResearchProgress> research_stop(std::stop_token stop);
    ResearchTestResult research_test(std::stop_token stop);

    // Wakes the server if it sleeps, and tells meanwhile how that goes. Gives the settings with its address.
    // A start that the user has cancelled fails as `declined`.
    using StatusSink = std::function<void(std::string)>;
    Result<ResearchConfig> my_ai_ensure_running(const StatusSink& tell, std::stop_token stop);
    // With the settings that the wake-up gave. A failure leaves the address, which the next wake-up tries:
    // a tunnel that fails for a moment must not cost a new start.
    Result<MyAiChatResult> ask(const ResearchConfig& config, MyAiRequest request, std::stop_token stop);
    void note_asleep(const std::string& url); // the server that was there has gone

private:
    Result<> find_username(std::stop_token stop);
    void kaggle_deploy_task(const ResearchConfig& config, std::stop_source start,
                            std::stop_token program_ends);
    Result<ResearchConfig> wait_until_ready(const StatusSink& tell, std::stop_token stop);
    Result<> forget_server(const std::string& url);

    // With the lock held.
    ResearchProgress snapshot() const;
    void set_state(DeployState state, std::string message);
    void set_ready(const ProbedModel& model);
    void set_failed(const Failure& failure);
    void add_log_line(std::string line);

    HttpClient& http_;
    ResearchSettings& settings_;
    Events& events_;
    Workers& workers_;
    const OwnModelAddresses addresses_;
    Clock& clock_;
    MarkedEnds ends_;

    mutable std::mutex lock_;
    ResearchProgress status_;
    FailureKind failure_kind_ = FailureKind::other; // in the state `error`
    std::chrono::steady_clock::time_point started_;
    // Each start has its own. One that is stopped leaves the status alone: a newer start may have it by now.
    std::stop_source start_;
};

} // namespace zizo
