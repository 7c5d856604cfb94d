// 300 runs of the agent, one after the other. What the program holds has to level off.
#include "end-to-end/user_with_tasks.h"
#include "measure.h"
#include "processes.h"

namespace zizo {
namespace {

// Five looks, after runs 60, 120, 180, 240 and 300. A single one could not show whether the
// amounts level off.
constexpr int runs = 300, runs_between_looks = 60;

// A command, a job and a file, which is changed and deleted.
ServedResponse next_step(const ServedRequest& request) {
    // The step is chosen from the conversation in the request, not from a counter, so no state has
    // to be reset between runs. A run takes three requests: start and write, edit and delete, then
    // the text.
    constexpr auto call = ScriptedModel::call;
    const std::string file = "~/notes/today.txt";
    // Has to come before the general test below, which the last request passes as well; otherwise
    // the run would go on editing a deleted file.
    if (request.body.contains(R"("functionResponse":{"name":"delete_file")"))
        return ScriptedModel::reply({{{"text", "It printed **numbers**."}}});
    if (request.body.contains("functionResponse"))
        return ScriptedModel::reply(
            {call("edit_file", {{"path", file}, {"old_text", "one"}, {"new_text", "two"}}),
             call("delete_file", {{"path", file}})});
    return ScriptedModel::reply({call("run_command", {{"command", "seq 2000"}}),
                                 call("job_start", {{"command", "seq 2000"}, {"ready_when", "2000"}}),
                                 call("write_file", {{"path", file}, {"content", "one"}})});
}

// The backend comes from the base class and is therefore there before program_, which needs its
// port.
class ManyRuns : UserWithTasks {
public:
    ManyRuns() {
        backend.keeps_requests = false;
        backend.on("POST /api/agent/step", next_step);
        backend.on("POST /api/agent/log", R"({"conversationId":"c1"})");
        sign_in(page_);
    }

    void measure() {
        std::vector<Held> looks;
        for (int run = 1; run <= runs; ++run) {
            // Doubled braces are fmt's way to write one. Each run gets a source of its own, main:1
            // to main:300, and so does not share it with the run before.
            const Json answer = page_.run(fmt::format("shell.invoke('agent_run', {{ task: 'Count', source: "
                                                      "'main:{}' }}).then(({{ text }}) => text)",
                                                      run));
            // A run that fails early would hold less and spoil the looks without a sign.
            require(answer == "It printed **numbers**.", "A run failed: " + write_json(answer));
            if (run % runs_between_looks == 0) looks.push_back(held_by(program_.process().id()));
        }
        // Takes a pointer to a member, so that the same looks give one row for each amount.
        const auto row = [&](std::string_view what, double Held::* amount) {
            std::vector<std::string> amounts;
            for (const Held& held : looks)
                amounts.push_back(fmt::format("{:.0f}", held.*amount));
            print_row(fmt::format("{} after each {} of {} runs", what, runs_between_looks, runs),
                      join(amounts, ", "), "levels off");
        };
        row("megabytes", &Held::own_megabytes);
        row("threads", &Held::threads);
        row("descriptors", &Held::descriptors);
    }

private:
    RunningProgram program_{{.environment = {}, .backend_port = backend.port()}};
    DrivenPage& page_ = program_.page("main");
};

} // namespace
} // namespace zizo

int main() { zizo::ManyRuns().measure(); }
