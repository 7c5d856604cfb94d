#include "agent/run/calls/calls.h"

#include "agent/run/calls/hints.h"
#include "agent/run/calls/open_editors.h"
#include "agent/run/calls/perform_call.h"
#include "agent/run/calls/remembered_commands.h"
#include "agent/run/ending.h"
#include "agent/run/plan.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/tools/files/diagnostics.h"
#include "base/text.h"
#include "desktop/agent_window.h"
#include "desktop/keyboard.h"
#include "desktop/pointed_place.h"
#include "desktop/screenshots.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <utility>

namespace zizo {

namespace {

bool is_on_desktop(const ToolCall& call) { return call.tool->effect == Effect::desktop; }

// The last of several such calls shows what came of them all.
bool brings_picture(const ToolCall& call) { return call.tool->settle_ms.has_value(); }

// Of what it has opened. Whatever builds on that would go elsewhere.
bool awaits_window(const ToolCall& call, const ToolOutcome& outcome) {
    return is_on_desktop(call) && outcome.still_waiting && !outcome.failed();
}

bool uses_screen(const ToolCall& call) { return call.tool->needs_windows || brings_picture(call); }

// For the ledger: the last line, which mostly says what came of it.
std::string gist(const Json& result) {
    const std::string text = tool_result_text(result);
    const std::string_view end = trim(text);
    return truncate_ellipsis(trim(end.substr(end.find_last_of('\n') + 1)), 120);
}

// What lies behind it in a list moves up, and may look the same.
bool takes_something_away(const ToolCall& call) {
    constexpr std::string_view keys[] = {"delete", "del", "shift+delete", "shift+del", "ctrl+x"};
    const auto combos = split_key_combos(lower_case(ToolArguments(call.args).text("keys")));
    return call.name == "press_key" &&
           std::ranges::any_of(combos, [&](const std::string& combo) { return is_one_of(combo, keys); });
}

bool points_at_something_else(const ToolCall& call, const std::shared_ptr<const Picture>& seen,
                              const std::shared_ptr<const Picture>& now) {
    const ToolArguments arguments(call.args);
    const auto x = arguments.number("x"), y = arguments.number("y");
    if (!x || !y || !seen || !now) return false;
    const auto pixel = [](double thousandth, std::int32_t length) {
        return std::clamp(std::int32_t(thousandth * length / 1000), 0, length - 1);
    };
    const Size size = seen->pixels.size();
    return !still_lies_there(seen->pixels, now->pixels, {pixel(*x, size.width), pixel(*y, size.height)});
}

bool show_the_same_windows(const Screenshot& one, const Screenshot& other) {
    return std::ranges::is_permutation(one.windows, other.windows, {}, &SeenWindow::id, &SeenWindow::id);
}

// The calls of one reply. Several actions on the desktop can come together; then only the last one is
// followed by a picture, and what builds on a failed or unseen one is skipped.
class Calls {
public:
    Calls(Run& run, const std::vector<ToolCall>& calls) : run_(run), services_(run.services), calls_(calls) {}

