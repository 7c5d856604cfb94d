#pragma once

#include "agent/tool.h"
#include "base/clock.h"
#include "desktop/picture.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>

namespace zizo {

// Lets a run go on for as long as it gets somewhere, and notices when it goes in circles.
class ProgressWatch {
public:
    ProgressWatch(bool goal_mode, Clock& clock);

    // Before each step, which is one reply of the model.
    struct Limits {
        std::optional<std::string> reason_to_stop{};
        bool budget_grew = false; // it was used up, and there was progress
    };
    Limits check_limits();
    void begin_step();
    // A model on this machine may read a long conversation for minutes, in which the run is not stuck.
    void model_answered(Milliseconds after);
    std::uint64_t steps() const { return steps_; }
    std::uint64_t budget() const { return budget_; }
    bool can_grow() const;
    bool has_steps_left() const { return steps_ + 1 < budget_; }
    void grant_a_step() { budget_ = std::max(budget_, steps_ + 1); }

    // For each call, in this order.
    void begin_call(const ToolCall& call);
    void see_screen(const Picture& picture);
    void call_succeeded(const ToolOutcome& outcome);
    void call_failed();
    void call_waited(); // in vain, for the mouse and the keyboard
    void plan_advanced() { note_progress(); }

    // After a step with calls.
    void end_step();
    std::optional<std::string> warning() const; // for the model
    bool is_struggling() const;                 // calls fail, or lead nowhere
    bool must_rethink();                        // told once for several failures in a row
    std::optional<std::string> reason_to_stop() const;
    bool is_nearly_over() const;

private:
    std::uint64_t steps_without_progress() const { return steps_ - last_progress_step_; }
    auto running_for() const { return clock_.steady_now() - started_; }
    bool is_out_of_time() const { return running_for() - slow_answers_ >= time_limit_; }
    void note_progress();
    void warn_of_loop();
    bool is_new(std::string_view what) { return seen_.insert(fingerprint(what)).second; }
    static std::size_t fingerprint(std::string_view text) { return std::hash<std::string_view>()(text); }

    Clock& clock_;
    const std::chrono::steady_clock::time_point started_;
    const std::chrono::minutes time_limit_;
    Milliseconds slow_answers_{0};
    const std::uint64_t max_steps_;
    std::uint64_t budget_ = 40, steps_ = 0;

    bool progressed_ = false, waits_ = false; // in this step
    std::uint64_t last_progress_step_ = 0, stale_steps_ = 0;
    std::set<std::size_t> seen_;
    std::optional<Pixels> last_screen_;

    struct Call {
        std::string tool, text; // the text tells it from all others
        const ToolRecord* record = nullptr;
        std::uint64_t times = 0;
    };
    Call call_;
    struct Repetition {
        std::uint64_t times = 0, last_step = 0;
    };
    std::map<std::size_t, Repetition> calls_; // since the last progress
    std::optional<std::string> loop_warning_; // of this step

    std::uint64_t failures_in_a_row_ = 0, repeated_failures_ = 0;
    std::string last_failure_;
};

} // namespace zizo
