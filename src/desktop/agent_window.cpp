#include "desktop/agent_window.h"

#include "base/clock.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr Milliseconds time_to_open = 3s; // as long as programs take for what they were asked

const SeenWindow* find(const std::vector<SeenWindow>& windows, WindowId id) {
    const auto found = std::ranges::find(windows, id, &SeenWindow::id);
    return found == windows.end() ? nullptr : &*found;
}

// So the caret may be elsewhere, and what the picture shows has moved: a page scrolls to where he writes.
bool has_user_been_in(const SeenWindow& seen, const DesktopState& run) {
    return seen.turned_by_user || run.history().user_pressed_in(seen.id) > seen.seen_at;
}

bool is_writing_in(WindowId window, const DesktopHistory& history) {
    return history.user_typed_in(window) > system_clock().steady_now() - DesktopHistory::work_lasts;
}

constexpr std::string_view ours_has_keyboard =
    "keyboard focus is currently on Zuze Vuvurar's OWN window, so the keystrokes would go into the "
    "assistant's UI instead of the target app - nothing was typed. First click on the target app or "
    "focus_window it, then type.";

} // namespace

std::string document_in_title(std::string_view title) {
    static const RegularExpression changing(R"([*•●]|[(\[]\d+\+?[)\]])"), blanks(R"(\s+)");
    return std::string(trim(blanks.replace_all(changing.replace_all(title, " "), " ")));
}

// ---- What it does, and where

void AgentWindow::begin_in(WindowId window) {
    run_.has_begun = true;
    run_.begun = run_.acted_from = run_.acted_until = system_clock().steady_now();
    run_.in_front = windows_.foreground();
    const DesktopWindow begun = windows_.describe(window != 0 ? window : run_.in_front);
    if (!begun.ours && !begun.part_of_desktop) set_agent_target_window(begun.id, begun.title);
    look_around();
}

void AgentWindow::set_agent_target_window(WindowId window, std::string title) {
    if (window == 0) return;
    go_on_in(windows_.describe(window), now());
    run_.target->title = std::move(title);
    std::ranges::find(run_.own, window, &DesktopState::OwnWindow::window)->came_up = false;
}

void AgentWindow::go_on_in(const DesktopWindow& window, const DesktopNow& now) {
    run_.work_in(window, now);
    run_.unclaimed = 0;
    run_.awaits_window = false;
    if (run_.users == window.id) run_.users = 0;
}

void AgentWindow::note_opened(const DesktopWindow& window) {
    set_agent_target_window(window.id, window.title);
    std::ranges::find(run_.own, window.id, &DesktopState::OwnWindow::window)->opened = true;
}

void AgentWindow::note_click(Point place) {
    DesktopWindow clicked = windows_.describe(windows_.at(place));
    if (clicked.id == 0 || clicked.part_of_desktop) return void(run_.went_through_desktop = true);
    // An open menu is a window of its own, which no list names.
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (!is_open(clicked.id) && clicked.process == front.process) clicked = front;
    if (!is_open(clicked.id)) return;
    run_.launcher_may_be_open = false;
    set_agent_target_window(clicked.id, clicked.title);
    note_use(clicked.id);
}

void AgentWindow::await_window() {
    run_.target.reset();
    run_.awaits_window = true;
}

void AgentWindow::note_use(WindowId window) {
    run_.writes_in_cell = run_.may_open_cell = 0;
    run_.keyed = {};
    if (run_.loan) run_.loan->forget_menu();
    for (DesktopState::OwnWindow& own : run_.own)
        if (own.window == window) own.used = system_clock().steady_now();
}

bool AgentWindow::is_selection_users(WindowId window) const {
    const auto own = std::ranges::find(run_.own, window, &DesktopState::OwnWindow::window);
    if (own == run_.own.end()) return true;
    return run_.is_untouched(window) || run_.history().user_pressed_in(window) > own->used;
}

DesktopHistory::Time AgentWindow::used_by_user(const DesktopWindow& window) {
    const DesktopNow now = this->now();
    auto last = now.history.user_pressed_in(window.id);
    for (const DesktopWindow& each : now.open)
        if (run_.owner_of(each, now) == window.id)
            last = std::max(last, now.history.user_pressed_in(each.id));
    return last;
}

bool AgentWindow::is_own(const DesktopWindow& window) const { return run_.is_own(window, run_.history()); }

