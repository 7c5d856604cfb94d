#pragma once

#include "base/result.h"
#include "desktop/desktop_state.h"
#include "platform/desktop_windows.h"

#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The window that a run works in. Another run, the user or a program may put a different one to the front at
// any time, and our own windows are never meant: what the run does must still reach its own.
//
// A run's own are the window that its task was given for; those that it has focused, opened, clicked in or
// reached by its keys; their dialogs, and the windows that these belong to; those of programs that it has
// started; and what the program of one of these opens right after the run has acted, unless the user has
// pressed anything meanwhile. Every other window is taken for the user's. Looking changes nothing about this.
class AgentWindow {
public:
    AgentWindow(DesktopWindows& windows, DesktopState& run) : windows_(windows), run_(run) {}

    void begin_in(WindowId window); // none: in the one in front, unless ours
    void set_agent_target_window(WindowId window, std::string title); // no window: keeps the last one
    void note_opened(const DesktopWindow& window);
    void note_click(Point place);   // or is about to
    void await_window();            // of what it has opened; until then it works in none
    void note_use(WindowId window); // its keyboard or its mouse is about to act there
    // What is selected there was selected by the user, and not by the run or for it.
    bool is_selection_users(WindowId window) const;
    bool is_own(const DesktopWindow& window) const;
    // When the user last pressed something in it or in a dialog of it.
    DesktopHistory::Time used_by_user(const DesktopWindow& window);
    WindowId user_has_turned_to(const DesktopHistory& history);
    Result<> wait_for_turning_user();
    // Its own only since the task was given there or it was looked at: whoever writes in it is the user.
    bool is_untouched(WindowId window) const;
    bool has_started(const DesktopWindow& window); // its program

    // It has mouse and keyboard now. What has come since it last had them is sorted out first.
    void begin_to_act();
    // The run has acted, or was told or shown what is there. It goes on where its own doing has led.
    // Nobody counts as having looked at what the model wasn't shown.
    enum class Shown { all, nothing };
    void look_around(Shown shown = Shown::all);
    std::vector<SeenWindow> windows_in_sight();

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
    // The window that the user was in gets it again, and with it what he has typed meanwhile.
    void give_keyboard_back();
    // After a reply: at once to him who is at work there. Else the run keeps its place, whatever it has open,
    // until his first key. What it returns gives the keyboard back before that, from any thread.
    std::function<void()> end_reply();
    // Closed for the user, with what the run meant to choose there. Said once: whoever asks tells the model.
    bool take_lost_menu();
    // From an open menu, and has the keyboard for it.
    bool is_choosing();
    // He writes on in his own window, but what he types waits until the run has chosen.
    bool keeps_user_waiting_for_menu();
    // Since the run began to act, or was told of the last ones: he had not seen yet that it has the keyboard.
    bool got_users_keys();
    std::optional<std::string> note_on_users_keys();
    // He has clicked in one of his own since, which would get the run's next key.
    bool has_lost_keyboard();

    // From now on that window gets it back at his first key, whatever the run is at. An open menu is left a
    // moment for the next action.
    void give_back_at_first_key();

    // Whether he has clicked or typed there since the last picture, so that something else may be selected.
    // Said once: whoever asks tells the model.
    bool has_user_worked_unseen(WindowId window);

    // Before the mouse acts. Our windows lie above all others, and the model's pictures leave them out: as
    // long as the way is held, a click goes through them. Fails, with what the model has to do, when
    // something else would get it than that window, or than what the last picture shows there.
    using Way = std::shared_ptr<void>;
    Result<Way> way_to(Point place, WindowId window);
    Result<Way> way_to_pictured(Point place);
    SeenWindow* pictured_at(Point place); // none: what lies there is no window

private:
    bool is_open(WindowId window);
    bool is_new(const DesktopWindow& window) const;
    bool is_users_dialog(const DesktopWindow& window, const DesktopHistory& history) const;
    bool is_of_own_program(const DesktopWindow& window) const;
    bool is_claimed(const DesktopWindow& window) const;
    bool is_somebody_elses(const DesktopWindow& window) const;

    void claim_windows(const std::vector<DesktopWindow>& open, const DesktopHistory& history);
    bool belongs_to_own(const DesktopWindow& window, const std::vector<DesktopWindow>& open,
                        const DesktopHistory& history);
    bool came_up_by_itself(const DesktopWindow& window, const DesktopHistory::Change& opened,
                           const DesktopHistory& history);
    WindowId owner_of(const DesktopWindow& window);
    WindowId origin_of(const DesktopWindow& window);
    bool has_started_program_of(const DesktopWindow& window, const DesktopHistory::Change& opened);
    DesktopHistory::Change opening_of(const DesktopWindow& window, const DesktopHistory& history) const;
    bool was_led_to(const DesktopWindow& front, const DesktopHistory& history) const;
    bool was_brought_by_user(const DesktopWindow& front, const DesktopHistory& history) const;
    DesktopHistory::Change coming_forward_of(const DesktopWindow& front, const DesktopHistory& history) const;
    bool has_keyed_to(const DesktopWindow& front, const DesktopHistory& history);
    bool may_be_meant(const DesktopWindow& front, const DesktopHistory& history) const;
    void go_on_in(const DesktopWindow& window);
    bool has_lost_window(const std::vector<DesktopWindow>& open);
    void leave_lost_window(const std::vector<DesktopWindow>& open);
    bool has_just_opened(const DesktopWindow& front);

    bool may_keep_keyboard(const DesktopHistory& history);
    void wait_for_keys_on_their_way();
    Result<> shows_what_was_seen(WindowId window);
    std::optional<bool> is_same_page(WindowId window);
    Result<Way> way_through_ours(Point place);
    bool would_get_click(WindowId window, Point place);

    DesktopWindows& windows_;
    DesktopState& run_;
};

// A title without what changes by itself: whether all is saved, and how many messages are new.
std::string document_in_title(std::string_view title);

} // namespace zizo
