/*
 * Runs pieces of a job as parallel runs of their own and gathers their reports into one tool
 * result. The call's arguments become tasks, each with a prompt, a set of tools and a run id that
 * depend on its role; each task then drives a full run on its own thread. The caller waits until
 * all of them have ended. They share its mandate and its stop, and what was refused to them is
 * handed back to it.
 */
#include "agent/run/sub_agents.h"

#include "agent/catalogue.h"
#include "agent/progress.h"
#include "agent/run/drive.h"
#include "agent/run/prompt/instructions.h"
#include "agent/state/checkpoint.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"
#include "base/waiting.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <memory>
#include <thread>
#include <vector>

namespace zizo {

namespace {

constexpr std::size_t most_at_once = 4;

struct SubAgentTask {
    std::string name, role, task;
    bool is_worker() const { return role == "worker"; }
};

// Without a task text there is nothing to run, and the entry is skipped. A role other than
// "worker" becomes "researcher", so a misspelt one gets the fewer rights.
std::optional<SubAgentTask> read_task(const Json& given, std::size_t position) {
    const ToolArguments arguments(given);
    const auto task = arguments.trimmed("task");
    if (!task) return std::nullopt;
    const auto name = arguments.trimmed("name");
    return SubAgentTask{.name = name ? truncate_ellipsis(*name, 40) : fmt::format("agent {}", position),
                        .role = arguments.text("role") == "worker" ? "worker" : "researcher",
                        .task = *task};
}

// Takes the list if it yields at least one task, otherwise a single task from the top-level
// arguments. Names count positions in the list, skipped entries included: of three entries without
// names whose second has no task, "agent 1" and "agent 3" remain.
std::vector<SubAgentTask> read_tasks(const ToolArguments& arguments) {
    std::vector<SubAgentTask> tasks;
    const Json* list = arguments.value("tasks");
    for (std::size_t i = 0; list && list->is_array() && i < list->size(); ++i)
        if (auto task = read_task((*list)[i], i + 1)) tasks.push_back(std::move(*task));
    if (!tasks.empty()) return tasks;
    const Json single = {{"task", arguments.text("task")}, {"role", arguments.text("role")}};
    if (auto task = read_task(single, 1)) tasks.push_back(std::move(*task));
    return tasks;
}

// The catalogue says for each tool which sub-agents may have it. Tools that are for neither group
// are left out, so the model of the sub-agent isn't told of them.
Json tools_of(const SubAgentTask& task, const ToolSet& tools) {
    Json offered = Json::array();
    for (Json& declaration : builtin_tool_declarations(tools)) {
        const SubAgents whose = tool_record(text_member(declaration, "name").value_or("")).sub_agents;
        if (whose == SubAgents::all || (whose == SubAgents::workers && task.is_worker()))
            offered.push_back(std::move(declaration));
    }
    return offered;
}

std::string prompt_for(const SubAgentTask& task, std::span<const std::string> user_words) {
    const std::string_view rights = task.is_worker() ? "You may read, search, edit and create files and run "
                                                       "commands, but only for YOUR piece of the work."
                                                     : "You are read-only: read, search, fetch and run "
                                                       "read-only commands. You cannot change anything.";
    // The sub-agent has no view of the caller's conversation, so the user's own words are put
    // before the task that the main agent wrote.
    const std::string said = user_words.empty()
                                 ? ""
                                 : "[THE USER HAS SAID, and it comes before your task]\n- " +
                                       join({user_words.begin(), user_words.end()}, "\n- ") + "\n\n";
    return fmt::format(
        "[SUB-AGENT \"{}\" - role: {}]\nYou were started by a main agent to do ONE focused piece of a larger "
        "job, in parallel with other sub-agents. {}\nRules: you cannot ask the user anything and cannot "
        "control the screen; use absolute paths exactly as given in the task; do not repeat work the task "
        "says is already done. Finish with a SHORT report for the main agent: the answer or result first, "
        "then the evidence (file paths with line numbers, URLs, command output you relied on) and anything "
        "you could not determine. No preamble, no offers of further help.\n\n{}[TASK]\n{}",
        task.name, task.role, rights, said, task.task);
}

// Runs on the thread of its task and returns an end in every case that drive_run reports or throws
// as a std::exception. The caller's context is only read here, since the other threads read it at
// the same time.
RunEnd subagent_run(const RunServices& services, const std::string& id, const SubAgentTask& task,
                    const ToolCallContext& caller) {
    const ActiveRun registration(services.runs, id);
    // Either one ends the run: a stop of this id alone, or the stop of the caller, which so
    // reaches all its sub-agents.
    const AnyStop stop(registration.stop(), caller.stop);
    // Stands if drive_run throws; the handler then only adds the text. An exception that left the
    // thread's function would end the whole process.
    RunEnd end{RunEnd::Kind::failed, ""};
    try {
        end = drive_run(services,
                        {.id = id,
                         .user = caller.user,
                         .task = task.task,
                         .history = Conversation(prompt_for(task, caller.user_words)),
                         .prompt = {.system_instruction = base_system_instruction(true),
                                    .environment = environment_block(services.guard_settings, services.clock),
                                    .tools = tools_of(task, services.tools)},
                         .mandate = caller.mandate,
                         .needs_a_yes = caller.needs_a_yes && *caller.needs_a_yes,
                         .desktop = {.shared = &services.shared_desktop},
                         .stop = stop.token()});
    } catch (const std::exception& failure) {
        end.text = failure.what();
    }
    // A sub-agent isn't resumed by itself: its record goes however it ended, after drive_run is
    // done with it.
    services.checkpoints.delete_run_ledger(id);
    return end;
}

// An incomplete run has still found something worth passing on; the other kinds give only an error
// text.
bool has_report(const RunEnd& end) {
    return end.kind == RunEnd::Kind::done || end.kind == RunEnd::Kind::incomplete;
}

// "ok" and "report" are separate: the first asks for success, the second only for an end that has
// a report. Long reports go through the spill with a limit of 6000, while errors are cut to 400.
Json result_of(const SubAgentTask& task, const RunEnd& end) {
    Json result = {{"name", task.name}, {"role", task.role}, {"ok", end.is_success()}};
    if (end.shortfall) result["shortfall"] = *end.shortfall;
    if (has_report(end))
        result["report"] = spill_large_output("subagent", end.text, 6000);
    else
        result["error"] = truncate_ellipsis(end.text, 400);
    if (!end.ledger.refused.empty()) result["denied"] = end.ledger.refused;
    return result;
}

// The ids end in the role: the guard reads it there.
std::vector<std::string> subagent_run_ids(const std::vector<SubAgentTask>& tasks, const std::string& caller,
                                          std::uint64_t batch) {
    // The size of the list so far gives the number: for batch 2 with a worker and a researcher,
    // the ids end in "2.1:worker" and "2.2:researcher".
    std::vector<std::string> ids;
    for (const SubAgentTask& task : tasks)
        ids.push_back(fmt::format("{}{}.{}:{}", helpers_of(caller), batch, ids.size() + 1, task.role));
    return ids;
}

std::vector<RunEnd> run_all(const RunServices& services, const std::vector<std::string>& ids,
                            const std::vector<SubAgentTask>& tasks, const ToolCallContext& caller) {
    // Sized before the threads start, so each writes its own element and nothing moves under them.
    // No lock is needed, and the ends keep the order of the tasks.
    std::vector<RunEnd> ends(tasks.size());
    std::vector<std::jthread> threads; // joined when they go
    for (std::size_t i = 0; i < tasks.size(); ++i)
        threads.emplace_back([&, i] { ends[i] = subagent_run(services, ids[i], tasks[i], caller); });
    // Waits for every thread. Without it the ends would be handed over while runs still write to
    // them, since locals are destroyed only after the return value is made.
    threads.clear();
    return ends;
}

ToolOutcome spawn_agents(const RunServices& services, std::atomic<std::uint64_t>& batches,
                         const ToolCallContext& context, const ToolArguments& arguments) {
    // Keeps the nesting to one level, whatever tools the sub-agent was given.
    if (is_helper(context.run_id))
        return tool_error("A sub-agent cannot start more sub-agents.",
                          "Do the work yourself, or report back to the main agent.");
    auto tasks = read_tasks(arguments);
    if (tasks.empty())
        return tool_error("Give at least one task: tasks=[{name, task, role}] where each task is fully "
                          "self-contained.");
    // Counts what is over the limit before cutting: six tasks give 6 - 4 = 2 dropped and the first
    // four stay; three tasks give 0.
    const std::size_t dropped = tasks.size() - std::min(tasks.size(), most_at_once);
    tasks.resize(tasks.size() - dropped);
    // Looked at after the cut, so a worker beyond the limit doesn't block the researchers before
    // it. One worker among those left refuses the whole call, before any run has started.
    if (services.guard_settings.load_guard_config().mode == "read_only" &&
        std::ranges::any_of(tasks, &SubAgentTask::is_worker))
        return tool_error("Read-only mode is on, so worker sub-agents (which edit files) cannot run.",
                          "Use researcher sub-agents, or ask the user to switch the mode.");

    std::vector<std::string> names;
    std::ranges::transform(tasks, std::back_inserter(names), &SubAgentTask::name);
    emit_agent_progress(services.events, {.source = context.run_id,
                                          .kind = "thinking",
                                          .message = fmt::format("Starting {} sub-agent(s): {}", tasks.size(),
                                                                 join(names, ", ")),
                                          .remark = Remark::status,
                                          .helpers = names});
    // Each call takes the next batch number, so the ids of two calls from the same run differ even
    // if their tasks are the same.
    const auto ends = run_all(services, subagent_run_ids(tasks, context.run_id, batches++), tasks, context);

    Json agents = Json::array();
    for (std::size_t i = 0; i < tasks.size(); ++i)
        agents.push_back(result_of(tasks[i], ends[i]));
    const auto finished = std::ranges::count_if(ends, &RunEnd::is_success);
    ToolOutcome outcome{.text = fmt::format("{} of {} sub-agent(s) finished", finished, tasks.size())};
    outcome.amount = fmt::format("{} of {} finished", finished, counted(tasks.size(), "sub-agent"));
    // Effects count even if the run that had them failed or was stopped.
    outcome.changed = std::ranges::any_of(ends, [](const RunEnd& end) { return end.ledger.effects > 0; });
    // True only if every sub-agent succeeded; three of four gives false, with the single results
    // under "agents".
    outcome.data = {{"ok", finished == std::ssize(ends)},
                    {"agents", std::move(agents)},
                    {"note",
                     "Reports are summaries. Verify anything critical yourself before relying on it, and "
                     "merge the pieces into one answer for the user."}};
    for (const RunEnd& end : ends)
        outcome.denied.insert(outcome.denied.end(), end.ledger.refused.begin(), end.ledger.refused.end());
    if (!outcome.denied.empty()) { // a no to a helper is one to its run
        outcome.failure_kind = FailureKind::declined;
        // Set once the threads are joined, so nobody reads it meanwhile. Sub-agents that this run
        // starts later take it over at their start.
        if (context.needs_a_yes) *context.needs_a_yes = true;
    }
    if (dropped > 0)
        outcome.data["dropped"] =
            fmt::format("{} task(s) beyond the limit of {} parallel sub-agents were not run; call "
                        "spawn_agents again for them.",
                        dropped, most_at_once);
    return outcome;
}

} // namespace

void add_sub_agent_tool(ToolSet& tools, const RunServices& services) {
    // Shared, because the handler may be copied and an atomic can't be: every copy goes on with
    // the same count. The services are held by reference and must outlive the tool set.
    const auto batches = std::make_shared<std::atomic<std::uint64_t>>(1);
    tools.add("spawn_agents",
              [&services, batches](const ToolCallContext& context, const ToolArguments& arguments) {
                  return spawn_agents(services, *batches, context, arguments);
              });
}

} // namespace zizo