bool AgentWindow::has_started(const DesktopWindow& window) { return run_.has_started(window, now()); }

DesktopHistory::Change AgentWindow::coming_forward_of(const DesktopWindow& front,
                                                      const DesktopHistory& history) const {
    const auto known = history.windows.find(front.id);
    const auto last = known == history.windows.end() ? DesktopHistory::Change() : known->second.came_forward;
    if (front.id == run_.in_front || last.at > run_.looked_at) return last;
    return {system_clock().steady_now(), history.user_pressed};
}

bool AgentWindow::was_brought_by_user(const DesktopWindow& front, const DesktopHistory& history) const {
    return front.id == run_.users || coming_forward_of(front, history).user_before > run_.acted_from;
}

// By what the run has done last.
bool AgentWindow::was_led_to(const DesktopWindow& front, const DesktopHistory& history) const {
    return !run_.others_acted && !was_brought_by_user(front, history) &&
           coming_forward_of(front, history).at >= run_.acted_from;
}

// Within its program, as by a menu that names the windows. When its own has closed, the next one that gets
// the keyboard is anybody's.
bool AgentWindow::has_keyed_to(const DesktopWindow& front, const DesktopNow& now) const {
    return run_.target && now.find(run_.target->window) && run_.is_of_own_program(front) &&
           !run_.is_new(front) && coming_forward_of(front, now.history).at - time_to_open <= run_.acted_until;
}

// Somebody else's window, though the run has seen it come: a link that it has clicked may have opened it.
bool AgentWindow::may_be_meant(const DesktopWindow& front, const DesktopNow& now) const {
    if (!run_.is_somebody_elses(front, now.history) || run_.others_acted || run_.is_users_dialog(front, now))
        return false;
    if (front.id == run_.unclaimed || was_led_to(front, now.history)) return true;
    return run_.is_new(front) && (run_.is_of_own_program(front) || !was_brought_by_user(front, now.history));
}

// ---- Where it goes on

void AgentWindow::begin_to_act() {
    if (!run_.loan) run_.loan = std::make_shared<KeyboardLoan>(windows_, run_.history, run_.press_escape);
    run_.loan->leave_keys_waiting(keeps_user_waiting_for_menu());
    const DesktopNow now = this->now();
    run_.claim(now);
    run_.program_left = 0;
    const DesktopWindow front = windows_.describe(windows_.foreground());
    find_users_window(now, front);
    if (!front.ours && front.id == run_.users && is_writing_in(front.id, now.history))
        run_.loan->keep_caret(front.id, run_.keep_caret(front));
    // Also where he only reads: he may click there in the next moment, and write.
    const bool may_write = run_.users != 0 || run_.is_somebody_elses(front, now.history);
    auto keys = may_write ? run_.hold_users_keys() : nullptr;
    run_.loan->take(run_.users, keys || !may_write ? std::move(keys) : run_.loan->keys());
    run_.acted_from = system_clock().steady_now();
    run_.acted_until = DesktopState::Time::max();
}

void AgentWindow::find_users_window(const DesktopNow& now, const DesktopWindow& front) {
    const DesktopHistory& history = now.history;
    // Where the run had a menu open, his click has only closed that.
    if (const WindowId turned_to = run_.user_has_turned_to(run_.users, now)) run_.users = turned_to;
    const bool had_keyboard = run_.in_front == run_.users;
    // Ours has the keyboard only when he was there, perhaps before the history began.
    const bool is_in_ours = front.ours && !front.part_of_desktop,
               is_others = run_.is_somebody_elses(front, history);
    // The one that the run was given is his when he has gone on there since.
    const auto since = is_others ? DesktopHistory::Time() : run_.acted_until;
    const bool is_where_he_reads = is_others && was_brought_by_user(front, history);
    if (is_in_ours || is_where_he_reads ||
        ((is_others || run_.is_untouched(front.id)) && history.user_pressed_in(front.id) > since))
        run_.users = front.id;
    else if (had_keyboard && history.user_pressed_in(front.id) > history.user_pressed_in(run_.users))
        run_.users = 0; // he has turned to the run's own
}

