#include "agent/run/agent_run.h"

#include "agent/progress.h"
#include "base/text.h"
#include "base/waiting.h"

namespace zizo {

namespace {

// The backend knows no word for a run that got only half the way.
std::string status_in_history(RunEnd::Kind kind) {
    return kind == RunEnd::Kind::done ? "done" : kind == RunEnd::Kind::cancelled ? "cancelled" : "failed";
}

// The conversation in which the run was filed. A backend that takes its time keeps nobody from the answer.
std::optional<std::string> file_run(const RunServices& services, OpenConversation& open,
                                    const OpenConversation::Turn& turn, AgentLogRequest log) {
    constexpr Milliseconds patience = 5s;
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

bool asks_for_live_session(std::string_view task) {
    const std::string start = lower_case(first_characters(trim_start(task), 6));
    return start == "/live" || start == "/live " || start == "/live\n";
}

Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop) {
    if (is_blank(request.task)) return fail("Empty task.");
    request.conversation_id = turn.conversation;
    const std::string source = request.source, task = request.task;
    RunEnd end = run_agent_task(services, std::move(request), std::move(stop));

    AgentLogRequest log{turn.conversation, task, end.text};
    log.status = status_in_history(end.kind);
    if (end.kind == RunEnd::Kind::failed) {
        emit_progress_event(services.events,
                            {.source = source, .kind = "error", .message = end.text, .end = Ending::failed});
        log.result = "⚠️ " + std::string(first_characters(end.text, 600));
        log_act_run_task(services.backend, services.workers, std::move(log));
        return fail(std::move(end.text));
    }
    auto conversation = file_run(services, open, turn, std::move(log));
    return ChatReply{std::move(end.text), std::move(conversation)};
}

} // namespace zizo
