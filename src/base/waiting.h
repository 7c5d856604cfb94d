#pragma once

#include "base/clock.h"

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

namespace zizo {

// Stops when any of its sources does.
class AnyStop {
public:
    AnyStop(std::stop_token first, std::stop_token second);
    std::stop_token token() const { return source_.get_token(); }

private:
    std::stop_source source_;
    struct Forward {
        std::stop_source source;
        void operator()() { source.request_stop(); }
    };
    std::stop_callback<Forward> first_, second_;
};

// An answer that somebody else gives once. Tells a value, an answerer who left without one, a time-out and a stop
// apart.
template<class T>
class OneAnswer {
public:
    enum class Missing { dropped, timed_out, stopped };

    class Sender {
    public:
        Sender(Sender&&) noexcept = default;
        Sender& operator=(Sender&&) noexcept = default;
        ~Sender();                 // without an answer: the waiter learns that none will come
        bool send(T value) const;  // false: too late, nobody waits any more, or answered already

    private:
        friend class OneAnswer;
        struct State;
        std::shared_ptr<State> state_;
    };

    OneAnswer();
    Sender sender(); // once
    std::expected<T, Missing> wait(Milliseconds limit, std::stop_token stop = {});

private:
    std::shared_ptr<typename Sender::State> state_;
};

} // namespace zizo
