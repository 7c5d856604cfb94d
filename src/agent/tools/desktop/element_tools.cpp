#include "agent/tools/desktop/desktop_tools.h"
#include "base/text.h"
#include "desktop/cursor_context.h"
#include "desktop/decimals.h"
#include "desktop/element_kinds.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

ToolOutcome find_elements(const AgentDesktop& desktop, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    const ElementQuery query{.query = arguments.text("query"),
                             .role = arguments.text("role"),
                             .limit = arguments.count("limit", 40, 1, 120),
                             .include_all = arguments.flag("include_text")};
    const auto searched = desktop.window_to_read(context);
    if (!searched) return tool_error(searched.error());
    const CursorContext window = window_context(desktop.windows, *searched, {});
    const auto found = desktop.elements(context, desktop.windows.describe(*searched)).find_elements(query);
    if (!found) return tool_error("find_elements: " + found.error().sentence);

    // That there is nothing of one role says nothing of the others.
    const auto exposes_nothing = [&] {
        if (!query.query.empty()) return false;
        const auto any = desktop.accessibility.descendants(
            *searched, {.types = interactive_types, .hidden_too = false, .enough = 1}, context.stop);
        return !any || any->empty();
    };
    const char* note =
        !found->empty() ? "Act with click_element (id or name) or set_value (text fields). Ids stay valid "
                          "until the window changes; x/y/w/h are screen pixels."
        : exposes_nothing()
            ? "No controls exposed. The app may not support accessibility (games, some Electron/canvas apps) "
              "- use capture_screen + click, or read_app_content."
            : "Nothing matched. Try a shorter word, drop the role, or find_elements with no query to see "
              "what the window exposes.";
    return {.text = fmt::format("{} element(s) in {}", found->size(), window.process_name),
            .data = {{"window", window.window_title},
                     {"process", window.process_name},
                     {"count", found->size()},
                     {"elements", elements_to_json(*found)},
                     {"note", note}},
            .amount = counted(found->size(), "element")};
}

// What people are told of an action, who need not know how it was done.
std::string called(const ElementRecord& element) {
    return fmt::format("{} \"{}\"", element.role, element.name);
}

Result<ElementTarget> read_target(const ToolCallContext& context, const ToolArguments& arguments) {
    return resolve_element_target(context.desktop, arguments.text("id"), arguments.text("name"),
                                  arguments.text("role"));
}

// Before the element is looked for: a user who takes time to answer may change its window meanwhile.
Result<DesktopWindow> allow_window(const AgentDesktop& desktop, const ToolCallContext& context,
                                   const ElementTarget& target) {
    const WindowId window = TRY(desktop.window_of(context).window_to_read());
    // An id says itself that another window, which has come to the front, isn't meant.
    if (target.seen && target.seen->window == window) context.desktop.unclaimed = 0;
    // In front: a window with the same title, in the same place, would be taken for it.
    DesktopWindow in_front = TRY(desktop.control().allow_keys(context, AgentWindow::Aim::control)).window;
    if (in_front.id == window) return in_front;
    return desktop.windows.describe(TRY(desktop.window_of(context).window_to_read()));
}

// What the run has used a control of is a window of its own.
void has_worked_in(const AgentDesktop& desktop, const ToolCallContext& context, WindowId id) {
    desktop.window_of(context).set_agent_target_window(id, desktop.windows.describe(id).title);
}

// ---- click_element

// The word that the model uses for it; none: no such action.
std::optional<ElementAction> action_for(std::string_view word) {
    struct Word {
        std::string_view word;
        ElementAction action;
    };
    static constexpr Word words[] = {{"invoke", ElementAction::invoke},   {"press", ElementAction::invoke},
                                     {"activate", ElementAction::invoke}, {"toggle", ElementAction::toggle},
                                     {"check", ElementAction::check},     {"uncheck", ElementAction::uncheck},
                                     {"select", ElementAction::select},   {"choose", ElementAction::select},
                                     {"expand", ElementAction::expand},   {"open", ElementAction::expand},
                                     {"focus", ElementAction::focus}};
    const auto* found = std::ranges::find(words, word, &Word::word);
    return found == std::end(words) ? std::nullopt : std::optional(found->action);
}

ToolOutcome click_element(const AgentDesktop& desktop, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    const auto target = read_target(context, arguments);
    if (!target) return tool_error(target.error());
    const Json* given = arguments.value("action");
    const std::string word = given && given->is_string() ? lower_case(arguments.text("action")) : "click";
    const auto action = action_for(word);
    if (!action && word != "click")
        return tool_error(fmt::format(
            "unknown action \"{}\" (click | invoke | toggle | check | uncheck | select | expand | focus)",
            word));
    const auto allowed = allow_window(desktop, context, *target);
    if (!allowed) return tool_error(allowed.error());

    Elements elements = desktop.elements(context, *allowed);
    const auto called_now = [&]() -> Result<std::string> {
        return TRY(elements.locate_element(*target)).name;
    };
    if (const auto may = desktop.check_answer(context, allowed->id, called_now); !may)
        return tool_error(may.error());

    const auto done = action ? elements.perform_action(*target, *action) : elements.click(*target);
    if (!done) return tool_error(done.error());
    has_worked_in(desktop, context, allowed->id);
    const std::string place =
        done->clicked_at ? fmt::format(" at ({}, {})", done->clicked_at->x, done->clicked_at->y) : "";
    const std::string control = called(done->element);
    ToolOutcome outcome = tool_ok(fmt::format("{} {}{}.", capitalize_first(done->message), control, place));
    outcome.amount = control;
    outcome.changed = done->changed;
    return outcome;
}

// ---- set_value

ToolOutcome set_value(const AgentDesktop& desktop, const ToolCallContext& context,
                      const ToolArguments& arguments) {
    const auto target = read_target(context, arguments);
    if (!target) return tool_error(target.error());
    const auto allowed = allow_window(desktop, context, *target);
    if (!allowed) return tool_error(allowed.error());
    const std::string text = formatted_for(*allowed, arguments).value_or(arguments.text("text"));
    if (const auto checked = desktop.check_text_for(*allowed, context, text); !checked)
        return tool_error(checked.error());

    const auto done = desktop.elements(context, *allowed).set_value(*target, text);
    if (!done) return tool_error(done.error());
    has_worked_in(desktop, context, allowed->id);
    const std::string control = called(done->element);
    ToolOutcome outcome = tool_ok(fmt::format("{}: {}.", control, done->message));
    outcome.amount = control;
    outcome.changed = done->changed;
    const bool is_cell = done->element.role == word_for(ControlType::data_item);
    if (const auto note = is_cell ? note_on_decimals(text) : std::nullopt) outcome.data["numbers"] = *note;
    return outcome;
}

} // namespace

void add_element_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("find_elements", [desktop](const ToolCallContext& context, const ToolArguments& arguments) {
        return find_elements(desktop, context, arguments);
    });
    tools.add("click_element", [desktop](const ToolCallContext& context, const ToolArguments& arguments) {
        return click_element(desktop, context, arguments);
    });
    tools.add("set_value", [desktop](const ToolCallContext& context, const ToolArguments& arguments) {
        return set_value(desktop, context, arguments);
    });
}

} // namespace zizo
