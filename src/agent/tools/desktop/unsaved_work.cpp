#include "agent/tools/desktop/desktop_tools.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/element_kinds.h"
#include "desktop/text_keys.h"
#include "platform/file_managers.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// It spares a question. What isn't known, in whatever language, is asked about.
bool loses_nothing(std::string_view answer) {
    constexpr std::string_view words[] = {"save",    "cancel",  "esc",       "escape",   "speichern",
                                          "sichern", "guardar", "abbrechen", "cancelar", "enregistrer",
                                          "annuler", "salva",   "annulla"};
    const std::string plain = plain_name(answer);
    return is_one_of(std::string_view(plain).substr(0, plain.find(' ')), words);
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

constexpr std::size_t most_controls = 11; // of a question

struct Dialog {
    std::vector<AccessibleNode> controls;
    std::optional<Rect> place{}; // none: it is a window of its own

    bool gets(const AgentDesktop::Answer& answer) const {
        if (!place) return true;
        return answer.place ? place->contains(*answer.place)
                            : std::ranges::any_of(controls, &AccessibleNode::has_focus);
    }
};

// What a page asks is its own affair, also where the browser shows it for that, with "OK" and "Cancel".
bool is_of_page(const Dialog& dialog, const DesktopWindow& window) {
    const auto is_ok = [](const AccessibleNode& control) { return plain_name(control.name) == "ok"; };
    return app_kind_for_exe(window.program) == AppKind::browser &&
           std::ranges::any_of(dialog.controls, is_ok);
}

// The window itself, or what its program shows in it.
std::vector<Dialog> dialogs_in(Accessibility& accessibility, const DesktopWindow& window,
                               const std::stop_token& stop) {
    const auto ask = [&](std::vector<ControlType> types, const auto& looks_into, std::size_t enough = 2500) {
        const Accessibility::Question question{.types = std::move(types),
                                               .hidden_too = false,
                                               .looks_into = looks_into,
                                               .enough = enough,
                                               .limit = 1s};
        return accessibility.descendants(window.id, question, stop).value_or(std::vector<AccessibleNode>());
    };
    const auto is_no_document = [](ControlType type) { return type != ControlType::document; };
    // It lies beside bars and lists, never in them.
    const auto may_hold_dialog = [](ControlType type) {
        using enum ControlType;
        return type == unknown || type == window || type == group || type == pane;
    };
    if (window.owner != 0) return {{ask(interactive_types, is_no_document, most_controls + 1)}};
    auto shown = ask({ControlType::window}, may_hold_dialog);
    std::erase_if(shown, std::not_fn(is_in_sight));
    const auto controls = shown.empty() ? shown : ask(interactive_types, is_no_document);
    std::vector<Dialog> dialogs;
    for (const AccessibleNode& dialog : shown) {
        dialogs.push_back({controls, dialog.box});
        std::erase_if(dialogs.back().controls,
                      [&](const AccessibleNode& control) { return !lies_in(control, dialog.reference); });
    }
    std::erase_if(dialogs, [&](const Dialog& dialog) { return is_of_page(dialog, window); });
    return dialogs;
}

// "Save", "Discard" and "Cancel", or "Replace" and "Cancel". With pages to turn to, one of several things to
// choose or a text to write it is a form, but files are also asked about with a field for another name.
std::vector<AccessibleNode> answers_in(const Dialog& dialog, bool is_about_files) {
    if (dialog.controls.size() > most_controls) return {};
    std::vector<AccessibleNode> controls = dialog.controls;
    std::erase_if(controls, std::not_fn(is_in_sight));
    const auto has = [&](const auto& is_such) { return std::ranges::any_of(controls, is_such); };
    const bool has_field = has([](const AccessibleNode& control) { return is_field(control.type); });
    // LibreOffice asks after Ctrl+S how to save.
    const auto names_format = [](const AccessibleNode& control) { return control.name.contains("ODF"); };
    if ((has_field && !is_about_files) || has(turns_page) || has(names_format) ||
        has([](const AccessibleNode& control) { return control.type == ControlType::radio_button; }))
        return {};
    std::erase_if(controls,
                  [](const AccessibleNode& control) { return control.type != ControlType::button; });
    return stand_together(controls, has_field ? 3 : 2) ? controls : std::vector<AccessibleNode>();
}

// Enter presses the button that has the keyboard. Where none tells that, it mostly saves, if that is offered
// beside two others.
std::string name_of(const AgentDesktop::Answer& answer, const std::vector<AccessibleNode>& answers,
                    bool is_about_files) {
    constexpr std::string_view enter[] = {"enter", "return"};
    if (!is_one_of(plain_name(answer.name), enter)) return answer.name;
    const auto pressed = std::ranges::find_if(answers, &AccessibleNode::has_focus);
    if (pressed != answers.end()) return pressed->name;
    return answers.size() > 2 && !is_about_files ? "save" : answer.name;
}

} // namespace

