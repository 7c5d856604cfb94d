#include "models/own/own_model.h"

#include "base/waiting.h"
#include "models/own/kaggle.h"

#include <fmt/format.h>

namespace zizo {

namespace {

std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

std::string_view next_step_for(const KernelStatus& notebook) {
    if (notebook.is("running"))
        return "A session is running but this app does not know its address - press Start (it will take "
               "over).";
    if (notebook.is("notfound")) return "Your model server has not been created yet - press Start.";
    return "Your model server is asleep - press Start, or just ask it something and it starts itself.";
}

} // namespace

OwnModel::OwnModel(HttpClient& http, ResearchSettings& settings, Events& events, Workers& workers,
                   OwnModelAddresses addresses, Clock& clock)
    : http_(http), settings_(settings), events_(events), workers_(workers), addresses_(std::move(addresses)),
      clock_(clock) {}

Result<ResearchConfigView> OwnModel::research_config_set(const ConfigUpdate& update) {
    const ResearchConfigView view(TRY(
        settings_.change([&](ResearchConfig& config) { return kaggle_config_validate(config, update); })));
    events_.emit("research-config", view);
    return view;
}

// ---- Start

Result<ResearchProgress> OwnModel::research_start(std::stop_token stop) {
    if (config().kaggle_token.empty()) return fail("Add your Kaggle token first (Settings -> My AI model).");
    TRY(find_username(std::move(stop)));
    if (config().access_key.empty()) TRY(research_config_set({}));

    const std::lock_guard held(lock_);
    if (status_.state == DeployState::starting) return snapshot();
    start_ = {};
    if (!workers_.run(std::bind_front(&OwnModel::kaggle_deploy_task, this, config(), start_)))
        return stopped();
    status_.log.clear();
    started_ = clock_.steady_now();
    set_state(DeployState::starting, "Starting your model on Kaggle…");
    return snapshot();
}

Result<> OwnModel::find_username(std::stop_token stop) {
    if (!config().kaggle_username.empty()) return {};
    const std::string name =
        TRY(KaggleAccount(http_, addresses_.kaggle, config()).kaggle_detect_username(std::move(stop)));
    if (config().kaggle_username.empty()) TRY(research_config_set({.kaggle_username = name}));
    return {};
}

void OwnModel::kaggle_deploy_task(const ResearchConfig& config, std::stop_source start,
                                  std::stop_token program_ends) {
    const AnyStop either(start.get_token(), std::move(program_ends));
    const std::stop_token stop = either.token();
    const auto unless_stopped = [&](auto change) {
        const std::lock_guard held(lock_);
        if (!stop.stop_requested()) change();
    };
    const auto log = [&](std::string line) { unless_stopped([&] { add_log_line(std::move(line)); }); };

    log("Checking whether your server is already running…");
    if (const auto running = my_ai_probe(http_, config, stop)) {
        log("It is already running - nothing to start.");
        return unless_stopped([&] { set_ready(*running); });
    }
    if (stop.stop_requested()) return;
    const auto server = kaggle_deploy({http_, addresses_, clock_, log}, config, stop);
    unless_stopped([&] {
        if (!server) return set_failed(server.error());
        const auto saved = settings_.change([&](ResearchConfig& now) -> Result<> {
            now.last_url = server->url;
            now.server_ctx = server->context;
            return {};
        });
        if (!saved) return set_failed(saved.error());
        add_log_line("Ready.");
        set_ready(server->model);
    });
}

// ---- Look and stop

ResearchProgress OwnModel::research_status(std::stop_token stop) {
    std::unique_lock held(lock_);
    if (status_.state == DeployState::starting) return snapshot();
    const ResearchConfig asked = config();
    held.unlock();
    const auto model = my_ai_probe(http_, asked, std::move(stop));
    held.lock();

    // A start or a stop that came meanwhile knows better.
    if (status_.state == DeployState::starting || config().last_url != asked.last_url) return snapshot();
    if (model)
        set_ready(*model);
    else if (asked.last_url.empty() && status_.state == DeployState::ready)
        set_state(DeployState::off, "Stopped");
    else if (!asked.last_url.empty() && status_.state != DeployState::error)
        set_state(DeployState::off,
                  fmt::format("Asleep ({}). It starts again when you use it.", model.error().sentence));
    return snapshot();
}

Result<ResearchProgress> OwnModel::research_stop(std::stop_token stop) {
    std::unique_lock held(lock_);
    const bool was_starting = status_.state == DeployState::starting;
    start_.request_stop();
    if (was_starting) set_failed(fail("Start cancelled.", FailureKind::declined).error());
    const ResearchConfig asked = config();

    if (!asked.last_url.empty()) {
        held.unlock();
        std::string what_came_of_it = ask_server_to_end(http_, asked, std::move(stop));
        held.lock();
        if (!start_.stop_requested()) return snapshot(); // it has been started anew
        add_log_line(std::move(what_came_of_it));
        TRY(forget_server(asked.last_url));
    }
    if (!was_starting) set_state(DeployState::off, "Stopped");
    return snapshot();
}

Result<> OwnModel::forget_server(const std::string& url) {
    TRY(settings_.change([&](ResearchConfig& now) -> Result<> {
        if (now.last_url == url) now.last_url.clear();
        return {};
    }));
    return {};
}

ResearchTestResult OwnModel::research_test(std::stop_token stop) {
    if (config().kaggle_token.empty()) return {.message = "No Kaggle token saved yet."};
    const auto found = find_username(stop);
    const ResearchConfig asked = config();
    if (!found && asked.kaggle_username.empty())
        return {
            .message = fmt::format(
                "Your token is saved, but your Kaggle username could not be found automatically ({}). Type "
                "it in the Kaggle username box (it is the name in your profile URL, kaggle.com/<username>) "
                "and press Test connection again.",
                found.error().sentence)};

    const std::string& user = asked.kaggle_username;
    const auto notebook = KaggleAccount(http_, addresses_.kaggle, asked).kaggle_kernel_status(stop);
    if (!notebook) return {.username = user, .message = notebook.error().sentence};
    const auto model = my_ai_probe(http_, asked, stop);
    return {.token_ok = true,
            .username = user,
            .kernel_status = notebook->status,
            .server_ok = model.has_value(),
            .message = model ? fmt::format("Connected as {}. Your model ({}) answered in {} ms.", user,
                                           model->name, model->latency_ms)
                             : fmt::format("Connected to Kaggle as {}. {}", user, next_step_for(*notebook))};
}

// ---- Use

Result<ResearchConfig> OwnModel::my_ai_ensure_running(const StatusSink& tell, std::stop_token stop) {
    const ResearchConfig now = config();
    if (!now.enabled)
        return fail("My AI model is turned off in Settings -> My AI model. Switch it on to use it.");
    if (now.kaggle_token.empty())
        return fail(
            "Your Kaggle model is not set up. Open Settings -> My AI model, paste your Kaggle token and "
            "press Start.");
    if (my_ai_probe(http_, now, stop)) return now;
    if (stop.stop_requested()) return stopped();
    if (!now.auto_start)
        return fail(
            "Your Kaggle model is asleep and auto-start is off. Press Start in Settings -> My AI model.");

    tell("Your Kaggle model is asleep - starting it (first start takes about 8-10 minutes)…");
    if (const auto started = research_start(stop); !started)
        return stop.stop_requested() ? stopped() : std::unexpected(started.error());
    return wait_until_ready(tell, std::move(stop));
}

Result<ResearchConfig> OwnModel::wait_until_ready(const StatusSink& tell, std::stop_token stop) {
    const auto start = clock_.steady_now();
    for (auto told = start; clock_.steady_now() - start <= 40min;) {
        if (!clock_.sleep(2s, stop)) return stopped();
        const auto now = clock_.steady_now();
        std::unique_lock held(lock_);
        if (status_.state == DeployState::ready) return config();
        if (status_.state == DeployState::error) return fail(status_.message, failure_kind_);
        if (status_.state == DeployState::off && now - start > 30s) return fail("The model did not start.");
        const std::string newest = status_.log.empty() ? "" : status_.log.back();
        held.unlock();
        if (now - told <= 20s) continue;
        tell(fmt::format("Still starting ({}s): {}", (now - start) / 1s, newest));
        told = now;
    }
    return fail("Gave up waiting for the model to start.");
}

Result<MyAiChatResult> OwnModel::ask(const ResearchConfig& config, MyAiRequest request,
                                     std::stop_token stop) {
    if (request.messages.empty()) return fail("Nothing to send.");
    auto answer = my_ai_chat_stream(http_, config, std::move(request), std::move(stop));
    if (answer) answer->is_cut_off = ends_.is_cut_off(config.last_url, *answer);
    return answer;
}

void OwnModel::note_asleep(const std::string& url) {
    const std::lock_guard held(lock_);
    (void)forget_server(url); // it holds also when it cannot be saved
    if (status_.state != DeployState::starting && config().last_url.empty())
        set_state(DeployState::off, "Asleep");
}

// ---- The status. Pages are told under the lock, so that the last that they hear is the truth.

ResearchProgress OwnModel::snapshot() const {
    const ResearchConfig now = config();
    ResearchProgress progress = status_;
    if (progress.state == DeployState::starting)
        progress.elapsed_secs = (clock_.steady_now() - started_) / 1s;
    progress.configured = !now.kaggle_username.empty() && !now.kaggle_token.empty();
    return progress;
}

void OwnModel::set_state(DeployState state, std::string message) {
    status_.state = state;
    status_.message = std::move(message);
    events_.emit("research-progress", snapshot());
}

void OwnModel::set_ready(const ProbedModel& model) {
    status_.latency_ms = model.latency_ms;
    status_.model = model.name;
    set_state(DeployState::ready, "Ready");
}

void OwnModel::set_failed(const Failure& failure) {
    // Kaggle's refusal is none of the model's server.
    failure_kind_ = failure.kind == FailureKind::http_status ? FailureKind::other : failure.kind;
    add_log_line("Failed: " + failure.sentence);
    set_state(DeployState::error, failure.sentence);
}

void OwnModel::add_log_line(std::string line) {
    constexpr std::size_t most_lines = 60;
    if (status_.log.size() == most_lines) status_.log.erase(status_.log.begin());
    status_.log.push_back(std::move(line));
    events_.emit("research-progress", snapshot());
}

} // namespace zizo
