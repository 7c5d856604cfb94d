/*
 * Lists a window's controls, acts on one of them and writes into one, all by way of accessibility
 * instead of screen positions. The two calls that act go one way: they read the target from the
 * arguments, get leave for its window, do the work through Elements, and end in has_used, which
 * makes the window the run's own. Leave comes before the element is looked up, since waiting for
 * the user can change what is on the screen. What the run knows between calls, such as the target
 * window and whether a dialog was answered, lives in context.desktop.
 */
#include "agent/tools/desktop/desktop_tools.h"
#include "base/text.h"
#include "desktop/cursor_context.h"
#include "desktop/decimals.h"
#include "desktop/element_kinds.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// A search that fails is an error, but one that finds nothing is a normal result with count 0, so
// that the note can tell the model how to go on.
Result<ToolOutcome> find_elements(const AgentDesktop& desktop, const ToolCallContext& context,
                                  const ToolArguments& arguments) {
    const ElementQuery query{.query = arguments.text("query"),
                             .role = arguments.text("role"),
                             .limit = arguments.count("limit", 40, 1, 120),
                             .include_all = arguments.flag("include_text")};
    const WindowId searched = TRY(desktop.window_to_read(context));
    const CursorContext window = window_context(desktop.windows, searched, {});
    Elements elements = desktop.elements(context, desktop.windows.describe(searched));
    const auto found = elements.find_elements(query);
    if (!found) return fail("find_elements: " + found.error().sentence);

    // finds_nothing_at_all is asked only when the list is empty. It tells a window without any
    // controls, where only the picture helps, from one where just this query had no match and a
    // shorter word may do.
    const char* note =
        !found->empty() ? "Act with click_element (id or name) or set_value (text fields). Ids stay valid "
                          "until the window changes; x/y/w/h are screen pixels."
        : elements.finds_nothing_at_all()
            ? "No controls exposed. The app may not support accessibility (games, some Electron/canvas apps) "
              "- use capture_screen + click, or read_app_content."
            : "Nothing matched. Not all that a window shows is listed: if the screenshot shows it, click it "
              "there. Else try a shorter word, drop the role, or send no query.";
    return ToolOutcome{.text = fmt::format("{} element(s) in {}", found->size(), window.process_name),
                       .data = {{"window", window.window_title},
                                {"process", window.process_name},
                                {"count", found->size()},
                                {"elements", elements_to_json(*found)},
                                {"note", note}},
                       .amount = counted(found->size(), "element")};
}

Result<ElementTarget> read_target(const ToolCallContext& context, const ToolArguments& arguments) {
    return resolve_element_target(context.desktop, arguments.text("id"), arguments.text("name"),
                                  arguments.text("role"));
}

// Before the element is looked for: a user who takes time to answer may change its window meanwhile.
Result<DesktopWindow> allow_window(const AgentDesktop& desktop, const ToolCallContext& context,
                                   const ElementTarget& target) {
    // Settled before allow_keys, which may have to ask the user. The id is needed first to compare
    // it with the window that the target was seen in, and afterwards with the one that came to the
    // front.
    const WindowId window = TRY(desktop.window_of(context).window_to_read());
    // An id says itself that another window, which has come to the front, isn't meant.
    if (target.seen && target.seen->window == window) context.desktop.unclaimed = 0;
    // In front: a window with the same title, in the same place, would be taken for it.
    DesktopWindow in_front = TRY(desktop.allow_keys(context, AgentWindow::Aim::control)).window;
    // The description from allow_keys is newer than the id above, so it is the one handed on.
    if (in_front.id == window) return in_front;
    // Another window is in front than the one meant before the question. The run's window is
    // therefore looked up again, as the earlier id may no longer be the right one.
    return desktop.windows.describe(TRY(desktop.window_of(context).window_to_read()));
}

// Comes last in both calls that act. They reach it only with a Done in hand, so an action that
// failed doesn't change which window the run works in.
ToolOutcome has_used(const AgentDesktop& desktop, const ToolCallContext& context, const DesktopWindow& window,
                     const Elements::Done& done, std::string sentence) {
    // It is a window of the run's own from now on.
    desktop.window_of(context).set_agent_target_window(window.id);
    ToolOutcome outcome = tool_ok(std::move(sentence));
    outcome.amount = called(done.element); // people need not know how it was done
    outcome.changed = done.changed;
    return outcome;
}

// ---- click_element