Result<> AgentDesktop::check_answer(const ToolCallContext& context, WindowId id,
                                    const std::function<Result<Answer>()>& find_answer) const {
    const DesktopWindow asking = windows.describe(id), owner = windows.describe(asking.owner);
    const DesktopWindow& worked_in = asking.owner != 0 ? owner : asking;
    // "Delete" or "Cancel", and what "Save as" asks about the file that is there.
    const bool is_about_files = is_file_manager(asking) || owner.owner != 0;
    const DesktopState& run = context.desktop;
    const DesktopHistory history = run.history();
    // A window that was there before may hold what the user has typed before.
    const bool is_about_own_work = !is_about_files && run.own_one(worked_in) &&
                                   history.of(worked_in.id).opened.at > run.begun &&
                                   history.user_typed_in(worked_in.id) == DesktopState::Time();
    if (id == 0 || is_about_own_work) return {};
    std::vector<Dialog> questions = dialogs_in(accessibility, asking, context.stop);
    std::erase_if(questions,
                  [&](const Dialog& dialog) { return answers_in(dialog, is_about_files).empty(); });
    if (questions.empty()) return {};
    const Answer answer = TRY(find_answer());
    const auto answered =
        std::ranges::find_if(questions, [&](const Dialog& each) { return each.gets(answer); });
    if (answered == questions.end()) return {};
    const std::string name = name_of(answer, answers_in(*answered, is_about_files), is_about_files);
    if (loses_nothing(name)) return {};
    const std::string_view risk =
        is_about_files ? "files may be lost for good" : "work that isn't saved may be lost";
    const std::string& title = is_blank(asking.title) ? owner.title : asking.title;
    const std::string subject =
        fmt::format("\"{}\"\nin \"{}\" ({})", on_one_line(name), on_one_line(title), asking.program);
    const Question question{
        .message = fmt::format("{}. Allow this? {}", capitalize_first(risk), on_one_line(subject)),
        .tool = "click_element",
        .subject = subject,
        .risk = std::string(risk)};
    Result<> allowed = confirmations.ask(
        context, question, {fmt::format("Denied: the user doesn't want this answer, as {}.", risk)});
    // What the run itself has brought up would lie over his window until he answers that as well. A question
    // that the model hasn't seen yet, it looks at next.
    const auto* const own = run.own_one(asking);
    const bool is_to_go = !allowed && allowed.error().kind == FailureKind::declined &&
                          !context.stop.stop_requested() && own && own->opened &&
                          std::ranges::count(run.picture.windows, id, &SeenWindow::id) > 0;
    const auto close = [&]() -> Result<> {
        TRY(allow_keys(context));
        return keyboard.press_key_combo("esc", id);
    };
    if (is_to_go && context.turn->with_input(close))
        allowed.error().sentence += " Escape was pressed to close the question.";
    return allowed;
}

} // namespace zizo
