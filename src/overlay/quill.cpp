/*
 * Takes text out of the user's program, shows it in a window of its own and later puts the changed
 * text back. A shortcut starts a capture on a worker, which leaves its result for the page and
 * remembers the origin; quill_apply finds the destination, hides the window and gives the text
 * back there, or brings the window back if that fails. busy_ admits one capture or one apply at a
 * time, and lock_ guards the pending capture and the origin, which different threads may reach.
 */
#include "overlay/quill.h"

#include "base/comes_to_be.h"
#include "base/text.h"
#include "overlay/seen_text.h"
#include "platform/session.h"
#include "settings/shortcuts.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view quill = "quill";
constexpr Milliseconds longest_hold = 700ms, time_to_come_up = 1s, between_looks = 10ms;

// Of a window that keeps a margin to the monitor's edges; one that is too large begins at the margin.
std::int32_t kept_inside(std::int64_t wanted, std::int64_t begin, std::int64_t end, std::int32_t length) {
    constexpr std::int64_t margin = 8;
    // On a monitor from 0 to 1920 a window 460 wide that wants 1800 gets 1452. One 2000 wide would
    // have to begin at -88, so it gets 8.
    return std::int32_t(std::max(begin + margin, std::min(wanted, end - length - margin)));
}

} // namespace

Quill::Quill(Desktop desktop, ApplicationWindow& application, Events& events, Workers& workers)
    : desktop_(desktop), application_(application), events_(events), workers_(workers),
      selection_(desktop.windows, desktop.input, desktop.keyboard, desktop.clipboard, desktop.activity) {}

void Quill::quill_shortcut_pressed(std::shared_ptr<void> writing) {
    // Taking the text out of Quill itself would forget where it belongs.
    const WindowId front = desktop_.windows.foreground();
    if (front != 0 && front == desktop_.own_windows.state(quill).value_or(OwnWindow()).id) return;
    if (busy_.exchange(true)) return;
    application_.remember_foreground_window();
    // The window is described now, since another may be in front when the worker begins. The job
    // holds writing for as long as it lives.
    const bool started =
        workers_.run([this, writing = std::move(writing), window = desktop_.windows.describe(front)](
                         std::stop_token stop) { quill_capture_run(window, stop); });
    // Otherwise quill_capture_run gives busy_ back, but here it will not run.
    if (!started) busy_ = false;
}

void Quill::quill_capture_run(const DesktopWindow& window, const std::stop_token& stop) {
    QuillCapture capture;
    capture.app = window.title;
    const std::string_view combo = shortcut_combo("quill");
    // The last part of the combination, "K" in "Ctrl+K", may still be down and would mix with keys
    // sent to the program. After 700 ms it goes on regardless.
    if (const auto key = key_named(split(combo, "+").back()))
        desktop_.input.wait_until_let_go(*key, longest_hold, stop);
    const auto users_keys = desktop_.input.hold_users_keys(); // for Quill, which he has called
    if (auto taken = take_from(window, users_keys.get(), stop)) {
        // The page gets plain line feeds, while the origin keeps the text with its own line ends,
        // which give_back looks at.
        capture.text = with_line_feeds(taken->text);
        if (taken->whole_field) capture.scope = "all";
        set_origin(Origin{window.id, std::move(*taken)});
    } else {
        capture.error = taken.error().sentence;
    }
    {
        const std::lock_guard held(lock_);
        // Stored before the event goes out: a page that is not listening yet can still fetch it
        // through quill_pending.
        pending_ = capture;
    }
    show_at_cursor();
    // Comes before the event, so that an apply in answer to it is not refused as busy.
    busy_ = false;
    events_.emit_to(quill, "quill-capture", capture);
    wait_until_up();
}

Result<TakenText> Quill::take_from(const DesktopWindow& window, UsersKeys* users_keys,
                                   const std::stop_token& stop) {
    TRY(reach_other_windows());
    const auto aside = desktop_.input.put_input_method_aside();
    // Terminals get no key at all: some turn even Ctrl+Shift+C into an interrupt.
    TakenText taken = is_own_terminal(window.id) ? TakenText{desktop_.clipboard.selected_in(window.id)}
                                                 : TRY(selection_.take(window, stop, users_keys));
    // Fails before an origin is set, so that a blank text does not become something to replace.
    if (is_blank(taken.text))
        return fail(
            fmt::format("No text found. Click into the text you are writing, or select some, then press {}.",
                        shortcut_display(shortcut_combo("quill"))));
    return taken;
}

bool Quill::is_own_terminal(WindowId window) {
    // The main window counts only while in_own_terminal_ is set as well.
    return in_own_terminal_ && window == desktop_.own_windows.state("main").value_or(OwnWindow()).id;
}

