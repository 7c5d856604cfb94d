/*
 * Runs the loop of an agent: ask the model for a step, read its reply, carry out the calls in it,
 * and begin again until something gives a RunEnd. work() holds that loop, take_step() gets one
 * reply and follow() decides what becomes of it. They share the Run, which holds the history, the
 * ledger and the counters. drive_run() sets up what surrounds the loop and, once it has ended,
 * completes the answer and moves the results out of the Run.
 */
#include "agent/run/drive.h"

#include "agent/run/calls/calls.h"
#include "agent/run/calls/tool_arguments.h"
#include "agent/run/ending.h"
#include "agent/run/left_behind.h"
#include "agent/run/model/model_step.h"
#include "agent/run/plan.h"
#include "agent/run/prompt/notes.h"
#include "agent/run/prompt/phrases.h"
#include "agent/state/own_scratch_dir.h"
#include "agent/state/past_tasks.h"
#include "base/text.h"
#include "desktop/agent_window.h"
#include "models/completion.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace zizo {

namespace {

// What the model said in one step.
struct Reply {
    std::vector<Json> parts; // those that say something, as they came
    std::string text;
    std::vector<ToolCall> calls;
};

// A step without a list of parts gives an empty reply, which follow() treats like one that says
// nothing.
Reply read_reply(const Run& run, const Json& step) {
    Reply reply;
    const Json* parts = member(step, "parts");
    if (!parts || !parts->is_array()) return reply;
    for (const Json& part : *parts) {
        const auto text = text_member(part, "text");
        const Json* call = member(part, "functionCall");
        // Without a name it calls nothing, and some services refuse a conversation that holds one.
        const std::string tool = call ? text_member(*call, "name").value_or("") : "";
        const bool says_something = text && !is_blank(*text), calls = !is_blank(tool);
        if (says_something) reply.text += *text;
        if (calls) {
            const Json* args = member(*call, "args");
            const Tool* known = run.find_tool(tool);
            const ToolRecord& record = known ? known->record : tool_record(tool);
            reply.calls.push_back({tool, check_tool_args(record, args ? *args : Json::object()), &record});
        }
        // The part is kept as the model wrote it, so the history shows its own arguments, while
        // the call above has the repaired copy.
        if (says_something || calls) reply.parts.push_back(part);
    }
    return reply;
}

void take_user_updates(Run& run) {
    const auto updates = run.services.runs.take_user_updates(run.id);
    if (updates.empty()) return;
    const std::string words = join(updates, "\n");
    run.hear(updates, is_helper(run.id) ? fmt::format(notes::said_to_main_agent, words)
                                        : fmt::format(notes::user_update, words));
}

// The check can also raise the step budget, which is told before the answer. Empty means that the
// run may go on.
std::optional<std::string> reason_to_stop(Run& run) {
    const auto limits = run.watch.check_limits();
    if (limits.budget_grew)
        run.remark(
            fmt::format("Still making progress - continuing (step budget now {})", run.watch.budget()));
    return limits.reason_to_stop;
}

Result<Reply> take_step(Run& run) {
    run.watch.begin_step();
    run.ledger.steps = run.watch.steps();
    if (run.steps_without_screen < 3)
        run.history.drop_old_screenshots(2, 6);
    else
        run.history.drop_old_screenshots(0); // what it shows has changed, and the work is elsewhere
    // Used up by this step, so that one request for deeper thinking doesn't hold for all later
    // ones. The first step and a struggling run get it unasked.
    const bool asked_for = std::exchange(run.think_next, false);
    const bool deeper = asked_for || run.watch.steps() == 1 || run.watch.is_struggling();
    const Clock& clock = run.services.clock;
    const auto asked = clock.steady_now();
    const Json reply = TRY(agent_step_with_retry(run, deeper ? Thinking::deeper : Thinking::usual));
    // Counts the whole time of the call above, with any retries in it. A step that failed has left
    // through TRY and isn't counted.
    run.watch.model_answered(std::chrono::duration_cast<Milliseconds>(clock.steady_now() - asked));
    return read_reply(run, reply);
}

std::optional<RunEnd> ask_again(Run& run) {
    constexpr int most_empty_turns = 3;
    // Three empty replies in a row are answered with a note, and the fourth ends the run. Any
    // other reply sets the count back in follow().
    if (++run.empty_turns > most_empty_turns) return model_fell_silent(run);
    run.remark(fmt::format("The model returned an empty response - retrying ({}/{})…", run.empty_turns,
                           most_empty_turns));
    run.history.add_note(run.is_cut_off ? notes::cut_off_in_a_call : notes::empty_turn);
    return std::nullopt;
}

// Nothing returned means another round of work(); a RunEnd ends the run.
std::optional<RunEnd> follow(Run& run, Reply reply) {
    if (reply.parts.empty()) return ask_again(run);
    run.empty_turns = 0;
    // Comes before the calls are carried out, so that their results follow the turn that asked for
    // them. Only the parts are moved away: text and calls are still needed below.
    run.history.add_model_turn(std::move(reply.parts));
    if (reply.calls.empty()) return consider_answer(run, reply.text);

    // What was held back from before is told first, and emptied so that it isn't told twice. Text
    // without calls doesn't get here: it goes to consider_answer().
    for (const std::string& said : {std::exchange(run.said_on_its_way, ""), reply.text})
        if (has_real_word(said)) {
            run.tell_phase_summary();
            run.tell({.kind = "thinking", .message = truncate_chars_note(said, 400)});
        }
    return carry_out_calls(run, reply.calls);
}

RunEnd work(Run& run) {
    while (true) {
        if (run.is_stopped()) return stopped_by_user(run);
        // Taken in before the model is asked, so that the coming step already knows of them.
        take_user_updates(run);
        if (const auto reason = reason_to_stop(run)) return wrap_up(run, *reason);
        auto reply = take_step(run);
        if (!reply) return model_failed(run, reply.error());
        if (auto end = follow(run, std::move(*reply))) return *end;
    }
}

// The browser's files belong to the answer, also when the model forgot them.
void add_file_lines(std::string& answer, const std::vector<std::string>& lines) {
    // Compared without the blanks around it, so a line that the model has quoted in its answer
    // isn't added again.
    std::string missing;
    for (const std::string& line : lines)
        if (!answer.contains(trim(line))) missing += "\n\n" + std::string(trim_end(line));
    if (!missing.empty()) answer = std::string(trim_end(answer)) + missing + "\n";
}

// Whether the task is done, stopped or broken off.
void add_what_is_in_his_way(std::string& answer, const std::vector<LeftBehind>& all_left) {
    for (const LeftBehind& left : all_left)
        if (left.is_in_his_way && !answer.contains(left.for_user))
            answer = with_remark(std::move(answer), left.for_user);
}

} // namespace

