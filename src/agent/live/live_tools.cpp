/*
 * Chooses the tools a live model is offered and carries out the calls it makes. The declarations
 * are the shared tool set filtered by name and reworded for video, plus task_done, which is
 * handled here by setting run.done. The calls of one message run in order through one LiveBatch,
 * whose flags let a failure or a refusal hold back later calls of that batch. The action count,
 * the ledger and the row of failures are kept in the LiveRun and so span batches and connections.
 * A call that is held back still gets a result with an "error", so the model has an answer to
 * each.
 */
#include "agent/live/live_tools.h"

#include "agent/run/calls/perform_call.h"
#include "agent/run/calls/tool_arguments.h"
#include "agent/run/prompt/notes.h"
#include "agent/run/prompt/tool_focus.h"
#include "agent/safety/call_reading.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// Used twice: to filter the declarations and to check the calls that arrive. A tool that is not
// named here or among the browser tools is refused even if the tool set has it.
constexpr std::string_view own_tools[] = {
    "click",         "double_click", "scroll",       "type_text",        "press_key",
    "open_url",      "open_app",     "focus_window", "list_windows",     "find_elements",
    "click_element", "set_value",    "wait",         "read_app_content", "get_clipboard",
    "set_clipboard", "web_search",   "web_fetch",    "notify",           "request_confirmation"};
constexpr std::uint32_t most_actions = 300;

Json task_done_declaration() {
    const Json summary = {
        {"type", "string"},
        {"description", "One or two sentences: what was done, and anything the user should know."}};
    const Json success = {{"type", "boolean"},
                          {"description", "false when the task could not be completed."}};
    return {{"name", "task_done"},
            {"description",
             "End the live session. Call when the task is finished (after checking the latest "
             "frame), or when it cannot be finished (success=false, say why and what is left)."},
            {"parameters",
             {{"type", "object"},
              {"properties", {{"summary", summary}, {"success", success}}},
              {"required", Json::array({"summary"})}}}};
}

// Works only while the tool descriptions contain exactly this phrase. If their wording changes,
// nothing is replaced and nothing reports it.
std::string worded_for_video(std::string description) {
    return replace_all(std::move(description), "relative to the most recent screenshot's",
                       "relative to the latest video frame's");
}

class LiveBatch {
public:
    explicit LiveBatch(LiveRun& run) : run_(run) {}

    // The order of the checks matters. task_done comes first, so that the model can end the
    // session even after a failure, a refusal or the action limit.
    Json answer(const LiveCall& call) {
        if (call.name == "task_done") return finish(call.args);
        if (run_.stop.stop_requested()) return {{"error", "Stopped by the user."}};
        const bool is_live_tool = is_one_of(call.name, own_tools) || is_one_of(call.name, browser_tools);
        const Tool* tool = is_live_tool ? run_.services.tools.find(call.name) : nullptr;
        if (!tool) return {{"error", call.name + " is not available in live mode."}};
        // Holds back calls that only look as well: what follows was planned for a screen that the
        // failed action did not bring about. After a failed click, for example, type_text would
        // write into the wrong place.
        if (failed_on_desktop_)
            return {{"error", "Not performed: an earlier action in this same call failed. Look at the latest "
                              "frame and send it again if still needed."},
                    {"skipped", true}};
        const ToolCall wanted{call.name, check_tool_args(tool_record(call.name), call.args)};
        if (is_forbidden_ && does_more_than_look(wanted))
            return {{"error", notes::after_a_no}, {"skipped", true}};
        // The user's message is still in the queue, and the model has not read it. Acting waits
        // until look_around() has taken it and passed it on; looking is still allowed.
        if (has_user_spoken() && does_more_than_look(wanted))
            return {{"error", notes::user_has_spoken}, {"skipped", true}};
        // Counted after the checks above, so calls held back there cost nothing. The 300th action
        // of the run is performed, the 301st is not.
        if (++run_.action_count > most_actions)
            return {{"error", "The live session's action limit was reached. Call task_done now: say what was "
                              "done and what is left."}};
        return carry_out(*tool, wanted);
    }

private:
    Json finish(const Json& args) {
        // A missing success counts as true, since only the summary is required.
        run_.done = {text_member(args, "summary").value_or(""), bool_member(args, "success") != false};
        return {{"result", "Session ending."}};
    }

