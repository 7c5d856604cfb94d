#pragma once

#include "shell/window_queue.h"

#include <QByteArray>
#include <QObject>
#include <QString>
#include <QWebChannel>
#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>

class QWebEnginePage;

namespace zizo {

// The road between the program and one of its pages, whose other end is page_script.js. Arguments, answers
// and events cross as JSON text, and what goes to the page in one moment goes together. For the window
// thread.
class PageChannel final : public QObject {
    Q_OBJECT
    // The page calls by setting this: unlike a call of a method, that sends nothing back.
    Q_PROPERTY(QString call READ last_call WRITE receive NOTIFY called)

public:
    using CallNumber = std::int64_t; // never given twice, not even by a page that was loaded again
    using OnCall = std::function<void(CallNumber, std::string command, std::string arguments)>;

    // The page's end of it, which has to run before anything else there.
    static QByteArray page_script();

    PageChannel(WindowQueue& queue, QWebEnginePage& page, OnCall on_call);

    void answer(CallNumber call, bool succeeded, std::string_view json);

    // An event reaches a page that listens to it. What comes while a page is still being loaded is kept for
    // it.
    void listen(const std::string& event);
    void unlisten(const std::string& event);
    void send_event(std::string_view event, const std::shared_ptr<const std::string>& payload);
    // `taken` is let go when the page has handled everything sent so far, and at once when the page does not
    // listen to the event or has not answered for a while.
    void when_taken(std::string_view event, std::shared_ptr<void> taken);

    void page_is_gone(); // it is loaded again, or its process has died

Q_SIGNALS:
    void send(const QString& messages);
    void called();

private:
    struct KeptEvent {
        std::string event;
        std::shared_ptr<const std::string> payload;
    };
    struct Receipt {
        CallNumber number;
        std::chrono::steady_clock::time_point asked;
        std::shared_ptr<void> taken;
    };

    QString last_call() const { return {}; }
    void receive(const QString& call);
    void receipt(CallNumber number);
    void add(std::string_view message);
    void flush();

    WindowQueue& queue_;
    QWebChannel channel_;
    OnCall on_call_;
    std::string messages_; // not yet sent
    std::set<std::string, std::less<>> listened_;
    bool loading_ = true;
    std::deque<KeptEvent> kept_;
    std::deque<Receipt> receipts_; // that we wait for
    CallNumber last_receipt_ = 0;
};

} // namespace zizo
