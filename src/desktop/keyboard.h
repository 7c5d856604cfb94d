#pragma once

#include "base/workers.h"
#include "platform/clipboard.h"
#include "platform/desktop_windows.h"
#include "platform/input.h"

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
    Keyboard(Input& input, Clipboard& clipboard, DesktopWindows& windows, Workers& workers)
        : input_(input), clipboard_(clipboard), windows_(windows), restores_(workers) {}

    Result<> type_unicode_text(std::string_view text, std::stop_token stop = {}) {
        return input_.type_text(text, std::move(stop));
    }

    // "ctrl+shift+t". Fails with "unknown key: {}" before any key goes down.
    Result<> press_key_combo(std::string_view combo);
    // Up to the first failure. A combination may bring another window to the front, so `may_go_on` is asked
    // before each further one.
    Result<> press_keys(std::span<const std::string> combos, std::stop_token stop = {},
                        const std::function<Result<>()>& may_go_on = {});

    // Through the clipboard. The user's own text comes back there half a second later, unless somebody copied
    // something meanwhile.
    Result<> paste_text(std::string_view text, std::stop_token stop = {});
    enum class Entered { by_paste, by_keys };
    Result<Entered> paste_or_type(std::string_view text, std::stop_token stop = {}); // without a clipboard

private:
    struct Paste {
        Clipboard::Copy copy = 0;
        std::chrono::steady_clock::time_point at;
        std::uint64_t reads_before = 0; // some desktops read every text as soon as it is there
    };
    bool wait_until_read(const Paste& paste, const std::stop_token& stop);
    std::optional<std::string> users_text();
    void give_back_later(Paste paste);

    Input& input_;
    Clipboard& clipboard_;
    DesktopWindows& windows_;

    std::mutex pasting_;
    std::optional<Paste> pasted_;           // the last one, while its restore is still to come
    std::optional<std::string> users_text_; // what the clipboard held before it, when that was text
    WorkQueue restores_;
};

std::vector<std::string> split_key_combos(std::string_view keys); // "ctrl+a, delete"

} // namespace zizo
