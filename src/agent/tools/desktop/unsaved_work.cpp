#include "agent/tools/desktop/desktop_tools.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/element_kinds.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// It spares a question. What isn't known, in whatever language, is asked about.
bool loses_nothing(std::string_view answer) {
    constexpr std::string_view words[] = {"save",     "cancel",      "enter",   "return",  "esc",
                                          "escape",   "speichern",   "sichern", "guardar", "abbrechen",
                                          "cancelar", "enregistrer", "annuler", "salva",   "annulla"};
    const std::string plain = plain_name(answer);
    return is_one_of(std::string_view(plain).substr(0, plain.find(' ')), words);
}

// Answers to a question do, in a row or one below the other, while a form has buttons everywhere. What closes
// the window may stand apart, in its title.
bool stand_together(const std::vector<AccessibleNode>& buttons) {
    const auto fewest = std::max<std::ptrdiff_t>(3, std::ssize(buttons) - 1);
    return std::ranges::any_of(buttons, [&](const AccessibleNode& first) {
        const auto is_beside = [&](const AccessibleNode& each) {
            return first.box.contains({first.box.x, each.box.y + each.box.height / 2});
        };
        const auto is_below = [&](const AccessibleNode& each) { return each.box.x == first.box.x; };
        const auto are_answers = [&](const auto& is_in_line) {
            return std::ranges::count_if(buttons, is_in_line) >= fewest &&
                   std::ranges::all_of(buttons, [&](const AccessibleNode& each) {
                       return is_in_line(each) || each.box.bottom() <= first.box.y;
                   });
        };
        return are_answers(is_beside) || are_answers(is_below);
    });
}

// "< Back" and "Next >", in whatever language.
bool turns_page(const AccessibleNode& control) {
    const std::string_view name = trim(control.name);
    return control.type == ControlType::tab_item || name.starts_with('<') || name.ends_with('>');
}

// Three answers and no field: "Save", "Discard" and "Cancel". Where there are pages to turn to, or one of
// several things is chosen, it is a form.
bool asks_whether_to_save(Accessibility& accessibility, WindowId dialog, const std::stop_token& stop) {
    constexpr std::size_t too_many = 12; // controls
    const Accessibility::Question question{
        .types = interactive_types, .hidden_too = false, .enough = too_many, .limit = 1s};
    auto controls = accessibility.descendants(dialog, question, stop).value_or(std::vector<AccessibleNode>());
    if (controls.size() >= too_many) return false;
    std::erase_if(controls, [](const AccessibleNode& control) { return !is_in_sight(control); });
    if (std::ranges::any_of(controls, [](const AccessibleNode& control) {
            return is_field(control.type) || control.type == ControlType::radio_button || turns_page(control);
        }))
        return false;
    std::erase_if(controls,
                  [](const AccessibleNode& control) { return control.type != ControlType::button; });
    return stand_together(controls);
}

} // namespace

Result<> AgentDesktop::check_answer(const ToolCallContext& context, WindowId id,
                                    const Answer& find_answer) const {
    const DesktopWindow dialog = windows.describe(id);
    const auto& own = context.desktop.own;
    const auto owner = std::ranges::find(own, dialog.owner, &DesktopState::OwnWindow::window);
    const bool is_about_own_work =
        owner != own.end() && owner->opened &&
        context.desktop.history().user_typed_in(dialog.owner) == DesktopState::Time();
    if (dialog.owner == 0 || is_about_own_work || !asks_whether_to_save(accessibility, id, context.stop))
        return {};
    const std::string answer = TRY(find_answer());
    if (loses_nothing(answer)) return {};
    const std::string subject =
        fmt::format("\"{}\"\nin \"{}\" ({})", on_one_line(answer), on_one_line(dialog.title), dialog.program);
    const Question question{
        .message = fmt::format("Work that isn't saved may be lost. Allow this? {}", on_one_line(subject)),
        .tool = "click_element",
        .subject = subject,
        .risk = "work that isn't saved may be lost"};
    return confirmations.ask(context, question,
                             {"Denied: the user doesn't want this answer, as his unsaved work may be lost."});
}

} // namespace zizo
