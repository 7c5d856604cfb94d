#include "meeting/assist/copilot_run.h"

#include "agent/progress.h"
#include "agent/run/agent_run.h"
#include "base/text.h"
#include "meeting/prompts.h"

#include <fmt/format.h>

namespace zizo {

namespace {

std::string task_text(std::string_view task, std::string_view project, std::string_view conversation) {
    std::string text(meeting_prompts::live_session);
    if (!project.empty())
        text +=
            fmt::format("\n[ACTIVE PROJECT] {}\n(Relative paths and searches should start here.)\n", project);
    if (!conversation.empty())
        text += fmt::format("\n[RECENT CONVERSATION - context only]\n{}\n", conversation);
    return text + fmt::format("\n[REQUEST]\n{}", task.empty() ? meeting_prompts::fix_my_demo : task);
}

} // namespace

Result<RunEnd> copilot_agent_run(const RunServices& services, const MeetingRecord& call, CopilotTask task,
                                 std::stop_token stop) {
    const std::string source(copilot_run_id), asked(trim(task.task));
    const UserSession user = task.user;
    RunEnd end =
        run_agent_task(services,
                       {.source = source,
                        .user = user,
                        .task = task_text(asked, trim(task.project), call.transcript_tail_text(3000)),
                        .point = task.point,
                        .registration = std::move(task.registration)},
                       std::move(stop));
    if (end.kind == RunEnd::Kind::failed) {
        emit_progress_event(services.events,
                            {.source = source, .kind = "error", .message = end.text, .end = Ending::failed});
        return fail(std::move(end.text));
    }
    services.history.file(user, {.task = asked.empty() ? "Zizo Pilot: fix my demo" : asked,
                                 .result = end.text,
                                 .status = status_in_history(end.kind)});
    return end;
}

} // namespace zizo
