#pragma once

#include "base/workers.h"
#include "desktop/text_keys.h"
#include "platform/clipboard.h"
#include "platform/input.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Types, presses and pastes into the program that has the focus. From any thread.
class Keyboard {
public:
    // `may_press` is asked before each key.
    Keyboard(
        Input& input, Clipboard& clipboard, DesktopWindows& windows, KeyboardFocus& focus, Workers& workers,
        std::function<Result<>()> may_press = [] { return Result<>(); })
        : input_(input), clipboard_(clipboard), windows_(windows), focus_(focus),
          may_press_(std::move(may_press)), restores_(workers) {}

    // Without a `pace` it asks for that of the place.
    Result<> type_unicode_text(std::string_view text, std::stop_token stop = {},
                               const Addressee& only_in = {}, std::optional<Pace> pace = std::nullopt);
    // For several keys in a row, as in Input.
    std::shared_ptr<void> put_input_method_aside() { return input_.put_input_method_aside(); }
    std::shared_ptr<UsersKeys> hold_users_keys() { return input_.hold_users_keys(); }

    // "ctrl+shift+t". Fails with "unknown key: {}" before any key goes down.
    Result<> press_key_combo(std::string_view combo, const Addressee& only_in = {});
    // Up to the first failure.
    Result<> press_keys(std::span<const std::string> combos, std::stop_token stop = {},
                        const Addressee& only_in = {});
    // A combination may bring another window to the front, so it is asked for each whom it is meant for.
    using Address = std::function<Result<Addressee>(const std::string& combo)>;
    Result<> press_keys(std::span<const std::string> combos, std::stop_token stop, const Address& address);

    // What has the keyboard there now.
    FocusedControl control_in(const DesktopWindow& window, const std::stop_token& stop);
    std::unique_ptr<FieldText> text_in(const DesktopWindow& window, const std::stop_token& stop) {
        return focus_.text_in(window, stop);
    }
    // As they are for that.
    TextKeys text_keys_of(const DesktopWindow& window, const std::stop_token& stop = {}) {
        return zizo::text_keys_of(window, [&] { return control_in(window, stop); });
    }
    bool types_into_terminal(const DesktopWindow& window, const std::stop_token& stop = {}) {
        return zizo::types_into_terminal(window, [&] { return control_in(window, stop); });
    }
    // Whether a field has the keyboard there, as far as that has just been asked.
    bool has_field(const DesktopWindow& window, const std::stop_token& stop = {});
    // Whether that is a list's cell which forgets what is typed when the keyboard leaves.
    bool types_into_cell(const DesktopWindow& window, const std::stop_token& stop = {});

    // Through the clipboard, which is given back soon after, unless somebody copied something meanwhile. If
    // the user pastes, that waits for it.
    // Fails when the program hasn't fetched the text: it has no field that takes one, or it hangs. Also when
    // it asks the user first, unless `answers` does so, or when `has_arrived` fails, which finds the text
    // still on the clipboard.
    Result<> paste_text(std::string_view text, std::stop_token stop = {},
                        const std::function<Result<>()>& has_arrived = {}, Addressee only_in = {},
                        const std::function<bool()>& answers = {});
    static std::unexpected<Failure> not_taken(); // how it fails then
    enum class Entered { by_paste, by_keys };
    // By keys when the clipboard can't be used or given back, and only a single line: a line end may send
    // what came before it.
    Result<Entered> paste_or_type(std::string_view text, std::stop_token stop = {},
                                  const Addressee& only_in = {}, const std::function<bool()>& answers = {});

private:
    struct Paste {
        Clipboard::Copy copy = 0;
        std::string text;
        WindowId window = 0;
        std::uint64_t reads_before = 0; // some programs read every text as soon as it is there
        std::uint64_t reads_due = 1;
        bool hangs = false; // its program would paste what is there when it goes on
    };
    Result<Paste> lend_clipboard(std::string text, WindowId window);
    Result<> wait_until_read(const Paste& paste, const std::stop_token& stop);
    bool is_lent(const Paste& paste); // the clipboard still has our text
    Pace pace_of(std::string_view text, WindowId window, const std::stop_token& stop);
    FocusedControl just_asked_in(const DesktopWindow& window, const std::stop_token& stop);
    bool is_read(const Paste& paste, std::uint64_t times);
    bool is_read_within(const Paste& paste, std::uint64_t times, Milliseconds limit,
                        const std::stop_token& stop);
    bool has_asked(const DesktopWindow& window, const std::stop_token& stop);
    void give_back_later(Paste paste);
    void give_back(const Paste& paste);

    Input& input_;
    Clipboard& clipboard_;
    DesktopWindows& windows_;
    KeyboardFocus& focus_;
    std::function<Result<>()> may_press_;

    struct Answer {
        WindowId window = 0;
        std::chrono::steady_clock::time_point at;
        FocusedControl control;
    };
    std::mutex asking_;
    Answer last_answer_; // of what has the keyboard

    std::mutex pasting_;
    std::optional<Paste> pasted_;         // the last one, while its restore is still to come
    std::atomic<Clipboard::Copy> newest_; // of ours
    ClipboardContent users_content_;      // what the clipboard held before it
    std::shared_ptr<void> users_pastes_;  // wait until it is back
    WorkQueue restores_;
};

bool is_quickly_typed(std::string_view text); // a short line

std::vector<std::string> split_key_combos(std::string_view keys); // "ctrl+a, delete"

} // namespace zizo
