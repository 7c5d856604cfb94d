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
                  const InputLease& input, Clock& clock = system_clock());

    void shield_begin_run(std::string_view run_id, std::string_view task) override;
    void shield_show(std::string_view run_id) override;
    void shield_show_microphone(std::string_view run_id) override;
    void shield_end_run(std::string_view run_id) override;
    bool wait_for_user_idle(std::string_view run_id, Milliseconds quiet, Milliseconds limit,
                            const std::function<bool()>& is_hopeless, std::stop_token stop) override;
    DesktopHistory history() override { return desktop_.activity.history(); }

    // A question waits for the user, and only the banner can tell him without being in his way.
    void show_question(bool waits);

    // Told by each of our pages: a field in it has the keyboard, and a text that the user has not sent. Until
    // he does, or has left it alone for a minute, he counts as busy.
    void note_unsent_text(std::string_view window, bool waits);

private:
    struct Run {
        std::string task;
        bool acts = false, listens = false;
    };
    std::string choice() const;
    void follow_choice();
    bool is_shown(const Run& run) const;
    bool is_told(const Run& run) const; // by the banner, as the user has chosen
    bool is_user_writing();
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
    Clock& clock_;

    std::mutex lock_;
    std::string choice_;
    bool asks_ = false, was_there_before_question_ = false;
    std::map<std::string, Run, std::less<>> runs_;
    std::shared_ptr<void> history_; // kept for them
    std::map<std::string, std::chrono::steady_clock::time_point, std::less<>>
        unsent_texts_;               // by their windows, with the time of their last change
    GlobalShortcuts::Handle escape_; // while there is one that it stops
    std::mutex drivers_lock_;
    std::vector<std::string> drivers_; // runs that have used mouse and keyboard, or listen
    bool escape_is_heard_ = true;      // as the banner's page knows it
};

} // namespace zizo
