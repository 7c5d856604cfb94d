/*
 * Delivers a text to the window that the user was in and watches whether it appears there.
 * copilot_insert finds the target and lets one run in at a time; insert brings the target to the
 * front, fits the text to the program and decides between typing and pasting; type sends single
 * characters and may hand the rest over as a paste. Cancelling, or the user's own input during
 * typing, ends in an Inserted that is not completed, while a program that does not take the text
 * is a failure.
 */
#include "overlay/pilot_insertion.h"

#include "base/comes_to_be.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "overlay/seen_text.h"
#include "platform/field_text.h"
#include "platform/session.h"

#include <algorithm>
#include <optional>
#include <random>

namespace zizo {

namespace {

constexpr Milliseconds slowest_manager = 1s, slowest_browser = 2s, time_to_tell = 300ms, between_looks = 10ms;

// Whether it would arrive as it is, and go nowhere else. Where nobody can tell whether a page indents by
// itself, the text does.
bool can_be_typed(std::string_view text, const TextKeys& keys, bool tells_indents) {
    if (keys.completes || keys.meaning == TextKeys::Meaning::unknown) return false;
    // Keys that mean commands pass here, so that type can refuse them with its reason instead of a
    // silent paste.
    if (keys.meaning != TextKeys::Meaning::text || !text.contains('\n')) return true;
    const auto is_indented = [](std::string_view line) {
        return line.starts_with(' ') || line.starts_with('\t');
    };
    // Several lines need keys for a line break, and an indent must not come twice: "if x:\n  y" is
    // typed into a document, or where the caret's line can be followed.
    return !keys.line_break.empty() &&
           (keys.is_document || tells_indents || std::ranges::none_of(split(text, "\n"), is_indented));
}

} // namespace

// Where one writes, as the program tells it.
class PilotInsertion::Caret {
public:
    Caret(std::unique_ptr<FieldText> field, std::stop_token stop)
        : field_(std::move(field)), stop_(std::move(stop)) {
        line_ = find().first;
    }
    bool is_told() const { return line_ >= 0; }

    // In the next line, as soon as that is told. The indent is selected then.
    bool comes_behind_indent() {
        if (!is_told()) return false;
        ++line_;
        for (auto waited = 0ms; waited < time_to_tell; waited += between_looks) {
            const auto& [number, line] = find();
            // In front of the caret there must be blanks alone; npos, for a line of nothing else,
            // is larger than any place in it. With four blanks and the caret at 4 those four are
            // selected, for the caller to paste over.
            if (number >= line_)
                return *line.caret > 0 && line.text.find_first_not_of(" \t") >= *line.caret &&
                       field_->select(line, 0, *line.caret, stop_);
            system_clock().sleep(between_looks, stop_);
        }
        return false;
    }

private:
    // With no field, or the caret in none of its lines, the number is -1, which never reaches the
    // line waited for.
    std::pair<std::ptrdiff_t, FieldText::Line> find() {
        const auto lines = field_ ? field_->lines(stop_) : std::vector<FieldText::Line>();
        const auto found =
            std::ranges::find_if(lines, [](const auto& line) { return line.caret.has_value(); });
        if (found == lines.end()) return {-1, {}};
        return {found - lines.begin(), *found};
    }

