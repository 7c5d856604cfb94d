#include "agent/run/calls.h"

#include "agent/run/desktop_gate.h"
#include "agent/run/ending.h"
#include "agent/run/hints.h"
#include "agent/run/notes.h"
#include "agent/run/plan.h"
#include "agent/run/remembered_commands.h"
#include "agent/run/tool_kinds.h"
#include "agent/safety/read_only_command.h"
#include "agent/tools/hooks.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

constexpr Milliseconds patience_with_user = 25s;

// These bring data of which the run keeps the gist when the result itself has grown old.
constexpr std::string_view fact_tools[] = {"web_fetch", "web_search", "read_app_content",
                                           "check_browser_task", "delegate_to_browser"};
constexpr std::string_view window_tools[] = {"focus_window", "open_url", "open_app"};
constexpr std::string_view pointing_tools[] = {"click", "double_click", "scroll"};

// A command that ran and ended badly is no failure of the tool, but one of the call.
bool is_failed_command(const ToolCall& call, const ToolOutcome& outcome) {
    return call.name == "run_command" && bool_member(outcome.data, "ok") == false;
}

// A command shortens its output itself, and says at the very end whether it went wrong.
std::string text_for_the_feed(const ToolCall& call, const ToolOutcome& outcome) {
    return call.name == "run_command" && !outcome.failed() ? outcome.text
                                                           : truncate_chars_note(outcome.text, 300);
}

// For the ledger: the last line, which mostly says what came of it.
std::string gist(const Json& result) {
    const std::string text = tool_result_text(result);
    const std::string_view end = trim(text);
    return truncate_ellipsis(trim(end.substr(end.find_last_of('\n') + 1)), 120);
}

// The calls of one reply. Several actions on the desktop can come together; then only the last one is
// followed by a picture, and what builds on a failed or unseen one is skipped.
class Calls {
public:
    Calls(Run& run, const std::vector<ToolCall>& calls) : run_(run), services_(run.services), calls_(calls) {}

    std::optional<RunEnd> carry_out() {
        for (std::size_t i = 0; i < calls_.size(); ++i) {
            if (run_.is_stopped()) return stopped_by_user(run_, LaterSteps::skipped);
            const bool more_on_desktop =
                std::any_of(calls_.begin() + std::ptrdiff_t(i) + 1, calls_.end(),
                            [](const ToolCall& later) { return is_gui_tool(later.name); });
            if (calls_[i].name == "update_plan")
                answer(calls_[i], update_plan(run_, calls_[i].args));
            else
                carry_out(calls_[i], is_gui_tool(calls_[i].name) && more_on_desktop);
        }
        if (run_.is_stopped()) return stopped_by_user(run_);
        finish_turn();
        return look_back();
    }

private:
    void carry_out(const ToolCall& call, bool more_on_desktop) {
        ++run_.ledger.tool_calls;
        if (!run_.offered.has(call.name) && run_.has_tool(call.name)) run_.offer_all_tools();
        const std::string label = step_label(call.name, call.args);
        run_.tell("tool", label);
        run_.watch.begin_call(call);
        if (const auto reason = reason_to_skip(call)) return skip(call, label, *reason);

        run_.ledger.under_way = label;
        run_.write_checkpoint("running");
        ToolOutcome outcome = perform(call, more_on_desktop);
        // Nobody knows how far a call came that was stopped: for whoever goes on, it stays under way.
        if (run_.is_stopped()) return report(call, std::move(outcome));
        run_.ledger.under_way.reset();
        if (more_on_desktop && outcome.failed()) failed_on_desktop_ = true;

        judge(call, label, outcome);
        report(call, std::move(outcome));
    }

    // ---- Before

    std::optional<std::string> reason_to_skip(const ToolCall& call) const {
        if (!is_gui_tool(call.name)) return std::nullopt;
        if (failed_on_desktop_) return notes::failed_before;
        if (window_changed_ && is_one_of(call.name, pointing_tools)) return notes::unseen_screen;
        return std::nullopt;
    }

