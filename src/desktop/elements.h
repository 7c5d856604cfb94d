#pragma once

#include "base/json.h"
#include "desktop/agent_window.h"
#include "desktop/keyboard.h"
#include "desktop/mouse.h"
#include "platform/accessibility.h"

#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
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

struct ElementQuery {
    std::string query, role; // empty: any
    std::size_t limit = 40;
    bool include_all = false; // also what nobody can click or fill
};

// Which element the model means. What the last search knew of it tells apart what has the same name.
struct ElementTarget {
    std::string name, role;
    std::optional<Point> point; // from the corner of its window, which may have moved since
    ElementReference reference;
};

// Finds the controls of the window in front by their names, and uses them. An id stands for what the last
// search found under it; before each action the element is found again, since the window may have changed.
// Never in our own windows.
class Elements {
public:
    Elements(DesktopWindows& windows, Accessibility& accessibility, AgentWindow& agent_window,
             Keyboard& keyboard, Mouse& mouse)
        : windows_(windows), accessibility_(accessibility), agent_window_(agent_window), keyboard_(keyboard),
          mouse_(mouse) {}

    Result<std::vector<ElementRecord>> find_elements(const ElementQuery& query, std::stop_token stop = {});

    // Blank texts count as not given.
    Result<ElementTarget> resolve_element_target(std::string_view id, std::string_view name,
                                                 std::string_view role);

    Result<ElementRecord> locate_element(const ElementTarget& target, std::stop_token stop = {});

    struct Done {
        ElementRecord element;
        std::string message; // "toggled"
    };
    Result<Done> perform_action(const ElementTarget& target, ElementAction action, std::stop_token stop = {});
    Result<Done> set_value(const ElementTarget& target, std::string_view text, std::stop_token stop = {});

    // For fields that refuse set_value: clicks, selects all and enters the text. Returns how: "paste" or
    // "keystrokes".
    Result<std::string> set_value_by_keys(std::string_view text, const ElementRecord& field,
                                          std::stop_token stop = {});

private:
    struct Candidate {
        AccessibleNode node;
        ElementRecord record;
        Point in_window; // its centre
    };
    Result<WindowId> window_in_front(std::stop_token stop);
    Result<std::vector<Candidate>> collect(const ElementQuery& query, std::size_t enough,
                                           std::stop_token stop);
    Result<Candidate> find_best(const ElementTarget& target, std::stop_token stop);
    Result<> act_on(const Candidate& element, ElementAction action, std::stop_token stop);

    DesktopWindows& windows_;
    Accessibility& accessibility_;
    AgentWindow& agent_window_;
    Keyboard& keyboard_;
    Mouse& mouse_;

    std::mutex lock_;
    std::vector<Candidate> last_found_;
};

std::string_view word_for(ControlType type); // "button", "checkbox"
Json elements_to_json(const std::vector<ElementRecord>& records);
std::string capitalize_first(std::string_view text);

} // namespace zizo
