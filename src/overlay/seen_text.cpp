/*
 * Compares pictures of a window to learn whether entered text has shown up in it. The constructor
 * has to run before the text is entered, since it takes the picture that comes_to_appear holds
 * against later ones. Without that first picture each check succeeds at once.
 */
#include "overlay/seen_text.h"

#include "base/clock.h"
#include "base/text.h"
#include "desktop/keyboard.h"
#include "desktop/picture.h"

namespace zizo {

namespace {

constexpr Milliseconds time_to_show_focus = 120ms, between_looks = 50ms, slowest_page = 2s;
constexpr std::size_t shortest_visible = 3; // less could be the caret that blinks

} // namespace

SeenText::SeenText(Screen& screen, DesktopWindows& windows, WindowId window, const TextKeys& keys,
                   std::string_view text, const std::stop_token& stop)
    : screen_(screen), windows_(windows), window_(window), before_(fail("not to be seen")) {
    // A terminal shows no password.
    using Meaning = TextKeys::Meaning;
    if (keys.meaning == Meaning::shell_commands || keys.meaning == Meaning::editor_commands) return;
    if (count_characters(trim(text)) < shortest_visible) return;
    system_clock().sleep(time_to_show_focus, stop);
    before_ = screen.picture_of(window_);
}

Result<> SeenText::comes_to_appear(const std::stop_token& stop) const {
    if (!before_) return {};
    // Only the pauses count towards the 2 s, so there are up to 40 looks; taking the pictures
    // comes on top.
    for (auto waited = 0ms; waited < slowest_page; waited += between_looks) {
        const auto now = screen_.picture_of(window_);
        // A failed picture counts as a change. Either is acted on only after the pause, which
        // gives a dialog time to come to the front.
        const bool has_changed = !now || shows_something_else(before_->pixels, now->pixels);
        // A window looks different, too, as soon as a dialog has taken the keyboard from it.
        if (!system_clock().sleep(between_looks, stop)) return {};
        if (is_asked_about()) return fail("Your app asks how to paste the text - answer it there.");
        if (has_changed) return {};
    }
    return Keyboard::not_taken();
}

bool SeenText::is_asked_about() const {
    const WindowId front = windows_.foreground();
    return front != 0 && front != window_ &&
           windows_.describe(front).process == windows_.describe(window_).process;
}

} // namespace zizo
