#include "shell/end_signals.h"

#include <sys/eventfd.h>

#include <QCoreApplication>
#include <QEvent>
#include <csignal>
#include <unistd.h>

namespace zizo {

namespace {

constexpr int end_signals[] = {SIGTERM, SIGINT, SIGHUP};

// A signal handler reaches nothing but this, and may do little more than write to it.
int asked = -1;

void ask(int) { eventfd_write(asked, 1); }

} // namespace

EndSignals::EndSignals(std::function<void()> asked_to_end) : asked_to_end_(std::move(asked_to_end)) {
    asked = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    notifier_ = std::make_unique<QSocketNotifier>(asked, QSocketNotifier::Read);
    QObject::connect(notifier_.get(), &QSocketNotifier::activated, notifier_.get(), [this] {
        eventfd_t count;
        eventfd_read(asked, &count);
        asked_to_end_();
    });
    QCoreApplication::instance()->installEventFilter(this);
    for (const int signal : end_signals)
        std::signal(signal, ask);
}

EndSignals::~EndSignals() {
    for (const int signal : end_signals)
        std::signal(signal, SIG_DFL);
    notifier_.reset();
    close(asked);
}

// So a log-out comes from the session manager, for which Qt would only close the windows.
bool EndSignals::eventFilter(QObject* target, QEvent* event) {
    if (target != QCoreApplication::instance() || event->type() != QEvent::Quit) return false;
    asked_to_end_();
    return true;
}

} // namespace zizo
