/*
 * Runs one function on up to sixteen threads and joins them before returning.
 */
#include "base/all_cores.h"

#include <algorithm>
#include <thread>

namespace zizo {

// An unknown number of cores is reported as 0 and becomes 1.
std::size_t useful_threads() { return std::clamp<std::size_t>(std::thread::hardware_concurrency(), 1, 16); }

void on_all_cores(const std::function<void()>& work) {
    std::vector<std::jthread> threads;
    for (std::size_t count = 1; count < useful_threads(); ++count)
        threads.emplace_back(work);
    work();
}

} // namespace zizo
