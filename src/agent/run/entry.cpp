/*
 * Takes one request from its raw text to its RunEnd, with drive_run doing the work in the middle.
 * The task is rewritten for "/goal" first and then exchanged for the interrupted one if resume_run
 * finds any; only then is the run announced, its stops joined and its record written as running.
 * The ledger and mandate come from the resumed run or are prepared by go_on_from_earlier_tasks,
 * and have to be in place before drive_run takes the run over. Afterwards its outcome is recorded
 * and counted.
 */
#include "agent/run/entry.h"

#include "agent/progress.h"
#include "agent/run/presence.h"
#include "agent/run/prompt/first_turn.h"
#include "agent/run/resume.h"
#include "agent/state/checkpoint.h"
#include "agent/state/past_tasks.h"
#include "agent/state/paths.h"
#include "agent/state/project.h"
#include "agent/tools/mcp_tools.h"
#include "base/text.h"
#include "base/waiting.h"
#include "desktop/agent_window.h"
#include "desktop/open_windows.h"

namespace zizo {

namespace {

constexpr std::string_view goal_instructions =
    "GOAL MODE: this is a long, autonomous job. Work toward the goal until its done_when is VERIFIED, not "
    "just attempted. Start with update_plan: concrete steps plus a checkable done_when. Verify by running "
    "things (tests, the build, the page) and reading the results, then fix and re-verify. Use job_start for "
    "servers and watchers, spawn_agents when pieces are independent, and update_plan notes to keep facts "
    "that must survive a long run. Do not stop to ask unless you are truly blocked (missing credentials, an "
    "irreversible choice only the user can make); decide sensibly and say what you assumed.";

// "/goal make the tests pass", at the start of the task or of a line.
std::string with_goal(const std::string& task) {
    // What stands before the command stays: "Fix it\n/goal run the tests" becomes "Fix it\n[GOAL
    // MODE] run the tests", followed by a blank line and the instructions. A task without the
    // command, or with nothing after it, comes back unchanged.
    constexpr std::string_view command = "/goal";
    std::size_t start = std::string::npos;
    // Leading blanks are skipped only for the test; start counts from the beginning of the
    // untrimmed task, so they stay in the result. On a later line the command has to follow the
    // line break directly.
    if (trim_start(task).starts_with(command))
        start = task.find(command);
    else if (const std::size_t line = task.find("\n/goal"); line != std::string::npos)
        start = line + 1;
    if (start == std::string::npos) return task;
    const std::string_view goal = trim(std::string_view(task).substr(start + command.size()));
    if (goal.empty()) return task;
    return task.substr(0, start) + "[GOAL MODE] " + std::string(goal) + "\n\n" +
           std::string(goal_instructions);
}

void count_end(const RunServices& services, std::string_view run_id, RunEnd::Kind kind) {
    // The surface is the id up to its first colon, "abc" for "abc:7"; an id without a colon is
    // counted whole.
    services.usage_events.analytics_queue_event(
        "agent_task_end", {{"surface", run_id.substr(0, run_id.find(':'))}, {"status", name_of(kind)}});
}

} // namespace

RunEnd run_agent_task(const RunServices& services, AgentRunRequest request, std::stop_token stop) {
    // This refers into request, so source must not be moved out of it, as registration is further
    // down.
    const std::string& id = request.source;
    std::string task = with_goal(request.task);
    services.checkpoints.remove_old();
    services.past_tasks.remove_old();
    remove_old_scratch_files(services.clock, services.file_history.throw_away());
    const TaskPlace place{id, request.conversation_id.value_or(""), request.user.user_id()};
    // An interrupted task replaces the typed sentence, so what is shown, recorded and driven below
    // is the earlier task and not "continue".
    auto resumed = resume_run(services, place, task, request.resumes ? AskedBy::button : AskedBy::words);
    if (resumed) {
        task = std::move(resumed->task);
        emit_remark(services.events, id, "Resuming the earlier run from its checkpoint");
    }

    const std::string told(own_words_of(task));
    const Presence presence(services, id, told, std::move(request.registration));
    // The run can be stopped through its registration, by the user leaving or by the caller's
    // token. The two joins make one token of these, and it is the only one that the run gets.
    const AnyStop by_user(presence.stop(), request.user.until_he_leaves());
    const AnyStop any_stop(by_user.token(), std::move(stop));
    emit_agent_progress(
        services.events,
        {.source = id, .kind = "plan", .message = "Understanding your request…", .subject = told});

    DriveRunInput run{.id = id,
                      .user = request.user,
                      .task = task,
                      .desktop = {.shared = &services.shared_desktop},
                      .stop = any_stop.token()};
    AgentWindow(services.windows, run.desktop).begin_in(request.target_window);
    if (resumed) {
        run.ledger = std::move(resumed->ledger);
        run.mandate = std::move(resumed->mandate);
        const auto answers = run.mandate->answers();
        // A resumed run with something refused still needs a yes if the latest answer was a no; a
        // yes given after it lifts that. Without any answers back() must not be called, hence the
        // order of the tests.
        run.needs_a_yes = !run.ledger.refused.empty() && !answers.empty() && !answers.back().allowed;
    } else {
        go_on_from_earlier_tasks(services, place, run.ledger, *run.mandate);
    }
    // From now on "continue" means this task, and not one that was stopped here before.
    services.checkpoints.write_run_ledger(id, place.user, task, "running", run.ledger, *run.mandate);
    // The run is moved into drive_run, so the mandate needs an owner here for the record written
    // after it. The ledger comes back inside the RunEnd.
    const std::shared_ptr<const Mandate> mandate = run.mandate;
    services.past_tasks.keep(*mandate, place, task, "running", run.ledger);
    McpRunState mcp(services.mcp_servers, mcp_server_configs_from_json(services.backend.mcp_servers()));
    add_mcp_search_tool(run.own_tools, mcp, services.events);
    const std::string note = resumed                           ? resumed->note
                             : run.ledger.earlier_task.empty() ? ""
                                                               : "\n\n" + run.ledger.earlier_task;
    prepare_first_turn(services, request, note, mcp.server_names(), run);
    RunEnd end = drive_run(services, std::move(run));
    if (end.kind == RunEnd::Kind::cancelled)
        for (const std::string& sentence :
             mcp.end_what_calls_started(processes_with_windows(services.windows)))
            end.text += "\n\n" + sentence;

    // An interrupted job outlives a failed attempt to go on with it.
    if (end.kind == RunEnd::Kind::failed && !resumed) services.checkpoints.delete_run_ledger(id);
    // The same mandate was kept as "running" before the drive; this gives it the final status and
    // ledger.
    services.past_tasks.keep(*mandate, place, task, name_of(end.kind), end.ledger);
    count_end(services, id, end.kind);
    return end;
}

} // namespace zizo
