#include "agent/tools/desktop/desktop_tools.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "desktop/decimals.h"
#include "desktop/nothing_done.h"
#include "desktop/screenshots.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

Result<Point> point_meant(const ToolCallContext& context, const ToolArguments& arguments) {
    return map_normalized_point(arguments.number("x"), arguments.number("y"), context.desktop.screenshot);
}

Result<> check_answer_at(const AgentDesktop& desktop, const ToolCallContext& context, Point place) {
    const SeenWindow* pictured = desktop.window_of(context).pictured_at(place);
    const WindowId window = pictured ? pictured->id : 0;
    return desktop.check_answer(context, window, [&]() -> Result<std::string> {
        return desktop.accessibility.elements_in(window, {&place, 1}, 1s, context.stop).front().name;
    });
}

Result<std::string> click(const AgentDesktop& desktop, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    const Point place = TRY(point_meant(context, arguments));
    const bool right = equal_ignoring_ascii_case(arguments.text("button"), "right");
    TRY(check_answer_at(desktop, context, place));
    const auto way = TRY(desktop.control().allow_click(context, place));
    TRY(desktop.mouse.click_at(place, right ? MouseButton::right : MouseButton::left));
    return fmt::format("Clicked {} at ({}, {}).", right ? "right" : "left", place.x, place.y);
}

Result<std::string> double_click(const AgentDesktop& desktop, const ToolCallContext& context,
                                 const ToolArguments& arguments) {
    const Point place = TRY(point_meant(context, arguments));
    TRY(check_answer_at(desktop, context, place));
    const auto way = TRY(desktop.control().allow_click(context, place));
    TRY(desktop.mouse.click_at(place, MouseButton::left, 2));
    context.desktop.may_open_cell = desktop.windows.foreground();
    return fmt::format("Double-clicked ({}, {}).", place.x, place.y);
}

Result<std::string> scroll(const AgentDesktop& desktop, const ToolCallContext& context,
                           const ToolArguments& arguments) {
    const auto amount = arguments.integer("amount");
    if (!amount) return fail("scroll requires an integer amount");
    const Point place = TRY(point_meant(context, arguments));
    const auto way = TRY(desktop.control().allow_point(context, place));
    TRY(desktop.mouse.scroll(*amount, place));
    return fmt::format("Scrolled {} at ({}, {}).", *amount, place.x, place.y);
}

// The user may have been asked about a command, and answers in one of our windows.
Result<> return_to(DesktopWindows& windows, WindowId window) {
    if (windows.foreground() == window || windows.activate(window)) return {};
    return fail("the target window no longer exists");
}

// ---- type_text

bool is_pasted(std::string_view mode, std::string_view text, AppKind app) {
    constexpr std::string_view by_keys[] = {"type", "keys", "keystrokes"};
    if (is_one_of(mode, by_keys)) return false;
    if (mode == "paste") return true;
    if (app == AppKind::terminal) return false;
    const std::string_view line = text.substr(0, text.size() - text.ends_with('\n')); // and then Enter
    return !is_quickly_typed(line) || looks_like_code(text);
}

// A launcher may be no window.
Addressee addressee_in(const AppControl::Focus& focus, const ToolCallContext& context) {
    return context.desktop.launcher_may_be_open ? Addressee() : Addressee(focus.window.id, true);
}

// Returns how, in the words of the result.
Result<std::string> enter_text(Keyboard& keyboard, const std::string& text, bool by_paste,
                               const Addressee& addressee, std::stop_token stop) {
    if (!by_paste) {
        TRY(keyboard.type_unicode_text(text, std::move(stop), addressee));
        return "keystrokes";
    }
    const auto entered = TRY(keyboard.paste_or_type(text, std::move(stop), addressee));
    return entered == Keyboard::Entered::by_paste ? "paste" : "keystrokes (clipboard unavailable)";
}

// The beginning of the text, by which it is found again. Too short: it would be found anywhere.
std::string probe_of(std::string_view text) {
    for (const std::string_view line : split_lines(text)) {
        if (is_blank(line)) continue;
        const std::string_view probe = first_characters(trim(line), 40);
        return probe.size() < 3 ? std::string() : lower_case(probe);
    }
    return {};
}

bool shows(const AppContent& content, const std::string& probe) {
    return std::ranges::any_of(content.items, [&](const AccessibleElement& item) {
        return lower_case(item.name + " " + item.value).contains(probe);
    });
}

