#pragma once

#include "platform/events.h"
#include "platform/global_shortcuts.h"

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The key combinations that work whatever program has the focus.
struct ShortcutDef {
    std::string_view id, label, combo; // combo: modifiers and one key, joined by "+"
};

std::string_view shortcut_combo(std::string_view id); // of "ask" for an id that is none
std::string shortcut_display(std::string_view combo); // as the user reads it

KeyCombination parse_modifiers(std::string_view combo); // without a key
std::optional<KeyCombination>
parse_shortcut_combo(std::string_view id); // none for "move", which has four keys

struct ShortcutInfo {
    std::string id, label, combo, display;
    bool available = true;
    std::optional<std::string> error;

    FIELDS(ShortcutInfo, id, label, combo, display, available, error)
};

// The shortcuts that are there from start to end, and what became of them. From any thread.
class Shortcuts {
public:
    Shortcuts(GlobalShortcuts& desktop, Events& events) : desktop_(desktop), events_(events) {}

    // A combination that another program holds is recorded and told to the pages; nothing else suffers.
    // `pressed` runs on the shortcuts' own thread and only hands its work on.
    void set_up(std::string_view id, std::function<void()> pressed);
    std::vector<ShortcutInfo> shortcuts_list() const;

private:
    GlobalShortcuts& desktop_;
    Events& events_;
    mutable std::mutex lock_;
    std::map<std::string, std::string, std::less<>> errors_;
    std::vector<GlobalShortcuts::Handle> held_;
};

} // namespace zizo