    Json carry_out(const Tool& tool, const ToolCall& call) {
        const Performing how{
            .patience_with_user = 20s,
            .when_user_is_busy =
                fail("The user is using the mouse or keyboard right now, so this action was NOT performed.",
                     "Wait a few seconds (wait tool) and try again.")
                    .error(),
            .look_beforehand = [&]() -> Result<> {
                // The same question as in answer(), asked again from within perform_call(),
                // because the user may speak after the first check.
                return has_user_spoken() ? fail(notes::user_has_spoken, FailureKind::answered) : Result<>();
            }};
        emit_agent_progress(run_.services.events, call_begins(context_, call));
        ToolOutcome outcome = perform_call(run_.services, context_, tool, call, how);
        emit_agent_progress(run_.services.events, call_ended(context_, call, outcome));

        run_.standing.call_ended(call, outcome);
        if (gives_no_permission(call, outcome)) is_forbidden_ = true;
        run_.ledger.push_recent_action(call.label(), !outcome.failed());
        run_.actions.push_back(fmt::format("{} {}", outcome.failed() ? "✗" : "✓", call.label()));
        // A call that is still waiting is no failure here, and like a success it ends the row of
        // failures. This has to come before outcome.data is moved out, as note_failure() may add a
        // hint to it.
        if (outcome.failed() && !outcome.still_waiting)
            note_failure(call, outcome.data);
        else
            run_.failed_call.clear();
        return std::move(outcome.data);
    }

    bool has_user_spoken() const { return run_.services.runs.has_user_updates(run_.id); }

    void note_failure(const ToolCall& call, Json& result) {
        const std::string signature = call.name + ":" + write_json(call.args);
        // Name and arguments together make the signature. Three equal clicks that fail count 1, 2,
        // 3, and the third result carries the hint; a click elsewhere begins again at 1.
        if (std::exchange(run_.failed_call, signature) != signature) run_.failures_of_that = 0;
        if (++run_.failures_of_that >= 3)
            result["hint"] = "This exact action failed several times. Do something different, or call "
                             "task_done with success=false.";
        // Failures of other tools, which do not act on the desktop, leave the rest of the batch
        // running.
        if (call.tool->effect == Effect::desktop) failed_on_desktop_ = true;
    }

    LiveRun& run_;
    // Built from run_, which therefore has to stay declared before it.
    const ToolCallContext context_{.run_id = run_.id,
                                   .user = run_.user,
                                   .stop = run_.stop,
                                   .desktop = run_.desktop,
                                   .mandate = run_.mandate,
                                   .user_words = run_.ledger.user_words,
                                   .needs_a_yes = &run_.needs_a_yes};
    bool failed_on_desktop_ = false, is_forbidden_ = false;
};

} // namespace

Json live_tool_declarations(const ToolSet& tools, LiveDialect dialect, bool browser_linked) {
    Json declarations = Json::array();
    for (Json& declaration : tools.declarations()) {
        const std::string name = declaration["name"];
        if (!is_one_of(name, own_tools) && !(browser_linked && is_one_of(name, browser_tools))) continue;
        declaration["description"] = worded_for_video(declaration["description"]);
        declarations.push_back(std::move(declaration));
    }
    declarations.push_back(task_done_declaration());
    // Comes after task_done is added, so that it is marked too.
    if (dialect == LiveDialect::blocking)
        for (Json& declaration : declarations)
            declaration["behavior"] = "BLOCKING";
    return declarations;
}

LiveAnswers live_tool_batch(LiveRun& run, std::span<const LiveCall> calls) {
    constexpr Milliseconds longest_settle = 2500ms;
    LiveBatch batch(run);
    LiveAnswers answers;
    for (const LiveCall& call : calls) {
        answers.responses.push_back(live_tool_response(call, batch.answer(call)));
        // Keeps the longest settling time of the batch, up to 2.5 s: 400 ms and then 1000 ms give
        // 1000, a later 300 leaves it there, and 4000 gives 2500. It goes by the tool's name, so a
        // call that was held back counts too.
        if (const auto settle = tool_record(call.name).settle_ms)
            answers.settle = std::clamp(Milliseconds(*settle), answers.settle.value_or(0ms), longest_settle);
    }
    return answers;
}

} // namespace zizo
