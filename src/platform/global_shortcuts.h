#pragma once

#include "base/result.h"

#include <functional>
#include <memory>

namespace zizo {

struct KeyCombination {
    bool control = false, shift = false, alt = false, super = false;
    std::string key; // "A" to "Z", "\\", "Space", "Enter", "Escape", "Left", "Right", "Up", "Down"
};

// Key combinations that reach us whatever program has the focus.
class GlobalShortcuts {
public:
    using Handle = std::shared_ptr<void>; // the combination is given back when the last one goes
    virtual ~GlobalShortcuts() = default;
    // `pressed` comes once a press, however long the key is held, on a thread of the shortcuts' own.
    // With `is_ours` no press is missed, not even while a menu of another program is open. It tells of each
    // whether it was one of our own, which is meant for that program.
    virtual Result<Handle> grab(const KeyCombination& combination, std::function<void()> pressed,
                                std::function<bool()> is_ours = {}) = 0;
    // The next press of it, and all that the user presses after that, waits until the handle goes, and then
    // reaches the program that has the focus. Null: another program has the combination.
    virtual Handle hold_back(const KeyCombination&, std::function<void()> /*pressed*/) { return nullptr; }
    // As long as it is held, the combinations reach the program that has the focus.
    virtual Handle step_aside() { return nullptr; }
};

std::unique_ptr<GlobalShortcuts> desktop_shortcuts();

} // namespace zizo
