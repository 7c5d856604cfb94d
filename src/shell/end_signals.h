#pragma once

#include <QObject>
#include <QSocketNotifier>
#include <functional>
#include <memory>

namespace zizo {

// Being asked to end from outside (a log-out, Ctrl+C, `kill`) ends the program as the user would. One at a
// time.
class EndSignals : public QObject {
public:
    explicit EndSignals(std::function<void()> asked_to_end); // called in the thread that made this
    ~EndSignals() override;

private:
    bool eventFilter(QObject* target, QEvent* event) override;

    const std::function<void()> asked_to_end_;
    std::unique_ptr<QSocketNotifier> notifier_;
};

} // namespace zizo
