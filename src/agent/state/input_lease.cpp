/*
 * Lends the desktop's input to one run at a time. try_acquire_input() gives out a Hold, whose
 * destructor calls end_hold(); after that the lease stays with the run for a while, unless it is
 * released or the run is no longer active. lock_ guards this state, but for waiting_, which is
 * atomic and read without it.
 */
#include "agent/state/input_lease.h"

namespace zizo {

namespace {

constexpr auto lasts = 4s;

bool comes_from_the_browser(std::string_view run_id) { return run_id.starts_with("browser:"); }

} // namespace

bool InputLease::is_fresh() const { return holds_ > 0 || clock_.steady_now() - renewed_at_ < lasts; }

bool InputLease::is_free_for(std::string_view run_id) const {
    if (holder_.empty() || holder_ == run_id || !is_fresh()) return true;
    // Between two actions only a run that is still active keeps others out. If its hold ended at
    // second 10, another is refused at 13 and gets the lease at 14.
    return holds_ == 0 && !runs_.is_active(holder_);
}

std::optional<InputLease::Hold> InputLease::try_acquire_input(std::string_view run_id) {
    if (comes_from_the_browser(run_id) && waiting_ > 0) return std::nullopt;
    std::optional<Kept> kept;
    {
        const std::lock_guard held(lock_);
        if (!is_free_for(run_id)) return std::nullopt;
        holder_ = run_id;
        renewed_at_ = clock_.steady_now();
        ++holds_;
        kept = std::exchange(kept_, std::nullopt);
    }
    // Called after the lock is given back, as a std::mutex can't be taken twice and let_go may use
    // the lease. holds_ is already raised, so no other run gets in meanwhile.
    if (kept && kept->run != run_id) kept->let_go();
    return Hold(this);
}

void InputLease::keep_until_others_act(std::string_view run_id, std::function<void()> let_go) {
    const std::lock_guard held(lock_);
    kept_ = Kept{std::string(run_id), std::move(let_go)};
}

void InputLease::end_hold() {
    const std::lock_guard held(lock_);
    --holds_;
    last_to_act_ = holder_;
    renewed_at_ = clock_.steady_now();
}

std::optional<std::string> InputLease::current_input_holder() const {
    const std::lock_guard held(lock_);
    return holder_.empty() || !is_fresh() ? std::nullopt : std::optional(holder_);
}

std::string InputLease::input_holder_label() const {
    const std::lock_guard held(lock_);
    if (comes_from_the_browser(holder_)) return "a task from the browser agent";
    return holder_.starts_with("copilot") ? "the Pilot" : "your other task";
}

bool InputLease::have_others_acted(std::string_view run_id) const {
    const std::lock_guard held(lock_);
    if (holds_ > 0 && holder_ != run_id) return true;
    return !last_to_act_.empty() && last_to_act_ != run_id;
}

void InputLease::release(std::string_view run_id) {
    const std::lock_guard held(lock_);
    // While a hold lives the holder stays, since end_hold() still needs its name.
    if (holder_ == run_id && holds_ == 0) holder_.clear();
    if (kept_ && kept_->run == run_id) kept_.reset();
}

InputLease::Waiting::Waiting(InputLease& lease, std::string_view run_id)
    : lease_(comes_from_the_browser(run_id) ? nullptr : &lease) {
    if (lease_) ++lease_->waiting_;
}

InputLease::Waiting::~Waiting() {
    if (lease_) --lease_->waiting_;
}

} // namespace zizo
