#pragma once

#include "base/clock.h"
#include "base/record.h"
#include "base/result.h"
#include "platform/desktop_windows.h"
#include "platform/geometry.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

enum class ControlType {
    unknown,
    button,
    calendar,
    check_box,
    combo_box,
    edit,
    hyperlink,
    image,
    list_item,
    list,
    menu,
    menu_bar,
    menu_item,
    progress_bar,
    radio_button,
    scroll_bar,
    slider,
    spinner,
    status_bar,
    tab,
    tab_item,
    text,
    tool_bar,
    tool_tip,
    tree,
    tree_item,
    custom,
    group,
    data_item,
    document,
    window,
    pane,
    header,
    header_item,
    table,
    title_bar,
    separator,
};
inline bool is_row(ControlType type) {
    return type == ControlType::list_item || type == ControlType::tree_item || type == ControlType::data_item;
}

// Where an element lives in its program. Good for as long as the program keeps the element.
struct ElementReference {
    std::string program, path;
    auto operator<=>(const ElementReference&) const = default;
};

enum class ElementAction { invoke, toggle, check, uncheck, select, expand, focus };

constexpr std::int32_t longest_value = 10'000; // characters; of a longer text the beginning is told

// What an element lies in.
struct AccessibleHolder {
    ElementReference reference;
    ControlType type = ControlType::unknown;
};

struct AccessibleNode {
    ElementReference reference;
    ControlType type = ControlType::unknown;
    std::string name, value, id; // the value of a password field is never read
    std::size_t dots = 0;        // which it shows in place of its characters
    Rect box;                    // screen pixels; without what is scrolled out of sight, unless that is all
    bool enabled = true, offscreen = false, read_only = false;
    bool has_focus = false;
    bool has_value = false, can_invoke = false, can_toggle = false, can_select = false, can_expand = false;
    bool checked = false, selected = false, expanded = false;
    ElementReference opener;                 // of the closed menu or drop-down list that it is in; else empty
    std::vector<AccessibleHolder> holders{}; // the innermost first
    bool in_page = false;                    // of a browser, not in the frame around it
    bool in_popup = false;                   // such as a menu, which lies over the window
    bool hidden = false;                     // by its program; what is only scrolled away is not
};

// What lies under a point.
struct AccessibleElement {
    std::string name, value;
    std::string role;      // in words, as the desktop calls it: "push button"
    std::string container; // the name of what holds it
    ElementReference reference{};

    FIELDS(AccessibleElement, name, value, role, container)
};

// What the programs on this desktop tell about their controls, as screen readers get it. From any thread. A
// program that hangs or leaves costs no more than the limit of the question; then comes what the others said
// until then, or a failure when it was the one asked about. Without an accessibility service there is nothing
// to find, and the answer comes at once.
class Accessibility {
public:
    virtual ~Accessibility() = default;

    // The innermost one for each point, in their order; empty texts where there is nothing. They are those of
    // that window, whatever covers it; with 0, of the window that is to be seen there.
    virtual std::vector<AccessibleElement> elements_in(WindowId window, std::span<const Point> points,
                                                       Milliseconds limit, std::stop_token stop) = 0;

    // The elements of a top-level window that are asked for, parents before their children.
    struct Question {
        std::vector<ControlType> types = {}; // none: all
        // By type and texts: the rest is not known yet. None: all.
        std::function<bool(const AccessibleNode&)> wanted = {};
        // Also what takes no room on the screen, the items of closed menus, and a spreadsheet's empty cells.
        bool hidden_too = true;
        // By type: what lies in others is left out. None: into all.
        std::function<bool(ControlType)> looks_into = {};
        std::size_t most_looked_at = 2500; // of these types
        std::size_t enough = 2500;         // found
        Milliseconds limit = 5s;
        std::function<void()> cut_short = {}; // called when the time was up before all was told
    };
    virtual Result<std::vector<AccessibleNode>> descendants(WindowId window, const Question& question,
                                                            std::stop_token stop = {}) = 0;

    // What can be read in each of these, from its beginning; nothing where that is much. The texts of buttons
    // and fields don't count.
    virtual std::vector<std::vector<std::string>> texts_in(std::span<const ElementReference> elements,
                                                           Milliseconds /*limit*/, std::stop_token) {
        return std::vector<std::vector<std::string>>(elements.size());
    }
    // The other control of that window that would get a click there in place of the element. None: it gets it
    // itself, or its program doesn't tell.
    virtual std::optional<AccessibleNode> control_over(WindowId /*window*/, const AccessibleNode& /*element*/,
                                                       Point, Milliseconds /*limit*/, std::stop_token) {
        return std::nullopt;
    }

    // Brings what is scrolled away into sight, if its program can do that: anywhere, or to a place where
    // nothing else lies.
    virtual Result<> show(const ElementReference& element, Milliseconds limit = 1s,
                          std::stop_token stop = {}) = 0;
    virtual Result<> show_at(const ElementReference&, Point, Milliseconds /*limit*/, std::stop_token) {
        return fail("it can't scroll");
    }
    // What is checked, selected or expanded already stays so.
    virtual Result<> act(const ElementReference& element, ElementAction action, Milliseconds limit = 3s,
                         std::stop_token stop = {}) = 0;
    // Fails while the program in front hasn't answered yet what it was asked to do, as it may be running a
    // whole dialog for it: a key that comes meanwhile can freeze it for good.
    virtual Result<> may_press_keys() { return {}; }
    // Replaces the whole value and returns what the element holds then.
    virtual Result<std::string> set_value(const ElementReference& element, std::string_view text,
                                          Milliseconds limit = 3s, std::stop_token stop = {}) = 0;
};

std::unique_ptr<Accessibility> desktop_accessibility(DesktopWindows& windows);

} // namespace zizo
