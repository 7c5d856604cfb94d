/*
 * Tells the runs whether the user is at work, and does things on his desktop without holding up
 * the caller. Unsent texts, kept by window under the lock, and an atomic count of texts being
 * written for him decide whether he counts as writing. Whether he has rested is judged from the
 * activity data alone. Caret and page address are left to the workers, whose tasks use this
 * object's parts and need them alive.
 */
#include "desktop/users_desktop.h"

#include <algorithm>

namespace zizo {

void UsersDesktop::note_unsent_text(std::string_view window, bool waits) {
    const std::lock_guard held(lock_);
    if (waits)
        unsent_texts_.insert_or_assign(std::string(window), clock_.steady_now());
    else if (const auto text = unsent_texts_.find(window); text != unsent_texts_.end())
        unsent_texts_.erase(text);
}

std::shared_ptr<void> UsersDesktop::write_for_user() {
    ++written_for_user_;
    // Owns nothing: the deleter lowers the count when the last copy goes, so with two holders he
    // counts as writing until both have let go.
    return {this, [this](void*) { --written_for_user_; }};
}

bool UsersDesktop::is_user_writing_to_us() {
    if (written_for_user_ > 0) return true;
    const std::lock_guard held(lock_);
    return std::ranges::any_of(unsent_texts_, [&](const auto& text) {
        return clock_.steady_now() - text.second < DesktopHistory::work_lasts;
    });
}

// Who holds a button draws, selects or drags, however long he rests. Where our own input came last, only what
// he has pressed tells of him.
bool UsersDesktop::has_user_rested(Milliseconds length) {
    const auto idle = parts_.activity.since_user_input();
    const auto since_press = clock_.steady_now() - parts_.activity.history().user_pressed;
    return (!idle || *idle >= length) && since_press >= length && !parts_.activity.is_button_held();
}

SharedDesktop::PutBack UsersDesktop::keep_caret(const DesktopWindow& window) {
    auto put_back = parts_.focus.keep_caret_in(window);
    if (!put_back) return SharedDesktop::keep_caret(window);
    return [&workers = parts_.workers, put_back](const std::function<void()>& then) {
        workers.run([put_back, then](const std::stop_token& stop) {
            put_back(stop);
            then();
        });
    };
}

SharedDesktop::PageAddress UsersDesktop::ask_for_page(WindowId window) {
    auto address = std::make_shared<PageAddress::element_type>();
    parts_.workers.run([this, window, address](std::stop_token) {
        address->store(std::make_shared<const std::string>(page_address(window)));
    });
    return address;
}

} // namespace zizo
