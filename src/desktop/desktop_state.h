#pragma once

#include "platform/accessibility.h"
#include "platform/desktop_windows.h"

#include <optional>
#include <string>
#include <vector>

namespace zizo {

// A control of another program as the model sees it.
struct ElementRecord {
    std::string id;                          // "u1", "u2", by its place in the list
    std::string role;                        // "button", "checkbox"
    std::string name, value, automation_id;  // at most 160 characters and "…"
    std::vector<std::string> actions;        // of "value", "invoke", "toggle", "select", "expand"
    std::int32_t x = 0, y = 0, w = 0, h = 0; // screen pixels
    bool enabled = true, offscreen = false;

    Point center() const { return {x + w / 2, y + h / 2}; }
    bool clickable() const { return w > 0 && h > 0 && !offscreen; }
};

struct FoundElement {
    AccessibleNode node;
    ElementRecord record;
    Point in_window; // its centre
};

// What the last picture shows that a run has given the model: the model's coordinates mean places on it.
struct LastScreenshotRect {
    std::optional<Rect> shown; // none: no picture yet
};

// What one run knows of the desktop. Whatever others do there, it stays as this run has left it.
struct DesktopState {
    struct Target {
        WindowId window = 0;
        std::string title;
    };
    std::optional<Target> target{}; // the window that it works in
    LastScreenshotRect screenshot{};
    std::vector<FoundElement> found{}; // by its last search, which gave them their ids
};

} // namespace zizo