    void skip(const ToolCall& call, std::string_view label, std::string_view reason) {
        run_.ledger.push_recent_action(label, false, "skipped (batched)");
        answer(call, {{"error", fmt::format(notes::not_performed, reason)}, {"skipped", true}});
    }

    // ---- The call itself

    ToolOutcome perform(const ToolCall& call, bool more_on_desktop) {
        // Without them a tool would do something else than was meant, or say that they are missing.
        if (member(call.args, "_unparsed_arguments")) return tool_error(notes::unreadable_arguments);
        const ToolCallContext context{run_.id, run_.stop, run_.screenshot, run_.consent};
        const auto allowed = services_.guard.guard_check_call(context, call, ToolOrigin::built_in);
        if (!allowed) return tool_error(run_.is_stopped() ? "Stopped." : allowed.error().sentence);
        // A sub-agent has heard of these tools, but the user sees no banner for it.
        if (is_gui_tool(call.name) && !run_.has_tool(call.name))
            return tool_error("Unknown tool: " + call.name);
        const auto undo_warning = services_.file_history.snapshot_before_change(run_.id, call);

        ToolOutcome outcome = is_gui_tool(call.name)
                                  ? perform_on_desktop(context, call, more_on_desktop)
                                  : with_screenshot(call, services_.tools.execute_tool(context, call));
        if (!outcome.data.is_object()) outcome.data = {{"result", std::move(outcome.data)}};
        if (undo_warning) outcome.data["undo_warning"] = *undo_warning;
        if (!outcome.failed()) run_hooks(context, call, outcome);
        return outcome;
    }

    ToolOutcome perform_on_desktop(const ToolCallContext& context, const ToolCall& call,
                                   bool more_on_desktop) {
        // Held until the screen has come to rest: the picture must not show another run's doings.
        const auto input = wait_for_input(services_, run_.id, patience_with_user, run_.stop);
        ToolOutcome outcome =
            input ? services_.tools.execute_tool(context, call) : tool_error(input.error().sentence);
        if (!more_on_desktop) return with_screenshot(call, std::move(outcome));
        if (outcome.failed()) {
            if (!outcome.image) outcome.image = look(0ms, run_.screenshot);
        } else {
            let_screen_settle(call, outcome);
        }
        return outcome;
    }

    // After what acts on the desktop; all else stays as it is.
    ToolOutcome with_screenshot(const ToolCall& call, ToolOutcome outcome) {
        const auto settle = action_settle_ms(call.name);
        if (!settle || outcome.image || outcome.failed()) return outcome;
        outcome.image = look(*settle, run_.screenshot);
        if (outcome.image && outcome.data.is_object()) outcome.data["verification"] = notes::fresh_screenshot;
        return outcome;
    }

    void let_screen_settle(const ToolCall& call, ToolOutcome& outcome) {
        constexpr Milliseconds between_actions = 150ms;
        const auto settle = action_settle_ms(call.name);
        if (!settle) return;
        if (is_one_of(call.name, window_tools)) {
            LastScreenshotRect unseen =
                run_.screenshot; // by the model, whose coordinates mean the last it saw
            look(*settle, unseen);
            window_changed_ = true;
        } else {
            services_.clock.sleep(between_actions, run_.stop);
        }
        if (outcome.data.is_object()) outcome.data["batched"] = notes::no_screenshot;
    }

    std::shared_ptr<const Picture> look(Milliseconds settle, LastScreenshotRect& shown) const {
        return capture_after_settle(services_.capture, settle, shown, run_.stop, services_.clock);
    }

    void run_hooks(const ToolCallContext& context, const ToolCall& call, ToolOutcome& outcome) const {
        std::vector<std::string> said;
        for (const HookCfg& hook : services_.guard_settings.load_guard_config().post_tool) {
            if (!hook_matches_tool(hook.tool, call.name)) continue;
            std::string text = run_hook(hook, context, call).text;
            if (!is_blank(text)) said.push_back(std::move(text));
        }
        if (!said.empty()) outcome.data["hook_output"] = shorten_middle(join(said, "\n"), 3000);
    }