    std::optional<RunEnd> carry_out() {
        run_.standing.reply_begins();
        run_.desktop.last_use.unseen_program = 0;
        for (std::size_t i = 0; i < calls_.size(); ++i) {
            if (run_.is_stopped()) return stopped_by_user(run_, LaterSteps::skipped);
            const std::span later = std::span(calls_).subspan(i + 1);
            const bool more_pictures = std::ranges::any_of(later, brings_picture);
            context_.edits.to_come = edited_by(later);
            if (calls_[i].name == "update_plan")
                answer(calls_[i], update_plan(run_, calls_[i].args));
            else
                carry_out(calls_[i], brings_picture(calls_[i]) && more_pictures);
            if (uses_screen(calls_[i]) && (run_.is_stopped() || later.empty() || !uses_screen(later.front())))
                end_on_desktop(calls_[i]);
        }
        if (run_.is_stopped()) return stopped_by_user(run_);
        if (lacks_picture_) show_screen();
        finish_turn();
        return look_back();
    }

private:
    void carry_out(const ToolCall& call, bool more_pictures) {
        ++run_.ledger.tool_calls;
        run_.offer_tools_named_in(call.name);
        const std::string label = call.label();
        run_.watch.begin_call(call);
        if (const auto reason = reason_to_skip(call)) return skip(call, label, *reason);
        if (services_.runs.has_user_updates(run_.id) && does_more_than_look(call))
            return answer(call, {{"error", notes::user_has_spoken}, {"skipped", true}});

        run_.tell(call_begins(context_, call));
        run_.scratch_files.call_begins(call);
        ToolOutcome outcome = perform(call, more_pictures);
        // Nobody knows how far a call came that was stopped, unless it was still asking whether it may: for
        // whoever goes on, it stays under way.
        if (run_.is_stopped()) {
            if (outcome.failure_kind == FailureKind::stopped && outcome.changed == false)
                run_.ledger.under_way.reset();
            if (run_.ledger.under_way && does_more_than_look(call)) run_.half_done = label;
            return report(call, std::move(outcome));
        }
        run_.ledger.under_way.reset();
        if (more_pictures && outcome.failed()) skipped_since_ = notes::failed_before;
        if (awaits_window(call, outcome)) skipped_since_ = notes::no_window;
        if (member(outcome.data, "users_keys")) {
            skipped_since_ = notes::users_keys;
            lacks_picture_ = true;
        }

        judge(call, label, outcome);
        report(call, std::move(outcome));
    }

    // ---- Before

    std::optional<std::string> reason_to_skip(const ToolCall& call) const {
        if (is_forbidden_ && does_more_than_look(call)) return notes::after_a_no;
        if (!is_on_desktop(call)) return std::nullopt;
        if (skipped_since_) return fmt::format(notes::not_performed, *skipped_since_);
        if (window_changed_ && call.tool->points)
            return fmt::format(notes::not_performed, notes::unseen_screen);
        return std::nullopt;
    }

    void skip(const ToolCall& call, std::string_view label, std::string_view reason) {
        // What is typed after a click that wasn't made would go elsewhere.
        if (call.tool->points && !skipped_since_) {
            skipped_since_ = notes::failed_before;
            lacks_picture_ = true;
        }
        run_.standing.call_skipped(call);
        run_.ledger.push_recent_action(label, false, "skipped (batched)");
        answer(call, {{"error", reason}, {"skipped", true}});
    }

    // ---- The call itself

    ToolOutcome perform(const ToolCall& call, bool more_pictures) {
        const Tool* tool = run_.find_tool(call.name);
        if (!tool && call.name.starts_with("mcp__")) return tool_error("unknown MCP tool: " + call.name);
        // A sub-agent has heard of the tools of the desktop, but the user sees no banner for it.
        if (!tool || (is_on_desktop(call) && !run_.has_tool(call.name)))
            return tool_error("Unknown tool: " + call.name);
        before_ = {};
        run_.desktop.last_use.answered = LastUse::Answered::nothing;
        const auto begin = [&] {
            run_.ledger.under_way = call.label();
            run_.write_checkpoint("running");
        };
        const auto look_beforehand = [&]() -> Result<> {
            // He may have written that while the call waited for his keyboard.
            if (services_.runs.has_user_updates(run_.id))
                return fail(notes::user_has_spoken, FailureKind::answered);
            before_ = services_.capture.capture_screen().value_or(Screenshot());
            document_before_ = own_document();
            const bool may_have_moved =
                has_acted_ && call.tool->points && call.tool->does_work &&
                (has_taken_away_ ||
                 points_at_something_else(call, run_.desktop.picture.picture, before_.picture));
            has_acted_ = true;
            has_taken_away_ |= takes_something_away(call);
            return may_have_moved ? fail(notes::moved_away, notes::point_again) : Result<>();
        };
        const auto look_afterwards = [&](ToolOutcome& outcome) {
            if (is_on_desktop(call) && outcome.failed())
                show_failure(outcome, more_pictures);
            else if (!more_pictures || awaits_window(call, outcome))
                add_screenshot(call, outcome);
            else
                let_screen_settle(call, outcome);
        };
        return perform_call(
            services_, context_, *tool, call,
            {.begin = begin, .look_beforehand = look_beforehand, .look_afterwards = look_afterwards});
    }

