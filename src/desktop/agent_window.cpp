#include "desktop/agent_window.h"

#include "base/clock.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "desktop/late_windows.h"
#include "desktop/open_menu.h"
#include "desktop/way_back.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// As long as programs take to open what they were asked for.
constexpr Milliseconds time_to_open = 3s, time_to_start = 2s;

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

// ---- Whose a window is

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
    go_on_in(windows_.describe(window));
    run_.target->title = std::move(title);
    std::ranges::find(run_.own, window, &DesktopState::OwnWindow::window)->came_up = false;
}

void AgentWindow::go_on_in(const DesktopWindow& window) {
    run_.target = {window.id, window.title, window.process, origin_of(window)};
    if (!is_claimed(window)) run_.own.push_back(*run_.target);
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
    run_.menu.reset();
    for (DesktopState::OwnWindow& own : run_.own)
        if (own.window == window) own.used = system_clock().steady_now();
}

bool AgentWindow::is_selection_users(WindowId window) const {
    const auto own = std::ranges::find(run_.own, window, &DesktopState::OwnWindow::window);
    if (own == run_.own.end()) return true;
    return is_untouched(window) || run_.history().user_pressed_in(window) > own->used;
}

bool AgentWindow::is_claimed(const DesktopWindow& window) const {
    return std::ranges::any_of(run_.own, [&](const DesktopState::OwnWindow& own) {
        return own.window == window.id && own.process == window.process; // the numbers are given again
    });
}

DesktopHistory::Time AgentWindow::used_by_user(const DesktopWindow& window) {
    const DesktopHistory history = run_.history();
    auto last = history.user_pressed_in(window.id);
    for (const DesktopWindow& each : windows_.list())
        if (owner_of(each) == window.id) last = std::max(last, history.user_pressed_in(each.id));
    return last;
}

// One that it has left untouched is the user's again when he works there.
bool AgentWindow::is_own(const DesktopWindow& window) const {
    if (!is_claimed(window)) return false;
    const auto own = std::ranges::find(run_.own, window.id, &DesktopState::OwnWindow::window);
    const bool is_meant = run_.target && run_.target->window == window.id;
    const bool is_certain =
        own->came_up ? own->used != DesktopState::Time() : is_meant || !is_untouched(window.id);
    return is_certain || run_.history().user_pressed_in(window.id) == DesktopHistory::Time();
}

bool AgentWindow::is_untouched(WindowId window) const {
    const auto own = std::ranges::find(run_.own, window, &DesktopState::OwnWindow::window);
    return own != run_.own.end() && own->used == DesktopState::Time() && !own->opened;
}

bool AgentWindow::is_somebody_elses(const DesktopWindow& window) const {
    return window.id != 0 && !window.ours && !window.part_of_desktop && !is_own(window);
}

// What opens in a window that he works in, and not the run, is his also in a program that both use.
bool AgentWindow::is_users_dialog(const DesktopWindow& window, const DesktopHistory& history) const {
    return is_somebody_elses(windows_.describe(window.owner)) &&
           history.user_pressed_in(window.owner) != DesktopHistory::Time();
}

// Many a program asks something in a window of its own before it shows the next one.
bool AgentWindow::is_of_own_program(const DesktopWindow& window) const {
    return window.process != 0 &&
           (window.process == run_.program_left ||
            std::ranges::count(run_.own, window.process, &DesktopState::OwnWindow::process) > 0);
}

bool AgentWindow::is_new(const DesktopWindow& window) const {
    return window.id != 0 && !run_.windows.empty() && !find(run_.windows, window.id);
}

void AgentWindow::claim_windows(const std::vector<DesktopWindow>& open, const DesktopHistory& history) {
    if (run_.target && std::ranges::count(open, run_.target->window, &DesktopWindow::id) == 0)
        run_.program_left = run_.target->process;
    // Some programs only hide a window that is closed, and show it again for somebody else.
    std::erase_if(run_.own, [&](const DesktopState::OwnWindow& own) {
        return std::ranges::count(open, own.window, &DesktopWindow::id) == 0;
    });
    for (bool found_more = true; found_more;) {
        found_more = false;
        for (const DesktopWindow& window : open) {
            if (is_claimed(window) || !is_somebody_elses(window)) continue;
            const DesktopHistory::Change opened = opening_of(window, history);
            const bool is_certain =
                belongs_to_own(window, open, history) || has_started_program_of(window, opened);
            if (!is_certain && !came_up_by_itself(window, opened, history)) continue;
            run_.own.push_back({.window = window.id,
                                .title = window.title,
                                .process = window.process,
                                .owner = origin_of(window),
                                .opened = opened.at > run_.acted_from,
                                .came_up = !is_certain});
            found_more = true;
        }
    }
}