// The word that the model uses for it; none: no such action.
std::optional<ElementAction> action_for(std::string_view word) {
    struct Word {
        std::string_view word;
        ElementAction action;
    };
    // Several words lead to one action: "press" and "activate" both give invoke. "click" is left
    // out on purpose, as it is no ElementAction; click_element handles it itself. The comparison
    // is exact, so the word must come in small letters.
    static constexpr Word words[] = {{"invoke", ElementAction::invoke},   {"press", ElementAction::invoke},
                                     {"activate", ElementAction::invoke}, {"toggle", ElementAction::toggle},
                                     {"check", ElementAction::check},     {"uncheck", ElementAction::uncheck},
                                     {"select", ElementAction::select},   {"choose", ElementAction::select},
                                     {"expand", ElementAction::expand},   {"open", ElementAction::expand},
                                     {"focus", ElementAction::focus}};
    const auto* found = std::ranges::find(words, word, &Word::word);
    return found == std::end(words) ? std::nullopt : std::optional(found->action);
}

// Waits for the element once before acting, so that a question to the user can name it, and then
// lets Elements act on the target.
Result<ToolOutcome> click_element(const AgentDesktop& desktop, const ToolCallContext& context,
                                  const ToolArguments& arguments) {
    const ElementTarget target = TRY(read_target(context, arguments));
    const Json* given = arguments.value("action");
    // A missing action, or one that is no string, counts as "click". "Toggle" becomes "toggle" and
    // gives ElementAction::toggle, while "hover" fails below, before the user is asked or a window
    // is touched.
    const std::string word = given && given->is_string() ? lower_case(arguments.text("action")) : "click";
    const auto action = action_for(word);
    if (!action && word != "click")
        return fail(fmt::format(
            "unknown action \"{}\" (click | invoke | toggle | check | uncheck | select | expand | focus)",
            word));
    const DesktopWindow window = TRY(allow_window(desktop, context, target));
    Elements elements = desktop.elements(context, window);
    const FoundElement meant = TRY(elements.await_element(target));
    // Dialogs come in two kinds: a window of its own that has an owner, and one drawn inside a
    // page or program window, which only the element's node tells. A control in neither skips the
    // question.
    if (window.owner != 0 || lies_in_dialog(meant.node))
        TRY(desktop.check_answer(context, window.id, [&] {
            return AgentDesktop::Answer{meant.record.name, meant.record.center()};
        }));

    // Both calls take the target, not the element found above, as time may have passed while the
    // user was asked.
    const Elements::Done done =
        TRY(action ? elements.perform_action(target, *action) : elements.click(target));
    // Only a push button ends a dialog. A button with `checked` set, or a control of another role
    // such as a check box or list entry, leaves the dialog's question open, so the run doesn't
    // count it as answered.
    const bool is_pressed = done.element.role == word_for(ControlType::button) && !done.element.checked;
    if (window.owner != 0 && is_pressed) context.desktop.last_use.answered = LastUse::Answered::by_press;
    const std::string place =
        done.clicked_at ? fmt::format(" at ({}, {})", done.clicked_at->x, done.clicked_at->y) : "";
    return has_used(desktop, context, window, done,
                    fmt::format("{} {}{}.", capitalize_first(done.message), called(done.element), place));
}

// ---- set_value

Result<ToolOutcome> set_value(const AgentDesktop& desktop, const ToolCallContext& context,
                              const ToolArguments& arguments) {
    const ElementTarget target = TRY(read_target(context, arguments));
    const DesktopWindow window = TRY(allow_window(desktop, context, target));
    // Formatting comes before the check, so that what is checked is the very text that is written,
    // and not the argument it was made from.
    const std::string text = formatted_for(window, arguments).value_or(arguments.text("text"));
    TRY(desktop.check_text_for(window, context, text));

    const Elements::Done done = TRY(desktop.elements(context, window).set_value(target, text));
    ToolOutcome outcome =
        has_used(desktop, context, window, done, fmt::format("{}: {}.", called(done.element), done.message));
    // The remark on decimals belongs to cells, which read a number by the program's own rules. In
    // other fields the text stays text, so nothing is added.
    const bool is_cell = done.element.role == word_for(ControlType::data_item);
    if (const auto note = is_cell ? note_on_decimals(text) : std::nullopt) outcome.data["numbers"] = *note;
    return outcome;
}

} // namespace

// Each executor holds its own copy of `desktop`, but that copy consists of references. The
// windows, input, clipboard and the rest must therefore outlive the executors.
void add_element_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("find_elements", desktop.tool(find_elements));
    tools.add("click_element", desktop.tool(click_element));
    tools.add("set_value", desktop.tool(set_value));
}

} // namespace zizo
