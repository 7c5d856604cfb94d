/*
 * Serves the agent's two endpoints, both through the shared Answers. `step` returns one whole turn
 * as JSON, with what is known of the user added for a run, while `stream` sends an answer as
 * server-sent events while it is being written.
 */
#include "base/waiting.h"
#include "local-backend/endpoints.h"
#include "local-backend/personal.h"

namespace zizo {

namespace {

// From the first turn, so that all steps of a run begin alike.
std::string task_of(const Json& request) {
    const Json& turns = list_member(request, "contents");
    if (turns.empty()) return "";
    for (const Json& part : list_member(turns.front(), "parts")) {
        const std::string text = text_member(part, "text").value_or("");
        // The last mark in the first part that has one counts: "Seen. [TASK] Open mail" gives
        // "[TASK] Open mail".
        if (const std::size_t task = text.rfind("[TASK]"); task != std::string::npos)
            return text.substr(task);
    }
    return "";
}

Result<Json> step(const Call& call) {
    // Only a run has a context. Others want sound written down, and nothing else of the user in it.
    const bool is_run = call.body.contains("promptContext");
    const std::string known = is_run ? TRY(what_is_known(call, task_of(call.body))) : "";
    return call.services.answers.agent_step(call.body, known, call.stop);
}

// The blank line ends the event.
std::string event(const Json& data) { return "data: " + write_json(data) + "\n\n"; }

Result<ServedResponse> stream(const Call& call) {
    ServedResponse response;
    response.content_type = "text/event-stream";
    // This runs after `stream` has returned, so it holds its own copy of the body; the Answers it
    // only refers to must outlive it.
    response.stream = [&answers = call.services.answers, request = call.body](const auto& send,
                                                                              std::stop_token stop) {
        // When `send` fails, this stops the model too, through `either`.
        std::stop_source nobody_listens;
        const AnyStop either(stop, nobody_listens.get_token());
        const auto answer = answers.agent_answer(
            request,
            [&](std::string_view piece) {
                if (!send(event({{"delta", piece}}))) nobody_listens.request_stop();
            },
            either.token());
        // The last event repeats the whole text, or tells the failure with its status.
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
