#pragma once

#include <cstdint>

namespace zizo {

// What a program does in its own way because of the toolkit that it is built on. All that we do differently
// for it follows from here, but for how it tells its controls (linux/atspi/).
struct ProgramTraits {
    bool shows_windows = false;
    bool is_made_of_pages = false; // in which no button takes keys
    bool is_silent_form = false;   // that tells nothing to screen readers

    bool tells_kinds_of_popups = false; // also of suggestions that it doesn't tell of otherwise
    bool hides_open_cells = false;      // it tells of all fields but those in which a cell is written

    // At once, and again for the page when that has time: also for one without a field, so it tells nothing
    // of whether the text has arrived.
    bool reads_clipboard_twice = false;
    bool takes_long_text_whole = false; // from an assistive program
    bool turns_late_to_method = false;  // of input, in each field only with the first key there
    bool mixes_unanswered_keys = false; // that come before ibus has answered the last one
    bool is_late_with_letters = false;  // and drops a copy when it is busy
};

// Whatever was loaded into it until now.
ProgramTraits traits_of(std::uint32_t process);
// As a terminal does for the shell that it shows.
bool holds_pseudo_terminal(std::uint32_t process);

} // namespace zizo
