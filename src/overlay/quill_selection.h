#pragma once

#include "desktop/keyboard.h"

#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

// What Quill took out of another program.
struct TakenText {
    std::string text;         // as the program gave it, with its line ends
    bool whole_field = false; // nothing was selected
};

std::string with_line_feeds(std::string text); // in place of CRLF and CR

// The selection in the program that has the keyboard, reached as its user would: by keys and the clipboard.
// The user's own text is back on the clipboard when a call returns.
class QuillSelection {
public:
    QuillSelection(Input& input, Keyboard& keyboard, Clipboard& clipboard)
        : input_(input), keyboard_(keyboard), clipboard_(clipboard) {}

    // The selection, else the whole field. Empty when there is neither.
    Result<TakenText> take(const DesktopWindow& window, std::stop_token stop);

    // Sees to it that exactly this is selected, so that a paste replaces it. The user may have clicked
    // meanwhile, and GTK drops its selection as soon as a word is selected in any other program, Quill
    // included. False: it isn't there any more.
    Result<bool> select_again(const TakenText& taken, std::stop_token stop);

private:
    Result<std::string> copy_selection_via_clipboard(Milliseconds limit, const std::stop_token& stop);
    Result<std::optional<std::string>> copy_over(std::string_view marker, Milliseconds limit,
                                                 const std::stop_token& stop);
    Result<std::string> copy_whole_field(const std::stop_token& stop);
    Result<bool> select_beside_caret(std::string_view wanted, const std::stop_token& stop);
    Result<> extend_selection(std::string_view arrow, std::size_t steps, const std::stop_token& stop);

    Input& input_;
    Keyboard& keyboard_;
    Clipboard& clipboard_;
};

} // namespace zizo