    // Most such calls fail since the screen is no longer what the model takes it for. It needs no second
    // picture of what it has seen, unless it believes more has happened.
    void show_failure(ToolOutcome& outcome, bool in_the_middle) {
        if (outcome.screenshot || run_.is_stopped()) return;
        auto now = look(0ms);
        const auto& seen = run_.desktop.picture.picture;
        const bool knows_it = !in_the_middle && run_.steps_without_screen == 0 && seen && now &&
                              !shows_something_else(seen->pixels, now->picture->pixels);
        if (!knows_it) outcome.screenshot = std::move(now);
    }

    // After what acts on the desktop; all else stays as it is.
    void add_screenshot(const ToolCall& call, ToolOutcome& outcome) {
        const auto settle = call.tool->settle_ms;
        if (!settle || outcome.screenshot || outcome.failed()) return;
        outcome.screenshot = look(Milliseconds(*settle), effect_of(outcome, call.name == "type_text"));
        if (!outcome.screenshot) return;
        const Picture& now = *outcome.screenshot->picture;
        const auto& before = before_.picture;
        // A save may only write the file or take away the star, and our own window may lie over that.
        if (!outcome.changed && before && own_document() != document_before_) outcome.changed = true;
        const bool shows_nothing =
            before && !outcome.changed && !shows_something_else(before->pixels, now.pixels);
        if (shows_nothing)
            outcome.changed = false;
        else if (before && !outcome.changed && screen_changed(before->signature, now.signature))
            outcome.changed = true;
        if (shows_nothing && outcome.data.is_object())
            outcome.data["verification"] = notes::unchanged_screenshot;
    }

    // What the window that the run works in says of its document, and what lies on the disk.
    std::pair<std::string, FileIdentity> own_document() const {
        const auto& own = run_.desktop.target;
        const DesktopWindow window = services_.windows.describe(own ? own->window : 0);
        return {window.title, document_open_in(window)};
    }

    // That the picture after a call shows it. A button lights up long before the window that it opens is
    // there, while of a typed text there may be no more to see than a word. None: the tool has seen it.
    std::function<bool(const Screenshot&)> effect_of(const ToolOutcome& outcome, bool may_be_small) const {
        if (!before_.picture || outcome.changed) return {};
        return [this, may_be_small](const Screenshot& shown) {
            using enum LastUse::Answered;
            const Picture &before = *before_.picture, &now = *shown.picture;
            const auto answered = run_.desktop.last_use.answered;
            if (answered == by_text) return !show_the_same_windows(before_, shown);
            if (answered == by_press) return shows_other_shapes(before.pixels, now.pixels);
            return may_be_small ? shows_something_else(before.pixels, now.pixels)
                                : screen_changed(before.signature, now.signature);
        };
    }

    void let_screen_settle(const ToolCall& call, ToolOutcome& outcome) {
        const auto settle = call.tool->settle_ms;
        if (!settle || outcome.screenshot) return;
        look(Milliseconds(*settle), effect_of(outcome, !call.tool->changes_window));
        window_changed_ |= call.tool->changes_window;
        if (outcome.data.is_object()) outcome.data["batched"] = notes::no_screenshot;
    }

    std::optional<Screenshot> look(Milliseconds settle,
                                   const std::function<bool(const Screenshot&)>& shows_effect = {}) const {
        return capture_after_settle(services_.capture, settle, run_.stop, services_.clock, shows_effect);
    }

