// How long it takes from the user's stop to the end of the run, whatever that is doing.

#include "agent/run/sub_agents.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/pause.h"
#include "measure.h"
#include "support/agent_at_work.h"

#include <thread>

namespace zizo {
namespace {

// What a run is busy with when the stop comes. The script has to lead the model into something
// that is still going on after 700 ms.
struct Occupation {
    std::string_view name;
    std::function<void(ScriptedModel&)> script;
};

// At the stop 300 ms of this second are left, so a run that waited for the reply would miss the
// 200 ms.
ServedResponse think_long() {
    std::this_thread::sleep_for(1s);
    return ScriptedModel::reply({});
}

const Occupation occupations[] = {
    {"the model", [](ScriptedModel& model) { model.does(think_long); }},
    {"the next attempt", [](ScriptedModel& model) { model.fails(503); }},
    {"a command",
     [](ScriptedModel& model) { model.calls("run_command", {{"command", "trap '' TERM; sleep 60 | cat"}}); }},
    {"an answer",
     [](ScriptedModel& model) { model.calls("request_confirmation", {{"message", "Send it?"}}); }},
    {"a pause", [](ScriptedModel& model) { model.calls("wait", {{"seconds", 15}}); }},
    {"the keyboard", [](ScriptedModel& model) { model.calls("type_text", {{"text", "a"}}); }},
    {"sub-agents",
     [](ScriptedModel& model) {
         // The first reply starts two sub-agents; each of them then needs a slow reply of its own.
         model.calls("spawn_agents", {{"tasks", {{{"task", "one"}}, {{"task", "two"}}}}});
         model.does(think_long).does(think_long);
     }},
};

double milliseconds_to_stop(const Occupation& occupation) {
    // With the real clock, as the waits have to last their true time here.
    AgentAtWork agent(system_clock());
    add_command_tool(agent.tools, agent.guard_settings);
    add_pause_tools(agent.tools, agent.confirmations);
    add_sub_agent_tool(agent.tools, agent.services);
    agent.tools.add("type_text",
                    [](const ToolCallContext&, const ToolArguments&) { return tool_ok("typed"); });
    // Holds the input under another name until the function ends, so that type_text finds it
    // taken.
    const auto typing_of_another = agent.input.try_acquire_input("copilot");
    occupation.script(agent.model);

    std::jthread running([&] {
        const RunEnd end = agent.run("Work");
        // A run that ended in another way was not stopped, and its time means nothing; the message
        // tells so beside the table.
        if (end.kind != RunEnd::Kind::cancelled) fmt::print(stderr, "{}: {}\n", occupation.name, end.text);
    });
    std::this_thread::sleep_for(700ms);
    return milliseconds([&] {
        // The thread is joined inside the measured part, so the time reaches to the return of
        // agent.run and not just to the request to cancel.
        agent.runs.cancel_run("main:1");
        running.join();
    });
}

} // namespace
} // namespace zizo

int main() {
    for (const auto& occupation : zizo::occupations)
        zizo::print_row(fmt::format("stop of a run that waits for {}", occupation.name),
                        fmt::format("{:.1f} ms", zizo::milliseconds_to_stop(occupation)), "200 ms");
}