// As a dialog, or as what a dialog belongs to.
bool AgentWindow::belongs_to_own(const DesktopWindow& window, const std::vector<DesktopWindow>& open,
                                 const DesktopHistory& history) {
    // In the one that it was given the user may go on, and opens dialogs of his own there.
    const auto is_own_one = [&](const DesktopWindow& other) {
        return other.id != window.id && is_own(other) &&
               (!is_untouched(other.id) || history.user_pressed_in(other.id) == DesktopHistory::Time());
    };
    const WindowId owner = owner_of(window);
    return std::ranges::any_of(open, [&](const DesktopWindow& other) {
        return is_own_one(other) && (other.id == owner || other.owner == window.id);
    });
}

// While the run worked in its program.
bool AgentWindow::came_up_by_itself(const DesktopWindow& window, const DesktopHistory::Change& opened,
                                    const DesktopHistory& history) {
    return is_of_own_program(window) && !run_.others_acted && !is_users_dialog(window, history) &&
           opened.at > run_.acted_from && opened.at - time_to_open <= run_.acted_until &&
           opened.user_before <= run_.acted_from;
}

bool AgentWindow::has_started(const DesktopWindow& window) {
    return has_started_program_of(window, opening_of(window, run_.history()));
}

// Many a dialog names no window but its whole program. It belongs to the one used last there, or to the only
// one.
WindowId AgentWindow::owner_of(const DesktopWindow& window) {
    const auto own = std::ranges::find(run_.own, window.id, &DesktopState::OwnWindow::window);
    if (own != run_.own.end() && is_claimed(window)) return own->owner;
    if (window.owner == 0 || is_open(window.owner)) return window.owner;
    auto others = windows_.list();
    std::erase_if(others, [&](const DesktopWindow& other) {
        return other.id == window.id || other.process != window.process;
    });
    if (others.size() == 1) return others.front().id;
    const DesktopHistory history = run_.history();
    WindowId last = 0;
    DesktopHistory::Time last_used{};
    for (const DesktopWindow& other : others) {
        auto used = history.user_pressed_in(other.id);
        for (const DesktopState::OwnWindow& each : run_.own)
            if (each.window == other.id) used = std::max(used, each.used);
        if (used <= last_used) continue;
        last = other.id;
        last_used = used;
    }
    return last;
}

// Some programs don't tell whose dialog a window is. One of the run's has come of the one that it worked in.
WindowId AgentWindow::origin_of(const DesktopWindow& window) {
    const WindowId told = owner_of(window);
    const bool has_come_of_last =
        run_.target && window.process != 0 && window.process == run_.target->process && is_new(window);
    return told == 0 && has_come_of_last ? run_.target->window : told;
}

// However late its window comes. A program that the desktop starts for us carries no mark of ours.
bool AgentWindow::has_started_program_of(const DesktopWindow& window, const DesktopHistory::Change& opened) {
    if (run_.openings.empty()) return false;
    const ProgramStart start = windows_.start_of(window.process);
    return std::ranges::any_of(run_.openings, [&](const DesktopState::Opening& opening) {
        if (start.at < opening.from) return false;
        if (start.by_us) return start.at <= opening.until;
        return start.at <= opening.until + time_to_start && opened.user_before <= opening.from;
    });
}

// Where nobody keeps the history: just now, if it is new.
DesktopHistory::Change AgentWindow::opening_of(const DesktopWindow& window,
                                               const DesktopHistory& history) const {
    if (const auto known = history.windows.find(window.id); known != history.windows.end())
        return known->second.opened;
    if (!is_new(window)) return {};
    return {system_clock().steady_now(), history.user_pressed};
}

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
bool AgentWindow::has_keyed_to(const DesktopWindow& front, const DesktopHistory& history) {
    return run_.target && is_open(run_.target->window) && is_of_own_program(front) && !is_new(front) &&
           coming_forward_of(front, history).at - time_to_open <= run_.acted_until;
}

