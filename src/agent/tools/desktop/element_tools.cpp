#include "agent/tools/desktop/desktop_tools.h"
#include "base/text.h"
#include "desktop/cursor_context.h"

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
    if (const auto in_front = desktop.window_of(context).ensure_app_in_front(context.stop); !in_front)
        return tool_error(in_front.error().sentence);
    const CursorContext window = foreground_window_context(desktop.windows);
    const auto found = desktop.elements(context).find_elements(query, context.stop);
    if (!found) return tool_error("find_elements: " + found.error().sentence);

    const char* note =
        !found->empty() ? "Act with click_element (id or name) or set_value (text fields). Ids stay valid "
                          "until the window changes; x/y/w/h are screen pixels."
        : query.query.empty()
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

Result<ElementTarget> read_target(const Elements& elements, const ToolArguments& arguments) {
    return elements.resolve_element_target(arguments.text("id"), arguments.text("name"),
                                           arguments.text("role"));
}

// Asks for the program that the element belongs to. A user who takes time to answer may move its window
// meanwhile, so then it is found again.
Result<AppControl::Way> allow_element(const AgentDesktop& desktop, const ToolCallContext& context,
                                      const ElementTarget& target, ElementRecord& element) {
    while (element.clickable()) {
        const std::size_t allowed_before = context.consent.size();
        auto way = TRY(desktop.control().allow_click(context, element.center()));
        if (context.consent.size() == allowed_before) return way;
        element = TRY(desktop.elements(context).locate_element(target, context.stop));
    }
    // What is out of sight, such as the item of a closed menu, belongs to the window in front all the same.
    TRY(desktop.control().allow_keys(context));
    return nullptr;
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
                                     {"check", ElementAction::toggle},    {"uncheck", ElementAction::toggle},
                                     {"select", ElementAction::select},   {"choose", ElementAction::select},
                                     {"expand", ElementAction::expand},   {"open", ElementAction::expand},
                                     {"focus", ElementAction::focus}};
    const auto* found = std::ranges::find(words, word, &Word::word);
    return found == std::end(words) ? std::nullopt : std::optional(found->action);
}

Result<std::string> click_element(const AgentDesktop& desktop, const ToolCallContext& context,
                                  const ToolArguments& arguments) {
    const ElementTarget target = TRY(read_target(desktop.elements(context), arguments));
    const Json* given = arguments.value("action");
    const std::string word = given && given->is_string() ? lower_case(arguments.text("action")) : "click";
    ElementRecord element = TRY(desktop.elements(context).locate_element(target, context.stop));
    const auto action = word == "click" ? ElementAction::invoke : action_for(word);
    if (!action)
        return fail(
            fmt::format("unknown action \"{}\" (click | invoke | toggle | select | expand | focus)", word));

    const auto way = TRY(allow_element(desktop, context, target, element));
    if (element.clickable() && word == "click") {
        const Point center = element.center();
        TRY(desktop.mouse.click_at(center));
        return fmt::format("Clicked {} \"{}\" at ({}, {}).", element.role, element.name, center.x, center.y);
    }
    const auto done = desktop.elements(context).perform_action(target, *action, context.stop);
    if (!done)
        return fail(fmt::format("{} - the element is {}; try action=\"click\" after scrolling it into view, "
                                "or click its coordinates from a screenshot",
                                done.error().sentence, element.clickable() ? "visible" : "off-screen"));
    return fmt::format("{} {} \"{}\".", capitalize_first(done->message), done->element.role,
                       done->element.name);
}

// ---- set_value

Result<std::string> set_value(const AgentDesktop& desktop, const ToolCallContext& context,
                              const ToolArguments& arguments) {
    const ElementTarget target = TRY(read_target(desktop.elements(context), arguments));
    ElementRecord element = TRY(desktop.elements(context).locate_element(target, context.stop));
    const DesktopWindow window = desktop.windows.describe(desktop.windows.foreground());
    const std::string text = formatted_for(window, arguments).value_or(arguments.text("text"));
    // The click would not give it the keyboard, and the text would replace that of another field.
    if (!element.enabled) return fail("set value failed: the element is disabled");
    TRY(desktop.check_text_for(window, context, text));
    const auto way = TRY(allow_element(desktop, context, target, element));

    const auto done = desktop.elements(context).set_value(target, text, context.stop);
    if (done) return fmt::format("{} \"{}\": {}.", done->element.role, done->element.name, done->message);
    if (done.error().kind != FailureKind::other) return std::unexpected(done.error()); // it is no refusal
    const std::string& refusal = done.error().sentence;
    if (!element.clickable())
        return fail(refusal + " (element is off-screen; scroll it into view and retry)");
    const auto how = desktop.elements(context).set_value_by_keys(text, element, context.stop);
    if (!how) return fail(fmt::format("{}; keyboard fallback failed: {}", refusal, how.error().sentence));
    return fmt::format("{} \"{}\" has no value pattern ({}); clicked it, selected all and entered the text "
                       "via {} - verify from the screenshot.",
                       element.role, element.name, refusal, *how);
}

} // namespace

void add_element_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("find_elements", [desktop](const ToolCallContext& context, const ToolArguments& arguments) {
        return find_elements(desktop, context, arguments);
    });
    tools.add("click_element", desktop.tool(click_element));
    tools.add("set_value", desktop.tool(set_value));
}

} // namespace zizo
