#pragma once

#include "base/clock.h"

namespace zizo {

constexpr Milliseconds keys_may_wait = 2s; // the user's, while we are at work where they go

// What the user types waits while somebody has this, so that it can't replace what we have selected or go to
// a window that has the keyboard for us. From any thread.
class UsersKeys {
public:
    virtual ~UsersKeys() = default; // hands them on
    virtual void hand_on() = 0;     // to whatever has the keyboard now; nothing waits any more

    // The first of them. Escape can't wait, nor can a mouse on its way to a click, which would overtake them:
    // that counts as forever.
    virtual Milliseconds have_waited() = 0;          // 0: there is none
    virtual bool is_only_a_click() { return false; } // that waits
    virtual void hand_on_click() {}                  // what he types after it goes on waiting
    virtual void wait_anew() {}                      // as long again, from now on
    virtual bool change_window() { return false; }   // as Alt+Tab does
};

} // namespace zizo
