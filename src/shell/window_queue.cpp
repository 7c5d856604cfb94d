/*
 * Collects work under a lock and runs it, in the order of posting, on the thread that the queue
 * object lives in, woken by a Qt event.
 */
#include "shell/window_queue.h"

#include <QCoreApplication>
#include <QEvent>
#include <QThread>
#include <utility>

namespace zizo {

void WindowQueue::post(Work work) {
    std::lock_guard held(lock_);
    if (closed_) return;
    waiting_.push_back(std::move(work));
    // One event carries all that comes until it is taken.
    if (waiting_.size() == 1) QCoreApplication::postEvent(this, new QEvent(QEvent::User));
}

void WindowQueue::close() {
    // Declared before the lock, so destroyed after its release: a destructor that posts can't
    // deadlock.
    std::vector<Work> dropped;
    std::lock_guard held(lock_);
    closed_ = true;
    dropped.swap(waiting_);
}

bool WindowQueue::is_window_thread() const { return QThread::currentThread() == thread(); }

bool WindowQueue::event(QEvent* event) {
    if (event->type() != QEvent::User) return QObject::event(event);
    std::vector<Work> taken;
    {
        std::lock_guard held(lock_);
        taken.swap(waiting_);
    }
    // Run without the lock, so that work may itself post.
    for (Work& work : taken)
        work();
    return true;
}

} // namespace zizo