void Quill::show_at_cursor() {
    const auto window = desktop_.own_windows.state(quill);
    if (!window) return;
    const Point cursor = desktop_.screen.pointer();
    if (const auto monitor = monitor_at(desktop_.screen.monitors(), cursor)) {
        const Rect bounds = monitor->bounds;
        // A window without a frame is reckoned with a fixed size; otherwise its size at the scale
        // under the pointer counts, which may differ from the present one.
        const Size size =
            window->frame.empty() ? Size{460, 520} : window->size_at(desktop_.own_windows.scale_at(cursor));
        desktop_.own_windows.move(quill,
                                  {kept_inside(cursor.x + 18, bounds.x, bounds.right(), size.width),
                                   kept_inside(cursor.y + 26, bounds.y, bounds.bottom(), size.height)});
    }
    desktop_.own_windows.bring_up(quill);
}

// The keys that he has pressed meanwhile go to whatever has the keyboard.
void Quill::wait_until_up() {
    desktop_.own_windows.settle();
    const auto is_up = [&] {
        const auto window = desktop_.own_windows.state(quill);
        // A window that does not exist counts as up, so that nobody waits the full second for it.
        return !window || window->focused;
    };
    comes_to_be(is_up, time_to_come_up, between_looks);
}

std::optional<QuillCapture> Quill::quill_pending() {
    const std::lock_guard held(lock_);
    // Handed out once: a second call gets nothing until the next capture.
    return std::exchange(pending_, std::nullopt);
}

void Quill::quill_hide() { desktop_.own_windows.hide(quill); }

void Quill::user_leaves() {
    (void)quill_pending();
    // Without an origin, a later quill_apply goes to the remembered window instead.
    set_origin(std::nullopt);
    quill_hide();
}

Result<> Quill::quill_apply(std::string text, std::optional<bool> own, std::stop_token stop) {
    if (text.empty()) return fail("Nothing to apply.");
    TRY(reach_other_windows());
    // With own set, the origin is passed over: the text is pasted into the remembered window and
    // does not take the place of what was captured.
    const auto from = own.value_or(false) ? std::nullopt : origin();
    // Comes before busy_ is taken and the window hidden, so that a refusal here has neither to
    // undo.
    const WindowId window = TRY(destination(from));
    if (busy_.exchange(true)) return fail("Quill is still busy with your app - try again in a moment.");
    // His next one would replace what is selected there.
    const auto users_keys = desktop_.input.hold_users_keys();
    desktop_.own_windows.hide(quill);
    desktop_.own_windows.settle();
    // Not passed on by TRY: after a failure the window has to come back and busy_ to be freed. The
    // origin then stays for another try.
    auto given = give_back(window, from, std::move(text), users_keys.get(), stop);
    if (given)
        set_origin(std::nullopt);
    else if (given.error().kind == FailureKind::stopped) // he is writing, and would go on in Quill
        desktop_.own_windows.show(quill, OwnWindows::Activate::no);
    else {
        desktop_.own_windows.bring_up(quill);
        wait_until_up();
    }
    busy_ = false;
    return given;
}

// Asked while Quill is still there: a window that goes and comes back takes the keyboard anew.
Result<WindowId> Quill::destination(const std::optional<Origin>& from) {
    const WindowId window = from ? from->window : application_.remembered();
    if (window == 0 || !desktop_.windows.rect(window)) {
        // The next try goes where the user has clicked by then, and nowhere if he hasn't.
        set_origin(std::nullopt);
        application_.forget();
        return fail("Click into the app you want to change first, then try again.");
    }
    // Judged by name for now, as the control does not have the keyboard yet; give_back asks again
    // when there is no origin.
    TRY(can_replace_where_keys_are(is_own_terminal(window)
                                       ? TextKeys::Meaning::shell_commands
                                       : meaning_by_name(desktop_.windows.describe(window))));
    if (from && from->taken.has_more && !from->taken.is_in_page) return would_be_lost();
    return window;
}

Result<> Quill::give_back(WindowId window, const std::optional<Origin>& from, std::string text,
                          UsersKeys* users_keys, const std::stop_token& stop) {
    TRY(application_.restore_and_focus_window(window, stop));
    const auto aside = desktop_.input.put_input_method_aside();
    const DesktopWindow application = desktop_.windows.describe(window);
    if (!from) {
        const TextKeys keys = desktop_.keyboard.text_keys_of(application, stop);
        TRY(can_replace_where_keys_are(keys.meaning)); // now that the control has the keyboard
        const SeenText seen(desktop_.screen, desktop_.windows, window, keys, text, stop);
        TRY(desktop_.keyboard.paste_text(text, stop, {}, {window, true}));
        return seen.comes_to_appear(stop);
    }
    // Brought to "\n" first, since a "\r\n" already in the text would otherwise become "\r\r\n".
    if (from->taken.text.contains("\r\n")) text = replace_all(with_line_feeds(std::move(text)), "\n", "\r\n");
    return selection_.replace(application, from->taken, text, stop, users_keys);
}

std::optional<Quill::Origin> Quill::origin() {
    // Gives a copy, so that the caller can work on without the lock while another origin is set.
    const std::lock_guard held(lock_);
    return origin_;
}

void Quill::set_origin(std::optional<Origin> origin) {
    const std::lock_guard held(lock_);
    origin_ = std::move(origin);
}

} // namespace zizo
