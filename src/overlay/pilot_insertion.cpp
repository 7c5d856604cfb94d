#include "overlay/pilot_insertion.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/app_text.h"
#include "platform/session.h"

#include <random>

namespace zizo {

Result<PilotInsertion::Inserted>
PilotInsertion::copilot_insert(const std::string& text, const std::string& mode, std::stop_token stop) {
    if (is_blank(text)) return fail("Nothing to insert.");
    TRY(reach_other_windows());
    application_.remember_foreground_window();
    const WindowId target = application_.remembered();
    if (target == 0) return fail("Click into the app you want to insert into first, then try again.");
    if (busy_.exchange(true)) return fail("Already inserting - stop it first.");
    cancelled_ = false;
    const auto inserted = insert(target, text, mode == "type", stop);
    busy_ = false;
    return inserted;
}

Result<PilotInsertion::Inserted> PilotInsertion::insert(WindowId target, const std::string& text,
                                                        bool by_keys, const std::stop_token& stop) {
    if (!application_.restore_and_focus_window(target, stop))
        return fail("Couldn't switch back to your app - click into it and try again.");
    const DesktopWindow window = windows_.describe(target);
    const AppKind kind = app_kind_for_exe(window.program);
    const std::string fitting = format_text_for_app(text, kind, window.title).value_or(text);
    if (by_keys) return type(target, fitting, kind == AppKind::terminal, stop);
    TRY(keyboard_.paste_text(fitting, stop));
    return Inserted{true};
}

Result<PilotInsertion::Inserted> PilotInsertion::type(WindowId target, std::string_view text,
                                                      bool in_terminal, const std::stop_token& stop) {
    const auto is_wanted = [&] {
        return !cancelled_ && !stop.stop_requested() && windows_.foreground() == target;
    };
    std::minstd_rand chance(std::random_device{}());
    const auto some = [&](int least, int most) {
        return Milliseconds(std::uniform_int_distribution(least, most)(chance));
    };
    for (const char32_t character : to_characters(text)) {
        if (!is_wanted()) return Inserted{false};
        const Result<> typed = character == U'\n'
                                   ? begin_line(in_terminal, stop)
                                   : keyboard_.type_unicode_text(from_characters({&character, 1}), stop);
        if (!typed && !is_wanted()) return Inserted{false};
        if (!typed) return std::unexpected(typed.error());
        system_clock().sleep(3ms + (character == U' ' ? some(25, 70) : some(12, 45)), stop);
    }
    return Inserted{true};
}

// An editor would take Enter for the choice of a completion, and indent the new line before we do. A terminal
// does neither, and would hand the other two keys to its program.
Result<> PilotInsertion::begin_line(bool in_terminal, const std::stop_token& stop) {
    if (in_terminal) return keyboard_.press_key_combo("enter");
    TRY(keyboard_.press_key_combo("esc"));
    TRY(keyboard_.press_key_combo("enter"));
    system_clock().sleep(25ms, stop);
    return keyboard_.press_key_combo("shift+home");
}

} // namespace zizo
