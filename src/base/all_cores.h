#pragma once

#include <cstddef>
#include <functional>

namespace zizo {

// For work that is shared among threads and keeps the processor busy. What waits belongs to Workers.
std::size_t useful_threads();

// Calls `work` once on each of as many threads, this one included, and returns when all are done.
void on_all_cores(const std::function<void()>& work);

} // namespace zizo
