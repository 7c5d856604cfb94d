#pragma once

#include <QUrl>
#include <QWebEngineProfile>
#include <QWebEngineView>
#include <functional>

namespace zizo {

// A page of the web where the user has no browser. It has no way into the program and leaves nothing behind.
class WebWindow {
public:
    WebWindow(const QUrl& url, std::function<void()> closed_by_user);

private:
    class View : public QWebEngineView {
    public:
        std::function<void()> closed;

    protected:
        void closeEvent(QCloseEvent* event) override;
    };

    QWebEngineProfile profile_; // without a name it is kept in memory
    View view_;
};

} // namespace zizo
