#pragma once

#include "desktop/keyboard.h"
#include "overlay/copied_text.h"
#include "overlay/mended_text.h"
#include "platform/field_text.h"
#include "platform/user_activity.h"

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace zizo {

struct QuillDesktop {
    DesktopWindows& windows;
    Input& input;
    Keyboard& keyboard;
    Clipboard& clipboard;
    UserActivity& activity;
};

// Copies what is selected in the program that has the keyboard, and pastes over it, as its user would. As
// long as this lives his own keys wait, or they would replace what is selected.
struct QuillHands : QuillDesktop {
    QuillHands(const QuillDesktop& desktop, const DesktopWindow& window, UsersKeys* users_keys,
               std::stop_token stop);

    Result<> pause(Milliseconds duration) const;
    Result<> press(std::string_view combo) const { return keyboard.press_key_combo(combo, window.id); }
    Result<> extend_selection(std::string_view arrow, std::size_t steps) const; // at once
    void let_go() const;                                                        // of what is selected
    Milliseconds users_keys_have_waited() const { return users_keys ? users_keys->have_waited() : 0ms; }

    Result<std::string> copy() const; // empty when there is nothing to copy
    Result<ClipboardContent> last_copy() const;
    Result<std::string> copy_selection() const; // empty when nothing is selected
    // Both leave selected what they copy.
    Result<std::string> copy_up_to_caret() const;
    Result<std::string> copy_all() const;
    // The same with line feeds. Some pages hear a moment later what is selected.
    Result<std::string> copy_until(const std::function<bool(std::string_view)>& is_wanted) const;
    // False: it isn't there, and the caret is where it was.
    Result<bool> select_from_caret(std::string_view text, bool leftwards = false) const;
    Result<> paste_over(std::string_view wanted, std::string_view text) const;
    Result<> has_stayed_in_front() const;

    static constexpr Milliseconds longest_wait = 10s; // of his keys
    static constexpr Milliseconds after_select = 80ms;

    DesktopWindow window;
    UsersKeys* users_keys; // null: they don't wait
    std::stop_token stop;
    TextKeys keys;
    std::shared_ptr<FieldText> field; // null: the program tells of none

private:
    Result<std::string> copy_from_begin(Result<std::string> (QuillHands::*copy)() const) const;
    bool has_selected(std::string_view line) const;
    struct Copied {
        bool anything = false; // an empty text too
        std::optional<std::string> text{};
    };

    Result<Copied> copy_over(std::string_view marker) const;
    Result<std::optional<std::string>> wait_for_other_text(std::string_view marker) const;
    bool reads_keys() const;

    std::jthread waiting_;
    mutable bool copies_no_line_ = false; // where nothing is selected, as has been seen
};

std::unexpected<Failure> clipboard_unavailable(const Failure& why);
std::string with_line_feeds(std::string text); // in place of CRLF and CR

} // namespace zizo
