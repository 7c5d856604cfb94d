#pragma once

#include "base/clock.h"

#include <memory>
#include <optional>

namespace zizo {

// When the user last moved the mouse or pressed a key. The desktop counts our own synthetic input like a
// person's, so whoever sends such input says so here, after each event. From any thread.
class UserActivity {
public:
    virtual ~UserActivity() = default;

    // None: the last input was our own, or came within 250 ms after it. Milliseconds::max(): the desktop
    // cannot tell.
    virtual std::optional<Milliseconds> since_user_input() = 0;

    virtual void note_own_input() = 0;
    virtual Milliseconds since_own_input() const = 0; // Milliseconds::max() before the first

    // Escape stops the agent when the user presses it, and belongs to a program when we do. Said before each
    // of ours; whoever gets one asks whose it is, once.
    virtual void note_own_escape() = 0;
    virtual bool take_own_escape() = 0;
};

std::unique_ptr<UserActivity> desktop_user_activity();

} // namespace zizo