// Somebody else's window, though the run has seen it come: a link that it has clicked may have opened it.
bool AgentWindow::may_be_meant(const DesktopWindow& front, const DesktopHistory& history) const {
    if (!is_somebody_elses(front) || run_.others_acted || is_users_dialog(front, history)) return false;
    if (front.id == run_.unclaimed || was_led_to(front, history)) return true;
    return is_new(front) && (is_of_own_program(front) || !was_brought_by_user(front, history));
}

// ---- Where it goes on

void AgentWindow::begin_to_act() {
    run_.late_windows.reset();
    run_.keeps_keyboard.reset();
    if (!keeps_user_waiting_for_menu()) wait_for_keys_on_their_way();
    const DesktopHistory history = run_.history();
    claim_windows(windows_.list(), history);
    run_.program_left = 0;
    // Where the run had a menu open, his click has only closed that.
    if (const WindowId turned_to = user_has_turned_to(history)) run_.users = turned_to;
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool had_keyboard = run_.in_front == run_.users;
    // Ours has the keyboard only when he was there, perhaps before the history began.
    const bool is_in_ours = front.ours && !front.part_of_desktop, is_others = is_somebody_elses(front);
    // The one that the run was given is his when he has gone on there since.
    const auto since = is_others ? DesktopHistory::Time() : run_.acted_until;
    const bool is_where_he_reads = is_others && was_brought_by_user(front, history);
    if (is_in_ours || is_where_he_reads ||
        ((is_others || is_untouched(front.id)) && history.user_pressed_in(front.id) > since))
        run_.users = front.id;
    else if (had_keyboard && history.user_pressed_in(front.id) > history.user_pressed_in(run_.users))
        run_.users = 0; // he has turned to the run's own
    if (!front.ours && front.id == run_.users && is_writing_in(front.id, history))
        run_.users_caret = {front.id, run_.keep_caret(front)};
    // Also where he only reads: he may click there in the next moment, and write.
    const bool may_write = run_.users != 0 || is_others;
    if (auto keys = may_write ? run_.hold_users_keys() : nullptr)
        run_.users_keys = std::move(keys);
    else if (!may_write)
        run_.users_keys.reset();
    run_.acted_from = system_clock().steady_now();
    run_.acted_until = DesktopState::Time::max();
}

