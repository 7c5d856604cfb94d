#include "agent/tools/desktop/desktop_tools.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "platform/file_managers.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// It spares a question. What isn't known, in whatever language, is asked about. Enter mostly saves.
bool loses_nothing(std::string_view answer, bool enter_does) {
    constexpr std::string_view words[] = {"save",    "cancel",  "esc",       "escape",   "speichern",
                                          "sichern", "guardar", "abbrechen", "cancelar", "enregistrer",
                                          "annuler", "salva",   "annulla"};
    const std::string plain = plain_name(answer);
    const auto word = std::string_view(plain).substr(0, plain.find(' '));
    return word == "enter" || word == "return" ? !enter_does : is_one_of(word, words);
}

// Answers to a question do, in a row or one below the other, while a form has buttons everywhere. What closes
// the window may stand apart, in its title.
bool stand_together(const std::vector<AccessibleNode>& buttons, std::ptrdiff_t fewest_answers) {
    const auto fewest = std::max(fewest_answers, std::ssize(buttons) - 1);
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
// several things is chosen, it is a form. A file manager asks with two, or with a field for another name.
bool asks_whether_to_lose(Accessibility& accessibility, const DesktopWindow& dialog,
                          const std::stop_token& stop) {
    constexpr std::size_t too_many = 12; // controls
    const Accessibility::Question question{
        .types = interactive_types, .hidden_too = false, .enough = too_many, .limit = 1s};
    auto controls =
        accessibility.descendants(dialog.id, question, stop).value_or(std::vector<AccessibleNode>());
    if (controls.size() >= too_many) return false;
    std::erase_if(controls, [](const AccessibleNode& control) { return !is_in_sight(control); });
    const auto has = [&](const auto& is_such) { return std::ranges::any_of(controls, is_such); };
    const bool is_about_files = is_file_manager(dialog);
    const bool has_field = has([](const AccessibleNode& control) { return is_field(control.type); });
    if ((has_field && !is_about_files) || has(turns_page) ||
        has([](const AccessibleNode& control) { return control.type == ControlType::radio_button; }))
        return false;
    std::erase_if(controls,
                  [](const AccessibleNode& control) { return control.type != ControlType::button; });
    return stand_together(controls, is_about_files && !has_field ? 2 : 3);
}

} // namespace

Result<> AgentDesktop::check_answer(const ToolCallContext& context, WindowId id,
                                    const Answer& find_answer) const {
    const DesktopWindow dialog = windows.describe(id);
    const bool is_about_files = is_file_manager(dialog); // "Delete" or "Cancel"
    const DesktopState& run = context.desktop;
    const DesktopHistory history = run.history();
    // A window that was there before may hold what the user has typed before.
    const bool is_about_own_work = !is_about_files && run.own_one(windows.describe(dialog.owner)) &&
                                   history.of(dialog.owner).opened.at > run.begun &&
                                   history.user_typed_in(dialog.owner) == DesktopState::Time();
    if (dialog.owner == 0 || is_about_own_work || !asks_whether_to_lose(accessibility, dialog, context.stop))
        return {};
    const std::string answer = TRY(find_answer());
    if (loses_nothing(answer, is_about_files)) return {};
    const std::string_view risk =
        is_about_files ? "files may be lost for good" : "work that isn't saved may be lost";
    const std::string subject =
        fmt::format("\"{}\"\nin \"{}\" ({})", on_one_line(answer), on_one_line(dialog.title), dialog.program);
    const Question question{
        .message = fmt::format("{}. Allow this? {}", capitalize_first(risk), on_one_line(subject)),
        .tool = "click_element",
        .subject = subject,
        .risk = std::string(risk)};
    return confirmations.ask(context, question,
                             {fmt::format("Denied: the user doesn't want this answer, as {}.", risk)});
}

} // namespace zizo