    // ---- After

    void judge(const ToolCall& call, std::string_view label, ToolOutcome& outcome) {
        if (outcome.image) run_.watch.see_screen(*outcome.image);
        if (outcome.failed() || is_failed_command(call, outcome))
            note_failure(call, label, outcome.data);
        else
            note_success(call, label, outcome.data);
        auto_remember_command(services_.memory, run_.project_folder, call, outcome.data);
        if (const auto warning = run_.watch.loop_warning()) outcome.data["loop_warning"] = *warning;
    }

    void note_success(const ToolCall& call, std::string_view label, const Json& result) {
        RunLedger& ledger = run_.ledger;
        if (is_state_changing_tool(call.name) && !is_read_only_command(call.name, call.args))
            ++ledger.effects;
        run_.watch.call_succeeded(result);
        if (is_one_of(call.name, fact_tools))
            ledger.push_fact(
                truncate_ellipsis(fmt::format("[step {}] {}: {}", ledger.steps, truncate_ellipsis(label, 60),
                                              tool_result_text(result)),
                                  500));
        // A question succeeds whatever the answer, and a no must outlast the turn that tells it.
        const bool asked = call.name == "request_confirmation";
        ledger.push_recent_action(label, true, asked ? std::optional(gist(result)) : std::nullopt);
    }

    void note_failure(const ToolCall& call, std::string_view label, Json& result) {
        call_failed_ = true;
        ++run_.ledger.errors;
        const std::string note = gist(result);
        if (const auto warning = run_.watch.call_failed()) result["repeat_warning"] = *warning;
        if (const auto hint = hint_for(call.name, result)) result["hint"] = *hint;
        run_.ledger.push_recent_action(label, false, note);
    }

    void report(const ToolCall& call, ToolOutcome outcome) {
        run_.phase.count(call.name);
        if (outcome.changed_lines) run_.phase.add(*outcome.changed_lines);
        run_.tell("tool-result", text_for_the_feed(call, outcome));
        answer(call, std::move(outcome.data));
        if (!outcome.image) return;
        answers_.push_back({{"text", "Screenshot after the action:"}});
        answers_.push_back(inline_data(*outcome.image));
    }

    void answer(const ToolCall& call, Json response) {
        last_answer_ = answers_.size();
        answers_.push_back({{"functionResponse", {{"name", call.name}, {"response", std::move(response)}}}});
    }

    // ---- The turn as a whole

    void finish_turn() {
        run_.last_turn_failed = call_failed_;
        run_.watch.end_step();
        answers_[last_answer_]["functionResponse"]["response"]["run_status"] = run_status(run_);
        run_.history.add_user_turn(std::move(answers_));
        run_.write_checkpoint("running");
    }

    std::optional<RunEnd> look_back() {
        if (run_.watch.is_struggling()) run_.offer_all_tools();
        if (run_.watch.must_rethink()) {
            run_.tell("thinking", "Several steps failed in a row - rethinking the approach…");
            run_.history.add_note(notes::rethink);
        }
        if (const auto reason = run_.watch.reason_to_stop()) return wrap_up(run_, *reason);
        if (run_.watch.is_nearly_over()) run_.history.add_note(notes::nearly_over);
        run_.history.trim_results(3);
        if (run_.history.compact(ledger_progress_summary(run_.ledger, 30)))
            run_.tell("thinking", "Compacting older steps to keep the context small…");
        return std::nullopt;
    }

    Run& run_;
    const RunServices& services_;
    const std::vector<ToolCall>& calls_;

    std::vector<Json> answers_;
    std::size_t last_answer_ = 0;
    bool call_failed_ = false, failed_on_desktop_ = false, window_changed_ = false;
};

} // namespace

std::optional<RunEnd> carry_out_calls(Run& run, const std::vector<ToolCall>& calls) {
    return Calls(run, calls).carry_out();
}

} // namespace zizo
