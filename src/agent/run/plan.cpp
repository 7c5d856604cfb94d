#include "agent/run/plan.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace zizo {

namespace {

std::vector<std::string> plan_steps(const Json& list) {
    constexpr std::size_t most_steps = 20;
    std::vector<std::string> steps;
    for (const Json& item : list) {
        if (!item.is_string() || is_blank(item.get_ref<const std::string&>())) continue;
        steps.push_back(truncate_ellipsis(trim(item.get_ref<const std::string&>()), 200));
        if (steps.size() == most_steps) break;
    }
    return steps;
}

// "Plan: ✓ Read the file → Change it · Run the tests"
std::string plan_line(const RunLedger& ledger) {
    std::string line = "Plan:";
    for (std::size_t i = 0; i < ledger.plan.size(); ++i)
        line += fmt::format(" {} {}", plan_mark(ledger, i), truncate_ellipsis(ledger.plan[i], 48));
    return line;
}

} // namespace

Json update_plan(Run& run, const Json& args) {
    RunLedger& ledger = run.ledger;
    const std::uint64_t done_before = ledger.plan_done;
    const ToolArguments given(args);
    if (const Json* list = given.value("plan"); list && list->is_array())
        if (auto steps = plan_steps(*list); !steps.empty()) ledger.plan = std::move(steps);
    if (const auto done_when = given.trimmed("done_when"))
        ledger.done_when = truncate_ellipsis(*done_when, 300);
    if (given.value("plan") || given.value("done_when")) ledger.words_before_plan = ledger.user_words.size();
    if (const auto completed = given.number("completed"))
        ledger.plan_done = std::uint64_t(std::clamp(*completed, 0.0, double(ledger.plan.size())));
    if (const auto notes = given.trimmed("notes")) ledger.add_note(*notes);
    ledger.plan_done = std::min<std::uint64_t>(ledger.plan_done, ledger.plan.size());

    if (ledger.plan_done > done_before) run.watch.plan_advanced();
    tell_plan(run);
    ledger.push_recent_action("updated plan", true);

    return {{"ok", true}}; // the plan comes with the status of the run
}

void tell_plan(const Run& run) {
    const RunLedger& ledger = run.ledger;
    if (ledger.plan.empty()) return;
    run.tell(
        {.kind = "plan", .message = plan_line(ledger), .plan = PlanProgress{ledger.plan, ledger.plan_done}});
}

Json run_status(const Run& run) {
    const RunLedger& ledger = run.ledger;
    Json status = {{"step", fmt::format("{} of {}{}", run.watch.steps(), run.watch.budget(),
                                        run.watch.can_grow() ? "" : " (final budget)")},
                   {"plan", "no plan recorded - call update_plan if this takes more than a few steps"}};
    if (!ledger.plan.empty()) status["plan"] = format_plan_checklist(ledger);
    if (!ledger.done_when.empty()) status["done_when"] = ledger.done_when;
    if (!ledger.notes.empty()) status["notes"] = ledger.newest_notes(400);
    if (run.project_folder) status["project_folder"] = *run.project_folder;
    if (const auto warning = run.watch.warning()) status["warning"] = *warning;
    return status;
}

} // namespace zizo
