#pragma once

#include "agent/run/run_services.h"

#include <memory>
#include <string>

namespace zizo {

// What others see of a run from its first moment to its last: it can be stopped, and the user knows.
class Presence {
public:
    Presence(const RunServices& services, const std::string& run_id, const std::string& task,
             std::shared_ptr<ActiveRun> registration)
        : services_(services), run_id_(run_id), registration_(std::move(registration)),
          history_(services.shared_desktop.keep_history()) {
        if (!registration_) registration_ = std::make_shared<ActiveRun>(services_.runs, run_id_);
        services_.notice.shield_begin_run(run_id_, task);
        keep_focus_with_driven_program();
    }
    Presence(const Presence&) = delete;
    ~Presence() {
        services_.notice.shield_end_run(run_id_);
        registration_.reset();
        services_.input.release(run_id_);
        keep_focus_with_driven_program();
    }

    std::stop_token stop() const { return registration_->stop(); }

private:
    // A click on the Lens must not take the keyboard from the program in which a run types.
    void keep_focus_with_driven_program() {
        services_.own_windows.set_accepts_focus("overlay", services_.runs.agent_active_runs().empty());
    }

    const RunServices& services_;
    const std::string run_id_;
    std::shared_ptr<ActiveRun> registration_;
    const std::shared_ptr<void> history_; // of what the user does on the desktop
};

} // namespace zizo
