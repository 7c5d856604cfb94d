// Four sub-agents with equal jobs against one: they must not wait for each other.

#include "agent/run/sub_agents.h"
#include "agent/tools/files/files.h"
#include "measure.h"
#include "support/agent_at_work.h"

#include <thread>

namespace zizo {
namespace {

// Five writes and five reads, then a last request for the report: eleven requests of 100 ms each.
// One agent needs at least 1.1 seconds, and four that waited for each other would need 4.4.
constexpr int steps = 10;
constexpr auto model_thinks_for = 100ms;

// Writes and reads a file of its own, step by step.
ServedResponse next_step(const ServedRequest& request) {
    std::this_thread::sleep_for(model_thinks_for);
    const Json contents = parse_json(request.body).value()["contents"];
    const std::string prompt = contents[0]["parts"][0]["text"];
    // The path is the last line of the prompt, as the task that milliseconds_for gives is nothing
    // but a path.
    const std::string path = prompt.substr(prompt.rfind('\n') + 1);
    // The prompt is one entry, and each step adds a call and its result. 1 entry is step 0, 3
    // entries are step 1, and 21 are step 10, which gets the text.
    const auto done = int(contents.size()) / 2;
    Json part = {{"text", "I read it all."}};
    if (done < steps) {
        const bool writes = done % 2 == 0;
        // The letter goes with the step, so each write changes the file: 'a' at step 0, 'c' at
        // step 2.
        const std::string text(10'000, char('a' + done));
        part = writes ? ScriptedModel::call("write_file", {{"path", path}, {"content", text}})
                      : ScriptedModel::call("read_file", {{"path", path}});
    }
    return ScriptedBackend::reply(write_json({{"parts", {std::move(part)}}}));
}

double milliseconds_for(int agents) {
    // A new agent and backend each time, built before the watch starts, so that only the tool call
    // is timed.
    AgentAtWork agent(system_clock());
    add_file_tools(agent.tools);
    add_sub_agent_tool(agent.tools, agent.services);
    agent.backend.on("POST /api/agent/step", next_step);
    Json tasks = Json::array();
    for (int i = 0; i < agents; ++i)
        tasks.push_back({{"task", (agent.home / fmt::format("{}.txt", i)).string()}, {"role", "worker"}});

    const std::string run_id = "main:1";
    DesktopState desktop;
    const UserSession user = agent.backend.user();
    const Stopwatch watch;
    const auto outcome =
        agent.tools.find("spawn_agents")->execute_tool({run_id, user, {}, desktop}, {{"tasks", tasks}});
    const double taken = watch.milliseconds();
    // An agent that gave up early would make the time look good, so a report other than the
    // expected one is shown.
    for (const Json& each : outcome.data.value("agents", Json::array()))
        if (each.value("report", "") != "I read it all.") fmt::print(stderr, "{}\n", write_json(each));
    return taken;
}

double best_of_three(int agents) {
    // Other load on the machine only adds time, so the least is nearest to the truth.
    return std::min({milliseconds_for(agents), milliseconds_for(agents), milliseconds_for(agents)});
}

} // namespace
} // namespace zizo

int main() {
    // Near 1 they work side by side, near 4 one after the other.
    const double one = zizo::best_of_three(1), four = zizo::best_of_three(4);
    zizo::print_row("four sub-agents with equal jobs", fmt::format("{:.2f} times one", four / one),
                    "1.2 times one", fmt::format("one: {:.0f} ms", one));
}
