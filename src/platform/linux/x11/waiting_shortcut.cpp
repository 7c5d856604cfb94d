#include "platform/linux/x11/waiting_shortcut.h"

#include "platform/users_keys.h"

#include <utility>

namespace zizo {

WaitingShortcut::WaitingShortcut(GlobalShortcuts& shortcuts, std::span<const KeyCombination> combinations) {
    const std::lock_guard held(lock_);
    for (const KeyCombination& combination : combinations)
        held_back_.push_back(shortcuts.hold_back(combination, [this] { begin_to_wait(); }));
}

void WaitingShortcut::begin_to_wait() {
    if (has_come_.exchange(true)) return;
    limit_ = std::jthread([this](const std::stop_token& stop) {
        if (system_clock().sleep(keys_may_wait, stop)) hand_on();
    });
}

void WaitingShortcut::hand_on() {
    std::vector<GlobalShortcuts::Handle> held_back;
    {
        const std::lock_guard held(lock_);
        held_back = std::exchange(held_back_, {});
    }
    held_back.clear();
    has_come_ = false;
}

} // namespace zizo
