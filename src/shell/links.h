#pragma once

#include "base/result.h"
#include "base/workers.h"
#include "shell/window_queue.h"

#include <QUrl>
#include <functional>

namespace zizo {

// Links leave our pages: they open in the programs that the user has for the web, mail and telephone numbers.
// Any other kind is refused, files above all.
class Links {
public:
    explicit Links(WindowQueue& queue) : queue_(queue) {}

    using Answer = std::move_only_function<void(Result<>)>; // in the window thread
    void open(const QUrl& url, Answer answer);
    void open(const QUrl& url); // a failure is logged

private:
    WindowQueue& queue_;
    Workers workers_;
};

} // namespace zizo
