#include "agent/run/agent_run.h"

#include "agent/progress.h"
#include "base/text.h"
#include "base/waiting.h"

namespace zizo {

namespace {

// The conversation in which the run was filed. A new tab learns its own from nothing else.
std::optional<std::string> file_run(const RunServices& services, OpenConversation& open,
                                    const OpenConversation::Turn& turn, AgentLogRequest log,
                                    Milliseconds patience) {
    OneAnswer<std::string> filed;
    services.workers.run([&backend = services.backend, &open, turn, log = std::move(log),
                          answer = filed.sender()](std::stop_token stop) {
        const auto conversation = backend_log_agent_run(backend, log, std::move(stop));
        if (!conversation) return;
        open.end_turn(turn, *conversation);
        answer.send(*conversation);
    });
    const auto conversation = filed.wait(patience);
    return conversation ? std::optional(*conversation) : std::nullopt;
}

} // namespace

// The backend knows no word for a run that got only half the way.
std::string status_in_history(RunEnd::Kind kind) {
    return kind == RunEnd::Kind::done ? "done" : kind == RunEnd::Kind::cancelled ? "cancelled" : "failed";
}

Result<ChatReply> answer_of_run(const RunServices& services, OpenConversation& open,
                                const OpenConversation::Turn& turn, const std::string& task, RunEnd end) {
    // Whoever has stopped a run wants it over. Otherwise the request's own limit comes first.
    const Milliseconds patience = end.kind == RunEnd::Kind::cancelled ? 5s : 10min;
    auto conversation = file_run(services, open, turn,
                                 {.conversation_id = turn.conversation,
                                  .task = task,
                                  .result = end.text,
                                  .status = status_in_history(end.kind)},
                                 patience);
    return ChatReply{std::move(end.text), std::move(conversation)};
}

std::unexpected<Failure> failure_of_run(const RunServices& services, const OpenConversation::Turn& turn,
                                        const std::string& source, const std::string& task, RunEnd end) {
    emit_progress_event(services.events,
                        {.source = source,
                         .kind = "error",
                         .message = end.text,
                         .end = end.kind == RunEnd::Kind::cancelled ? Ending::stopped : Ending::failed});
    log_act_run_task(services.backend, services.workers,
                     {.conversation_id = turn.conversation,
                      .task = task,
                      .result = "⚠️ " + std::string(first_characters(end.text, 600)),
                      .status = status_in_history(end.kind)});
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