void AgentWindow::look_around(Shown shown) {
    if (!run_.has_begun) return begin_in(0);
    const DesktopNow now = this->now();
    run_.claim(now);
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool is_elsewhere = front.id != 0 && !front.ours && !front.part_of_desktop &&
                              (!run_.target || front.id != run_.target->window);
    const auto is_its_dialog = [&](const DesktopWindow& window) {
        return run_.target && run_.owner_of(window, now) == run_.target->window && run_.is_new(window);
    };
    const bool is_reached = std::exchange(run_.went_through_desktop, false) ||
                            run_.is_own(front, now.history) || has_keyed_to(front, now);
    if (is_elsewhere && ((is_reached && was_led_to(front, now.history)) || is_its_dialog(front)))
        go_on_in(front, now);
    leave_lost_window(now);
    // It leads to its dialog also where the user has got the keyboard back before that opened.
    if (front.ours || run_.is_somebody_elses(front, now.history))
        for (const DesktopWindow& window : now.open)
            if (is_its_dialog(window)) go_on_in(window, now);
    run_.unclaimed = may_be_meant(front, now) ? front.id : 0;

    if (shown == Shown::all) run_.keyed = {};
    auto windows = windows_in_sight();
    run_.looked_at = system_clock().steady_now();
    for (SeenWindow& window : windows) {
        window.seen_at = run_.looked_at;
        const SeenWindow* before = find(run_.windows, window.id);
        if (before && shown == Shown::nothing) window.seen_at = before->seen_at;
        if (!before || before->document == window.document) continue;
        if (!before->turned_by_user && now.history.user_pressed_in(window.id) <= before->seen_at) continue;
        window.document = before->document;
        window.seen_at = before->seen_at;
        window.turned_by_user = true;
    }
    run_.windows = std::move(windows);
    run_.in_front = front.id;
}

std::vector<SeenWindow> AgentWindow::windows_in_sight() {
    std::vector<SeenWindow> seen;
    for (const DesktopWindow& window : windows_.list())
        if (!window.ours && !window.minimized)
            seen.push_back({window.id, windows_.rect(window.id).value_or(Rect{}),
                            document_in_title(window.title), false, system_clock().steady_now()});
    return seen;
}

bool AgentWindow::is_open(WindowId window) {
    return std::ranges::count(windows_.list(), window, &DesktopWindow::id) > 0;
}

// It has closed, or he works there and it was the run's only since it came up.
bool AgentWindow::has_lost_window(const DesktopNow& now) const {
    if (!run_.target) return false;
    const DesktopWindow* const open = now.find(run_.target->window);
    const auto own = std::ranges::find(run_.own, run_.target->window, &DesktopState::OwnWindow::window);
    return !open || (own != run_.own.end() && own->came_up && !run_.is_own(*open, now.history));
}

// A dialog leads back to its window. Any other one of that program may be the user's.
void AgentWindow::leave_lost_window(const DesktopNow& now) {
    if (has_lost_window(now))
        if (const auto* before = now.find(std::exchange(run_.target, std::nullopt)->owner))
            go_on_in(*before, now);
    if (run_.target || !run_.awaits_window) return;
    const auto awaited = std::ranges::find_if(now.open, [&](const DesktopWindow& each) {
        return run_.is_new(each) && run_.is_own(each, now.history);
    });
    if (awaited != now.open.end()) go_on_in(*awaited, now);
}

std::optional<std::string> AgentWindow::note_on_front() {
    if (run_.unclaimed == 0) return std::nullopt;
    return fmt::format("\"{}\" is in front now and may be the user's. If it is the window that you need, "
                       "focus_window it first.",
                       windows_.describe(run_.unclaimed).title);
}

Result<WindowId> AgentWindow::window_to_read() {
    const DesktopNow now = this->now();
    run_.claim(now);
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (run_.is_own(front, now.history) && run_.is_new(front)) return front.id;
    leave_lost_window(now);
    if (run_.target) return run_.target->window;
    if (front.ours)
        return fail(
            "the foreground window is Zuze Vuvurar itself - focus_window the app you want to inspect first");
    if (front.id == 0) return fail("no foreground window");
    return front.id;
}

bool AgentWindow::has_twin(WindowId window) {
    const WindowId front = windows_.foreground();
    const DesktopWindow meant = windows_.describe(window);
    return window != front && std::ranges::any_of(windows_.list(), [&](const DesktopWindow& other) {
               return other.id != window && other.id != front && other.process == meant.process &&
                      other.title == meant.title && windows_.rect(other.id) == windows_.rect(window);
           });
}

// ---- Before it acts

