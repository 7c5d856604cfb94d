/*
 * Carries out what the parts of a run's loop share: it tells watchers of progress, takes in what
 * the user says meanwhile, widens the offered tools and writes the checkpoint. The prompt's
 * declarations are all the tools the run has, and the offered ones are picked from them by the
 * task. Offering more appends to that choice and rebuilds it, so its names and its JSON text stay
 * in step.
 */
#include "agent/run/run.h"

#include "agent/progress.h"
#include "agent/run/prompt/tool_focus.h"
#include "agent/state/checkpoint.h"
#include "base/text.h"

#include <algorithm>
#include <utility>

namespace zizo {

OfferedTools::OfferedTools(const Json& declarations) : text(write_json(declarations)) {
    for (const Json& declaration : declarations)
        if (auto name = text_member(declaration, "name")) names.push_back(std::move(*name));
}

bool OfferedTools::has(std::string_view tool) const { return std::ranges::find(names, tool) != names.end(); }

// The base is initialised first, so task and prompt here are the run's own, already moved in from
// the input.
Run::Run(const RunServices& services, DriveRunInput input)
    : DriveRunInput(std::move(input)), services(services), project_folder(project_folder_from_task(task)),
      offered(focused_tools(task, prompt.tools, services.browser_link().paired)),
      watch(task.contains("[GOAL MODE]"), services.clock) {
    offer_gained_tools();
}

void Run::tell(AgentProgress progress) const {
    progress.source = id;
    emit_agent_progress(services.events, std::move(progress));
}

void Run::remark(std::string message, Remark remark) const {
    emit_remark(services.events, id, std::move(message), remark);
}

void Run::hear(const std::vector<std::string>& updates, std::string_view note) {
    tell_phase_summary();
    for (const std::string& update : updates) {
        remark("You said: " + truncate_chars_note(update, 200), Remark::heard);
        // The turn that says it may be dropped, or the run interrupted, before it is done.
        ledger.user_words.push_back(update);
    }
    history.add_note(note);
    standing.user_has_spoken();
    // An answer checked before these words doesn't count as checked after them.
    checked_answer.reset();
    think_next = true;
    write_checkpoint("running");
}

void Run::tell_phase_summary() {
    if (const auto summary = phase.take_summary()) tell({.kind = "phase-summary", .message = *summary});
}

void Run::offer_tools_named_in(std::string_view text) {
    Json named = Json::array();
    for (const Json& declaration : prompt.tools) {
        const std::string name = text_member(declaration, "name").value_or("");
        // A name with an underscore may stand anywhere in the text; one without, such as "notify",
        // must be the whole text, as it could be an ordinary word.
        const bool is_named = name == text || (name.contains('_') && text.contains(name));
        if (is_named && !offered.has(name)) named.push_back(declaration);
    }
    if (!named.empty()) offer_too(named);
}

void Run::offer_too(const Json& declarations) {
    Json all = parse_json(offered.text).value();
    for (const Json& declaration : declarations)
        if (!offered.has(text_member(declaration, "name").value_or(""))) all.push_back(declaration);
    offered = OfferedTools(all);
}

void Run::offer_gained_tools() {
    // Taken before the list grows: with 30 of 30 offered the gained tools all join, with 12 of 30
    // only those that the focus picks.
    const bool offers_all = offered.names.size() == prompt.tools.size();
    const std::size_t before = prompt.tools.size();
    for (Json& declaration : own_tools.declarations())
        if (!has_tool(declaration.at("name").get<std::string>()))
            prompt.tools.push_back(std::move(declaration));
    if (prompt.tools.size() > before)
        offer_too(offers_all ? prompt.tools
                             : focused_tools(task, prompt.tools, services.browser_link().paired));
}

const Tool* Run::find_tool(std::string_view name) const {
    // The run's own tool wins over a shared one of the same name.
    const Tool* own = own_tools.find(name);
    return own ? own : services.tools.find(name);
}

bool Run::has_tool(std::string_view tool) const {
    return std::ranges::any_of(
        prompt.tools, [&](const Json& declaration) { return text_member(declaration, "name") == tool; });
}

void Run::write_checkpoint(std::string_view status) {
    // Standing holds the current list while the run works, so the ledger gets it just before it is
    // written.
    ledger.undone.assign(standing.undone().begin(), standing.undone().end());
    services.checkpoints.write_run_ledger(id, user.user_id(), task, status, ledger, *mandate);
}

} // namespace zizo