std::string_view name_of(RunEnd::Kind kind) {
    // In the order of RunEnd::Kind, whose value is the index: `failed` is 3 and gives "error". A
    // new kind needs its name at the same place.
    constexpr std::array<std::string_view, 4> names = {"done", "cancelled", "incomplete", "error"};
    return names[static_cast<std::size_t>(kind)];
}

RunEnd drive_run(const RunServices& services, DriveRunInput input) {
    // The next tasks of the conversation use what this one has made there.
    const OwnScratchDir scratch(services.past_tasks.in_conversation_of(input.mandate->id).back());
    // Uses up the input, so the id of the mandate has to be read before. Being declared after the
    // scratch folder, the run is also destroyed before it.
    Run run(services, std::move(input));
    services.files.begin(run.id, run.project_folder);
    tell_plan(run); // that of an earlier run, which this one resumes
    RunEnd end = work(run);
    AgentWindow(services.windows, run.desktop).give_keyboard_back();
    const bool can_go_on = end.kind != RunEnd::Kind::done; // also after a try that has failed at once
    if (can_go_on) services.runs.keep_mandate(run.mandate);
    // Ends what begin() started above, for a failed run too, though its text then gets no lines
    // added.
    const auto file_lines = services.files.end(run.id);
    if (end.kind != RunEnd::Kind::failed) {
        // Needs the run while it is whole: its ledger and its windows are moved out below.
        add_what_is_in_his_way(end.text, left_behind(run));
        add_file_lines(end.text, file_lines);
    }
    end.mandate = run.mandate->id;
    end.ledger = std::move(run.ledger);
    end.windows = std::move(run.desktop);
    return end;
}

} // namespace zizo
