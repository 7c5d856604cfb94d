#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace zizo {

// Waits until it is so. False when it has not come true after a time that is long even on a busy machine.
inline bool eventually(const std::function<bool()>& is_so,
                       std::chrono::seconds limit = std::chrono::seconds(60)) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    while (!is_so()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

} // namespace zizo
