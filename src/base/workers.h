#pragma once

#include "base/clock.h"

#include <functional>
#include <memory>
#include <stop_token>
#include <string>

namespace zizo {

// Threads for everything that waits. Each job has a thread of its own from its first line to its last; threads are
// kept for a while and used again, and there are as many as jobs run at once.
class Workers {
public:
    using Job = std::move_only_function<void(std::stop_token)>;

    Workers();
    ~Workers(); // as finish(2s)
    void run(Job job);              // the token stops when the program ends
    bool finish(Milliseconds limit); // asks every job to stop and takes no more; false when some still run

private:
    struct Pool;
    std::shared_ptr<Pool> pool_;
};

// Jobs one after the other, in the order in which they came, on a worker that is there only while there is work.
class WorkQueue {
public:
    explicit WorkQueue(Workers& workers);
    ~WorkQueue();
    void add(Workers::Job job);

private:
    struct Queue;
    std::shared_ptr<Queue> queue_;
};

} // namespace zizo
