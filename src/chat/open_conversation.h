#pragma once

#include "backend/user_session.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

// The conversation that the next turn continues; none: it begins a new one. The Lens has one, and the other
// windows share one, which they set before each turn. It does not outlast the program.
class OpenConversation {
public:
    std::optional<std::string> current_conversation() const {
        const std::lock_guard held(lock_);
        return id_;
    }
    void set_conversation_id(const std::optional<std::string>& id) {
        const std::lock_guard held(lock_);
        id_ = id;
        if (!id) ++begun_;
    }
    void new_conversation() { set_conversation_id(std::nullopt); }
    void moved(const std::string& earlier, const std::string& now) { // it has another id
        const std::lock_guard held(lock_);
        if (id_ == earlier) id_ = now;
    }
    // When that one is deleted.
    void forget(const std::string& id) {
        const std::lock_guard held(lock_);
        if (id_ == id) id_.reset();
    }

    // What a turn continues, and for whom, taken when he sends it: answers may take minutes.
    struct Turn {
        UserSession user;
        std::optional<std::string> conversation{};
        std::uint64_t begun = 0; // which new one, where it has no id yet
    };
    Turn begin_turn(UserSession user) const {
        const std::lock_guard held(lock_);
        return {std::move(user), id_, begun_};
    }
    // It was filed there. The next turn continues it, unless the user has gone to another
    // conversation, or another user has come.
    void end_turn(const Turn& turn, const std::string& filed_in) {
        const std::lock_guard held(lock_);
        const bool is_there = id_ == turn.conversation && (id_ || begun_ == turn.begun);
        if (is_there && !turn.user.has_left()) id_ = filed_in;
    }
    // The user himself goes there with the answer, wherever he has been meanwhile.
    void go_on_in(const Turn& turn, const std::string& filed_in) {
        const std::lock_guard held(lock_);
        if (!turn.user.has_left()) id_ = filed_in;
    }

private:
    mutable std::mutex lock_;
    std::optional<std::string> id_;
    std::uint64_t begun_ = 0; // new ones
};

} // namespace zizo
