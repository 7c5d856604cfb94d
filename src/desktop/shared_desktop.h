#pragma once

#include "platform/user_activity.h"
#include "platform/users_keys.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>

namespace zizo {

// What a run asks the desktop that it shares with the user: about him, and about what windows show. There is
// one for all runs.
class SharedDesktop {
public:
    virtual ~SharedDesktop() = default;
    static SharedDesktop& of_nobody() {
        static SharedDesktop nobodys;
        return nobodys;
    }

    // Kept as long as somebody holds this.
    virtual std::shared_ptr<void> keep_history() { return nullptr; }
    virtual DesktopHistory history() { return {}; }
    virtual bool has_user_rested(Milliseconds) { return true; } // for so long, with mouse and keyboard
    virtual bool is_user_writing_to_us() { return false; }      // what he has not sent yet

    // What he types waits as long as somebody holds this. Null: somebody else does, or this desktop can't.
    virtual std::shared_ptr<UsersKeys> hold_users_keys() { return nullptr; }
    // Where he writes in that window. What it returns puts the caret back to there, and goes on then.
    using PutBack = std::function<void(std::function<void()> then)>;
    virtual PutBack keep_caret(const DesktopWindow&) {
        return [](const std::function<void()>& then) { then(); };
    }
    virtual void press_escape() {}

    virtual std::string page_address(WindowId) { return {}; } // empty: it shows none, or doesn't tell
    // For whoever goes on meanwhile: null until it has come.
    using PageAddress = std::shared_ptr<std::atomic<std::shared_ptr<const std::string>>>;
    virtual PageAddress ask_for_page(WindowId) { return nullptr; }
    // What a click there would press, and in which window. Empty: the window doesn't tell.
    virtual std::string control_at(WindowId, Point) { return {}; }
};

} // namespace zizo
