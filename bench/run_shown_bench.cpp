// What it costs to watch a run: the main window's feed, and the banner with it, drawn without a GPU. And how
// soon the window answers its user beside three that have much to tell.
#include "end-to-end/user_with_tasks.h"
#include "measure.h"
#include "processes.h"

namespace zizo {
namespace {

// Gives the share of one core that all processes take over 15 seconds, after 10 seconds for the
// start to settle. 0.45 seconds of processor time are 0.45 / 15 * 100 = 3.0 %.
void measure(std::string_view what, bool with_banner, std::string_view reach) {
    UserWithTasks user;
    user.model.calls("update_plan", {{"plan", {"Look around", "Wait", "Tell"}}, {"completed", 1}});
    if (with_banner) user.model.calls("focus_window", {{"title_contains", "no such window"}});
    // The command has to outlast the 25 seconds of waiting below, and its timeout has to outlast
    // the command, or the end of a run would be measured.
    user.model.calls("run_command", {{"command", "sleep 200"}, {"timeout_seconds", 300}});
    RunningProgram program({.backend_port = user.backend.port()});
    user.give_task(program.page("main"), "Wait");
    program.page("main").wait_until("document.body.innerText.includes('sleep 200')");
    if (with_banner) program.page("shield").wait_until("!document.hidden");
    program.let_go_of_pages(); // a listening debugger keeps the engine awake

    system_clock().sleep(10s);
    // Both readings use this one list. With a new list for the second, a process started in
    // between would bring in time that before lacks.
    const auto processes = processes_of(program.process().id());
    const double before = processor_seconds(processes);
    // The division below counts on the same 15 seconds.
    system_clock().sleep(15s);
    print_row(what, fmt::format("{:.1f} %", (processor_seconds(processes) - before) / 15 * 100), reach);
}

// No reply ends the job: each request gets another command with hundreds of lines, so the three
// tabs stay busy while they are measured. The counter is shared by all of them.
ServedResponse next_step(const ServedRequest&) {
    static std::atomic<int> steps = 0;
    return ScriptedModel::reply({ScriptedModel::call(
        "run_command", {{"command", fmt::format("seq {} {}; sleep 0.1", ++steps, steps + 500)}})});
}

void measure_answers() {
    UserWithTasks user;
    user.backend.keeps_requests = false;
    user.backend.on("POST /api/agent/step", next_step);
    RunningProgram program({.backend_port = user.backend.port()});
    DrivenPage& page = program.page("main");
    user.give_task(page, "Count");
    // The first task has its tab already, and this adds the second and the third. Without the
    // wait, the text could go to the tab before.
    for (const int tabs : {2, 3}) {
        page.click(".side-top .item");
        page.wait_until(fmt::format("document.querySelectorAll('.tab').length === {}", tabs));
        user.say(page, "Count");
    }
    page.wait_until("document.querySelectorAll('.tab .lamp').length === 3");

    // Runs act 100 times in the page, 50 ms apart, and gives the 95th of the sorted times, index
    // 94, so the five slowest don't count. A frame callback runs before the page is drawn and the
    // timeout set in it comes after, so the drawing is in the time. sort needs its comparison, as
    // it would compare numbers as text otherwise. act is pasted in as script and may use at.
    const auto slowest = [&](std::string_view act) {
        const std::string script = fmt::format(
            "(async () => {{ const times = [];"
            " const drawn = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));"
            " for (let at = 0; at < 100; ++at) {{"
            "  await new Promise(done => setTimeout(done, 50)); const start = performance.now();"
            "  {}; await drawn(); times.push(performance.now() - start); }}"
            " return times.sort((a, b) => a - b)[94]; }})()",
            act);
        return fmt::format("{:.0f} ms", page.run(script).get<double>());
    };
    // at % 3 goes round the tabs, so no click lands on the tab clicked just before.
    print_row("a change of tab beside three jobs (95 of 100)",
              slowest("document.querySelectorAll('.tab')[at % 3].click()"), "100 ms");
    print_row("a key beside three jobs (95 of 100)",
              slowest("document.querySelector('.panel:not([hidden]) .composer textarea').focus(),"
                      " document.execCommand('insertText', false, 'x')"),
              "100 ms");
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure("processor while a run is shown", false, "3 % of a core");
    zizo::measure("the same with the banner", true, "6 % of a core");
    zizo::measure_answers();
}
