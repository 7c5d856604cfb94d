#pragma once

#include "desktop/agent_window.h"
#include "desktop/element_finder.h"
#include "desktop/keyboard.h"

#include <functional>
#include <set>

namespace zizo {

// Uses the controls of a run's window as a person does: what is in sight is clicked, and what isn't is
// brought there first. What a program answers counts for little: many say yes and do nothing. So the element
// is looked at once more afterwards.
class Elements : public ElementFinder {
public:
    Elements(DesktopWindows& windows, Accessibility& accessibility, Keyboard& keyboard, Input& input,
             DesktopState& run, DesktopWindow window, std::stop_token stop = {},
             InputTurn& turn = InputTurn::of_nobody())
        : ElementFinder(accessibility, run, std::move(window), std::move(stop)), windows_(windows),
          keyboard_(keyboard), input_(input), turn_(turn) {}

    struct Done {
        ElementRecord element;
        std::string message;           // "toggled"
        std::optional<bool> changed{}; // none: the program doesn't tell
        std::optional<Point> clicked_at{};
    };
    Result<Done> click(const ElementTarget& target);
    Result<Done> perform_action(const ElementTarget& target, ElementAction action);
    // What the user has selected there, where typing would replace it. Empty: nothing, or its program doesn't
    // tell.
    std::string users_selection(Clipboard& clipboard);
    // What he has begun behind the prompt of a terminal; likewise.
    std::string users_unsent_line();
    // In a dialog's field, so that another one that is typed there replaces all of it.
    Result<> select_old_file_name(std::string_view new_one);
    // What rows would replace in a spreadsheet, where they begin in the chosen cell: `A5, which holds
    // "Total"`. Empty: nothing.
    Result<std::string> covered_by(std::string_view rows);
    // Only of controls that take a value. In a drop-down list it is chosen.
    Result<Done> set_value(const ElementTarget& target, std::string_view text);

private:
    AgentWindow run_window() { return {windows_, run_, turn_}; }
    Nodes texts_with_keyboard();
    Result<> check_selection_is_seen(const FoundElement& element);
    void look_for_effect(Done& done, const FoundElement& element);
    bool is_group_with_mark(const FoundElement& element);
    Result<> act_on(const FoundElement& element, ElementAction action);

    // ---- The way to it
    Result<FoundElement> lay_open(FoundElement element); // in sight, with nothing over it
    Result<FoundElement> bring_into_sight(FoundElement element);
    Result<FoundElement> turn_wheel_to(FoundElement element);
    std::optional<Point> place_for_wheel(const FoundElement& element);
    Result<FoundElement> uncover(FoundElement element);
    Result<> close_lists_beside();
    bool has_open_list();
    Result<> move_from_tips(const FoundElement& element);
    static Point place_to_click(const FoundElement& element);
    Result<AgentWindow::Way> way_to(Point place);
    Result<AgentWindow::Way> point_at(const FoundElement& element);
    Result<> click_at(const FoundElement& element, int times = 1);
    // Where another window has got the keyboard, they fail, and nobody gets the keys.
    Addressee addressee() const { return {window_.id, true}; }
    Result<> press(std::string_view key_combo);
    Result<> type(std::string_view text) {
        return keyboard_.type_unicode_text(text, stop_, addressee(), Pace::of_program);
    }

    // ---- Its value
    Result<Done> set_date(const FoundElement& field, std::string_view text);
    Result<> check_told_value(const FoundElement& field);
    Result<Done> replace_value(const FoundElement& field, std::string_view text);
    Result<std::optional<Done>> have_program_set(const FoundElement& field, std::string_view text);
    Result<Done> tell_field(const FoundElement& field, const FoundElement& shown, std::string_view text,
                            std::string_view how);
    Result<Done> tell_cell(const FoundElement& cell, std::string_view text);
    Result<std::string_view> enter(const FoundElement& field, std::string_view text);
    Result<> type_into_cell(std::string_view text);
    Result<> select_content(const FoundElement& field);
    bool comes_to_have_keyboard(const FoundElement& field);

    // ---- Its list
    Result<Done> choose(const FoundElement& list, std::string_view text);
    Result<std::optional<FoundElement>> find_entry(std::string_view text,
                                                   const std::function<Nodes()>& find_new_entries,
                                                   std::set<std::string>& offered);
    Result<> click_entry(const FoundElement& entry);
    std::optional<FoundElement> text_field_in(const FoundElement& list);
    std::optional<FoundElement> list_around(const FoundElement& field);
    FoundElement part_that_opens(FoundElement list);

    DesktopWindows& windows_;
    Keyboard& keyboard_;
    Input& input_;
    InputTurn& turn_;
};

} // namespace zizo
