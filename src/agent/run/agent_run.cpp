#include "agent/run/agent_run.h"

#include "agent/progress.h"
#include "agent/state/past_tasks.h"
#include "base/text.h"

namespace zizo {

// The backend knows no word for a run that got only half the way.
std::string status_in_history(RunEnd::Kind kind) {
    return kind == RunEnd::Kind::done ? "done" : kind == RunEnd::Kind::cancelled ? "cancelled" : "failed";
}

namespace {

// What he has added meanwhile, too: the next task and whoever opens the chat again read it there.
std::string all_that_was_asked(const std::string& task, const RunLedger& ledger) {
    return ledger.user_words.empty() ? task : task + "\n\n" + join(ledger.user_words, "\n\n");
}

} // namespace

ChatReply answer_of_run(const RunServices& services, OpenConversation& open,
                        const OpenConversation::Turn& turn, const std::string& task, RunEnd end) {
    ChatReply reply = services.history.reply_with(open, turn,
                                                  {.task = all_that_was_asked(task, end.ledger),
                                                   .result = std::move(end.text),
                                                   .status = status_in_history(end.kind)});
    services.past_tasks.was_filed(end.mandate, *reply.conversation_id);
    return reply;
}

std::unexpected<Failure> failure_of_run(const RunServices& services, OpenConversation& open,
                                        const OpenConversation::Turn& turn, const std::string& source,
                                        const std::string& task, RunEnd end) {
    emit_progress_event(services.events,
                        {.source = source,
                         .kind = "error",
                         .message = end.text,
                         .end = end.kind == RunEnd::Kind::cancelled ? Ending::stopped : Ending::failed});
    const std::string conversation =
        services.history.file_turn(open, turn,
                                   {.task = all_that_was_asked(task, end.ledger),
                                    .result = "⚠️ " + std::string(first_characters(end.text, 600)),
                                    .status = status_in_history(end.kind)});
    services.past_tasks.was_filed(end.mandate, conversation);
    services.history.tell_pages(source, conversation); // a failure doesn't name it
    return fail(std::move(end.text));
}

Result<ChatReply> agent_run(const RunServices& services, OpenConversation& open,
                            const OpenConversation::Turn& turn, AgentRunRequest request,
                            std::stop_token stop) {
    if (is_blank(request.task)) return fail("Empty task.");
    request.conversation_id = turn.conversation;
    const std::string source = request.source, task = request.task;
    RunEnd end = run_agent_task(services, std::move(request), stop);
    // With the program. The page has kept the task, and can go on with it.
    if (end.kind == RunEnd::Kind::cancelled && stop.stop_requested()) return ChatReply{std::move(end.text)};
    if (end.kind == RunEnd::Kind::failed)
        return failure_of_run(services, open, turn, source, task, std::move(end));
    return answer_of_run(services, open, turn, task, std::move(end));
}

} // namespace zizo
