/*
 * Turns calls for clicks, scrolling, typing and key presses into real input, once it is clear that
 * the user allows it and loses nothing by it. A click maps its point from the last picture, asks
 * about a dialog's question, gets leave for the place and only then moves the pointer. Typing and
 * keys get leave for the window that has the keyboard, then refuse where the user's selection or
 * filled cells would be replaced; typing also spares an unsent line and a reopened text. What one
 * call learns, the next one reads from context.desktop and its last_use, so these are written in a
 * fixed order around the input.
 */
#include "agent/tools/desktop/desktop_tools.h"
#include "base/outside_text.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "desktop/decimals.h"
#include "desktop/element_kinds.h"
#include "desktop/nothing_done.h"
#include "desktop/screenshots.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

namespace zizo {

namespace {

// The numbers count in the last picture that the run took, not on the screen as it is now, so the
// same x and y mean another place once a new picture is there.
Result<Point> point_meant(const ToolCallContext& context, const ToolArguments& arguments) {
    return map_normalized_point(arguments.number("x"), arguments.number("y"), context.desktop.picture);
}

// A window without an owner is no dialog, and the answer is no without reading it. Buttons that
// can be toggled don't count, since pressing one leaves the dialog open. If the buttons can't be
// read, the list is empty and the answer is no as well.
bool is_button_of_dialog(const AgentDesktop& desktop, const ToolCallContext& context, WindowId window,
                         Point place) {
    if (desktop.windows.describe(window).owner == 0) return false;
    const auto buttons = desktop.accessibility.descendants(
        window, {.types = {ControlType::button}, .hidden_too = false, .limit = 1s}, context.stop);
    return std::ranges::any_of(
        buttons.value_or(std::vector<AccessibleNode>()),
        [&](const AccessibleNode& button) { return !button.can_toggle && button.box.contains(place); });
}

// Returns where.
Result<Point> click_there(const AgentDesktop& desktop, const ToolCallContext& context,
                          const ToolArguments& arguments, MouseButton button, int times) {
    // Everything slow comes first: the question to the user and the reading of the dialog. Leave
    // for the place is asked after them, directly before the pointer moves, since the windows may
    // have changed in the meantime.
    const Point place = TRY(point_meant(context, arguments));
    const SeenWindow* const pictured = context.desktop.picture.window_at(place);
    // 0 stands for a place where the picture shows no window.
    const WindowId window = pictured ? pictured->id : 0;
    TRY(desktop.check_answer(context, window, [&]() -> Result<AgentDesktop::Answer> {
        const auto pointed_at = desktop.accessibility.elements_in(window, {&place, 1}, 1s, context.stop);
        return AgentDesktop::Answer{pointed_at.front().name, place};
    }));
    // Must be read before the click, which may close the dialog along with its buttons.
    const bool answers_dialog = is_button_of_dialog(desktop, context, window, place);
    // While the dialog was read, which then tells nothing.
    if (context.stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
    const auto way = TRY(desktop.allow_point(context, place));
    // Noted before the input goes out, so the run's state tells of the click even if moving or
    // clicking fails.
    desktop.window_of(context).note_click(place);
    if (answers_dialog) context.desktop.last_use.answered = LastUse::Answered::by_press;
    TRY(desktop.input.move_pointer(place));
    TRY(desktop.input.click(button, times));
    return place;
}

Result<ToolOutcome> click(const AgentDesktop& desktop, const ToolCallContext& context,
                          const ToolArguments& arguments) {
    // Whatever isn't "right", in any case of letters, is a left click, also a missing or unknown
    // word.
    const bool right = equal_ignoring_ascii_case(arguments.text("button"), "right");
    const Point place =
        TRY(click_there(desktop, context, arguments, right ? MouseButton::right : MouseButton::left, 1));
    return tool_ok(fmt::format("Clicked {} at ({}, {}).", right ? "right" : "left", place.x, place.y));
}

Result<ToolOutcome> double_click(const AgentDesktop& desktop, const ToolCallContext& context,
                                 const ToolArguments& arguments) {
    const Point place = TRY(click_there(desktop, context, arguments, MouseButton::left, 2));
    // A double click can open a spreadsheet cell for writing, as F2 does, for which press_key sets
    // the same flag. It is set only once the click has gone out.
    context.desktop.last_use.may_open_cell = true;
    return tool_ok(fmt::format("Double-clicked ({}, {}).", place.x, place.y));
}

Result<ToolOutcome> scroll(const AgentDesktop& desktop, const ToolCallContext& context,
                           const ToolArguments& arguments) {
    const auto amount = arguments.integer("amount");
    // Only an amount that is missing or no integer is refused; 0 goes through. This is settled
    // before the pointer moves.
    if (!amount) return fail("scroll requires an integer amount");
    const Point place = TRY(point_meant(context, arguments));
    const auto way = TRY(desktop.allow_point(context, place));
    TRY(desktop.input.move_pointer(place));
    TRY(desktop.input.turn_wheel(*amount));
    return tool_ok(fmt::format("Scrolled {} at ({}, {}).", *amount, place.x, place.y));
}

// ---- type_text

bool is_pasted(std::string_view mode, std::string_view text, AppKind app) {
    // A mode that is given wins, so "paste" pastes even into a terminal. Without one, a terminal
    // gets keystrokes, and elsewhere long or code-like text is pasted. One line end at the close
    // is left out of the first test, so "hello" and "hello\n" are judged alike, while
    // looks_like_code sees the whole text.
    constexpr std::string_view by_keys[] = {"type", "keys", "keystrokes"};
    if (is_one_of(mode, by_keys)) return false;
    if (mode == "paste") return true;
    if (app == AppKind::terminal) return false;
    const std::string_view line = text.substr(0, text.size() - text.ends_with('\n')); // and then Enter
    return !is_quickly_typed(line) || looks_like_code(text);
}

// A launcher may be no window.
Addressee addressee_in(const AgentDesktop::Focus& focus, const ToolCallContext& context) {
    // The empty Addressee ties the keys to no window. Otherwise they are meant for the window that
    // was checked.
    return context.desktop.launcher_may_be_open ? Addressee() : Addressee(focus.window.id, true);
}

// How to paste rows it asks by a form, which people confirm as it is. Whether filled cells may go, it asks
// without one, and a terminal asks whether its lines may run.
bool confirm_rows(const AgentDesktop& desktop, const DesktopWindow& window, const std::stop_token& stop) {
    // Whatever is in front now is taken for the form, and a single field in it is enough to tell
    // it from the questions without one. Enter is the last condition, so it is pressed only if
    // this is Calc and a field was found.
    const WindowId dialog = desktop.windows.foreground();
    const Accessibility::Question any_field{.types = field_types, .hidden_too = false, .enough = 1};
    if (!is_calc(window) ||
        desktop.accessibility.descendants(dialog, any_field, stop)
            .value_or(std::vector<AccessibleNode>())
            .empty() ||
        !desktop.keyboard.press_key_combo("enter", dialog))
        return false;
    const auto is_back = [&] { return desktop.windows.foreground() == window.id; };
    // Waits for the form to close, in steps of 20 ms and for 3 s at most, which makes 150 rounds.
    // A stop ends the sleep, and with it the loop. The result is read anew afterwards, so running
    // out of time gives false.
    for (auto waited = 0ms; !is_back() && waited < 3s && desktop.clock.sleep(20ms, stop); waited += 20ms) {
    }
    return is_back();
}

// Returns how, in the words of the result.
Result<std::string> enter_text(Keyboard& keyboard, const std::string& text, bool by_paste,
                               const Addressee& addressee, std::stop_token stop,
                               const std::function<bool()>& answers) {
    if (!by_paste) {
        TRY(keyboard.type_unicode_text(text, std::move(stop), addressee));
        return "keystrokes";
    }
    // paste_or_type may fall back to keystrokes by itself, so the words come from what it reports
    // and not from what was asked for. The model reads them as "mode".
    const auto entered = TRY(keyboard.paste_or_type(text, std::move(stop), addressee, answers));
    return entered == Keyboard::Entered::by_paste ? "paste" : "keystrokes (clipboard unavailable)";
}

// The beginning of the text, by which it is found again. Too short: it would be found anywhere.
std::string probe_of(std::string_view text) {
    // Only the first line that isn't blank counts. "\n  ok\nlonger line" gives "ok", which is
    // under 3 bytes, and so an empty probe; the longer line isn't tried.
    for (const std::string_view line : split_lines(text)) {
        if (is_blank(line)) continue;
        const std::string_view probe = first_characters(trim(line), 40);
        return probe.size() < 3 ? std::string() : plain_signs(probe);
    }
    return {};
}

// Some programs put their text into an element's name, others into its value, so both are
// searched. They go through plain_signs like the probe, or changed quotes and dashes would hide a
// match.
bool shows(const AppContent& content, const std::string& probe) {
    return std::ranges::any_of(content.items, [&](const AccessibleElement& item) {
        return plain_signs(item.name + " " + item.value).contains(probe);
    });
}

// Gives the program a quarter of a second to show the text, then reads whichever window is in
// front by then. With no probe, or after a stop, `data` stays as it is: a missing "verified" means
// that nobody looked, which is not the same as false.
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

// It takes each letter and line end, of which the picture shows too little to tell.
bool text_has_keyboard(const AgentDesktop& desktop, const ToolCallContext& context,
                       const DesktopWindow& window) {
    return desktop.keyboard.control_in(window, context.stop).kind == FocusedControl::Kind::lines;
}

// He may have marked a letter only to say which one he means.
Result<> spare_users_selection(const AgentDesktop& desktop, const ToolCallContext& context,
                               const DesktopWindow& window) {
    // The first call remembers the selection and refuses; the same call again finds it unchanged
    // and goes through. With "abc" selected, told_selection goes from "" to "abc", then back to
    // "". When nothing is selected, the exchange forgets the old one too.
    const std::string selected = desktop.elements(context, window).users_selection(desktop.clipboard);
    const std::string told = std::exchange(context.desktop.told_selection, selected);
    if (selected.empty()) return {};
    // Cleared on the way through, so that the same words selected later are told of again.
    if (selected == told) return context.desktop.told_selection.clear(), Result<>();
    return nothing_done(
        fmt::format("the user has selected {} characters here (\"{}\"), which this would replace",
                    count_characters(selected), truncate_ellipsis(on_one_line(selected), 120)),
        "Press Right first to write behind them; the same call again replaces them.");
}

// Refuses once for each line. Unlike told_selection, told_line is kept after the second call, so
// the same unsent words don't stop later calls. An empty prompt returns before the exchange and
// leaves it untouched.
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

// Some programs open their last text by themselves, where another one was to be written.
Result<> spare_reopened_text(const AgentDesktop& desktop, const ToolCallContext& context,
                             const DesktopWindow& window) {
    // The exchange takes the mark away at once, whatever comes of this call. That is what lets the
    // same call through the second time, when unseen_program is 0 and no longer equals the
    // window's id.
    const bool is_unseen = std::exchange(context.desktop.last_use.unseen_program, 0) == window.id;
    if (!is_unseen || !text_has_keyboard(desktop, context, window)) return {};
    const auto field = desktop.keyboard.text_in(window, context.stop);
    // A text that can't be read counts as empty, and so does one of blank lines only, so neither
    // holds up the typing.
    const auto lines = field ? field->lines(context.stop) : std::vector<FieldText::Line>();
    const auto first = std::ranges::find_if_not(lines, is_blank, &FieldText::Line::text);
    if (first == lines.end()) return {};
    return nothing_done(fmt::format("there is a text already, which begins with \"{}\"",
                                    truncate_ellipsis(on_one_line(first->text), 120)),
                        "Begin a new one, such as by ctrl+n; the same call again writes into this one.");
}

// Tabs and line ends count only between values: "5\t7" and "5\n7" are rows, while "5\t" is one
// value with the key that ends it.
bool is_row(std::string_view text) { return trim(text).find_first_of("\t\n") != std::string_view::npos; }

// What rows would replace in a spreadsheet. Empty: nothing.
Result<std::string> cells_covered_by(const std::string& text, bool are_rows, const DesktopWindow& window,
                                     Elements& elements) {
    // Outside Calc, or for a single value, this is an empty string and the sheet isn't read. A
    // failure is a third outcome, which the callers don't take for "nothing".
    return are_rows && is_calc(window) ? elements.covered_by(text) : Result<std::string>();
}

std::unexpected<Failure> would_replace(const std::string& cells) {
    return fail(fmt::format("nothing was typed, as this would replace {}", cells),
                "- choose a cell from which on all that this covers is empty, or replace one cell after the "
                "other with set_value");
}

// Gets leave for the keyboard, settles the text for the window that has it, runs the checks that
// spare the user's work, and only then types. Each check ends the call before a key has gone out.
// The marks in last_use are partly set before typing and partly after it, as a failed call may be
// repeated.
Result<ToolOutcome> type_text(const AgentDesktop& desktop, const ToolCallContext& context,
                              const ToolArguments& arguments) {
    std::string text = arguments.text("text");
    if (text.empty()) return fail("no text provided");
    std::optional<std::string> formatted;
    AgentDesktop::Focus focus = TRY(desktop.allow_keys(context));
    // He may have answered in our window, and only what has the keyboard tells what he has begun there.
    if (focus.window.id != 0)
        focus = TRY(desktop.keep_keyboard(context, std::move(focus), [&](const DesktopWindow& window) {
            // How the text is formatted depends on the window, so it is worked out anew from the
            // argument for the one that gets it. Blank text is named "enter", as that is the key
            // it amounts to.
            formatted = formatted_for(window, arguments);
            text = formatted.value_or(arguments.text("text"));
            return AgentDesktop::Keys{is_blank(text) ? "enter" : text, text};
        }));
    const DesktopWindow& window = focus.window;
    if (window.id == 0)
        return fail("no window is in front, so nothing was typed", "- focus_window the one that is meant");
    TRY(spare_users_selection(desktop, context, window));
    TRY(spare_users_line(desktop, context, window));
    TRY(spare_reopened_text(desktop, context, window));
    // Copied before note_use, since further down it matters whether the previous call had ended by
    // going on to the next cell.
    const LastUse before = context.desktop.last_use;
    desktop.window_of(context).note_use(window.id);

    const AppKind app = app_kind_for_exe(window.program);
    // A letter may open a cell only where no field has the keyboard yet.
    const bool is_ended = text.ends_with('\n') || text.ends_with('\t');
    // Asked before typing, since afterwards an opened cell has a field with the keyboard itself.
    // "5" may leave a cell open, but "5\n" and "5\t" close it again.
    const bool may_open_cell = context.desktop.users != 0 && !is_ended && app != AppKind::terminal &&
                               !desktop.keyboard.has_field(window, context.stop);
    const bool by_paste = is_pasted(lower_case(arguments.text("mode")), text, app);
    Elements elements = desktop.elements(context, window);
    TRY(elements.select_old_file_name(trim(text)));
    const bool goes_on = before.went_on_to_next && before.window == window.id; // with the row, value by value
    context.desktop.last_use.went_on_to_next = goes_on; // also when the same call comes again
    // A row may also come value by value: after "5\t", a plain "7" in the same window goes on with
    // it. By itself "7" is no row, so goes_on makes the cells be looked at here too.
    const auto covered = cells_covered_by(text, goes_on || is_row(text), window, elements);
    const bool replaces_nothing = covered && covered->empty();
    const bool is_asked_about = by_paste && trim(text).contains('\n'); // by Calc, how to paste it
    // Filled cells stop the call unless Calc asks about them itself, as it does for pasted lines.
    // Over filled cells, typing "1\t2" is refused here, while pasting "1\n2" goes on to Calc's
    // form. If the cells couldn't be read, the call also goes on, but with replaces_nothing false.
    if (covered && !replaces_nothing && !is_asked_about) return would_replace(*covered);
    // For a text too short to be found again, such as "ok", this takes the place of verify. It is
    // asked before typing, which may move the keyboard elsewhere.
    const bool is_surely_written = probe_of(text).empty() && text_has_keyboard(desktop, context, window);
    // The form is confirmed for the user only when the cells are known to be empty. Otherwise the
    // callback returns false, and the question stays open.
    const auto how =
        enter_text(desktop.keyboard, text, by_paste, addressee_in(focus, context), context.stop,
                   [&] { return replaces_nothing && confirm_rows(desktop, window, context.stop); });
    // Reached only for rows in Calc, as `covered` is an empty string everywhere else. The hint
    // tells the model what is at stake in the question that may still be open there.
    if (!how && !replaces_nothing)
        return fail("typing task failed: " + how.error().sentence,
                    fmt::format("The rows would replace {}. Unless that may go, cancel there and choose a "
                                "cell from which on all that they cover is empty.",
                                covered.value_or("cells that can't be read now")));
    if (!how) return fail("typing task failed: " + how.error().sentence);
    // Set only after the text went in. Until then last_use holds goes_on, so a call that was
    // refused or failed can be repeated and is still taken for the next value of its row.
    context.desktop.last_use.went_on_to_next = is_ended;
    if (may_open_cell && desktop.keyboard.types_into_cell(window, context.stop))
        context.desktop.writes_in_cell = window.id;
    // In a dialog the closing line end works as Enter and so answers it.
    if (window.owner != 0 && text.ends_with('\n'))
        context.desktop.last_use.answered = LastUse::Answered::by_text;

    const std::size_t count = count_characters(text);
    const std::string note_on_focus = focus.note ? fmt::format(" ({})", *focus.note) : "";
    Json data = {{"result", fmt::format("Typed {} characters via {}{}.", count, *how, note_on_focus)},
                 {"mode", *how}};
    if (formatted)
        data["formatted"] =
            "Markdown was converted to plain text for this app (pass format=\"raw\" to type it verbatim).";
    if (const auto note = is_calc(window) ? note_on_decimals(text) : std::nullopt) data["numbers"] = *note;
    if (app != AppKind::terminal && app != AppKind::other) verify(desktop, text, context.stop, data);
    // `changed` is true or unset, never false: not being able to tell is no sign that nothing was
    // written.
    return ToolOutcome{.text = fmt::format("typed {} chars via {}", count, *how),
                       .data = std::move(data),
                       .changed = is_surely_written ? std::optional(true) : std::nullopt};
}

// ---- press_key, with combinations in small letters

// What the desktop itself takes: its menus, and the switch to another window.
bool is_for_desktop(const std::string& combo) {
    // Expects small letters. "super+d" and "ctrl+alt+t" are found by how they begin, "alt+tab"
    // only as a whole, so "alt+f4" belongs to the window and not to the desktop.
    constexpr std::string_view combos[] = {"alt+f1", "alt+f2", "alt+tab"};
    return combo.starts_with("super") || combo.starts_with("win") || combo.starts_with("meta") ||
           combo.starts_with("ctrl+alt+") || is_one_of(combo, combos);
}

// "alt+f2", "super", "ctrl+alt+t"
bool may_open_launcher(const std::string& combo) { return is_for_desktop(combo) && !combo.contains("tab"); }

bool is_enter(const std::string& combo) { return combo == "enter" || combo == "return"; }

bool closes_launcher(const std::string& combo) {
    return is_enter(combo) || combo == "escape" || combo == "esc";
}

// Tab moves on from a cell but doesn't close a launcher, which is why the two are told apart.
bool leaves_cell(const std::string& combo) { return closes_launcher(combo) || combo == "tab"; }

bool edits_text(const std::string& combo) {
    constexpr std::string_view keys[] = {"enter", "return", "backspace", "delete", "del"};
    // Besides the listed keys, one whose character is no control character counts, such as "a". A
    // name that isn't known falls back to an empty Key.
    return is_one_of(combo, keys) || !is_control(character_of(key_named(combo).value_or(Key())));
}

// Which nothing but the caret shows in a text. Of a whole page it tells where the text ends.
bool moves_caret(const std::string& combo) {
    // The pattern covers the whole combination: "left", "arrowup" and "ctrl+shift+end" match,
    // "alt+left" doesn't. It is built once and kept for later calls.
    static const RegularExpression keys(
        R"(^((ctrl|control|shift)\+)*((arrow)?(up|down|left|right)|home|end)$)");
    return keys.found_in(combo);
}

// These take away or overwrite what is selected. Copying with "ctrl+c" isn't among them and needs
// no warning.
bool replaces_selection(const std::string& combo) {
    constexpr std::string_view keys[] = {"ctrl+v", "ctrl+x", "shift+insert"};
    return is_one_of(combo, keys) || edits_text(combo);
}

// Checks everything for the first combination, then sends them one by one through a callback that
// checks again before each further one, because any key may have brought up another window.
Result<ToolOutcome> press_key(const AgentDesktop& desktop, const ToolCallContext& context,
                              const ToolArguments& arguments) {
    const std::string keys = arguments.text("keys");
    // The first list keeps the capitals, which matter for the text that is written; the second is
    // for comparing names.
    const auto combos = split_key_combos(keys), lower_combos = split_key_combos(lower_case(keys));
    if (combos.empty()) return fail("no keys provided");
    const std::string &first = lower_combos.front(), &last = lower_combos.back();
    AgentDesktop::Focus now = TRY(desktop.allow_keys(context));
    // Without a window, only keys that the desktop takes make sense, such as "super". Just the
    // first one is tested, as it may bring up a window for those that follow.
    if (now.window.id == 0 && !is_for_desktop(first))
        return fail("no window is in front, so no key was pressed", "- focus_window the one that is meant");
    DesktopState& run = context.desktop;
    // Set before any check, and for the whole sequence, because check_text_for reads it: letters
    // after "super" would be a command for the launcher. An earlier call's true is kept.
    run.launcher_may_be_open |= std::ranges::any_of(lower_combos, may_open_launcher);
    std::optional<WindowId> checked;
    const auto keep_keyboard_for = [&](const std::string& combo) {
        return desktop.keep_keyboard(context, now, [&](const DesktopWindow& window) {
            // The text of the whole sequence is checked once for each window in a row. As long as
            // the same one has the keyboard, later combinations bring no text; when it changes,
            // the new window gets the full check. So the keys l, s and enter are judged together
            // and not letter by letter.
            const bool is_known = std::exchange(checked, window.id) == window.id;
            return AgentDesktop::Keys{
                combo, is_known ? std::nullopt : std::optional(text_of_keys(combos, desktop.clipboard))};
        });
    };
    now = TRY(keep_keyboard_for(first));
    const WindowId window = now.window.id;
    const std::string note = now.note ? fmt::format(" ({})", *now.note) : "";
    // Only the first combination is looked at, so "right" before the others gets through, as the
    // refusal advises.
    if (window != 0 && replaces_selection(first)) TRY(spare_users_selection(desktop, context, now.window));
    desktop.window_of(context).note_use(window, std::ranges::any_of(lower_combos, leaves_cell));
    // The last combination tells in what state the cell is left: "f2" at the end opens it, while
    // "f2" followed by "enter" goes on to the next one. For went_through_desktop, any combination
    // will do. All three are set before a key is pressed.
    run.last_use.may_open_cell = last == "f2";
    run.last_use.went_on_to_next = is_enter(last) || last == "tab";
    run.last_use.went_through_desktop = std::ranges::any_of(lower_combos, is_for_desktop);
    using enum LastUse::Answered;
    // Asked before Enter goes out, since the dialog and its suggestions may be gone afterwards.
    if (now.window.owner != 0 && is_enter(last))
        run.last_use.answered = desktop.windows.has_suggestions(window) ? by_text : by_press;
    const auto is_for_text = [](const std::string& combo) { return edits_text(combo) || moves_caret(combo); };
    // One combination outside this group, such as "ctrl+s", makes the outcome unsure. The keyboard
    // is asked before the keys, which may move it.
    const bool is_surely_done =
        std::ranges::all_of(lower_combos, is_for_text) && text_has_keyboard(desktop, context, now.window);
    bool is_first = true;
    TRY(desktop.keyboard.press_keys(combos, context.stop, [&](const std::string& combo) -> Result<Addressee> {
        // The first combination was checked above. For the others, `now` is replaced, so that the
        // cells and the addressee below belong to the window that is in front at that moment.
        if (!std::exchange(is_first, false)) { // the last one may have brought another window to the front
            desktop.window_of(context).look_around();
            now = TRY(desktop.allow_keys(context));
            now = TRY(keep_keyboard_for(combo));
        }
        Elements elements = desktop.elements(context, now.window);
        // Looks at this combination alone: "ctrl+v" with "1\t2" on the clipboard is a row, and is
        // refused in Calc if it covers filled cells.
        const std::string pasted = text_of_keys({combo}, desktop.clipboard);
        const auto covered = cells_covered_by(pasted, is_row(pasted), now.window, elements);
        if (covered && !covered->empty()) return would_replace(*covered);
        // Keys for the desktop get no addressee, since no window is meant to have them.
        return is_for_desktop(lower_case(combo)) ? Addressee() : addressee_in(now, context);
    }));
    run.last_use.keyed = system_clock().steady_now();
    // Only the last combination counts, and only after all have gone out: "super" then "enter"
    // leaves no launcher open, but "escape" then "super" does.
    if (closes_launcher(last)) run.launcher_may_be_open = false;
    if (window == 0)
        return tool_ok(fmt::format("Pressed {}; no window was in front, so the desktop got it.", keys));
    ToolOutcome outcome = tool_ok(fmt::format("Pressed {}{}.", keys, note));
    if (is_surely_done) outcome.changed = true;
    return outcome;
}

} // namespace

std::optional<std::string> formatted_for(const DesktopWindow& window, const ToolArguments& arguments) {
    const std::string text = arguments.text("text");
    // None for raw or code-like text, where a changed sign could break it. The callers then fall
    // back to the argument itself.
    if (arguments.text("format") == "raw" || looks_like_code(text)) return std::nullopt;
    return format_text_for_app(text, app_kind_for_exe(window.program), window.title);
}

Result<> AgentDesktop::check_text_for(const DesktopWindow& window, const ToolCallContext& context,
                                      const std::string& text) const {
    // To ask a window takes a while, and few keys write anything.
    const bool may_be_command = !is_blank(text) || app_kind_for_exe(window.program) == AppKind::terminal;
    // Blank text still matters in a terminal, where a line end runs what already stands at the
    // prompt.
    if (!may_be_command) return {};
    // The cheap flag comes first and the question to the window last. That question is about what
    // has the keyboard, not about the program, so a terminal inside another program is found too.
    if (!context.desktop.launcher_may_be_open && !is_launcher(window, windows.list()) &&
        !keyboard.types_into_terminal(window, context.stop))
        return {};
    TRY(guard.check_typed_command(context, text));
    return {};
}

// `tool` turns what these functions fail with into a tool error for the model, so they may end
// early at any step.
void add_input_tools(ToolSet& tools, const AgentDesktop& desktop) {
    tools.add("click", desktop.tool(click));
    tools.add("double_click", desktop.tool(double_click));
    tools.add("scroll", desktop.tool(scroll));
    tools.add("type_text", desktop.tool(type_text));
    tools.add("press_key", desktop.tool(press_key));
}

} // namespace zizo
