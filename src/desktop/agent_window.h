#pragma once

#include "base/result.h"
#include "desktop/desktop_state.h"
#include "desktop/input_turn.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace zizo {

// The window that a run works in. Another run, the user or a program may put a different one to the front at
// any time, and our own windows are never meant: what the run does must still reach its own (see RunWindows).
class AgentWindow {
public:
    AgentWindow(DesktopWindows& windows, DesktopState& run, InputTurn& turn = InputTurn::of_nobody())
        : windows_(windows), run_(run), turn_(turn) {}

    void begin_in(WindowId window);                // none: in the one in front, unless ours
    void set_agent_target_window(WindowId window); // no window: keeps the last one
    void note_opened(const DesktopWindow& window);
    void note_click(Point place); // or is about to
    void await_window();          // of what it has opened; until then it works in none
    // Its keyboard or its mouse is about to act there. Most keys stay in the cell that it writes in.
    void note_use(WindowId window, bool leaves_cell = true);
    // What is selected there was selected by the user, and not by the run or for it.
    bool is_selection_users(const DesktopWindow& window) const;
    bool is_own(const DesktopWindow& window) const { return run_.is_own(window, run_.history()); }
    // When the user last pressed something in it or in a dialog of it.
    DesktopHistory::Time used_by_user(const DesktopWindow& window);
    bool has_started(const DesktopWindow& window) { return run_.has_started(window, now()); } // its program

    // It has mouse and keyboard now. What has come since it last had them is sorted out first.
    void begin_to_act();
    // The run has acted, or was told or shown what is there. It goes on where its own doing has led.
    // Nobody counts as having looked at what the model wasn't shown.
    enum class Shown { all, picture, nothing };
    void look_around(Shown shown = Shown::all);
    // The model is given this picture, and points at places on it from now on. It has looked around by that,
    // unless the picture comes unasked, as most frames of a film do.
    enum class Comes { as_result, in_between };
    void note_picture(Screenshot picture, Comes comes = Comes::as_result);

    // For the model, when another window than its own has come to the front without the user.
    std::optional<std::string> note_on_front();

    // What the run means by "the window in front". Whoever only reads leaves all windows where they are.
    Result<WindowId> window_to_read();

    // By what their program tells, another window of the same title and place may be taken for this one: only
    // which is in front is certain.
    bool has_twin(WindowId window);

    // Before keys or the mouse are used: the run's window comes to the front where another one is. The note
    // says so. Fails with what the model has to do.
    enum class Aim { focus, control }; // which is found by its name, also in a window that has just opened
    Result<std::optional<std::string>> come_to_front(std::stop_token stop = {}, Aim aim = Aim::focus);
    // He has clicked or written in a window of his own since the run began to act, and may be about to write.
    bool has_user_turned();
    Result<> wait_for_turning_user();

    // It has acted: from now on the user's window gets the keyboard back at his first key.
    void end_action();
    // The window that the user was in gets it again, and with it what he has typed meanwhile.
    void give_keyboard_back();
    // After a reply: at once to him who is at work there. Else the run keeps its place, whatever it has open,
    // until his first key. What it returns gives the keyboard back before that, from any thread.
    std::function<void()> end_reply();
    // Closed for the user, with what the run meant to choose there. Said once: whoever asks tells the model.
    bool take_lost_menu();
    // Since the run began to act, or was told of the last ones: he had not seen yet that it has the keyboard.
    bool got_users_keys();
    std::optional<std::string> note_on_users_keys();

    // He has clicked or typed there since the last picture, so that something else may be selected. It is
    // asked until the model has been told.
    bool has_user_worked_unseen(WindowId window);
    void user_is_told_of(WindowId window);

    // Before the mouse acts. Our windows lie above all others, and the model's pictures leave them out: as
    // long as the way is held, a click goes through them. Fails, with what the model has to do, when
    // something else would get it than that window, or than what the last picture shows there.
    using Way = std::shared_ptr<void>;
    Result<Way> way_to(Point place, WindowId window);
    Result<Way> way_to_pictured(Point place);

private:
    DesktopNow now() { return {windows_, run_.history()}; }
    DesktopState::OwnWindow& go_on_in(const DesktopWindow& window, const DesktopNow& now);
    void ask_for_page();
    void leave_lost_window(const DesktopNow& now);
    void find_users_window(const DesktopNow& now);
    bool may_keep_keyboard(const DesktopNow& now);
    bool has_typed_in(WindowId window, const DesktopHistory& history) const;
    Result<bool> check_what_it_shows(WindowId window);
    std::optional<bool> is_same_page(WindowId window);
    Result<Way> way_through_ours(Point place);
    bool is_open(WindowId window);
    bool would_get_click(WindowId window, Point place);

    DesktopWindows& windows_;
    DesktopState& run_;
    InputTurn& turn_;
};

} // namespace zizo
