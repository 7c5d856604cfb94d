#pragma once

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
    }
    void new_conversation() { set_conversation_id(std::nullopt); }
    // When that one is deleted.
    void forget(const std::string& id) {
        const std::lock_guard held(lock_);
        if (id_ == id) id_.reset();
    }

    // Another's begins anew.
    void belongs_to(const std::string& user) {
        const std::lock_guard held(lock_);
        if (!user_.empty() && user_ != user) id_.reset();
        user_ = user;
    }

    // What a turn continues, and for whom, taken when he sends it: answers may take minutes.
    struct Turn {
        std::optional<std::string> conversation{};
        std::string user{}; // his id; empty: it is not known
    };
    Turn begin_turn() const {
        const std::lock_guard held(lock_);
        return {id_, user_};
    }
    // It was filed there. The next turn continues it, unless the user has gone to another
    // conversation, or another user has come.
    void end_turn(const Turn& turn, const std::string& filed_in) {
        const std::lock_guard held(lock_);
        if (id_ == turn.conversation && user_ == turn.user) id_ = filed_in;
    }
    // The user himself goes there with the answer, wherever he has been meanwhile.
    void go_on_in(const Turn& turn, const std::string& filed_in) {
        const std::lock_guard held(lock_);
        if (user_ == turn.user) id_ = filed_in;
    }

private:
    mutable std::mutex lock_;
    std::optional<std::string> id_;
    std::string user_;
};

} // namespace zizo
