#include "agent/run/agent_run.h"

#include "agent/run/progress.h"
#include "base/text.h"

namespace zizo {

bool asks_for_live_session(std::string_view task) {
    const std::string start = lower_case(first_characters(trim_start(task), 6));
    return start == "/live" || start == "/live " || start == "/live\n";
}

Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop) {
    if (is_blank(request.task)) return fail("Empty task.");
    request.conversation_id = turn.conversation;
    RunEnd end = run_agent_task(services, request, stop);

    AgentLogRequest log{turn.conversation, request.task, end.text};
    if (end.kind == RunEnd::Kind::failed) {
        emit_progress_event(services.events, {request.source, "error", end.text});
        log.result = "⚠️ " + std::string(first_characters(end.text, 600));
        log.status = "failed";
        log_act_run_task(services.backend, services.workers, std::move(log));
        return fail(std::move(end.text));
    }
    if (end.kind == RunEnd::Kind::cancelled) log.status = "cancelled";
    const auto filed_in = backend_log_agent_run(services.backend, log, stop);
    if (!filed_in) return ChatReply{std::move(end.text), std::nullopt};
    open.end_turn(turn, *filed_in);
    return ChatReply{std::move(end.text), *filed_in};
}

} // namespace zizo
