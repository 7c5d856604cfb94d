#include "shell/web_window.h"

#include <QWebEnginePage>

namespace zizo {

WebWindow::WebWindow(const QUrl& url) {
    view_.setPage(new QWebEnginePage(&profile_, &view_));
    view_.setWindowFlag(Qt::WindowStaysOnTopHint); // as the window that asked for it
    view_.resize(520, 640);
    QObject::connect(&view_, &QWebEngineView::titleChanged, &view_, &QWidget::setWindowTitle);
    view_.load(url);
    view_.show();
}

} // namespace zizo
