#include "agent/run/calls/progress_watch.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::uint64_t budget_growth = 15, most_steps = 120, most_steps_to_a_goal = 400;
constexpr std::uint64_t stale = 6, hopelessly_stale = 12, many_repetitions = 6;

std::string text_without_our_notes(const Json& result) {
    if (!member(result, "verification")) return write_json(result);
    Json own = result;
    own.erase("verification");
    return write_json(own);
}

} // namespace

ProgressWatch::ProgressWatch(bool goal_mode, Clock& clock)
    : clock_(clock), started_(clock.steady_now()), time_limit_(goal_mode ? 180 : 30),
      max_steps_(goal_mode ? most_steps_to_a_goal : most_steps) {}

ProgressWatch::Limits ProgressWatch::check_limits() {
    if (is_out_of_time()) return {fmt::format("it has been running for {} minutes", time_limit_.count())};
    if (steps_ < budget_) return {};
    if (budget_ >= max_steps_) return {fmt::format("it reached the maximum of {} steps", max_steps_)};
    if (steps_without_progress() >= budget_growth)
        return {fmt::format("the last {} steps made no visible progress", steps_without_progress())};
    budget_ = std::min(max_steps_, budget_ + budget_growth);
    return {.budget_grew = true};
}

bool ProgressWatch::can_grow() const { return budget_ < max_steps_ && !is_out_of_time(); }

void ProgressWatch::begin_step() {
    ++steps_;
    progressed_ = false;
    loop_warning_.reset();
}

void ProgressWatch::begin_call(const ToolCall& call) {
    call_ = {call.name, call.name + ":" + write_json(call.args), call.tool};
    if (call.tool->repeats) return;
    call_.times = ++calls_[fingerprint(fmt::format("{}@{}", call_.text, changes_))];
    most_calls_ = std::max(most_calls_, call_.times);
}

void ProgressWatch::see_screen(const Picture& picture) {
    if (!last_screen_ || screen_changed(*last_screen_, picture.signature)) {
        progressed_ = true;
        ++changes_;
    }
    last_screen_ = picture.signature;
}

void ProgressWatch::call_succeeded(const Json& result) {
    failures_in_a_row_ = repeated_failures_ = 0;
    last_failure_.clear();

    const bool changing = call_.record->progress_by_arguments;
    if (!changing && !call_.record->brings_data) return;
    if (!is_new(changing ? call_.text : call_.tool + ":" + text_without_our_notes(result))) return;
    progressed_ = true;
    if (call_.record->does_work) ++changes_;
}

std::optional<std::string> ProgressWatch::call_failed() {
    ++failures_in_a_row_;
    if (last_failure_ != call_.text) {
        last_failure_ = call_.text;
        repeated_failures_ = 0;
        return std::nullopt;
    }
    ++repeated_failures_;
    return fmt::format("You've now called {} with exactly these arguments {} times and it failed the same "
                       "way. Repeating it won't work - change something real or take a different route.",
                       call_.tool, repeated_failures_ + 1);
}

std::optional<std::string> ProgressWatch::loop_warning() {
    if (call_.times < 3) return std::nullopt;
    loop_warning_ =
        fmt::format("You've done {} with the same arguments {} times without anything changing in between. "
                    "It isn't working - stop repeating it and take a different route.",
                    call_.tool, call_.times);
    return loop_warning_;
}

void ProgressWatch::end_step() {
    if (progressed_) last_progress_step_ = steps_;
    stale_steps_ = progressed_ ? 0 : stale_steps_ + 1;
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
    failures_in_a_row_ = 0;
    return true;
}

std::optional<std::string> ProgressWatch::reason_to_stop() const {
    if (!progressed_ && most_calls_ >= many_repetitions)
        return "it kept repeating the same action without anything changing";
    if (stale_steps_ >= hopelessly_stale)
        return fmt::format("the last {} steps made no visible progress (it looks stuck)", stale_steps_);
    return std::nullopt;
}

bool ProgressWatch::is_nearly_over() const {
    return budget_ - steps_ == 2 && !(can_grow() && steps_without_progress() < budget_growth);
}

} // namespace zizo
