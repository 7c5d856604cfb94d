// The Kaggle API: JSON over HTTPS with a bearer token.
#include "models/own/kaggle.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/text.h"
#include "models/own/requests.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

std::string kaggle_error_text(int status, std::string_view body) {
    if (status == 401 || status == 403)
        return "Kaggle rejected the token. Create a new one on Kaggle -> Settings -> API -> Create new "
               "token, and paste it here.";
    if (status == 429) return "Kaggle says too many requests right now - wait a minute and try again.";
    const std::string message = text_member(parse_json(body).value_or(Json()), "message").value_or("");
    return fmt::format("Kaggle answered HTTP {}: {}", status,
                       is_blank(message) ? first_characters(body, 200) : std::string_view(message));
}

} // namespace

bool KernelStatus::is(std::string_view word) const { return replace_all(status, "_", "") == word; }

bool KernelStatus::has_ended() const {
    constexpr std::string_view ends[] = {"error", "complete", "canceled", "cancelled", "cancelacknowledged"};
    return std::ranges::any_of(ends, [this](std::string_view end) { return is(end); });
}

Result<std::string> KaggleAccount::kaggle_detect_username(std::stop_token stop) const {
    const Json notebooks = TRY(kaggle_get_json("/kernels/list?group=profile&pageSize=5", std::move(stop)));
    for (const Json& notebook : notebooks.is_array() ? notebooks : Json::array()) {
        const std::string reference = text_member(notebook, "ref").value_or("");
        if (const auto name = split(reference, "/").front(); !name.empty()) return std::string(name);
    }
    return fail(
        "Your account has no notebooks yet, so the username could not be detected - type it in (it is "
        "the name in your Kaggle profile URL).");
}

Result<KernelStatus> KaggleAccount::kaggle_kernel_status(std::stop_token stop) const {
    const auto answer = kaggle_get_json(fmt::format("/kernels/status?userName={}&kernelSlug={}",
                                                    percent_encode(config_.kaggle_username),
                                                    percent_encode(config_.kernel_slug)),
                                        std::move(stop));
    if (!answer && answer.error().status == 404) return KernelStatus{"not_found"};
    if (!answer) return std::unexpected(answer.error());
    return KernelStatus{lower_case(text_member(*answer, "status").value_or("unknown")),
                        text_member(*answer, "failureMessage").value_or("")};
}

Result<std::string> KaggleAccount::push(std::string_view script, std::stop_token stop) const {
    Json notebook = {{"slug", config_.kaggle_username + "/" + config_.kernel_slug},
                     {"newTitle", config_.kernel_slug},
                     {"text", script},
                     {"kernelType", "script"},
                     {"language", "python"},
                     {"isPrivate", true},
                     {"enableGpu", true},
                     {"enableInternet", true},
                     {"machineShape", "NvidiaTeslaT4"}};
    for (const char* list : {"categoryIds", "competitionDataSources", "datasetDataSources",
                             "kernelDataSources", "modelDataSources"})
        notebook[list] = Json::array();
    HttpRequest request = own_model_request("POST", address_, "/kernels/push", config_.kaggle_token, 60s);
    request.headers.push_back({"Content-Type", "application/json"});
    request.body = write_json(notebook);

    const Json answer = parse_json(TRY(send(request, std::move(stop)))).value_or(Json());
    if (const std::string error = text_member(answer, "error").value_or(""); !error.empty())
        return fail("Kaggle refused the push: " + error);
    const std::string reference = text_member(answer, "ref").value_or("");
    return reference.empty() ? config_.kernel_slug : reference;
}

Result<Json> KaggleAccount::kaggle_get_json(std::string_view path, std::stop_token stop) const {
    auto answer = parse_json(
        TRY(send(own_model_request("GET", address_, path, config_.kaggle_token, 20s), std::move(stop))));
    if (!answer) return fail("Unexpected answer from Kaggle: " + answer.error().sentence);
    return answer;
}

Result<std::string> KaggleAccount::send(const HttpRequest& request, std::stop_token stop) const {
    const auto response = http_.send(request, std::move(stop));
    if (!response) return fail("Could not reach Kaggle: " + response.error().sentence, response.error().kind);
    std::string body = without_secrets(to_valid_utf8(response->body), config_);
    if (!response->succeeded()) return refusal(*response, kaggle_error_text(response->status, body));
    return body;
}

} // namespace zizo
