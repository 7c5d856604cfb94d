#pragma once

#include "platform/users_keys.h"

#include <functional>
#include <memory>
#include <thread>

namespace zizo {

constexpr Milliseconds keys_may_wait = 2s; // the user's, while a run acts

// Hears when the user writes on while what he types has to wait.
class FirstKey {
public:
    // `heard` is called once, in a thread of its own, which ends with this: when his first key has waited for
    // so long, or Escape has come.
    using Patience = std::function<Milliseconds()>;
    FirstKey(std::shared_ptr<UsersKeys> keys, Patience patience, std::function<void()> heard);

private:
    std::jthread listener_;
};

} // namespace zizo
