#pragma once

#include "base/workers.h"
#include "platform/clipboard.h"
#include "platform/desktop_windows.h"
#include "platform/input.h"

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
    Keyboard(Input& input, Clipboard& clipboard, DesktopWindows& windows, Workers& workers)
        : input_(input), clipboard_(clipboard), windows_(windows), restores_(workers) {}

    Result<> type_unicode_text(std::string_view text, std::stop_token stop = {}) {
        return input_.type_text(text, std::move(stop));
    }

    // "ctrl+shift+t". Fails with "unknown key: {}" before any key goes down.
    Result<> press_key_combo(std::string_view combo);
    Result<> press_keys(std::span<const std::string> combos,
                        std::stop_token stop = {}); // up to the first failure

    // Through the clipboard. The user's own text comes back there half a second later, unless somebody copied
    // something meanwhile.
    Result<> paste_text(std::string_view text, std::stop_token stop = {});

private:
    Result<> press_paste(std::string_view text, std::stop_token stop);
    std::optional<std::string> users_text();
    void give_back_later(Clipboard::Copy pasted);

    Input& input_;
    Clipboard& clipboard_;
    DesktopWindows& windows_;

    std::mutex pasting_;
    Clipboard::Copy pasted_ = 0;            // the last paste whose restore is still to come; 0: none
    std::optional<std::string> users_text_; // what the clipboard held before it, when that was text
    WorkQueue restores_;
};

std::vector<std::string> split_key_combos(std::string_view keys); // "ctrl+a, delete"

} // namespace zizo
