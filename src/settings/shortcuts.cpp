#include "settings/shortcuts.h"

#include "base/log.h"
#include "base/text.h"
#include "platform/session.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace zizo {

namespace {

constexpr std::array<ShortcutDef, 7> shortcuts = {{
    {"ask", "Zizo Lens: ask at cursor (anywhere)", "Ctrl+Shift+Space"},
    {"lens", "Turn Zizo Lens on or off", "Ctrl+Shift+Q"},
    {"capture", "Screenshot & analyze (in a call: solve what's on screen)", "Ctrl+Shift+S"},
    {"suggest", "Zizo Pilot: what should I say?", "Ctrl+Shift+Enter"},
    {"pilot", "Show / hide the Pilot bar", "Ctrl+Shift+\\"},
    {"quill", "Zizo Quill: check the text you are writing", "Ctrl+Alt+G"},
    {"move", "Move the Pilot bar (while it is shown)", "Ctrl+Alt+Arrows"},
}};

struct ShortcutUnavailable {
    std::string error, id, shortcut;

    FIELDS(ShortcutUnavailable, error, id, shortcut)
};

} // namespace

std::string_view shortcut_combo(std::string_view id) {
    const auto found = std::ranges::find(shortcuts, id, &ShortcutDef::id);
    return found == shortcuts.end() ? shortcuts.front().combo : found->combo;
}

std::string shortcut_display(std::string_view combo) {
    return replace_all(std::string(combo), "Arrows", "Arrow keys");
}

KeyCombination parse_modifiers(std::string_view combo) {
    KeyCombination combination;
    for (const std::string_view part : split(combo, "+")) {
        if (part == "Ctrl")
            combination.control = true;
        else if (part == "Shift")
            combination.shift = true;
        else if (part == "Alt")
            combination.alt = true;
        else if (part == "Cmd")
            combination.super = true;
    }
    return combination;
}

std::optional<KeyCombination> parse_shortcut_combo(std::string_view id) {
    const std::string_view combo = shortcut_combo(id);
    const std::string_view key = combo.substr(combo.rfind('+') + 1);
    const bool is_character = key.size() == 1 && ((key[0] >= 'A' && key[0] <= 'Z') || key[0] == '\\');
    if (!is_character && key != "Space" && key != "Enter") return std::nullopt;
    KeyCombination combination = parse_modifiers(combo);
    combination.key = key;
    return combination;
}

void Shortcuts::set_up(std::string_view id, std::function<void()> pressed) {
    const auto combination = parse_shortcut_combo(id);
    auto grabbed =
        combination ? desktop_.grab(*combination, std::move(pressed)) : fail("This is no single key.");
    if (grabbed) {
        const std::lock_guard held(lock_);
        held_.push_back(std::move(*grabbed));
        return;
    }

    const std::string display = shortcut_display(shortcut_combo(id));
    const std::string error = grabbed.error().sentence;
    log("shortcuts", fmt::format("could not register {}: {}", display, error));
    {
        const std::lock_guard held(lock_);
        errors_.insert_or_assign(std::string(id), error);
    }
    events_.emit("shortcut-unavailable", ShortcutUnavailable{error, std::string(id), display});
}

std::vector<ShortcutInfo> Shortcuts::shortcuts_list() const {
    const std::lock_guard held(lock_);
    std::vector<ShortcutInfo> list;
    for (const auto& [id, label, combo] : shortcuts) {
        ShortcutInfo info{
            std::string(id), std::string(label), std::string(combo), shortcut_display(combo), true, {}};
        if (const auto found = errors_.find(id); found != errors_.end()) {
            info.available = false;
            info.error = found->second;
        } else if (const auto reached = reach_other_windows(); !reached) {
            info.available = false; // what is pressed in other programs never comes to us
            info.error = reached.error().sentence;
        }
        list.push_back(std::move(info));
    }
    return list;
}

} // namespace zizo
