// The program as a whole: how fast it starts and answers, and what it costs while nobody uses it.

#include "base/files.h"
#include "base/text.h"
#include "end-to-end/running_program.h"
#include "measure.h"
#include "processes.h"

#include <fstream>

namespace zizo {
namespace {

// By the pages' own clocks, so that it doesn't matter when we ask: the main page draws its first content when
// it can answer clicks, the others have to be loaded.
double standing_at(RunningProgram& program) {
    double last = program.page("main")
                      .run("performance.timeOrigin +"
                           " performance.getEntriesByName('first-contentful-paint')[0].startTime")
                      .get<double>();
    for (const char* window : {"main", "overlay", "copilot", "quill", "shield"}) {
        auto& page = program.page(window);
        page.wait_until("performance.timing.loadEventEnd");
        last = std::max(last, page.run("performance.timing.loadEventEnd").get<double>());
    }
    return last;
}

void measure_start() {
    std::vector<double> times;
    const TestFolder home;
    RunningProgram({.home = &home}).quit(); // the first start prepares what all later ones find
    for (int start = 0; start < 9; ++start) {
        const std::int64_t begun = system_clock().unix_milliseconds();
        RunningProgram program({.home = &home});
        program.page("main").click("nav button");
        times.push_back(standing_at(program) - double(begun));
        program.quit();
    }
    print_row("start to a main page that answers clicks, five windows loaded",
              fmt::format("{:.2f} s", median(times) / 1000), "1.0 s");
}

void measure_running() {
    RunningProgram program;
    auto& page = program.page("main");
    const double round_trip =
        page.run("(async () => { const times = [];"
                 " for (let at = 0; at < 2000; ++at) { const start = performance.now();"
                 "  await shell.invoke('stealth_get'); times.push(performance.now() - start); }"
                 " return times.sort((a, b) => a - b)[1000]; })()")
            .get<double>();
    print_row("a command there and back, median", fmt::format("{:.2f} ms", round_trip), "0.7 ms");

    page.run("shell.invoke('plugin:window|close')");
    program.let_go_of_pages(); // a listening debugger keeps the engine awake
    system_clock().sleep(20s);
    const auto processes = processes_of(program.process().id());
    print_row("memory of all processes, idle", fmt::format("{:.0f} MB", memory_megabytes(processes)),
              "350 MB");
    const double before = processor_seconds(processes);
    system_clock().sleep(30s);
    const double busy = processor_seconds(processes) - before;
    print_row("processor while everything is hidden", fmt::format("{:.2f} %", busy / 30 * 100),
              "0.5 % of a core");
}

} // namespace
} // namespace zizo

int main() {
    zizo::VirtualDesktop desktop;
    zizo::measure_start();
    zizo::measure_running();
}
