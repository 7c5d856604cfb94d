#include "base/waiting.h"
#include "local-backend/endpoints.h"

namespace zizo {

namespace {

Result<Json> step(const Call& call) { return call.services.answers.agent_step(call.body, call.stop); }

std::string event(const Json& data) { return "data: " + write_json(data) + "\n\n"; }

Result<ServedResponse> stream(const Call& call) {
    ServedResponse response;
    response.content_type = "text/event-stream";
    response.stream = [&answers = call.services.answers, request = call.body](const auto& send,
                                                                              std::stop_token stop) {
        std::stop_source nobody_listens;
        const AnyStop either(stop, nobody_listens.get_token());
        const auto answer = answers.agent_answer(
            request,
            [&](std::string_view piece) {
                if (!send(event({{"delta", piece}}))) nobody_listens.request_stop();
            },
            either.token());
        if (answer)
            send(event({{"done", true}, {"text", *answer}}));
        else
            send(event({{"error", answer.error().sentence}, {"status", status_of(answer.error())}}));
    };
    return response;
}

} // namespace

std::vector<Endpoint> agent_endpoints() {
    return {{"POST", "/api/agent/step", For::signed_in, step},
            {"POST", "/api/agent/stream", For::signed_in, stream}};
}

} // namespace zizo
