#pragma once

#include <atomic>
#include <cstddef>
#include <functional>
#include <vector>

namespace zizo {

// For work that is shared among threads and keeps the processor busy. What waits belongs to Workers.
std::size_t useful_threads();

// Calls `work` once on each of as many threads, this one included, and returns when all are done.
void on_all_cores(const std::function<void()>& work);

// Calls `work` for each of them, in any order. Few are done here.
template<class Item, class Work>
void each_on_all_cores(std::vector<Item>& items, const Work& work) {
    constexpr std::size_t few = 100;
    std::atomic<std::size_t> next = 0;
    const auto go_on = [&] {
        for (std::size_t i; (i = next++) < items.size();)
            work(items[i]);
    };
    items.size() < few ? go_on() : on_all_cores(go_on);
}

} // namespace zizo