// By the key before this one, and so meant by what the model has sent together with that.
bool AgentWindow::has_just_opened(const DesktopWindow& front, const DesktopHistory& history) const {
    return run_.keyed != DesktopState::Time() && run_.is_own(front, history) && run_.is_new(front) &&
           history.user_pressed <= run_.keyed;
}

Result<std::optional<std::string>> AgentWindow::come_to_front(std::stop_token stop, Aim aim) {
    if (!run_.has_begun) begin_in(0);
    const DesktopNow now = this->now();
    run_.claim(now);
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (has_just_opened(front, now.history)) go_on_in(front, now);
    const bool is_there = run_.target && front.id == run_.target->window,
               is_own = run_.is_own(front, now.history);
    if (!is_there && is_own && run_.is_new(front)) {
        if (aim == Aim::control) return std::nullopt;
        return fail(
            fmt::format("the window \"{}\" has opened since you last looked and has the keyboard now, "
                        "so nothing was done. Look at it first, then do what it needs.",
                        front.title));
    }
    if (has_lost_window(now)) {
        const std::string lost = run_.target->title;
        const char* why = now.find(run_.target->window) ? "is the user's, who works there now" : "has closed";
        leave_lost_window(now);
        return fail(fmt::format(
            "the window \"{}\" that you worked in {}, so nothing was done. {}", lost, why,
            run_.target
                ? fmt::format("You are in \"{}\" now: look at it, then do what it needs.", run_.target->title)
                : "focus_window the one that you mean."));
    }
    if (!run_.target && !run_.awaits_window && is_own) go_on_in(front, now);
    if (!run_.target) {
        if (front.id == 0) return std::nullopt;
        if (front.ours) return fail(std::string(ours_has_keyboard));
        return fail(
            fmt::format("you work in no window now, and \"{}\", which is in front, may be in use by the "
                        "user, so nothing was done. focus_window the one that you mean, then send this "
                        "step again.",
                        front.title));
    }
    if (front.id != 0 && front.id == run_.unclaimed)
        return fail(fmt::format(
            "the window \"{}\" has come to the front and may be the user's, so nothing was done. "
            "focus_window the one that you mean (you worked in \"{}\"), then send this step again.",
            front.title, run_.target->title));
    const SeenWindow* seen = find(run_.windows, run_.target->window);
    const bool is_caret_known = !seen || !has_user_been_in(*seen, run_);
    TRY(shows_what_was_seen(run_.target->window));
    if (!is_caret_known && aim == Aim::focus)
        return fail("the user has clicked or typed in this window since you last looked, and the keys would "
                    "go where the caret is now, so nothing was done. Look where that is, click the right "
                    "place if it is another one, then send this step again.");
    if (is_there) return std::nullopt;
    TRY(wait_for_turning_user());

    const bool is_known = front.id == run_.users; // it was given back to him
    if (windows_.activate(run_.target->window)) {
        windows_.wait_until_settled(stop);
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (!windows_.describe(windows_.foreground()).ours) {
            run_.others_acted = false;
            if (is_known) return std::nullopt;
            return front.ours
                       ? fmt::format("focus had drifted to Zuze Vuvurar's own window - auto-refocused "
                                     "\"{}\" first",
                                     run_.target->title)
                       : fmt::format("another window had come to the front - auto-refocused \"{}\" first",
                                     run_.target->title);
        }
    }
    if (!front.ours)
        return fail(
            "another window is in front now, and the one that you worked in can't be brought back, so "
            "nothing was done. focus_window the app you need, then send this step again.");
    return fail(std::string(ours_has_keyboard));
}

// A window is not yet the place: he may have turned to another tab or file in it.
Result<> AgentWindow::shows_what_was_seen(WindowId window) {
    if (take_lost_menu())
        return fail("the menu that you had open has closed, since the user has gone on in another window, so "
                    "nothing was done. Open it again, and choose in the same reply.");
    const auto seen = std::ranges::find(run_.windows, window, &SeenWindow::id);
    if (seen == run_.windows.end()) return {};
    const std::string title = windows_.describe(window).title, document = document_in_title(title);
    const bool user_was_there = has_user_been_in(*seen, run_);
    seen->turned_by_user = false;
    seen->seen_at = system_clock().steady_now();
    if (!user_was_there || is_same_page(window).value_or(document == seen->document)) return {};
    const std::string before = std::exchange(seen->document, document);
    const bool only_page_tells = before == document;
    return fail(
        fmt::format("the user has worked in this window, and it shows \"{}\" now in place of \"{}\", so "
                    "nothing was done. Go back to your own place in it first, or work elsewhere.",
                    only_page_tells ? run_.page_address(window) : title,
                    only_page_tells ? *run_.page.address->load() : before));
}

