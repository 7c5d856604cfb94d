#include "desktop/agent_window.h"

#include "base/comes_to_be.h"
#include "desktop/nothing_done.h"
#include "desktop/text_keys.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

SeenWindow* find(std::vector<SeenWindow>& windows, WindowId id) {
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

// ---- How the window in front has come there

DesktopHistory::Change coming_forward(const DesktopState& run, const DesktopNow& now) {
    const auto last = now.history.of(now.front.id).came_forward;
    if (now.front.id == run.in_front || last.at > run.looked_at) return last;
    return {system_clock().steady_now(), now.history.user_pressed};
}

bool was_brought_by_user(const DesktopState& run, const DesktopNow& now) {
    return now.front.id == run.users || coming_forward(run, now).user_before > run.acted_from;
}

// By what the run has done last.
bool was_led_to(const DesktopState& run, const DesktopNow& now) {
    return !run.others_acted && !was_brought_by_user(run, now) &&
           coming_forward(run, now).at >= run.acted_from;
}

// Within its program, as by a menu that names the windows. When its own has closed, the next one that gets
// the keyboard is anybody's.
bool was_keyed_to(const DesktopState& run, const DesktopNow& now) {
    return run.target && !run.target->has_closed(now) && run.is_of_own_program(now.front) &&
           !run.is_new(now.front) && coming_forward(run, now).at - time_to_open <= run.acted_until;
}

// Somebody else's window, though the run has seen it come: a link that it has clicked may have opened it.
bool may_be_meant(const DesktopState& run, const DesktopNow& now) {
    if (!run.is_somebody_elses(now.front, now.history) || run.others_acted ||
        run.is_users_dialog(now.front, now))
        return false;
    if (now.front.id == run.unclaimed || was_led_to(run, now)) return true;
    return run.is_new(now.front) && (run.is_of_own_program(now.front) || !was_brought_by_user(run, now));
}

// By the key before this one, and so meant by what the model has sent together with that.
bool has_just_opened(const DesktopState& run, const DesktopNow& now) {
    return run.last_use.keyed != DesktopState::Time() && run.is_own(now.front, now.history) &&
           run.is_new(now.front) && now.history.user_pressed <= run.last_use.keyed;
}

// The run's has closed, or he works there and it was the run's only since it came up.
bool has_lost_window(const DesktopState& run, const DesktopNow& now) {
    if (!run.target) return false;
    if (run.target->has_closed(now)) return true;
    const DesktopWindow& open = *now.find(run.target->window);
    const auto* const own = run.own_one(open);
    return own && own->came_up && !run.is_own(open, now.history);
}

std::unexpected<Failure> ours_has_keyboard() {
    return fail("keyboard focus is currently on Zuze Vuvurar's OWN window, so the keystrokes would go into "
                "the assistant's UI instead of the target app - nothing was typed.",
                "First click on the target app or focus_window it, then type.");
}

} // namespace

// ---- What it does, and where

void AgentWindow::begin_in(WindowId window) {
    run_.begun = run_.acted_from = run_.acted_until = system_clock().steady_now();
    run_.in_front = windows_.foreground();
    const DesktopWindow begun = windows_.describe(window != 0 ? window : run_.in_front);
    if (!begun.ours && !begun.part_of_desktop) set_agent_target_window(begun.id);
    look_around();
}

void AgentWindow::set_agent_target_window(WindowId window) {
    if (window != 0) go_on_in(windows_.describe(window), now()).came_up = false;
}

DesktopState::OwnWindow& AgentWindow::go_on_in(const DesktopWindow& window, const DesktopNow& now) {
    run_.unclaimed = 0;
    run_.awaits_window = false;
    if (run_.users == window.id) run_.users = 0;
    return run_.work_in(window, now);
}

void AgentWindow::note_opened(const DesktopWindow& window) {
    DesktopState::OwnWindow& own = go_on_in(window, now());
    own.came_up = false;
    own.opened = true;
}

void AgentWindow::note_click(Point place) {
    DesktopWindow clicked = windows_.describe(windows_.at(place));
    if (clicked.id == 0 || clicked.part_of_desktop) {
        note_use(0, false);
        run_.last_use.went_through_desktop = true;
        return;
    }
    // An open menu is a window of its own, which no list names.
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (!is_open(clicked.id) && clicked.process == front.process) clicked = front;
    if (!is_open(clicked.id)) return;
    run_.launcher_may_be_open = false;
    set_agent_target_window(clicked.id);
    note_use(clicked.id);
}

void AgentWindow::await_window() {
    run_.target.reset();
    run_.awaits_window = true;
}

