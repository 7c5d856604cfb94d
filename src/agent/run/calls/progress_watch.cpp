/*
 * Judges after each step whether a run gets somewhere, and before the next whether it may go on.
 * The calls of a step report to it; a changed state, a new picture or data not seen before is
 * progress, and progress forgets the repetitions counted so far. A step goes from check_limits and
 * begin_step through its calls to end_step, which turns what was noted into the stale count that
 * the warnings and reasons to stop read.
 */
#include "agent/run/calls/progress_watch.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// The budget starts at 40 and grows by 15 up to the maximum: 55, 70, 85, 100, 115 and then 120, or
// in goal mode 400 after 24 times.
constexpr std::uint64_t budget_growth = 15, most_steps = 120, most_steps_to_a_goal = 400;
constexpr std::uint64_t stale = 6, hopelessly_stale = 12, many_repetitions = 6;

// What a result says, without what differs each time: our notes, how long it took, what time it is, and the
// random names of files.
std::string lasting_text(const Json& result) {
    static const RegularExpression passing(
        R"(\b\d{1,2}:\d{2}(:\d{2})?([.,]\d+)?\b|\b\d+([.,]\d+)?\s?(ns|µs|us|ms|s|secs?|seconds?|m|min|minutes?)\b)"
        R"(|\b[0-9a-f]{16,}\b)");
    // "3 passed in 1.2s" and "3 passed in 1.4s" become the same text, so that a second run of the
    // same tests doesn't look like news.
    Json own = result;
    if (own.is_object()) own.erase("duration_ms");
    return passing.replace_all(write_json(own), "");
}

} // namespace

ProgressWatch::ProgressWatch(bool goal_mode, Clock& clock)
    : clock_(clock), started_(clock.steady_now()), time_limit_(goal_mode ? 180 : 30),
      max_steps_(goal_mode ? most_steps_to_a_goal : most_steps) {}

ProgressWatch::Limits ProgressWatch::check_limits() {
    if (is_out_of_time())
        return {fmt::format("it has been running for {} minutes",
                            std::chrono::floor<std::chrono::minutes>(running_for()).count())};
    if (steps_ < budget_) return {};
    if (budget_ >= max_steps_) return {fmt::format("it reached the maximum of {} steps", max_steps_)};
    // At step 40 with the last progress in step 26, 14 steps went by without any and the budget
    // grows to 55. With the last one in step 25 it is 15, and the run ends.
    if (steps_without_progress() >= budget_growth)
        return {fmt::format("the last {} steps made no visible progress", steps_without_progress())};
    budget_ = std::min(max_steps_, budget_ + budget_growth);
    return {.budget_grew = true};
}

bool ProgressWatch::can_grow() const { return budget_ < max_steps_ && !is_out_of_time(); }

void ProgressWatch::begin_step() {
    ++steps_;
    progressed_ = waits_ = false;
    loop_warning_.reset();
}

void ProgressWatch::model_answered(Milliseconds after) {
    constexpr Milliseconds usual = 65s; // the most that a model elsewhere gets
    // An answer after 100 seconds gives 35 back to the time limit; one after 50 gives nothing and
    // takes nothing.
    slow_answers_ += std::max(after - usual, 0ms);
}

void ProgressWatch::note_progress() {
    progressed_ = true;
    calls_.clear();
}

void ProgressWatch::begin_call(const ToolCall& call) {
    call_ = {call.name, call.name + ":" + write_json(call.args), call.tool};
    // A tool that is meant to be repeated keeps times at 0, and so brings no warning of a loop by
    // its repetition.
    if (call.tool->repeats) return;
    Repetition& same = calls_[fingerprint(call_.text)];
    // Of what is sent in one go, the model sees only afterwards what came of it.
    if (same.last_step != steps_) ++same.times;
    same.last_step = steps_;
    call_.times = same.times;
}

void ProgressWatch::see_screen(const Picture& picture) {
    // The first picture counts as progress too, as there is nothing to compare it with.
    if (!last_screen_ || shows_something_else(*last_screen_, picture.pixels)) note_progress();
    last_screen_ = picture.pixels;
}