    // ---- After

    void judge(const ToolCall& call, std::string_view label, ToolOutcome& outcome) {
        if (outcome.screenshot) run_.watch.see_screen(*outcome.screenshot->picture);
        run_.standing.call_ended(call, outcome);
        if (const auto ended = run_.standing.take_ended(); !ended.empty())
            outcome.data["earlier_failure"] = fmt::format(notes::earlier_failure, join(ended, " and "));
        if (gives_no_permission(call, outcome)) is_forbidden_ = true;
        if (is_a_no(outcome)) remember_refusal(call, outcome);
        if (is_a_no(outcome) && outcome.failed()) return note_refusal(label, outcome.data);
        if (has_call_failed(call, outcome))
            note_failure(call, label, outcome);
        else
            note_success(call, label, outcome);
        auto_remember_command(services_.memory, run_.project_folder, call, outcome.data);
    }

    void note_success(const ToolCall& call, std::string_view label, const ToolOutcome& outcome) {
        RunLedger& ledger = run_.ledger;
        // Helpers may only have looked around.
        const bool is_own = call.tool->effect == Effect::own,
                   did_nothing = outcome.changed == false && is_own,
                   has_asked = call.name == "request_confirmation";
        run_.has_used_own_tool |= is_own && !has_asked;
        if (call.tool->does_work && does_more_than_look(call) && !writes_into_scratch(call) && !did_nothing)
            ++ledger.effects;
        run_.scratch_files.call_succeeded(call);
        std::ranges::move(edited_by({&call, 1}), std::back_inserter(context_.edits.done));
        run_.watch.call_succeeded(outcome);
        if (call.tool->keeps_gist)
            ledger.push_fact(
                truncate_ellipsis(fmt::format("[step {}] {}: {}", ledger.steps, truncate_ellipsis(label, 60),
                                              tool_result_text(outcome.data)),
                                  500));
        // A question succeeds whatever the answer, and a no must outlast the turn that tells it.
        ledger.push_recent_action(label, true, has_asked ? std::optional(gist(outcome.data)) : std::nullopt);
    }

    void note_failure(const ToolCall& call, std::string_view label, ToolOutcome& outcome) {
        ++run_.ledger.errors;
        if (outcome.changed == true) ++run_.ledger.effects; // some of several helpers have done their part
        Json& result = outcome.data;
        const std::string note = gist(result);
        outcome.still_waiting ? run_.watch.call_waited() : run_.watch.call_failed();
        const auto hint = outcome.still_waiting ? std::nullopt : hint_for(call.name, result);
        if (hint) result["hint"] = *hint;
        run_.ledger.push_recent_action(label, false, note);
    }

    // It must outlast the turn that tells it.
    void remember_refusal(const ToolCall& call, const ToolOutcome& outcome) {
        const std::string subject = call.subject();
        if (outcome.denied.empty())
            run_.ledger.note_refusal(subject.empty() ? call.label()
                                                     : fmt::format("{}: {}", call.name, subject));
        for (const std::string& what : outcome.denied)
            run_.ledger.note_refusal(what);
    }

    // All that we say after a failure is advice to find another way, which is not wanted here.
    void note_refusal(std::string_view label, const Json& result) {
        ++run_.ledger.errors;
        run_.ledger.push_recent_action(label, false, gist(result));
    }

    void report(const ToolCall& call, ToolOutcome outcome) {
        run_.phase.count(call);
        if (outcome.changed_lines) run_.phase.add(*outcome.changed_lines);
        run_.tell(call_ended(context_, call, outcome));
        answer(call, std::move(outcome.data));
        if (outcome.screenshot) show(*outcome.screenshot->picture);
    }

    void show(const Picture& picture) {
        lacks_picture_ = false;
        answers_.push_back({{"text", "Screenshot after the action:"}});
        answers_.push_back(inline_data(picture));
    }