void AgentWindow::note_use(WindowId window, bool leaves_cell) {
    run_.last_use = {.window = window, .at = system_clock().steady_now()};
    if (leaves_cell) run_.writes_in_cell = 0;
    for (DesktopState::OwnWindow& own : run_.own)
        if (own.window == window) own.used = run_.last_use.at;
}

bool AgentWindow::is_selection_users(const DesktopWindow& window) const {
    const auto* const own = run_.own_one(window);
    return !own || run_.is_untouched(window) || run_.history().user_pressed_in(window.id) > own->used;
}

DesktopHistory::Time AgentWindow::used_by_user(const DesktopWindow& window) {
    const DesktopNow now = this->now();
    auto last = now.history.user_pressed_in(window.id);
    for (const DesktopWindow& each : now.open)
        if (run_.owner_of(each, now) == window.id)
            last = std::max(last, now.history.user_pressed_in(each.id));
    return last;
}

// ---- Where it goes on

void AgentWindow::begin_to_act() {
    if (!run_.loan) run_.loan = std::make_shared<KeyboardLoan>(windows_, *run_.shared);
    run_.loan->leave_keys_waiting();
    const DesktopNow now = this->now();
    const DesktopWindow& front = now.front;
    run_.claim(now);
    run_.program_left = 0;
    find_users_window(now);
    if (!front.ours && front.id == run_.users && is_writing_in(front.id, now.history))
        run_.loan->keep_caret(front.id, run_.shared->keep_caret(front));
    // Also where he only reads: he may click there in the next moment, and write.
    const bool may_write = run_.users != 0 || run_.is_somebody_elses(front, now.history);
    auto keys = may_write ? run_.shared->hold_users_keys() : nullptr;
    run_.loan->take(run_, keys || !may_write ? std::move(keys) : run_.loan->keys());
    run_.acted_from = system_clock().steady_now();
    run_.acted_until = DesktopState::Time::max();
}

void AgentWindow::find_users_window(const DesktopNow& now) {
    const DesktopWindow& front = now.front;
    const DesktopHistory& history = now.history;
    // Where the run had a menu open, his click has only closed that.
    if (const WindowId turned_to = run_.user_has_turned_to(now)) run_.users = turned_to;
    // In the run's own window he is where he has clicked. What he types there is meant for his own, unless he
    // had the keyboard.
    const auto was_there =
        std::max(history.user_clicked_in(front.id),
                 run_.in_front == run_.users ? history.user_typed_in(front.id) : DesktopHistory::Time());
    // Ours has the keyboard only when he was there, perhaps before the history began.
    const bool is_in_ours = front.ours && !front.part_of_desktop,
               is_others = run_.is_somebody_elses(front, history);
    // The one that the run was given is his when he has gone on there since.
    const auto since = is_others ? DesktopHistory::Time() : run_.acted_until;
    const bool is_where_he_reads = is_others && was_brought_by_user(run_, now);
    if (is_in_ours || is_where_he_reads ||
        ((is_others || run_.is_untouched(front)) && history.user_pressed_in(front.id) > since))
        run_.users = front.id;
    else if (was_there > history.user_pressed_in(run_.users))
        run_.users = 0; // he has turned to the run's own
}

void AgentWindow::look_around(Shown shown) {
    if (run_.begun == DesktopState::Time()) return begin_in(0);
    const DesktopNow now = this->now();
    const DesktopWindow& front = now.front;
    run_.claim(now);
    const auto has_come_since_picture = [&](const DesktopWindow& window) {
        return shown == Shown::picture && now.find(window.id) && !find(run_.picture.windows, window.id);
    };
    const bool is_elsewhere = front.id != 0 && !front.ours && !front.part_of_desktop &&
                              (!run_.target || front.id != run_.target->window) &&
                              !has_come_since_picture(front);
    const auto is_its_dialog = [&](const DesktopWindow& window) {
        return run_.target && run_.owner_of(window, now) == run_.target->window && run_.is_new(window) &&
               !has_come_since_picture(window);
    };
    const bool is_reached = std::exchange(run_.last_use.went_through_desktop, false) ||
                            run_.is_own(front, now.history) || was_keyed_to(run_, now);
    if (is_elsewhere && ((is_reached && was_led_to(run_, now)) || is_its_dialog(front))) go_on_in(front, now);
    leave_lost_window(now);
    // It leads to its dialog also where the user has got the keyboard back before that opened.
    if (front.ours || run_.is_somebody_elses(front, now.history))
        for (const DesktopWindow& window : now.open)
            if (is_its_dialog(window)) go_on_in(window, now);
    run_.unclaimed = may_be_meant(run_, now) ? front.id : 0;
    run_.last_use.has_menu = run_.loan && run_.loan->is_choosing();

    if (shown != Shown::nothing) run_.last_use.keyed = {};
    const bool is_by_picture = shown == Shown::picture;
    auto windows = is_by_picture ? run_.picture.windows : windows_in_sight(windows_);
    run_.looked_at = is_by_picture ? run_.picture.taken : system_clock().steady_now();
    for (SeenWindow& window : windows) {
        const SeenWindow* before = find(run_.windows, window.id);
        window.turned_by_user =
            before && before->document != window.document && has_user_been_in(*before, run_);
        if (window.turned_by_user) window.document = before->document;
        const bool is_unseen = window.turned_by_user || (before && shown == Shown::nothing);
        window.seen_at = is_unseen ? before->seen_at : run_.looked_at;
    }
    run_.windows = std::move(windows);
    run_.in_front = front.id;
}

