#pragma once

#include "base/waiting.h"

#include <map>
#include <mutex>
#include <stop_token>
#include <string>

namespace zizo {

// Calls under way that their caller can give up, by an id of its own choosing. From any thread.
class CancellableCalls {
public:
    // Returns at once with what carries the work out, to be called once. From now on it can be cancelled.
    template<class Work>
    auto begin(const std::string& id, Work work) {
        const std::lock_guard held(lock_);
        return [this, call = under_way_.emplace(id, std::stop_source()),
                work = std::move(work)](std::stop_token stop) {
            const AnyStop either(call->second.get_token(), std::move(stop));
            auto result = work(either.token());
            const std::lock_guard held(lock_);
            under_way_.erase(call);
            return result;
        };
    }

    void cancel(const std::string& id) {
        const std::lock_guard held(lock_);
        for (auto& [its_id, call] : under_way_)
            if (its_id == id) call.request_stop();
    }

private:
    std::mutex lock_;
    std::multimap<std::string, std::stop_source> under_way_;
};

} // namespace zizo
