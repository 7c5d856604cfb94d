#pragma once

#include "platform/global_shortcuts.h"

#include <atomic>
#include <mutex>
#include <span>
#include <thread>
#include <vector>

namespace zizo {

// One of these combinations waits when the user presses it while this lives, and so does all that he presses
// after it, but never for longer than `keys_may_wait`. What he types before goes its way.
class WaitingShortcut {
public:
    WaitingShortcut(GlobalShortcuts& shortcuts, std::span<const KeyCombination> combinations);
    ~WaitingShortcut() { hand_on(); }

    bool has_come() const { return has_come_; } // and waits
    void hand_on();                             // the next one doesn't wait

private:
    void begin_to_wait();

    std::mutex lock_;
    std::vector<GlobalShortcuts::Handle> held_back_;
    std::atomic<bool> has_come_ = false;
    std::jthread limit_;
};

} // namespace zizo
