#pragma once

#include <QUrl>
#include <QWebEngineProfile>
#include <QWebEngineView>

namespace zizo {

// A page of the web where the user has no browser. It has no way into the program and leaves nothing behind.
class WebWindow {
public:
    explicit WebWindow(const QUrl& url);

private:
    QWebEngineProfile profile_; // without a name it is kept in memory
    QWebEngineView view_;
};

} // namespace zizo
