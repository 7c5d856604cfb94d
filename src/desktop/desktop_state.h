#pragma once

#include "desktop/keyboard_loan.h"
#include "desktop/screen_capture.h"
#include "platform/accessibility.h"

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace zizo {

// A control of another program as the model sees it.
struct ElementRecord {
    std::string id;                          // "u1", "u2": never given to another one in the same run
    std::string role;                        // "button", "checkbox"
    std::string name, value, automation_id;  // at most 160 characters and "…"
    std::vector<std::string> actions;        // of "value", "invoke", "toggle", "select", "expand"
    std::int32_t x = 0, y = 0, w = 0, h = 0; // screen pixels
    bool enabled = true, offscreen = false;
    std::optional<bool> checked{}; // none: it can't be

    Point center() const { return {x + w / 2, y + h / 2}; }
    bool clickable() const { return w > 0 && h > 0 && !offscreen; }
};

struct FoundElement {
    AccessibleNode node;
    ElementRecord record;
    WindowId window = 0;
    // The first texts of the row that it is in, as many as tell that from the others, and how far up in what
    // holds the element the row is.
    std::vector<std::string> row{};
    std::size_t row_level = 0;
    bool alone = false; // no other one had its name, its role and its row
};

// The last picture that a run has given the model, whose coordinates mean places on it. AgentWindow notes it.
struct GivenPicture : Screenshot {
    SharedDesktop::PageAddress page{}; // of what the run's window shows; it comes while the model thinks
    WindowId page_in = 0;
};

// What a run did last with its mouse or its keys. `AgentWindow::note_use` begins it anew before each time.
struct LastUse {
    WindowId window = 0; // 0: it went to the desktop itself
    DesktopHistory::Time at{};
    DesktopHistory::Time keyed{};      // when its keys were pressed, of which the model has seen nothing yet
    bool went_through_desktop = false; // a menu of the desktop's or Alt+Tab, which lead to any window
    bool may_open_cell = false;        // which would close without the keyboard
    bool went_on_to_next = false;      // field or cell, which nobody has chosen
    bool has_menu = false;             // open, when it looked afterwards
    WindowId unseen_program = 0;       // opened since by its name; the model has had no picture of it

    // A dialog. What was pressed lights up at once, and what was written shows or closes its suggestions; the
    // dialog itself closes later.
    enum class Answered { nothing, by_press, by_text };
    Answered answered = Answered::nothing;
};

// What one run knows of the desktop. Whatever others do there, it stays as this run has left it.
struct DesktopState : RunWindows {
    SharedDesktop* shared = &SharedDesktop::of_nobody(); // which it asks for the rest; never null
    DesktopHistory history() const { return shared->history(); }

    Time begun{};               // to use the desktop; none: it hasn't yet
    bool awaits_window = false; // of the program that it has opened last, which has shown none yet

    GivenPicture picture{};
    WindowId in_front = 0; // when it last acted or looked
    Time looked_at{};
    LastUse last_use{};
    bool launcher_may_be_open = false; // which runs what is typed there; the run has pressed its keys
    // In front when it last looked, and opened by the user or by what the run has done.
    WindowId unclaimed = 0;

    std::shared_ptr<KeyboardLoan> loan{}; // since it first took the keyboard
    Time told_of_keys{};
    WindowId writes_in_cell = 0; // which would forget the text without the keyboard

    std::string told_selection{}; // of the user's: the next text may replace it
    std::string told_line{};      // that he has begun in a terminal: likewise go behind it

    std::vector<FoundElement> found{}; // by its searches, which gave them their ids
    std::size_t ids_given = 0;
    std::map<ElementReference, std::string> told_values{}; // of the fields that it was told of
    std::set<std::string> clicked_texts{};                 // of what it has clicked last, and of its row
};

} // namespace zizo
