#pragma once

#include "agent/run/registries.h"
#include "base/clock.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// There is one mouse and one keyboard, and any number of runs. Whoever acts on the desktop holds the lease
// meanwhile, and for 4 s after.
class InputLease {
public:
    explicit InputLease(const RunRegistries& runs, Clock& clock = system_clock())
        : runs_(runs), clock_(clock) {}

    // While it lives nobody else can take the lease; its end renews it.
    class Hold {
    public:
        Hold(Hold&& other) noexcept;
        ~Hold();

    private:
        friend class InputLease;
        Hold(InputLease& lease, std::string run_id) : lease_(&lease), run_id_(std::move(run_id)) {}
        InputLease* lease_;
        std::string run_id_;
    };
    std::optional<Hold> try_acquire_input(std::string_view run_id);

    std::optional<std::string> current_input_holder() const; // none when the last one is out of date
    void release(std::string_view run_id);                   // when the run ends

    // For as long as a run of this machine waits, those handed over by the browser stand back.
    class Waiting {
    public:
        Waiting(InputLease& lease, std::string_view run_id);
        Waiting(const Waiting&) = delete;
        ~Waiting();

    private:
        InputLease* lease_; // null for a run that has no precedence
    };

private:
    bool is_fresh() const; // with the lock held

    const RunRegistries& runs_;
    Clock& clock_;
    mutable std::mutex lock_;
    std::string holder_; // empty: nobody
    int holds_ = 0;      // actions under way
    std::optional<std::chrono::steady_clock::time_point> renewed_at_;
    std::atomic<int> waiting_ = 0;
};

std::string_view input_holder_label(std::string_view run_id); // "the Pilot"

} // namespace zizo
