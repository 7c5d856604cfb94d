#pragma once

#include "base/clock.h"
#include "platform/keyboard_focus.h"

#include <chrono>
#include <mutex>
#include <utility>

namespace zizo {

// Notes each answer for whoever types there right afterwards: a busy program takes long to give it again.
class NotedFocus : public KeyboardFocus {
public:
    explicit NotedFocus(KeyboardFocus& focus) : focus_(focus) {}

    FocusedControl control_in(const DesktopWindow& window, std::stop_token stop) override {
        const FocusedControl control = focus_.control_in(window, std::move(stop));
        const std::lock_guard lock(lock_);
        last_ = {window.id, system_clock().steady_now(), control};
        return control;
    }

    // Never for what must be certain.
    FocusedControl just_asked_in(const DesktopWindow& window, std::stop_token stop) {
        constexpr Milliseconds a_moment = 500ms;
        {
            const std::lock_guard lock(lock_);
            if (last_.window == window.id && system_clock().steady_now() - last_.at < a_moment)
                return last_.control;
        }
        return control_in(window, std::move(stop));
    }
    void forget() {
        const std::lock_guard lock(lock_);
        last_ = {};
    }

private:
    struct Answer {
        WindowId window = 0;
        std::chrono::steady_clock::time_point at;
        FocusedControl control;
    };

    KeyboardFocus& focus_;
    std::mutex lock_;
    Answer last_;
};

} // namespace zizo