void AgentWindow::note_picture(Screenshot picture, Comes comes) {
    static_cast<Screenshot&>(run_.picture) = std::move(picture);
    if (comes == Comes::in_between) return;
    look_around(Shown::picture);
    ask_for_page();
}

// For the model's next step, which begins in some seconds. Where the user has turned to another page, the run
// has to hear of that first.
void AgentWindow::ask_for_page() {
    const WindowId window = run_.target ? run_.target->window : 0;
    const SeenWindow* const seen = find(run_.windows, window);
    if (window == 0 || (seen && seen->turned_by_user)) return;
    const bool is_browser = app_kind_for_exe(windows_.describe(window).program) == AppKind::browser;
    run_.picture.page = is_browser ? run_.shared->ask_for_page(window) : nullptr;
    run_.picture.page_in = window;
}

bool AgentWindow::is_open(WindowId window) {
    return std::ranges::count(windows_.list(), window, &DesktopWindow::id) > 0;
}

// A dialog leads back to its window. Any other one of that program may be the user's.
void AgentWindow::leave_lost_window(const DesktopNow& now) {
    if (has_lost_window(run_, now))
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
    if (run_.is_own(now.front, now.history) && run_.is_new(now.front)) return now.front.id;
    leave_lost_window(now);
    if (run_.target) return run_.target->window;
    if (now.front.ours)
        return fail("the foreground window is Zuze Vuvurar itself",
                    "- focus_window the app you want to inspect first");
    if (now.front.id == 0) return fail("no foreground window");
    return now.front.id;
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

Result<std::optional<std::string>> AgentWindow::come_to_front(std::stop_token stop, Aim aim) {
    if (run_.begun == DesktopState::Time()) begin_in(0);
    const DesktopNow now = this->now();
    const DesktopWindow& front = now.front;
    run_.claim(now);
    if (has_just_opened(run_, now)) go_on_in(front, now);
    const bool is_there = run_.target && front.id == run_.target->window,
               is_own = run_.is_own(front, now.history);
    if (!is_there && is_own && run_.is_new(front)) {
        if (aim == Aim::control) return std::nullopt;
        return nothing_done(
            fmt::format("the window \"{}\" has opened since you last looked and has the keyboard now",
                        front.title),
            "Look at it first, then do what it needs.");
    }
    if (has_lost_window(run_, now)) {
        const std::string lost = run_.target->title;
        const char* why = run_.target->has_closed(now) ? "has closed" : "is the user's, who works there now";
        leave_lost_window(now);
        return nothing_done(
            fmt::format("the window \"{}\" that you worked in {}", lost, why),
            run_.target
                ? fmt::format("You are in \"{}\" now: look at it, then do what it needs.", run_.target->title)
                : "focus_window the one that you mean.");
    }
    if (!run_.target && !run_.awaits_window && is_own) go_on_in(front, now);
    if (!run_.target) {
        if (front.id == 0) return std::nullopt;
        if (front.ours) return ours_has_keyboard();
        return nothing_done(
            fmt::format("you work in no window now, and \"{}\", which is in front, may be in use by the user",
                        front.title),
            "focus_window the one that you mean, then send this step again.");
    }
    if (front.id != 0 && front.id == run_.unclaimed)
        return nothing_done(
            fmt::format("the window \"{}\" has come to the front and may be the user's", front.title),
            fmt::format(
                "focus_window the one that you mean (you worked in \"{}\"), then send this step again.",
                run_.target->title));
    const bool has_user_been_there = TRY(check_what_it_shows(run_.target->window));
    if (has_user_been_there && aim == Aim::focus)
        return nothing_done(
            "the user has clicked or typed in this window since you last looked, and the keys would go where "
            "the caret is now",
            "Look where that is, click the right place if it is another one, then send this step again.");
    if (is_there) return std::nullopt;
    TRY(wait_for_turning_user());

    const bool is_known = front.id == run_.users; // it was given back to him
    if (windows_.activate(run_.target->window)) {
        windows_.wait_until_settled(stop);
        if (stop.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (!windows_.describe(windows_.foreground()).ours) {
            run_.others_acted = false;
            if (is_known) return std::nullopt;
            return fmt::format("{} - auto-refocused \"{}\" first",
                               front.ours ? "focus had drifted to Zuze Vuvurar's own window"
                                          : "another window had come to the front",
                               run_.target->title);
        }
    }
    if (!front.ours)
        return nothing_done(
            "another window is in front now, and the one that you worked in can't be brought back",
            "focus_window the app you need, then send this step again.");
    return ours_has_keyboard();
}

// A window is not yet the place: the user may have turned to another tab or file in it. Returns whether he
// has been there at all since the model last looked.
Result<bool> AgentWindow::check_what_it_shows(WindowId window) {
    if (take_lost_menu())
        return nothing_done(
            "the menu that you had open has closed, since the user has gone on in another window",
            "Open it again, and choose in the same reply.");
    SeenWindow* const seen = find(run_.windows, window);
    if (!seen) return false;
    const std::string title = windows_.describe(window).title, document = document_in_title(title);
    const bool user_was_there = has_user_been_in(*seen, run_);
    seen->turned_by_user = false;
    seen->seen_at = system_clock().steady_now();
    if (!user_was_there || is_same_page(window).value_or(document == seen->document)) return user_was_there;
    const std::string before = std::exchange(seen->document, document);
    const bool only_page_tells = before == document;
    return nothing_done(
        fmt::format("the user has worked in this window, and it shows \"{}\" now in place of \"{}\"",
                    only_page_tells ? run_.shared->page_address(window) : title,
                    only_page_tells ? *run_.picture.page->load() : before),
        "Go back to your own place in it first, or work elsewhere.");
}

// None: it shows none, or doesn't tell. Pages change their titles, and two may have the same.
std::optional<bool> AgentWindow::is_same_page(WindowId window) {
    const GivenPicture& seen = run_.picture;
    const auto before = seen.page && seen.page_in == window ? seen.page->load() : nullptr;
    if (!before || before->empty()) return std::nullopt;
    const std::string now = run_.shared->page_address(window);
    return now.empty() ? std::nullopt : std::optional(now == *before);
}

bool AgentWindow::has_user_turned() {
    const DesktopNow now = this->now();
    return now.history.user_pressed_in(run_.users) > run_.acted_from || run_.user_has_turned_to(now) != 0;
}

Result<> AgentWindow::wait_for_turning_user() {
    return has_user_turned() ? turn_.without_input([] { return Result<>(); }) : Result<>();
}

// ---- Whose the keyboard is

bool AgentWindow::may_keep_keyboard(const DesktopNow& now) {
    const DesktopHistory& history = now.history;
    const DesktopWindow* const users = now.find(run_.users);
    if (!run_.loan || !users || users->minimized || now.front.id == users->id) return false;
    const bool has_gone_on = run_.loan->have_waited() > 0ms || run_.user_has_turned_to(now) != 0 ||
                             history.user_typed_in(now.front.id) > run_.acted_from;
    if (has_gone_on) return false;
    // What would be lost without it. But a menu takes each letter for a command, and who has written writes
    // on.
    const bool may_wait = !is_writing_in(users->id, history);
    if (run_.writes_in_cell == now.front.id ||
        (may_wait &&
         ((run_.last_use.may_open_cell && run_.last_use.window == now.front.id) || run_.loan->is_choosing())))
        return true;
    if (!run_.loan->keys()) return false; // nobody would hear his first one
    // In ours he has given the task, answered or read. While he writes a further message there, nobody acts.
    const auto at_work_since = std::max(run_.begun, system_clock().steady_now() - DesktopHistory::work_lasts);
    const bool is_at_work = !users->ours && history.user_pressed_in(users->id) > at_work_since;
    return !is_at_work || run_.is_somebody_elses(now.front, history); // which has asked him something
}

std::function<void()> AgentWindow::end_reply() {
    if (!may_keep_keyboard(now())) return give_keyboard_back(), nullptr;
    run_.loan->end_at_first_key(run_, KeyboardLoan::Until::next_reply);
    return [loan = run_.loan] { loan->end_for_another_run(); };
}

void AgentWindow::give_keyboard_back() {
    if (!run_.loan || !run_.loan->is_out()) return;
    const DesktopNow now = this->now();
    if (const WindowId turned_to = run_.user_has_turned_to(now)) run_.users = turned_to;
    const bool is_writing = is_writing_in(run_.users, now.history) || run_.loan->have_waited() > 0ms;
    if (run_.loan->end(run_, is_writing)) run_.in_front = run_.users;
    if (windows_.foreground() != run_.users) run_.users = 0; // he wants it there
}

void AgentWindow::end_action() {
    run_.acted_until = system_clock().steady_now();
    if (run_.loan) run_.loan->end_at_first_key(run_, KeyboardLoan::Until::next_action);
}

// By his click beside it, which is known a moment later, or since he has the keyboard again.
bool AgentWindow::take_lost_menu() {
    constexpr Milliseconds until_click_is_known = 150ms, between_looks = 10ms;
    if (!run_.last_use.has_menu || run_.loan->is_choosing()) return false;
    run_.last_use.has_menu = false;
    const auto has_gone_on = [&] {
        return !run_.loan->is_out() || run_.history().user_pressed > run_.looked_at;
    };
    return comes_to_be(has_gone_on, until_click_is_known, between_looks);
}

bool AgentWindow::has_typed_in(WindowId window, const DesktopHistory& history) const {
    return run_.users != 0 && window != run_.users &&
           history.user_typed_in(window) > std::max(run_.acted_from, run_.told_of_keys) &&
           history.user_clicked_in(window) < run_.acted_from;
}

bool AgentWindow::got_users_keys() {
    const DesktopNow now = this->now();
    if (!has_typed_in(now.front.id, now.history)) return false;
    run_.claim(now);
    return run_.is_own(now.front, now.history); // else he has turned to it himself
}

// After they have come his own window may have the keyboard again.
std::optional<std::string> AgentWindow::note_on_users_keys() {
    const DesktopHistory history = run_.history();
    const bool were_given_back = windows_.foreground() == run_.users;
    const auto has_them = [&](const auto& own) { return has_typed_in(own.window, history); };
    if (!got_users_keys() && !(were_given_back && std::ranges::any_of(run_.own, has_them)))
        return std::nullopt;
    run_.told_of_keys = system_clock().steady_now();
    return "The user has gone on typing while you had the keyboard, and what he typed has gone into your "
           "window: look what it has changed there, and put that right.";
}

// ---- Where the mouse acts

bool AgentWindow::has_user_worked_unseen(WindowId window) {
    const SeenWindow* const pictured = find(run_.picture.windows, window);
    return pictured && run_.history().user_pressed_in(window) > pictured->seen_at;
}

void AgentWindow::user_is_told_of(WindowId window) {
    if (SeenWindow* const pictured = find(run_.picture.windows, window))
        pictured->seen_at = system_clock().steady_now();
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
                "the target app - the action was NOT performed.",
                "Aim at a point on the target app itself; if the element you need is hidden behind the "
                "panel, pick the same element elsewhere on screen, scroll it into a visible spot, or "
                "focus_window the target app and work from a fresh screenshot.");
}

// An open menu is a window of its own, which no list names.
bool AgentWindow::would_get_click(WindowId window, Point place) {
    const WindowId hit = windows_.at(place);
    return hit == window ||
           (windows_.describe(hit).process == windows_.describe(window).process && !is_open(hit));
}

Result<AgentWindow::Way> AgentWindow::way_to(Point place, WindowId window) {
    TRY(wait_for_turning_user());
    Way way = TRY(way_through_ours(place));
    note_use(window);
    if (would_get_click(window, place)) return way;
    if (windows_.activate(window) && would_get_click(window, place)) return way;
    return nothing_done(
        fmt::format("\"{}\" lies over that place", windows_.describe(windows_.at(place)).title),
        "Close it or move it away first.");
}

Result<AgentWindow::Way> AgentWindow::way_to_pictured(Point place) {
    const SeenWindow* const pictured = run_.picture.window_at(place);
    if (!pictured) return way_through_ours(place);
    const bool has_moved = has_user_been_in(*pictured, run_);
    user_is_told_of(pictured->id);
    TRY(check_what_it_shows(pictured->id));
    if (has_moved)
        return nothing_done(
            "the user has clicked, typed or scrolled in the window at that place since your last screenshot",
            "Take the place from a fresh screenshot.");
    if (windows_.rect(pictured->id) == pictured->place) return way_to(place, pictured->id);
    return nothing_done("the window at that place has moved or closed since your last screenshot",
                        "Take the place from a fresh screenshot.");
}

} // namespace zizo
