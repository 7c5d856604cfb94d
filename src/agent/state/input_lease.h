#pragma once

#include "agent/state/registries.h"
#include "base/clock.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace zizo {

// There is one mouse and one keyboard, and any number of runs. A run holds the lease while it acts on the
// desktop, and keeps it for 4 s after, since its next action mostly follows at once.
class InputLease {
public:
    explicit InputLease(const RunRegistries& runs, Clock& clock = system_clock())
        : runs_(runs), clock_(clock) {}

    // As long as it lives nobody else gets the lease, however long that takes.
    class Hold {
    public:
        Hold(Hold&& other) noexcept : lease_(std::exchange(other.lease_, nullptr)) {}
        ~Hold() {
            if (lease_) lease_->end_hold();
        }

    private:
        friend class InputLease;
        explicit Hold(InputLease* lease) : lease_(lease) {}
        InputLease* lease_;
    };
    std::optional<Hold> try_acquire_input(std::string_view run_id); // never waits

    std::optional<std::string> current_input_holder() const;
    std::string input_holder_label() const;                // "the Pilot", for a message to the user
    bool have_others_acted(std::string_view run_id) const; // after its own last action
    void release(std::string_view run_id);                 // when the run ends

    // What it keeps until its next action, such as the keyboard. Somebody else who gets the lease before that
    // calls this first.
    void keep_until_others_act(std::string_view run_id, std::function<void()> let_go);

    // As long as a run of this machine waits, runs that the browser handed over get nothing.
    class Waiting {
    public:
        Waiting(InputLease& lease, std::string_view run_id);
        Waiting(const Waiting&) = delete;
        ~Waiting();

    private:
        InputLease* lease_; // null: a run that the others need not stand back for
    };

private:
    bool is_free_for(std::string_view run_id) const; // with the lock held, as the next one
    bool is_fresh() const;
    void end_hold();

    const RunRegistries& runs_;
    Clock& clock_;
    mutable std::mutex lock_;
    std::string holder_; // empty: nobody
    std::string last_to_act_;
    struct Kept {
        std::string run;
        std::function<void()> let_go;
    };
    std::optional<Kept> kept_;
    int holds_ = 0; // of the holder
    std::chrono::steady_clock::time_point renewed_at_;
    std::atomic<int> waiting_ = 0;
};

} // namespace zizo