void verify(const AgentDesktop& desktop, const std::string& text, std::stop_token stop, Json& data) {
    const std::string probe = probe_of(text);
    if (probe.empty() || !desktop.clock.sleep(250ms, stop)) return;
    const bool verified =
        shows(desktop.context.read_app_content(desktop.windows.foreground(), std::move(stop)), probe);
    data["verified"] = verified;
    if (!verified)
        data["note"] = "The typed text was not found in the app's accessible content - check the screenshot "
                       "before relying on it (some apps do not expose their text).";
}

// He may have marked a letter only to say which one he means.
Result<> spare_users_selection(const AgentDesktop& desktop, const ToolCallContext& context,
                               const DesktopWindow& window) {
    const std::string selected = desktop.elements(context, window).users_selection(desktop.clipboard);
    const std::string told = std::exchange(context.desktop.told_selection, selected);
    if (selected.empty()) return {};
    if (selected == told) return context.desktop.told_selection.clear(), Result<>();
    return nothing_done(
        fmt::format("the user has selected {} characters here (\"{}\"), which this would replace",
                    count_characters(selected), truncate_ellipsis(on_one_line(selected), 120)),
        "Press Right first to write behind them; the same call again replaces them.");
}

Result<> spare_users_line(const AgentDesktop& desktop, const ToolCallContext& context,
                          const DesktopWindow& window) {
    const std::string line = desktop.elements(context, window).users_unsent_line();
    if (line.empty() || std::exchange(context.desktop.told_line, line) == line) return {};
    return nothing_done(fmt::format("at the prompt stands \"{}\", which the user has not sent yet, and this "
                                    "would be run together with it",
                                    truncate_ellipsis(on_one_line(line), 200)),
                        "run_command runs a command elsewhere, and press_key ctrl+c gives a new prompt; the "
                        "same call again types behind his words.");
}

ToolOutcome type_text(const AgentDesktop& desktop, const ToolCallContext& context,
                      const ToolArguments& arguments) {
    std::string text = arguments.text("text");
    if (text.empty()) return tool_error("no text provided");
    const auto focus = desktop.control().allow_keys(context);
    if (!focus) return tool_error(focus.error());
    if (focus->window.id == 0)
        return tool_error("no window is in front, so nothing was typed",
                          "- focus_window the one that is meant");

    const AppKind app = app_kind_for_exe(focus->window.program);
    const auto formatted = formatted_for(focus->window, arguments);
    if (formatted) text = *formatted;
    if (const auto allowed = desktop.check_text_for(focus->window, context, text); !allowed)
        return tool_error(allowed.error());

    if (const auto spared = spare_users_selection(desktop, context, focus->window); !spared)
        return tool_error(spared.error());
    if (const auto spared = spare_users_line(desktop, context, focus->window); !spared)
        return tool_error(spared.error());
    desktop.window_of(context).note_use(focus->window.id);

    // A letter may open a cell only where no field has the keyboard yet.
    const bool is_ended = text.ends_with('\n') || text.ends_with('\t');
    const bool may_open_cell = context.desktop.users != 0 && !is_ended && app != AppKind::terminal &&
                               !desktop.keyboard.has_field(focus->window, context.stop);
    const bool by_paste = is_pasted(lower_case(arguments.text("mode")), text, app);
    const auto kept = desktop.control().keep_keyboard(context, *focus);
    if (!kept) return tool_error(kept.error());
    const auto how = enter_text(desktop.keyboard, text, by_paste, addressee_in(*kept, context), context.stop);
    if (!how) return tool_error("typing task failed: " + how.error().sentence);

    if (may_open_cell && desktop.keyboard.types_into_cell(focus->window, context.stop))
        context.desktop.writes_in_cell = focus->window.id;

    const std::size_t count = count_characters(text);
    Json data = {{"result", focus->note
                                ? fmt::format("Typed {} characters via {} ({}).", count, *how, *focus->note)
                                : fmt::format("Typed {} characters via {}.", count, *how)},
                 {"mode", *how}};
    if (formatted)
        data["formatted"] =
            "Markdown was converted to plain text for this app (pass format=\"raw\" to type it verbatim).";
    const bool is_spreadsheet = app == AppKind::office && focus->window.title.contains("Calc");
    if (const auto note = is_spreadsheet ? note_on_decimals(text) : std::nullopt) data["numbers"] = *note;
    if (app != AppKind::terminal && app != AppKind::other) verify(desktop, text, context.stop, data);
    return {.text = fmt::format("typed {} chars via {}", count, *how), .data = std::move(data)};
}

// What the desktop itself takes: its menus, and the switch to another window.
bool is_for_desktop(std::string_view combo) {
    constexpr std::string_view combos[] = {"alt+f1", "alt+f2", "alt+tab"};
    const std::string lower = lower_case(trim(combo));
    return lower.starts_with("super") || lower.starts_with("win") || lower.starts_with("meta") ||
           lower.starts_with("ctrl+alt+") || is_one_of(lower, combos);
}

