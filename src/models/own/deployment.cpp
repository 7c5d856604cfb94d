// A Kaggle notebook, followed by polling a topic of ntfy.
#include "models/own/deployment.h"

#include "base/encoding.h"
#include "base/text.h"
#include "models/own/kaggle.h"
#include "models/own/kernel_script.h"
#include "models/own/requests.h"

#include <fmt/format.h>

#include <charconv>
#include <set>

namespace zizo {

namespace {

// "model hf.co/…, context 32768"
std::optional<std::uint32_t> context_in(std::string_view line) {
    constexpr std::string_view word = "context ";
    const std::size_t at = line.find(word);
    if (at == std::string_view::npos) return std::nullopt;
    std::uint32_t tokens = 0;
    std::from_chars(line.data() + at + word.size(), line.data() + line.size(), tokens);
    return tokens >= 1024 && tokens <= 1024 * 1024 ? std::optional(tokens) : std::nullopt;
}

class Deployment {
public:
    Deployment(const DeploymentServices& services, const ResearchConfig& config, std::stop_token stop)
        : services_(services), config_(config), kaggle_(services.http, services.addresses.kaggle, config),
          stop_(std::move(stop)) {}

    Result<DeployedServer> carry_out() {
        services_.log("Pushing the server to Kaggle…");
        const std::string notebook =
            TRY(kaggle_.push(kaggle_kernel_script(config_, services_.addresses, topic_), stop_));
        services_.log(fmt::format(
            "Started {} on a Kaggle GPU. First start takes about 8-10 minutes (model download).", notebook));
        TRY(wait_for_address());
        services_.log("Server is up - checking the connection…");
        server_.model = TRY(check_server());
        return server_;
    }

private:
    Result<> wait_for_address() {
        const auto deadline = services_.clock.steady_now() + 40min;
        for (int round = 1; services_.clock.steady_now() <= deadline; ++round) {
            TRY(pause(round == 1 ? 3s : 6s));
            TRY(read_relay());
            if (!server_.url.empty()) return {};
            // Right after the push Kaggle may still tell how the session before ended.
            if (round >= 20 && round % 10 == 0) TRY(check_notebook());
        }
        return fail("Gave up after 40 minutes. Check the notebook's log on Kaggle.");
    }

    // Every poll brings all messages again, a line of JSON each.
    Result<> read_relay() {
        const std::string path = fmt::format("/{}/json?poll=1&since=all", topic_);
        const auto poll =
            services_.http.send(own_model_request("GET", services_.addresses.relay, path, "", 15s), stop_);
        if (!poll) return {};
        for (const std::string_view line : split_lines(poll->body)) {
            const Json event = parse_json(line).value_or(Json());
            const auto id = text_member(event, "id"), message = text_member(event, "message");
            if (text_member(event, "event") == "message" && id && message && seen_.insert(*id).second)
                TRY(hear(without_secrets(*message, config_)));
        }
        return {};
    }

    Result<> hear(std::string message) {
        constexpr std::string_view mark = "LOG: ";
        if (message.starts_with("https://")) {
            server_.url = trim(message);
            return {};
        }
        if (message.starts_with(mark)) message.erase(0, mark.size());
        server_.context = context_in(message).value_or(server_.context);
        services_.log(message);
        if (message.starts_with("FAILED") || message.contains("ABORT")) return fail(std::move(message));
        return {};
    }

    Result<> check_notebook() const {
        const auto notebook = kaggle_.kaggle_kernel_status(stop_);
        if (!notebook || !notebook->has_ended()) return {};
        const std::string& why = notebook->failure_message;
        return fail(fmt::format("Kaggle ended the session before the model was ready ({}){}",
                                notebook->status, why.empty() ? "" : ": " + why));
    }

    // The name of a new tunnel takes a while to be known everywhere.
    Result<ProbedModel> check_server() const {
        constexpr int attempts = 12;
        ResearchConfig announced = config_;
        announced.last_url = server_.url;
        for (int attempt = 1;; ++attempt) {
            auto model = my_ai_probe(services_.http, announced, stop_);
            if (model) return model;
            if (attempt == attempts)
                return fail("The server announced itself but did not answer: " + model.error().sentence);
            TRY(pause(3s));
        }
    }

    Result<> pause(Milliseconds duration) const {
        if (services_.clock.sleep(duration, stop_)) return {};
        return fail("Stopped.", FailureKind::stopped);
    }

    const DeploymentServices& services_;
    const ResearchConfig& config_;
    const KaggleAccount kaggle_;
    const std::stop_token stop_;
    const std::string topic_ =
        "zrm-" + hex_encode(random_bytes(7)); // whoever knows it can read and write there

    std::set<std::string> seen_; // ids of the relay's messages
    DeployedServer server_;
};

} // namespace

Result<DeployedServer> kaggle_deploy(const DeploymentServices& services, const ResearchConfig& config,
                                     std::stop_token stop) {
    return Deployment(services, config, std::move(stop)).carry_out();
}

} // namespace zizo