// None: it shows none, or doesn't tell. Pages change their titles, and two may have the same.
std::optional<bool> AgentWindow::is_same_page(WindowId window) {
    const auto before = run_.page.window == window && run_.page.address ? run_.page.address->load() : nullptr;
    if (!before || before->empty()) return std::nullopt;
    const std::string now = run_.page_address(window);
    return now.empty() ? std::nullopt : std::optional(now == *before);
}

// He may have clicked in his window just now, and be about to write.
Result<> AgentWindow::wait_for_turning_user() {
    const DesktopNow now = this->now();
    const bool is_busy = now.history.user_pressed_in(run_.users) > run_.acted_from ||
                         run_.user_has_turned_to(run_.users, now) != 0;
    return is_busy ? run_.without_input([] { return Result<>(); }) : Result<>();
}

bool AgentWindow::may_keep_keyboard(const DesktopNow& now) {
    const DesktopHistory& history = now.history;
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const DesktopWindow* const users = now.find(run_.users);
    if (!run_.loan || !users || users->minimized || front.id == users->id) return false;
    const bool has_gone_on = run_.loan->have_waited() > 0ms ||
                             run_.user_has_turned_to(run_.users, now) != 0 ||
                             history.user_typed_in(front.id) > run_.acted_from;
    if (has_gone_on) return false;
    // What would be lost without it. But a menu takes each letter for a command, and who has written writes
    // on.
    const bool may_wait = !is_writing_in(users->id, history);
    if (run_.writes_in_cell == front.id ||
        (may_wait && (run_.may_open_cell == front.id || windows_.has_open_menu(front.id))))
        return true;
    if (!run_.loan->keys()) return false; // nobody would hear his first one
    // In ours he has given the task, answered or read. While he writes a further message there, nobody acts.
    const auto at_work_since = std::max(run_.begun, system_clock().steady_now() - DesktopHistory::work_lasts);
    const bool is_at_work = !users->ours && history.user_pressed_in(users->id) > at_work_since;
    return !is_at_work || run_.is_somebody_elses(front, history); // which has asked him something
}

std::function<void()> AgentWindow::end_reply() {
    if (!may_keep_keyboard(now())) return give_keyboard_back(), nullptr;
    run_.loan->end_at_first_key(run_, KeyboardLoan::Until::next_reply);
    return [loan = run_.loan] { loan->end_for_another_run(); };
}

void AgentWindow::give_keyboard_back() {
    if (!run_.loan || !run_.loan->is_out()) return;
    const DesktopNow now = this->now();
    if (const WindowId turned_to = run_.user_has_turned_to(run_.users, now)) run_.users = turned_to;
    const bool is_writing = is_writing_in(run_.users, now.history) || run_.loan->have_waited() > 0ms;
    if (run_.loan->end(run_, is_writing)) run_.in_front = run_.users;
    if (windows_.foreground() != run_.users) run_.users = 0; // he wants it there
}

void AgentWindow::end_action() {
    run_.acted_until = system_clock().steady_now();
    if (run_.loan) run_.loan->end_at_first_key(run_, KeyboardLoan::Until::next_action);
}

bool AgentWindow::take_lost_menu() { return run_.loan && run_.loan->take_lost_menu(); }

bool AgentWindow::is_choosing() {
    const WindowId front = windows_.foreground();
    return run_.loan && run_.loan->keys() && run_.loan->have_waited() < keys_may_wait &&
           is_own(windows_.describe(front)) && windows_.has_open_menu(front);
}

bool AgentWindow::keeps_user_waiting_for_menu() {
    return run_.loan && run_.loan->have_waited() > 0ms && is_choosing();
}

bool AgentWindow::got_users_keys() {
    const DesktopHistory history = run_.history();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool has_typed = run_.users != 0 && front.id != run_.users &&
                           history.user_typed_in(front.id) > std::max(run_.acted_from, run_.told_of_keys) &&
                           history.user_clicked_in(front.id) < run_.acted_from;
    if (!has_typed) return false;
    run_.claim(now());
    return is_own(front); // else he has turned to it himself
}

