#pragma once

#include "base/json.h"
#include "desktop/agent_window.h"
#include "desktop/keyboard.h"
#include "desktop/mouse.h"
#include "platform/accessibility.h"

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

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
    Elements(DesktopWindows& windows, Accessibility& accessibility, Keyboard& keyboard, Mouse& mouse,
             DesktopState& run)
        : windows_(windows), accessibility_(accessibility), keyboard_(keyboard), mouse_(mouse), run_(run) {}

    Result<std::vector<ElementRecord>> find_elements(const ElementQuery& query, std::stop_token stop = {});

    // Blank texts count as not given.
    Result<ElementTarget> resolve_element_target(std::string_view id, std::string_view name,
                                                 std::string_view role) const;

    Result<ElementRecord> locate_element(const ElementTarget& target, std::stop_token stop = {});

    // Whether what is typed into a window now goes to a shell there, as in a terminal or an editor's own one.
    bool types_into_terminal(const DesktopWindow& window, std::stop_token stop = {});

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
    Result<WindowId> window_in_front(std::stop_token stop);
    Result<std::vector<FoundElement>> collect(const ElementQuery& query, std::size_t enough,
                                              std::stop_token stop);
    Result<FoundElement> find_best(const ElementTarget& target, std::stop_token stop);
    Result<> act_on(const FoundElement& element, ElementAction action, std::stop_token stop);

    DesktopWindows& windows_;
    Accessibility& accessibility_;
    Keyboard& keyboard_;
    Mouse& mouse_;
    DesktopState& run_;
};

std::string_view word_for(ControlType type); // "button", "checkbox"
Json elements_to_json(const std::vector<ElementRecord>& records);
std::string capitalize_first(std::string_view text);

} // namespace zizo