// "alt+f2", "super", "ctrl+alt+t"
bool may_open_launcher(std::string_view combo) {
    return is_for_desktop(combo) && !lower_case(combo).contains("tab");
}

bool closes_launcher(std::string_view combo) {
    constexpr std::string_view keys[] = {"enter", "return", "escape", "esc"};
    return is_one_of(lower_case(trim(combo)), keys);
}

bool leaves_cell(std::string_view combo) {
    return closes_launcher(combo) || lower_case(trim(combo)) == "tab";
}

bool replaces_selection(std::string_view combo) {
    constexpr std::string_view keys[] = {"enter", "return", "space",  "backspace",   "delete",
                                         "del",   "ctrl+v", "ctrl+x", "shift+insert"};
    const std::string lower = lower_case(trim(combo));
    return is_one_of(lower, keys) || count_characters(lower) == 1;
}

Result<std::string> press_key(const AgentDesktop& desktop, const ToolCallContext& context,
                              const ToolArguments& arguments) {
    const std::string keys = arguments.text("keys");
    if (keys.empty()) return fail("no keys provided");
    const auto focus = TRY(desktop.control().allow_keys(context));
    const auto combos = split_key_combos(keys);
    const bool has_no_window = focus.window.id == 0;
    if (has_no_window && (combos.empty() || !is_for_desktop(combos.front())))
        return fail("no window is in front, so no key was pressed", "- focus_window the one that is meant");
    context.desktop.launcher_may_be_open |= std::ranges::any_of(combos, may_open_launcher);
    TRY(desktop.check_text_for(focus.window, context, text_of_keys(combos, desktop.clipboard)));
    if (!has_no_window && !combos.empty() && replaces_selection(combos.front()))
        TRY(spare_users_selection(desktop, context, focus.window));
    TRY(desktop.check_answer(context, focus.window.id, [&] { return Result<std::string>(keys); }));
    const WindowId cell = context.desktop.writes_in_cell;
    desktop.window_of(context).note_use(focus.window.id);
    if (std::ranges::none_of(combos, leaves_cell)) context.desktop.writes_in_cell = cell;
    if (!combos.empty() && lower_case(trim(combos.back())) == "f2")
        context.desktop.may_open_cell = focus.window.id;
    context.desktop.went_through_desktop |= std::ranges::any_of(combos, is_for_desktop);
    std::optional<AppControl::Focus> meant = TRY(desktop.control().keep_keyboard(context, focus));
    TRY(desktop.keyboard.press_keys(combos, context.stop, [&](const std::string& combo) -> Result<Addressee> {
        if (!meant) meant = TRY(desktop.control().allow_further_keys(context));
        const auto now = *std::exchange(meant, std::nullopt);
        return is_for_desktop(combo) ? Addressee() : addressee_in(now, context);
    }));
    context.desktop.keyed = system_clock().steady_now();
    if (!combos.empty() && closes_launcher(combos.back())) context.desktop.launcher_may_be_open = false;
    if (has_no_window) return fmt::format("Pressed {}; no window was in front, so the desktop got it.", keys);
    return focus.note ? fmt::format("Pressed {} ({}).", keys, *focus.note) : fmt::format("Pressed {}.", keys);
}

} // namespace

std::optional<std::string> formatted_for(const DesktopWindow& window, const ToolArguments& arguments) {
    const std::string text = arguments.text("text");
    if (arguments.text("format") == "raw" || looks_like_code(text)) return std::nullopt;
    return format_text_for_app(text, app_kind_for_exe(window.program), window.title);
}

Result<> AgentDesktop::check_text_for(const DesktopWindow& window, const ToolCallContext& context,
                                      const std::string& text) const {
    // To ask a window takes a while, and few keys write anything.
    const bool may_be_command = !is_blank(text) || app_kind_for_exe(window.program) == AppKind::terminal;
    if (!may_be_command) return {};
    if (!context.desktop.launcher_may_be_open && !is_launcher(window, windows.list()) &&
        !keyboard.types_into_terminal(window, context.stop))
        return {};
    TRY(guard.check_typed_command(context, text));
    return window.id == 0 ? Result<>() : return_to(windows, window.id);
}

void add_input_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("click", desktop.tool(click));
    tools.add("double_click", desktop.tool(double_click));
    tools.add("scroll", desktop.tool(scroll));
    tools.add("type_text", [desktop](const ToolCallContext& context, const ToolArguments& arguments) {
        return type_text(desktop, context, arguments);
    });
    tools.add("press_key", desktop.tool(press_key));
}

} // namespace zizo