    // The steps that were broken off start from what is there now.
    void show_screen() {
        const auto now = look(0ms);
        if (!now) return;
        AgentWindow(services_.windows, run_.desktop).note_picture(*now);
        show(*now->picture);
    }

    void answer(const ToolCall& call, Json response) {
        for (const char* advice : {"error", "hint", "note"})
            run_.offer_tools_named_in(text_member(response, advice).value_or(""));
        last_answer_ = answers_.size();
        answers_.push_back({{"functionResponse", {{"name", call.name}, {"response", std::move(response)}}}});
    }

    void end_on_desktop(const ToolCall& last) {
        AgentWindow window(services_.windows, run_.desktop);
        if (auto give_back = window.end_reply())
            services_.input.keep_until_others_act(run_.id, std::move(give_back));
        // A page tells nobody what it closes, and the picture was taken before that.
        const DesktopState& desktop = run_.desktop;
        const bool has_lost_keyboard =
            is_on_desktop(last) && desktop.users != 0 && desktop.loan && !desktop.loan->is_out();
        if (window.take_lost_menu() || has_lost_keyboard)
            answers_[last_answer_]["functionResponse"]["response"]["closed"] = notes::closed_for_user;
    }

    // ---- The turn as a whole

    void finish_turn() {
        run_.watch.end_step();
        run_.steps_without_screen =
            std::ranges::any_of(calls_, uses_screen) ? 0 : run_.steps_without_screen + 1;
        answers_[last_answer_]["functionResponse"]["response"]["run_status"] = run_status(run_);
        // A small window loses old calls, but none of the user's words.
        for (const std::string& what : run_.ledger.refused | std::views::drop(refused_before_))
            answers_.push_back({{"text", fmt::format(notes::not_allowed, shorten_middle(what, 1000))}});
        run_.history.add_user_turn(std::move(answers_));
        run_.write_checkpoint("running");
    }

    std::optional<RunEnd> look_back() {
        run_.offer_gained_tools();
        if (run_.watch.must_rethink()) {
            run_.remark("Several steps failed in a row - rethinking the approach…");
            run_.history.add_note(notes::rethink);
        }
        if (const auto reason = run_.watch.reason_to_stop()) return wrap_up(run_, *reason);
        if (run_.watch.is_nearly_over()) run_.history.add_note(notes::nearly_over);
        constexpr std::size_t worth_a_change = 6000; // characters
        run_.history.trim_results(2, worth_a_change);
        if (run_.history.compact(ledger_progress_summary(run_.ledger, 30)))
            run_.remark("Compacting older steps to keep the context small…");
        return std::nullopt;
    }

    Run& run_;
    const RunServices& services_;
    const std::vector<ToolCall>& calls_;
    ToolCallContext context_{.run_id = run_.id,
                             .user = run_.user,
                             .stop = run_.stop,
                             .desktop = run_.desktop,
                             .mandate = run_.mandate,
                             .task = run_.task,
                             .user_words = run_.ledger.user_words,
                             .gained = &run_.own_tools,
                             .needs_a_yes = &run_.needs_a_yes};

    Screenshot before_; // the present call; without a picture where none could be taken
    std::pair<std::string, FileIdentity> document_before_;
    std::vector<Json> answers_;
    std::size_t last_answer_ = 0;
    const std::size_t refused_before_ = run_.ledger.refused.size();
    std::optional<std::string_view> skipped_since_; // why nothing more is done on the desktop
    bool window_changed_ = false;
    bool lacks_picture_ = false;  // of what the steps that were skipped have to start from
    bool has_acted_ = false;      // on the desktop, since the picture by which the model points
    bool has_taken_away_ = false; // likewise
    bool is_forbidden_ = false;   // something, by the user or a rule; the model has not heard of it yet
};

} // namespace

std::optional<RunEnd> carry_out_calls(Run& run, const std::vector<ToolCall>& calls) {
    return Calls(run, calls).carry_out();
}

} // namespace zizo
