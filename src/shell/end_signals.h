#pragma once

#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace zizo {

// Being asked to end from outside (a log-out, Ctrl+C, `kill`) ends the program as the user would. One at a
// time.
class EndSignals {
public:
    explicit EndSignals(std::function<void()> asked_to_end); // called in the thread that made this
    ~EndSignals();

private:
    std::unique_ptr<QSocketNotifier> notifier_;
};

} // namespace zizo
