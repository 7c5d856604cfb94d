#pragma once

#include "base/json.h"
#include "desktop/agent_window.h"
#include "desktop/keyboard.h"
#include "desktop/mouse.h"
#include "platform/accessibility.h"

#include <functional>
#include <optional>
#include <set>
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

// Which element the model means.
struct ElementTarget {
    std::string name, role;
    std::optional<FoundElement> seen{}; // under the id that was given
};

// Finds the controls of a run's window by their names, and uses them as a person does: what is in sight is
// clicked, and what isn't is brought there first. An id stands for the very element that a search found under
// it, a name for the only control that is called so: whatever can't be told for sure isn't touched, and the
// model gets the choice. What a program answers counts for little: many say yes and do nothing. So the
// element is looked at once more afterwards.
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

    // What the user has selected there, where typing would replace it. Empty: nothing, or its program doesn't
    // tell.
    std::string users_selection(const DesktopWindow& window, Clipboard& clipboard, std::stop_token stop = {});
    // What he has begun behind the prompt of a terminal; likewise.
    std::string users_unsent_line(const DesktopWindow& window, std::stop_token stop = {});

    struct Done {
        ElementRecord element;
        std::string message;           // "toggled"
        std::optional<bool> changed{}; // none: the program doesn't tell
        std::optional<Point> clicked_at{};
    };
    Result<Done> click(const ElementTarget& target, std::stop_token stop = {});
    Result<Done> perform_action(const ElementTarget& target, ElementAction action, std::stop_token stop = {});
    // Only of controls that take a value. In a drop-down list it is chosen.
    Result<Done> set_value(const ElementTarget& target, std::string_view text, std::stop_token stop = {});

private:
    static constexpr Milliseconds time_to_act = 3s, time_to_show = 1500ms, time_to_read_rows = 500ms,
                                  time_to_look_over = 500ms;
    static std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

    enum class Use { any, takes_value };
    Result<std::vector<FoundElement>> collect(const ElementQuery& query, std::size_t enough,
                                              std::stop_token stop);
    void add_labelled_fields(WindowId window, Accessibility::Question question,
                             std::vector<AccessibleNode>& nodes, const std::stop_token& stop);
    void name_by_labels(WindowId window, std::vector<AccessibleNode>& nodes, const std::stop_token& stop);
    FoundElement placed(AccessibleNode node, WindowId window);
    const FoundElement& remember(FoundElement element); // under a new id
    std::optional<FoundElement> look_again(const FoundElement& element, const std::stop_token& stop);
    std::optional<FoundElement> wait_until(const FoundElement& element, Milliseconds limit,
                                           const std::stop_token& stop,
                                           const std::function<bool(const AccessibleNode&)>& holds);

    Result<FoundElement> find_meant(const ElementTarget& target, Use use, const std::stop_token& stop);
    Result<> check_unchanged(const FoundElement& seen, FoundElement& now, const std::stop_token& stop);
    Result<FoundElement> find_named(const ElementTarget& target, Use use, const std::stop_token& stop);
    std::optional<FoundElement> find_successor(const FoundElement& seen, const std::stop_token& stop);
    void note_rows(std::vector<FoundElement>& found, const std::stop_token& stop);
    std::string offer(std::vector<FoundElement> choice, const std::stop_token& stop);

    Result<> check_selection_is_seen(const FoundElement& element);
    bool is_group_with_mark(const FoundElement& element, const std::stop_token& stop);
    Result<FoundElement> bring_into_sight(FoundElement element, const std::stop_token& stop);
    Result<FoundElement> turn_wheel_to(FoundElement row, const std::stop_token& stop);
    Result<FoundElement> move_bar_to(FoundElement element, const std::stop_token& stop);
    std::optional<AccessibleNode> scroll_bar_of(const FoundElement& element, const std::stop_token& stop);
    static std::unexpected<Failure> out_of_reach();
    Result<FoundElement> uncover(FoundElement element, const std::stop_token& stop);
    Result<> close_lists_beside(const FoundElement& element, const std::stop_token& stop);
    bool has_open_list(WindowId window, const std::vector<Rect>& popups, const std::stop_token& stop);
    Result<> move_from_tips(const FoundElement& element, const std::stop_token& stop);
    Result<> click_at(const FoundElement& element);
    Result<> check_keyboard();
    Result<> press(std::string_view key_combo);
    Result<> act_on(const FoundElement& element, ElementAction action, const std::stop_token& stop);
    void note_pictured_values(WindowId window, const std::stop_token& stop);
    Result<> check_told_value(const FoundElement& field);
    Result<Done> replace_value(const FoundElement& field, std::string_view text, const std::stop_token& stop);
    Result<Done> choose(const FoundElement& list, std::string_view text, const std::stop_token& stop);
    struct Entry {
        AccessibleNode node;
        bool was_brought_into_sight = false;
    };
    using EntriesInSight = std::function<std::vector<AccessibleNode>()>;
    Result<std::optional<Entry>> find_in_open_list(const FoundElement& list, std::string_view text,
                                                   const EntriesInSight& entries,
                                                   std::set<std::string>& offered,
                                                   const std::stop_token& stop);
    Result<> click_entry(const Entry& entry, WindowId window, const std::stop_token& stop);
    std::optional<FoundElement> text_field_in(const FoundElement& list, const std::stop_token& stop);
    std::optional<FoundElement> list_around(const FoundElement& field, const std::stop_token& stop);
    FoundElement part_that_opens(FoundElement list, const std::stop_token& stop);
    struct Entered {
        std::string how;
        bool is_certain = true; // that the field had the keyboard
    };
    Result<Entered> enter(const FoundElement& field, std::string_view text, const std::stop_token& stop);
    Result<> type_into_cell(std::string_view text, const std::stop_token& stop);
    Result<> select_content(const FoundElement& field, const std::stop_token& stop);
    enum class HasKeyboard { yes, maybe, no };
    HasKeyboard comes_to_have_keyboard(const FoundElement& field, const std::stop_token& stop);

    DesktopWindows& windows_;
    Accessibility& accessibility_;
    Keyboard& keyboard_;
    Mouse& mouse_;
    DesktopState& run_;
};

Json elements_to_json(const std::vector<ElementRecord>& records);
std::string capitalize_first(std::string_view text);

} // namespace zizo
