#pragma once

#include "base/clock.h"

#include <functional>
#include <memory>
#include <stop_token>

namespace zizo {

// Threads for everything that waits. Each job has a thread of its own from its first line to its last;
// threads are kept for a while and used again, and there are as many as jobs run at once.
class Workers {
public:
    using Job = std::move_only_function<void(std::stop_token)>;

    Workers();
    ~Workers(); // as finish(2s)
    // The token stops when the program ends. False: the job will not run, because the program ends or the
    // system has no thread left. An exception that leaves a job is logged.
    bool run(Job job);
    bool finish(Milliseconds limit); // asks every job to stop and takes no more; false when some still run

private:
    struct Pool;
    std::shared_ptr<Pool> pool_;
};

// Jobs one after the other, in the order in which they came, on a worker that is there only while there is
// work.
class WorkQueue {
public:
    explicit WorkQueue(Workers& workers);
    // Asks the running job to stop, and returns when every job that was taken has run: they may use their
    // owner.
    ~WorkQueue();
    bool add(Workers::Job job); // false as for Workers::run

private:
    struct Queue;
    Workers& workers_;
    std::shared_ptr<Queue> queue_;
};

} // namespace zizo
