#pragma once

#include "base/clock.h"
#include "base/descriptor.h"

#include <sys/eventfd.h>

#include <condition_variable>
#include <expected>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>
#include <utility>

namespace zizo {

// Stops when any of its sources does.
class AnyStop {
public:
    AnyStop(std::stop_token first, std::stop_token second)
        : first_(std::move(first), Forward{source_}), second_(std::move(second), Forward{source_}) {}
    std::stop_token token() const { return source_.get_token(); }

private:
    std::stop_source source_;
    struct Forward {
        std::stop_source source;
        void operator()() { source.request_stop(); }
    };
    std::stop_callback<Forward> first_, second_;
};

// For a wait in poll(): a descriptor that can be read from once the stop has come.
class StopDescriptor {
public:
    explicit StopDescriptor(std::stop_token stop)
        : event_(stop.stop_possible() ? ::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK) : -1),
          wake_(std::move(stop), Wake{event_.get()}) {}
    int get() const { return event_.get(); } // negative when no stop can come: poll() skips it

private:
    struct Wake {
        int event;
        void operator()() const { ::eventfd_write(event, 1); }
    };
    Descriptor event_;
    std::stop_callback<Wake> wake_;
};

// An answer that somebody else gives once. Tells a value, an answerer who left without one, a time-out and a
// stop apart:
//
//     OneAnswer<bool> answer;
//     ask_the_user(answer.sender());
//     const auto allowed = answer.wait(300s, stop);
template<class T>
class OneAnswer {
public:
    enum class Missing { dropped, timed_out, stopped };

    class Sender {
    public:
        Sender(Sender&&) noexcept = default;
        Sender& operator=(Sender&& other) noexcept {
            std::swap(state_, other.state_);
            return *this;
        }
        ~Sender() { // without an answer: the waiter learns that none will come
            if (state_) state_->close();
        }
        bool send(T value) const { // false: too late, nobody waits any more, or answered already
            return state_ && state_->answer(std::move(value));
        }

    private:
        friend class OneAnswer;
        struct State {
            std::mutex mutex;
            std::condition_variable_any changed;
            std::optional<T> value;
            bool closed = false; // no answer is taken any more

            bool answer(T given) {
                const std::lock_guard held(mutex);
                if (closed) return false;
                value = std::move(given);
                closed = true;
                changed.notify_all();
                return true;
            }
            void close() {
                const std::lock_guard held(mutex);
                closed = true;
                changed.notify_all();
            }
        };
        explicit Sender(std::shared_ptr<State> state) : state_(std::move(state)) {}
        std::shared_ptr<State> state_;
    };

    OneAnswer() : state_(std::make_shared<typename Sender::State>()) {}
    OneAnswer(OneAnswer&&) noexcept = default;
    ~OneAnswer() {
        if (state_) state_->close();
    }

    Sender sender() { return Sender(state_); } // once

    // Once. An answer that comes after a time-out or a stop is refused, so its sender learns that it was too
    // late.
    std::expected<T, Missing> wait(Milliseconds limit, std::stop_token stop = {}) {
        std::unique_lock held(state_->mutex);
        state_->changed.wait_for(held, stop, limit, [this] { return state_->closed; });
        if (state_->value) return std::move(*state_->value);
        if (state_->closed) return std::unexpected(Missing::dropped);
        state_->closed = true;
        return std::unexpected(stop.stop_requested() ? Missing::stopped : Missing::timed_out);
    }

private:
    std::shared_ptr<typename Sender::State> state_;
};

} // namespace zizo