// After they have come his own window may have the keyboard again.
std::optional<std::string> AgentWindow::note_on_users_keys() {
    const DesktopHistory history = run_.history();
    const auto has_them = [&](const DesktopState::OwnWindow& own) {
        return own.window != run_.users && history.user_clicked_in(own.window) < run_.acted_from &&
               history.user_typed_in(own.window) > std::max(run_.acted_from, run_.told_of_keys);
    };
    const bool were_given_back = run_.users != 0 && windows_.foreground() == run_.users;
    if (!got_users_keys() && !(were_given_back && std::ranges::any_of(run_.own, has_them)))
        return std::nullopt;
    run_.told_of_keys = system_clock().steady_now();
    return "The user has gone on typing while you had the keyboard, and what he typed has gone into your "
           "window: look what it has changed there, and put that right.";
}

bool AgentWindow::has_lost_keyboard() {
    const DesktopNow now = this->now();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (now.history.user_pressed_in(front.id) <= run_.acted_from || front.part_of_desktop) return false;
    run_.claim(now);
    return run_.is_somebody_elses(front, now.history) || front.ours;
}

bool AgentWindow::has_user_worked_unseen(WindowId window) {
    const auto pictured = std::ranges::find(run_.pictured_windows, window, &SeenWindow::id);
    if (pictured == run_.pictured_windows.end()) return false;
    const auto pictured_at = std::exchange(pictured->seen_at, system_clock().steady_now());
    return run_.history().user_pressed_in(window) > pictured_at;
}

// One of ours may come to the front in this moment, also one that has just opened and can't be made to let
// clicks through yet.
Result<AgentWindow::Way> AgentWindow::way_through_ours(Point place) {
    constexpr Milliseconds longest_wait = 1s, between_looks = 50ms;
    for (Milliseconds waited = 0ms; waited < longest_wait; waited += between_looks) {
        Way way = windows_.let_clicks_through();
        if (!windows_.describe(windows_.at(place)).ours) return way;
        if (!way) break;
        way.reset();
        system_clock().sleep(between_looks);
    }
    return fail("those coordinates land on Zuze Vuvurar's OWN floating panel, which is covering that part of "
                "the target "
                "app - the action was NOT performed. Aim at a point on the target app itself; if the element "
                "you need is "
                "hidden behind the panel, pick the same element elsewhere on screen, scroll it into a "
                "visible spot, or "
                "focus_window the target app and work from a fresh screenshot.");
}

// An open menu is a window of its own, which no list names.
bool AgentWindow::would_get_click(WindowId window, Point place) {
    const WindowId hit = windows_.at(place);
    return hit == window || (windows_.describe(hit).process == windows_.describe(window).process &&
                             std::ranges::count(windows_.list(), hit, &DesktopWindow::id) == 0);
}

Result<AgentWindow::Way> AgentWindow::way_to(Point place, WindowId window) {
    TRY(wait_for_turning_user());
    Way way = TRY(way_through_ours(place));
    note_use(window);
    if (would_get_click(window, place)) return way;
    if (windows_.activate(window) && would_get_click(window, place)) return way;
    return fail(
        fmt::format("\"{}\" lies over that place, so nothing was done. Close it or move it away first.",
                    windows_.describe(windows_.at(place)).title));
}

SeenWindow* AgentWindow::pictured_at(Point place) {
    const auto pictured = std::ranges::find_if(
        run_.pictured_windows, [&](const SeenWindow& each) { return each.place.contains(place); });
    return pictured == run_.pictured_windows.end() ? nullptr : &*pictured;
}

Result<AgentWindow::Way> AgentWindow::way_to_pictured(Point place) {
    SeenWindow* pictured = pictured_at(place);
    if (!pictured) return way_through_ours(place);
    const bool has_moved = has_user_been_in(*pictured, run_);
    pictured->seen_at = system_clock().steady_now();
    TRY(shows_what_was_seen(pictured->id));
    if (has_moved)
        return fail(
            "the user has clicked, typed or scrolled in the window at that place since your last screenshot, "
            "so nothing was done. Take the place from a fresh screenshot.");
    if (windows_.rect(pictured->id) == pictured->place) return way_to(place, pictured->id);
    return fail(
        "the window at that place has moved or closed since your last screenshot, so nothing was done. "
        "Take the place from a fresh screenshot.");
}

} // namespace zizo