void ProgressWatch::call_succeeded(const ToolOutcome& outcome) {
    failures_in_a_row_ = repeated_failures_ = 0;
    last_failure_.clear();
    waits_ |= outcome.still_waiting;
    warn_of_loop();

    if (outcome.changed == true) return note_progress();
    // Whoever acts and can't tell what came of it gets on with each new deed. On the desktop the picture
    // tells.
    const bool acts = call_.record->effect != Effect::none && call_.record->effect != Effect::desktop &&
                      outcome.changed != false;
    if (!acts && !call_.record->brings_data) return;
    // For a deed the arguments belong to the key, so the same answer to another deed is new. For
    // data the tool's name stands alone: the same content fetched with other arguments is nothing
    // new.
    if (is_new((acts ? call_.text : call_.tool) + ":" + lasting_text(outcome.data))) note_progress();
}

void ProgressWatch::call_failed() {
    ++failures_in_a_row_;
    // The first failure of a call is only noted. The second in a row sets repeated_failures_ to 1,
    // and the text says 2 times. Any success in between starts this over.
    if (last_failure_ != call_.text) {
        last_failure_ = call_.text;
        repeated_failures_ = 0;
        warn_of_loop();
        return;
    }
    ++repeated_failures_;
    loop_warning_ =
        fmt::format("You've now called {} with exactly these arguments {} times and it failed the same "
                    "way. Repeating it won't work - change something real or take a different route.",
                    call_.tool, repeated_failures_ + 1);
}

void ProgressWatch::call_waited() {
    waits_ = true;
    // The call never got its turn, so trying it again must not count as a repetition.
    calls_.erase(fingerprint(call_.text));
}

// Nothing changes, however often it is called.
void ProgressWatch::warn_of_loop() {
    if (call_.times < 3) return;
    loop_warning_ =
        fmt::format("You've done {} with the same arguments {} times without anything changing in between. "
                    "It isn't working - stop repeating it and take a different route.",
                    call_.tool, call_.times);
}

void ProgressWatch::end_step() {
    if (progressed_) {
        last_progress_step_ = steps_;
        stale_steps_ = 0;
    } else if (waits_) {
        // Keeps the distance: at step 10 with the last progress in 7 it is 3, and after a step of
        // waiting, at 11 and 8, still 3.
        ++last_progress_step_; // as if the step had not been
    } else {
        ++stale_steps_;
    }
}

std::optional<std::string> ProgressWatch::warning() const {
    if (stale_steps_ < stale) return loop_warning_;
    return fmt::format("No progress in the last {} steps (no new data, no visible change). Re-think: "
                       "re-check the state, re-plan, and try a genuinely different route.",
                       stale_steps_);
}

bool ProgressWatch::is_struggling() const { return failures_in_a_row_ >= 2 || stale_steps_ >= stale; }

bool ProgressWatch::must_rethink() {
    if (failures_in_a_row_ < 4) return false;
    // Starting from 0 lets this be told again after four more failures, and not after each one.
    failures_in_a_row_ = 0;
    return true;
}

std::optional<std::string> ProgressWatch::reason_to_stop() const {
    const bool repeats =
        std::ranges::any_of(calls_, [](const auto& call) { return call.second.times >= many_repetitions; });
    // A sixth repetition doesn't end the run if this very step made progress or had to wait.
    if (!progressed_ && !waits_ && repeats)
        return "it kept repeating the same action without anything changing";
    if (stale_steps_ >= hopelessly_stale)
        return fmt::format("the last {} steps made no visible progress (it looks stuck)", stale_steps_);
    return std::nullopt;
}

bool ProgressWatch::is_nearly_over() const {
    // Asks for exactly 2, so it holds in one step of a budget, such as step 38 of 40, and not if
    // the budget is about to grow.
    return budget_ - steps_ == 2 && !(can_grow() && steps_without_progress() < budget_growth);
}

} // namespace zizo
