#pragma once

#include "base/clock.h"
#include "platform/linux/x11/x_connection.h"
#include "platform/user_activity.h"

#include <xcb/xinput.h>

#include <mutex>
#include <optional>
#include <thread>
#include <vector>

namespace zizo {

class TypingLayout;

// The user's keys, on whatever device they come, kept from all programs and then handed on in his order. A
// click of his waits for them, and so for the window that he meant.
class HeldKeys {
public:
    // On the connection that ours are sent on, and whose events nobody else reads.
    HeldKeys(XConnection& x, UserActivity& activity, const TypingLayout& layout);
    ~HeldKeys(); // hands them on

    void hand_on();
    void hand_on_click();
    void wait_anew();
    Milliseconds have_waited();
    bool change_window();
    bool is_only_a_click();
    bool have_been_handed_on();
    void put_pointer(Point place); // for us, and not for him

    // A remote user's come on the same device as ours. While this lives, it lets pass what is pressed there,
    // and the server hears nobody else.
    class Passage {
    public:
        explicit Passage(HeldKeys& keys);
        ~Passage();

    private:
        HeldKeys& keys_;
        std::unique_lock<std::mutex> lock_; // none of his comes between ours
    };
    void take_events();

    // While this lives, no click has to wait.
    class ClickPassage {
    public:
        explicit ClickPassage(HeldKeys& keys);
        ~ClickPassage();

    private:
        HeldKeys& keys_;
    };
    bool has_click(); // that waits: one of ours would follow it to wherever it goes

private:
    struct Stroke {
        xcb_keycode_t code = 0;
        bool down = false;
        xcb_input_device_id_t device = 0;
    };
    void hold(xcb_input_device_id_t device);
    void let_go(xcb_input_device_id_t device);
    void send(Stroke stroke);
    void read_events();
    void read_all_events();
    void look_at_pointer();
    void hold_clicks(bool hold);
    void let_click_go();
    std::vector<Stroke> ends_of_pressed() const;
    void wait_until_let_go(xcb_input_device_id_t device = 0); // or any
    void send_up_to_last_alt();
    void send_all();

    XConnection& x_;
    UserActivity& activity_;
    const xcb_keycode_t escape_, alt_, tab_;
    std::mutex lock_;
    std::vector<xcb_input_device_id_t> devices_; // none: they have been handed on
    xcb_input_device_id_t ours_ = 0;
    std::vector<Stroke> strokes_;
    std::optional<std::chrono::steady_clock::time_point> first_;
    std::chrono::steady_clock::time_point waiting_since_; // the first, or anew
    std::optional<Point> pointer_;                        // since the first has come
    bool is_about_to_click_ = false;
    std::optional<std::chrono::steady_clock::time_point> click_; // the pointer can't go on until it does
    std::jthread limit_;
};

} // namespace zizo
