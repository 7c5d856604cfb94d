#pragma once

#include "agent/run/run_services.h"
#include "agent/state/input_lease.h"
#include "platform/global_shortcuts.h"
#include "platform/screen.h"
#include "platform/user_activity.h"
#include "settings/window_preferences.h"

#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// While runs use mouse and keyboard, a banner says so, and Escape stops them. The banner is the user's
// choice; Escape is not, nor is the banner of an open microphone. From any thread.
class WorkingBanner : public DrivingNotice {
public:
    struct Desktop {
        OwnWindows& windows;
        Screen& screen;
        GlobalShortcuts& shortcuts;
        UserActivity& activity;
    };
    WorkingBanner(Desktop desktop, Events& events, WindowPreferences& preferences, RunRegistries& runs,
                  const InputLease& input);

    void shield_begin_run(std::string_view run_id, std::string_view task) override;
    void shield_show(std::string_view run_id) override;
    void shield_show_microphone(std::string_view run_id) override;
    void shield_end_run(std::string_view run_id) override;

    // A question waits for the user, and only the banner can tell him without being in his way.
    void show_question(bool waits);

private:
    struct Run {
        std::string task;
        bool acts = false, listens = false;
    };
    using Runs = std::map<std::string, Run, std::less<>>;
    std::string choice() const;
    void follow_choice();
    bool is_told(const Run& run) const; // by the banner, as the user has chosen
    const Runs::value_type* first_told() const;
    void follow_runs(); // with the lock held
    void follow_drivers();
    void show_banner(std::string_view run_id, const Run& run);
    void put_on_screen();
    void tell_of_microphone();
    void place_banner();
    void cut_out_bar(double scale);
    void stop_runs();

    Desktop desktop_;
    Events& events_;
    WindowPreferences& preferences_;
    RunRegistries& registries_;
    const InputLease& input_;

    std::mutex lock_;
    std::string choice_;
    bool asks_ = false, was_there_before_question_ = false;
    Runs runs_;
    GlobalShortcuts::Handle escape_; // while there is one that it stops
    std::mutex drivers_lock_;
    std::vector<std::string> drivers_; // runs that have used mouse and keyboard, or listen
    bool escape_is_heard_ = true;      // as the banner's page knows it
};

} // namespace zizo