void AgentWindow::look_around(Shown shown) {
    if (!run_.has_begun) return begin_in(0);
    const auto open = windows_.list();
    const DesktopHistory history = run_.history();
    claim_windows(open, history);
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool is_elsewhere = front.id != 0 && !front.ours && !front.part_of_desktop &&
                              (!run_.target || front.id != run_.target->window);
    const bool is_its_dialog = run_.target && owner_of(front) == run_.target->window && is_new(front);
    const bool is_reached =
        std::exchange(run_.went_through_desktop, false) || is_own(front) || has_keyed_to(front, history);
    if (is_elsewhere && ((is_reached && was_led_to(front, history)) || is_its_dialog)) go_on_in(front);
    leave_lost_window(open);
    // It leads to its dialog also where the user has got the keyboard back before that opened.
    if (front.ours || is_somebody_elses(front))
        for (const DesktopWindow& dialog : open)
            if (run_.target && owner_of(dialog) == run_.target->window && is_new(dialog)) go_on_in(dialog);
    run_.unclaimed = may_be_meant(front, history) ? front.id : 0;

    if (shown == Shown::all) run_.keyed = {};
    auto windows = windows_in_sight();
    run_.looked_at = system_clock().steady_now();
    for (SeenWindow& window : windows) {
        window.seen_at = run_.looked_at;
        const SeenWindow* before = find(run_.windows, window.id);
        if (before && shown == Shown::nothing) window.seen_at = before->seen_at;
        if (!before || before->document == window.document) continue;
        if (!before->turned_by_user && history.user_pressed_in(window.id) <= before->seen_at) continue;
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
bool AgentWindow::has_lost_window(const std::vector<DesktopWindow>& open) {
    if (!run_.target) return false;
    const auto known = std::ranges::find(open, run_.target->window, &DesktopWindow::id);
    return known == open.end() || !is_own(*known);
}

// A dialog leads back to its window. Any other one of that program may be the user's.
void AgentWindow::leave_lost_window(const std::vector<DesktopWindow>& open) {
    if (has_lost_window(open)) {
        const WindowId owner = std::exchange(run_.target, std::nullopt)->owner;
        const auto before = std::ranges::find(open, owner, &DesktopWindow::id);
        if (before != open.end()) go_on_in(*before);
    }
    if (run_.target || !run_.awaits_window) return;
    const auto awaited =
        std::ranges::find_if(open, [&](const DesktopWindow& each) { return is_new(each) && is_own(each); });
    if (awaited != open.end()) go_on_in(*awaited);
}

std::optional<std::string> AgentWindow::note_on_front() {
    if (run_.unclaimed == 0) return std::nullopt;
    return fmt::format("\"{}\" is in front now and may be the user's. If it is the window that you need, "
                       "focus_window it first.",
                       windows_.describe(run_.unclaimed).title);
}

Result<WindowId> AgentWindow::window_to_read() {
    const auto open = windows_.list();
    claim_windows(open, run_.history());
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (is_own(front) && is_new(front)) return front.id;
    leave_lost_window(open);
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
bool AgentWindow::has_just_opened(const DesktopWindow& front) {
    return run_.keyed != DesktopState::Time() && is_own(front) && is_new(front) &&
           run_.history().user_pressed <= run_.keyed;
}

Result<std::optional<std::string>> AgentWindow::come_to_front(std::stop_token stop, Aim aim) {
    if (!run_.has_begun) begin_in(0);
    const auto open = windows_.list();
    claim_windows(open, run_.history());
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (has_just_opened(front)) go_on_in(front);
    const bool is_there = run_.target && front.id == run_.target->window;
    if (!is_there && is_own(front) && is_new(front)) {
        if (aim == Aim::control) return std::nullopt;
        return fail(
            fmt::format("the window \"{}\" has opened since you last looked and has the keyboard now, "
                        "so nothing was done. Look at it first, then do what it needs.",
                        front.title));
    }
    if (has_lost_window(open)) {
        const std::string lost = run_.target->title;
        const char* why = is_open(run_.target->window) ? "is the user's, who works there now" : "has closed";
        leave_lost_window(open);
        return fail(fmt::format(
            "the window \"{}\" that you worked in {}, so nothing was done. {}", lost, why,
            run_.target
                ? fmt::format("You are in \"{}\" now: look at it, then do what it needs.", run_.target->title)
                : "focus_window the one that you mean."));
    }
    if (!run_.target && !run_.awaits_window && is_own(front)) go_on_in(front);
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

// Since the run began to act.
WindowId AgentWindow::user_has_turned_to(const DesktopHistory& history) {
    return window_turned_to(windows_, history, run_.users, run_.acted_from,
                            [&](const DesktopWindow& window) { return is_own(window); });
}

// He may have clicked in his window just now, and be about to write.
Result<> AgentWindow::wait_for_turning_user() {
    const DesktopHistory history = run_.history();
    const bool is_busy =
        history.user_pressed_in(run_.users) > run_.acted_from || user_has_turned_to(history) != 0;
    return is_busy ? run_.without_input([] { return Result<>(); }) : Result<>();
}

// To the user's own window, where his caret is put back first.
void AgentWindow::wait_for_keys_on_their_way() {
    constexpr Milliseconds longest_way = 1s, between_looks = 10ms;
    const auto are_on_their_way = [&] {
        return !run_.keys_given_back.expired() || (run_.users_keys && run_.users_keys->have_waited() > 0ms);
    };
    for (auto waited = 0ms; waited < longest_way && are_on_their_way(); waited += between_looks)
        system_clock().sleep(between_looks);
}

bool AgentWindow::may_keep_keyboard(const DesktopHistory& history) {
    const DesktopWindow front = windows_.describe(windows_.foreground()),
                        users = windows_.describe(run_.users);
    const bool is_taken = run_.users_keys && run_.users_keys->have_waited() > 0ms;
    if (is_taken || user_has_turned_to(history) != 0 || history.user_typed_in(front.id) > run_.acted_from)
        return false;
    if (users.id == 0 || users.minimized || front.id == users.id) return false;
    // What would be lost without it. A menu takes each letter for a command, and who has just written writes
    // on.
    const bool may_wait = !is_writing_in(users.id, history);
    if (run_.writes_in_cell == front.id ||
        (may_wait && (run_.may_open_cell == front.id || windows_.has_open_menu(front.id))))
        return true;
    if (!run_.users_keys) return false; // nobody would hear his first one
    // In ours he has given the task, answered or read. While he writes a further message there, nobody acts.
    const auto at_work_since = std::max(run_.begun, system_clock().steady_now() - DesktopHistory::work_lasts);
    const bool is_at_work = !users.ours && history.user_pressed_in(users.id) > at_work_since;
    return !is_at_work || is_somebody_elses(front); // which has asked him something
}

std::function<void()> AgentWindow::end_reply() {
    if (!may_keep_keyboard(run_.history())) return give_keyboard_back(), nullptr;
    const auto give_back = way_back(windows_, run_);
    run_.keeps_keyboard = std::make_shared<FirstKey>(
        run_.users_keys, [] { return 0ms; }, give_back);
    return give_back;
}

void AgentWindow::give_keyboard_back() {
    run_.keeps_keyboard.reset();
    const DesktopHistory history = run_.history();
    if (const WindowId turned_to = user_has_turned_to(history)) run_.users = turned_to;
    const auto give_back = way_back(windows_, run_);
    const auto users_keys = std::exchange(run_.users_keys, nullptr); // handed on at the end
    run_.keys_given_back = users_keys;
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool do_keys_wait = users_keys && users_keys->have_waited() > 0ms,
               is_writing = is_writing_in(run_.users, history) || do_keys_wait;
    const auto keep_with_him = [&] {
        if (users_keys && is_writing) run_.late_windows = std::make_shared<LateWindows>(windows_, run_);
    };
    if (front.id == run_.users) return keep_with_him();
    const auto known = history.windows.find(run_.users);
    const auto turned_to =
        known == history.windows.end() ? DesktopHistory::Time() : known->second.came_forward.at;
    const bool is_wanted =
        run_.users != 0 && (is_own(front) || do_keys_wait) && is_open(run_.users) &&
        !windows_.describe(run_.users).minimized &&
        std::max(turned_to, history.user_pressed_in(run_.users)) >= history.user_clicked_in(front.id);
    if (!is_wanted) return void(run_.users = 0);
    if (!give_back()) return;
    run_.in_front = run_.users;
    keep_with_him();
}

void AgentWindow::give_back_at_first_key() {
    run_.menu = std::make_shared<OpenMenu>(windows_, run_);
    constexpr Milliseconds time_to_open_menu = 300ms;
    const auto patience = [&windows = windows_, end = system_clock().steady_now() + time_to_open_menu] {
        const bool may_be_open =
            system_clock().steady_now() < end || windows.has_open_menu(windows.foreground());
        return may_be_open ? keys_may_wait : 0ms;
    };
    run_.keeps_keyboard = std::make_shared<FirstKey>(run_.users_keys, patience, way_back(windows_, run_));
}

bool AgentWindow::take_lost_menu() {
    if (!run_.menu || !run_.menu->is_lost()) return false;
    run_.menu.reset();
    return true;
}

bool AgentWindow::is_choosing() {
    const WindowId front = windows_.foreground();
    return run_.users_keys && run_.users_keys->have_waited() < keys_may_wait &&
           is_own(windows_.describe(front)) && windows_.has_open_menu(front);
}

bool AgentWindow::keeps_user_waiting_for_menu() {
    return run_.users_keys && run_.users_keys->have_waited() > 0ms && is_choosing();
}

bool AgentWindow::got_users_keys() {
    const DesktopHistory history = run_.history();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    const bool has_typed = run_.users != 0 && front.id != run_.users &&
                           history.user_typed_in(front.id) > std::max(run_.acted_from, run_.told_of_keys) &&
                           history.user_clicked_in(front.id) < run_.acted_from;
    if (!has_typed) return false;
    claim_windows(windows_.list(), history);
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
    const DesktopHistory history = run_.history();
    const DesktopWindow front = windows_.describe(windows_.foreground());
    if (history.user_pressed_in(front.id) <= run_.acted_from || front.part_of_desktop) return false;
    claim_windows(windows_.list(), history);
    return !is_own(front);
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
