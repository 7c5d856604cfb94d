#include "agent/run/agent_run.h"

#include "agent/progress.h"
#include "base/encoding.h"
#include "base/text.h"
#include "base/waiting.h"

namespace zizo {

namespace {

struct FiledRun {
    std::string filing;                         // of a failed run: its source
    std::optional<std::string> conversation_id; // none: it could not be filed

    static constexpr auto fields() {
        return record(field("filing", &FiledRun::filing),
                      field("conversation_id", &FiledRun::conversation_id));
    }
};

// A new tab learns its conversation from the reply. Where the history takes its time, the answer doesn't wait
// for it, and the place follows as an event.
ChatReply filed_reply(const RunServices& services, OpenConversation& open, const OpenConversation::Turn& turn,
                      AgentLogRequest log) {
    constexpr Milliseconds patience = 1s;
    ChatReply reply{log.result, std::nullopt};
    OneAnswer<std::optional<std::string>> filed;
    const std::string filing = random_uuid(); // the next run in this tab may end before the event comes
    services.workers.run([&backend = services.backend, &events = services.events, &open, turn, filing,
                          log = std::move(log), answer = filed.sender()](std::stop_token stop) {
        const auto tell = [&](const std::optional<std::string>& place) {
            if (place) open.end_turn(turn, *place);
            if (!answer.send(place)) events.emit("run-filed", FiledRun{filing, place});
        };
        file_agent_run(backend, turn.user, log, tell, std::move(stop));
    });
    const auto place = filed.wait(patience);
    if (place)
        reply.conversation_id = *place;
    else if (place.error() == decltype(filed)::Missing::timed_out)
        reply.filing = filing;
    return reply;
}

} // namespace

// The backend knows no word for a run that got only half the way.
std::string status_in_history(RunEnd::Kind kind) {
    return kind == RunEnd::Kind::done ? "done" : kind == RunEnd::Kind::cancelled ? "cancelled" : "failed";
}

ChatReply answer_of_run(const RunServices& services, OpenConversation& open,
                        const OpenConversation::Turn& turn, const std::string& task, RunEnd end) {
    return filed_reply(services, open, turn,
                       {.conversation_id = turn.conversation,
                        .task = task,
                        .result = std::move(end.text),
                        .status = status_in_history(end.kind)});
}

std::unexpected<Failure> failure_of_run(const RunServices& services, const OpenConversation::Turn& turn,
                                        const std::string& source, const std::string& task, RunEnd end) {
    emit_progress_event(services.events,
                        {.source = source,
                         .kind = "error",
                         .message = end.text,
                         .end = end.kind == RunEnd::Kind::cancelled ? Ending::stopped : Ending::failed});
    log_act_run_task(services.backend, services.workers, turn.user,
                     {.conversation_id = turn.conversation,
                      .task = task,
                      .result = "⚠️ " + std::string(first_characters(end.text, 600)),
                      .status = status_in_history(end.kind)},
                     [&events = services.events, source](const std::optional<std::string>& place) {
                         events.emit("run-filed", FiledRun{source, place});
                     });
    return fail(std::move(end.text));
}

Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop) {
    if (is_blank(request.task)) return fail("Empty task.");
    request.conversation_id = turn.conversation;
    const std::string source = request.source, task = request.task;
    RunEnd end = run_agent_task(services, std::move(request), std::move(stop));
    if (end.kind == RunEnd::Kind::failed) return failure_of_run(services, turn, source, task, std::move(end));
    return answer_of_run(services, open, turn, task, std::move(end));
}

} // namespace zizo
