// Idle time by the MIT-SCREEN-SAVER extension, through XCB.
#include "platform/user_activity.h"

#include "platform/linux/x11/desktop_history.h"
#include "platform/linux/x11/x_connection.h"
#include "platform/session.h"

#include <xcb/screensaver.h>

#include <atomic>
#include <mutex>
#include <vector>

namespace zizo {

namespace {

using SteadyClock = std::chrono::steady_clock;

class XUserActivity : public UserActivity {
public:
    std::optional<Milliseconds> since_user_input() override {
        const auto idle = since_any_input();
        if (!idle) return Milliseconds::max();
        // An event of ours reaches the server a little after it was noted.
        constexpr auto on_its_way = 250ms;
        const auto own = since_own_input();
        if (own != Milliseconds::max() && *idle + on_its_way >= own) return {};
        return idle;
    }

    bool is_button_held() override {
        constexpr auto buttons = XCB_BUTTON_MASK_1 | XCB_BUTTON_MASK_2 | XCB_BUTTON_MASK_3;
        const auto pointer = x_.pointer();
        return pointer && (pointer->mask & buttons) != 0;
    }

    std::shared_ptr<void> keep_history() override {
        if (!reach_other_windows()) return nullptr;
        if (auto kept = present_keeper()) return kept;
        // Without the lock, which whoever presses keys needs while the server hears nobody else.
        auto keeper = std::make_shared<DesktopHistoryKeeper>();
        const std::lock_guard held(history_lock_);
        if (auto other = keeper_.lock()) return other;
        keeper_ = keeper;
        return keeper;
    }

    DesktopHistory history() override {
        const auto keeper = present_keeper();
        return keeper ? keeper->history() : DesktopHistory();
    }

    void note_own_press(bool of_key) override {
        note_own_input(); // whoever hears of it asks at once whose it was
        if (const auto keeper = present_keeper()) keeper->note_own_press(of_key);
    }

    void expect_late_clicks(bool late) override {
        if (const auto keeper = present_keeper()) keeper->expect_late_clicks(late);
    }

    void note_waiting_click() override {
        if (const auto keeper = present_keeper()) keeper->note_waiting_click();
    }

    void note_late_click() override {
        if (const auto keeper = present_keeper()) keeper->note_late_click();
    }

    void note_own_input() override { last_own_input_ = SteadyClock::now().time_since_epoch().count(); }

    Milliseconds since_own_input() const override {
        const auto last = last_own_input_.load();
        if (last == never) return Milliseconds::max();
        const auto now = SteadyClock::now().time_since_epoch();
        return std::chrono::duration_cast<Milliseconds>(now - SteadyClock::duration(last));
    }

    void note_own_escape() override {
        const std::lock_guard held(escapes_lock_);
        own_escapes_.push_back(SteadyClock::now());
    }

    bool take_own_escape() override {
        const std::lock_guard held(escapes_lock_);
        // Nobody asked about these: they were pressed when nobody waited for them.
        const auto oldest = SteadyClock::now() - 2s;
        std::erase_if(own_escapes_, [&](auto pressed) { return pressed < oldest; });
        if (own_escapes_.empty()) return false;
        own_escapes_.erase(own_escapes_.begin());
        return true;
    }

private:
    std::shared_ptr<DesktopHistoryKeeper> present_keeper() {
        const std::lock_guard held(history_lock_);
        return keeper_.lock();
    }

    std::optional<Milliseconds> since_any_input() {
        x_.discard_events();
        if (!x_.has(xcb_screensaver_id)) return {};
        const auto info = x_.ask(xcb_screensaver_query_info, xcb_screensaver_query_info_reply, x_.root());
        if (!info) return {};
        return Milliseconds(info->ms_since_user_input);
    }

    static constexpr SteadyClock::rep never = -1;
    std::atomic<SteadyClock::rep> last_own_input_ = never;
    std::mutex history_lock_;
    std::weak_ptr<DesktopHistoryKeeper> keeper_;
    std::mutex escapes_lock_;
    std::vector<SteadyClock::time_point> own_escapes_;
    XConnection x_;
};

} // namespace

std::unique_ptr<UserActivity> desktop_user_activity() { return std::make_unique<XUserActivity>(); }

} // namespace zizo