    std::unique_ptr<FieldText> field_;
    std::stop_token stop_;
    std::ptrdiff_t line_ = -1; // its number
};

Result<PilotInsertion::Inserted>
PilotInsertion::copilot_insert(const std::string& text, const std::string& mode, std::stop_token stop) {
    if (is_blank(text)) return fail("Nothing to insert.");
    TRY(reach_other_windows());
    application_.remember_foreground_window();
    const WindowId target = application_.remembered();
    if (target == 0) return fail("Click into the app you want to insert into first, then try again.");
    if (busy_.exchange(true)) return fail("Already inserting - stop it first.");
    // Cleared only once this call has its turn: a refused one must not undo the cancelling of the
    // one that runs.
    cancelled_ = false;
    // Kept rather than passed on by TRY, so that busy_ is given back after a failure too.
    const auto inserted = insert(target, text, mode == "type", stop);
    busy_ = false;
    return inserted;
}

Result<PilotInsertion::Inserted> PilotInsertion::insert(WindowId target, const std::string& text,
                                                        bool by_keys, const std::stop_token& stop) {
    // What he writes next comes behind the answer. One that is typed stops at his keys.
    auto users_keys = by_keys ? nullptr : keyboard_.hold_users_keys();
    TRY(application_.restore_and_focus_window(target, stop));
    const DesktopWindow window = windows_.describe(target);
    const AppKind kind = app_kind_for_exe(window.program);
    std::string fitting = format_text_for_app(text, kind, window.title).value_or(text);
    TextKeys keys;
    std::optional<Caret> caret;
    // Each call asks anew and replaces keys and caret, so that type gets what the last decision
    // rested on.
    const auto can_type = [&] {
        keys = keyboard_.text_keys_of(window, stop);
        caret.emplace(by_keys && !keys.is_document ? keyboard_.text_in(window, stop) : nullptr, stop);
        return by_keys && can_be_typed(fitting, keys, caret->is_told());
    };
    // A browser that has just come to the front tells where one writes a moment later.
    const bool may_be_late = by_keys && kind == AppKind::browser && fitting.contains('\n');
    // In other cases the time is up at once and the first answer stands.
    const auto latest = system_clock().steady_now() + (may_be_late ? slowest_browser : 0ms);
    bool is_typed = can_type();
    while (!is_typed && system_clock().steady_now() < latest && system_clock().sleep(between_looks, stop))
        is_typed = can_type();
    // The line end behind a command would run it, which is for the user to do.
    if (keys.may_run_lines()) fitting = std::string(trim_end(fitting));
    // Has to be made before the text goes in; it is asked afterwards whether the text has come to
    // appear.
    const SeenText seen(screen_, windows_, target, keys, fitting, stop);
    // The last look at cancelled_ for a text that is pasted: from here on it is stop that ends it.
    if (cancelled_) return Inserted{false};
    if (is_typed) {
        if (!TRY(type(target, fitting, keys, *caret, stop)).completed) return Inserted{false};
    } else {
        // Also where typing was asked for but can_be_typed said no.
        TRY(keyboard_.paste_or_type(fitting, stop, {target, true}));
    }
    // What the user wrote meanwhile need not wait for the look at the screen.
    users_keys.reset();
    TRY(seen.comes_to_appear(stop));
    return Inserted{true};
}

Result<PilotInsertion::Inserted> PilotInsertion::type(WindowId target, std::string_view text,
                                                      const TextKeys& keys, Caret& caret,
                                                      const std::stop_token& stop) {
    if (keys.meaning == TextKeys::Meaning::editor_commands)
        return fail("This editor takes keys for commands - copy the text and paste it there yourself.");
    if (keys.meaning == TextKeys::Meaning::shell_commands && text.contains('\n'))
        return fail("A terminal would run each line as it is typed - use Paste instead.");

    // What he presses there may lead elsewhere, or write between our letters.
    const auto history = activity_.keep_history();
    // A touch of the target later than this ends the typing, as do cancelling and another window
    // in front.
    const auto began = system_clock().steady_now();
    const auto is_wanted = [&] {
        return !cancelled_ && !stop.stop_requested() && windows_.foreground() == target &&
               activity_.history().of(target).touched <= began;
    };
    std::minstd_rand chance(std::random_device{}());
    const auto some = [&](int least, int most) {
        return Milliseconds(std::uniform_int_distribution(least, most)(chance));
    };
    const auto aside = keyboard_.put_input_method_aside();
    const std::u32string characters = to_characters(text);
    for (std::size_t at = 0; at < characters.size(); ++at) {
        const char32_t character = characters[at];
        if (!is_wanted()) return Inserted{false};
        // A refused character is not sent again. For up to a second it is watched whether the user
        // has gone elsewhere, which counts as stopped; if not, it is a failure.
        const auto typed = type_character(target, character, keys, stop);
        // A window manager tells a little late that the user has gone elsewhere.
        for (auto waited = 0ms; !typed && waited < slowest_manager; waited += 20ms)
            if (!is_wanted() || !system_clock().sleep(20ms, stop)) return Inserted{false};
        if (!typed) return fail("Your app has stopped taking the text - see how far it came.");
        system_clock().sleep(3ms + (character == U' ' ? some(25, 70) : some(12, 45)), stop);
        const std::u32string_view rest = std::u32string_view(characters).substr(at + 1);
        // Behind a final line break nothing would replace the selected indent, so none is looked
        // for.
        if (character == U'\n' && !rest.empty() && caret.comes_behind_indent()) {
            // The rest replaces the selected indent: for "a\n  b" the page's own two blanks go and
            // "  b" brings its two, where typing on would give four.
            TRY(keyboard_.paste_text(from_characters(rest), stop, {}, {target, true}));
            break;
        }
    }
    return Inserted{true};
}

Result<> PilotInsertion::type_character(WindowId target, char32_t character, const TextKeys& keys,
                                        const std::stop_token& stop) {
    if (character == U'\n') return keyboard_.press_keys(split_key_combos(keys.line_break), stop, target);
    // Elsewhere Tab goes to the next control.
    const bool needs_blanks = character == U'\t' && !keys.is_editor;
    // The four blanks go out in one call, so that the pause in type comes once for the tab.
    const std::string text = needs_blanks ? "    " : from_characters({&character, 1});
    return keyboard_.type_unicode_text(text, stop, target, Pace::of_program);
}

} // namespace zizo
