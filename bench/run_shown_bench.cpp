// What it costs to watch a run: the main window's feed, and the banner with it, drawn without a GPU.
#include "end-to-end/user_with_tasks.h"
#include "measure.h"
#include "processes.h"

namespace zizo {
namespace {

void measure(std::string_view what, bool with_banner, std::string_view reach) {
    UserWithTasks user;
    user.model.calls("update_plan", {{"plan", {"Look around", "Wait", "Tell"}}, {"completed", 1}});
    if (with_banner) user.model.calls("focus_window", {{"title_contains", "no such window"}});
    user.model.calls("run_command", {{"command", "sleep 200"}, {"timeout_seconds", 300}});
    RunningProgram program({.backend_port = user.backend.port()});
    user.give_task(program.page("main"), "Wait");
    program.page("main").wait_until("document.body.innerText.includes('sleep 200')");
    if (with_banner) program.page("shield").wait_until("!document.hidden");
    program.let_go_of_pages(); // a listening debugger keeps the engine awake

    system_clock().sleep(10s);
    const auto processes = processes_of(program.process().id());
    const double before = processor_seconds(processes);
    system_clock().sleep(15s);
    print_row(what, fmt::format("{:.1f} %", (processor_seconds(processes) - before) / 15 * 100), reach);
}

} // namespace
} // namespace zizo

int main() {
    zizo::measure("processor while a run is shown", false, "3 % of a core");
    zizo::measure("the same with the banner", true, "6 % of a core");
}
