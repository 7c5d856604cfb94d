/*
 * Runs a task for a peer and turns the way it ended into an answer or a failure.
 */
#include "link/peer_run.h"

#include "agent/progress.h"
#include "agent/run/entry.h"
#include "base/outside_text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// Somebody waits for an answer, and others for this run's place.
RunEnd run_to_an_end(const RunServices& services, AgentRunRequest request, std::stop_token stop) {
    // An exception becomes a failed end, so it takes the same way out as a run that failed by
    // itself, error event included.
    try {
        return run_agent_task(services, std::move(request), std::move(stop));
    } catch (const std::exception& failure) {
        return {RunEnd::Kind::failed, std::string("task failed: ") + failure.what()};
    }
}

} // namespace

Result<std::string> run_peer_task(const RunServices& services, PeerTask task, Point pointer,
                                  std::stop_token stop) {
    RunEnd end = run_to_an_end(services,
                               {.source = task.source,
                                .user = std::move(task.user),
                                .task = std::move(task.prompt),
                                .point = pointer,
                                .registration = std::move(task.registration)},
                               std::move(stop));
    // Comes first, so that the caller can tell a stop from a failure by its kind.
    if (end.kind == RunEnd::Kind::cancelled) return fail(std::move(end.text), FailureKind::stopped);
    if (end.is_success()) return std::move(end.text);
    // The shortfall is added only where the text does not say it already.
    if (end.shortfall && !end.text.contains(*end.shortfall)) end.text += "\n\n" + *end.shortfall;
    // Other ends without success fail for the caller too, but send no error event from here.
    if (end.kind == RunEnd::Kind::failed)
        emit_agent_progress(
            services.events,
            {.source = task.source, .kind = "error", .message = end.text, .end = Ending::failed});
    return fail(std::move(end.text));
}

std::string working_folder_note(const std::optional<std::string>& folder) {
    // On one line, so that a line break in the folder's name cannot begin a new line of the
    // prompt.
    return folder
               ? fmt::format("[Working folder: {} - use absolute paths under it.]\n\n", on_one_line(*folder))
               : "";
}

} // namespace zizo
