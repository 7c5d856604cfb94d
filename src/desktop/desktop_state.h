#pragma once

#include "base/result.h"
#include "desktop/picture.h"
#include "platform/accessibility.h"
#include "platform/desktop_windows.h"

#include <chrono>
#include <functional>
#include <map>
#include <memory>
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
    std::optional<bool> checked{}; // none: it can't be

    Point center() const { return {x + w / 2, y + h / 2}; }
    bool clickable() const { return w > 0 && h > 0 && !offscreen; }
};

struct FoundElement {
    AccessibleNode node;
    ElementRecord record;
    WindowId window = 0;
    // The first texts of the row that it is in, as many as tell that from the others, and how far up in what
    // holds the element the row is.
    std::vector<std::string> row{};
    std::size_t row_level = 0;
    bool alone = false; // no other one had its name, its role and its row
};

// What the last picture shows that a run has given the model: the model's coordinates mean places on it.
struct LastScreenshotRect {
    std::optional<Rect> shown; // none: no picture yet
};

struct SeenWindow {
    WindowId id = 0;
    Rect place;
};

// What one run knows of the desktop. Whatever others do there, it stays as this run has left it.
struct DesktopState {
    struct Target {
        WindowId window = 0;
        std::string title;
        std::uint32_t process = 0; // 0: unknown
    };
    std::optional<Target> target{}; // the window that it works in

    // All windows but ours, the topmost first: when it last acted or looked, and on its last picture.
    std::vector<SeenWindow> windows{}, pictured_windows{};
    std::chrono::steady_clock::time_point looked_at{};
    bool others_acted = false; // since it last acted, another run had mouse and keyboard
    bool user_acted = false;   // since it last looked, the user had them
    WindowId unclaimed = 0;    // opened while he had them: by him, or by what the run has done

    LastScreenshotRect screenshot{};
    std::shared_ptr<const Picture> picture{}; // that it was given last

    std::vector<FoundElement> found{};                     // by its last search, which gave them their ids
    std::map<ElementReference, std::string> told_values{}; // of the fields that it was told of

    // Around a question to the user in the middle of an action: while he thinks, other runs have mouse and
    // keyboard. Fails like the question, or when they don't come back in time.
    using Ask = std::function<Result<>()>;
    std::function<Result<>(const Ask&)> without_input = [](const Ask& ask) { return ask(); };
};

} // namespace zizo
