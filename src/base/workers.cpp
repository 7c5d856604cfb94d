/*
 * Runs jobs on detached threads that share their pool by shared_ptr, so the pool outlives a
 * Workers whose finish() gave up waiting. run() queues a job under the pool's mutex and starts a
 * thread when too few are idle; work() takes jobs until it has idled long enough or the end has
 * come. WorkQueue puts a series on top: add() borrows one worker when none is busy with the queue,
 * and that worker empties it.
 */
#include "base/workers.h"

#include "base/log.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>

namespace zizo {

namespace {

void run_and_log(Workers::Job job, std::stop_token stop) {
    try {
        job(stop);
    } catch (const std::exception& exception) {
        log("workers", exception.what());
    } catch (...) {
        log("workers", "a job ended with an unknown exception");
    }
}

} // namespace

struct Workers::Pool {
    static constexpr auto idle_time = 30s;

    std::mutex mutex;
    std::condition_variable job_came, thread_left;
    std::deque<Job> waiting;
    std::size_t threads = 0, idle = 0;
    bool finishing = false;
    std::stop_source stop;

    void work() {
        std::unique_lock held(mutex);
        while (true) {
            ++idle;
            job_came.wait_for(held, idle_time, [this] { return !waiting.empty() || finishing; });
            --idle;
            // The idle time is over or the end has come, with nothing left; jobs taken before
            // finish() still run, with a token that has stopped.
            if (waiting.empty()) break;
            Job job = std::move(waiting.front());
            waiting.pop_front();
            held.unlock();
            run_and_log(std::move(job), stop.get_token());
            held.lock();
        }
        --threads;
        thread_left.notify_all();
    }
};

Workers::Workers() : pool_(std::make_shared<Pool>()) {}

Workers::~Workers() { finish(2s); }

bool Workers::run(Job job) {
    const std::lock_guard held(pool_->mutex);
    if (pool_->finishing) return false;
    // Each waiting job already has a claim on an idle thread: with 2 idle and 2 waiting, a third
    // job needs a new one.
    if (pool_->idle <= pool_->waiting.size()) {
        try {
            // Nobody joins it: a job that outlasts finish() must not hold up the end, and the pool lives as
            // long as it.
            std::thread([pool = pool_] { pool->work(); }).detach();
        } catch (const std::system_error& error) {
            log("workers", error.what());
            return false;
        }
        // The new thread can't count itself out first: work() needs the mutex held here.
        ++pool_->threads;
    }
    pool_->waiting.push_back(std::move(job));
    pool_->job_came.notify_one();
    return true;
}

bool Workers::finish(Milliseconds limit) {
    pool_->stop.request_stop();
    std::unique_lock held(pool_->mutex);
    pool_->finishing = true;
    pool_->job_came.notify_all();
    return pool_->thread_left.wait_for(held, limit, [this] { return pool_->threads == 0; });
}

struct WorkQueue::Queue {
    std::mutex mutex;
    std::condition_variable emptied;
    std::deque<Workers::Job> waiting;
    bool working = false;
    std::stop_source stop;

    void work(std::stop_token program_ends) {
        // The queue has a stop of its own, so its destructor stops its jobs and no others; the
        // program's end is passed on to it.
        const std::stop_callback pass_on(program_ends, [this] { stop.request_stop(); });
        std::unique_lock held(mutex);
        while (!waiting.empty()) {
            Workers::Job job = std::move(waiting.front());
            waiting.pop_front();
            held.unlock();
            run_and_log(std::move(job), stop.get_token());
            held.lock();
        }
        // Set under the same lock that found the queue empty, so a job from add() is either seen
        // above or gets a new worker.
        working = false;
        emptied.notify_all();
    }
};

WorkQueue::WorkQueue(Workers& workers) : workers_(workers), queue_(std::make_shared<Queue>()) {}

WorkQueue::~WorkQueue() {
    queue_->stop.request_stop();
    std::unique_lock held(queue_->mutex);
    queue_->emptied.wait(held, [this] { return !queue_->working; });
}

bool WorkQueue::add(Workers::Job job) {
    const std::lock_guard held(queue_->mutex);
    if (!queue_->working &&
        !workers_.run([queue = queue_](std::stop_token program_ends) { queue->work(program_ends); }))
        return false;
    queue_->working = true;
    queue_->waiting.push_back(std::move(job));
    return true;
}

} // namespace zizo
