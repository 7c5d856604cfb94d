// A plain browser window in Qt WebEngine.
#include "shell/web_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScreen>
#include <QWebEnginePage>

namespace zizo {

WebWindow::WebWindow(const QUrl& url, std::function<void()> closed_by_user) {
    view_.closed = std::move(closed_by_user);
    view_.setPage(new QWebEnginePage(&profile_, &view_));
    view_.setWindowFlag(Qt::WindowStaysOnTopHint); // as the window that asked for it
    QRect place(0, 0, 520, 640);
    const QWidget* in_use = QApplication::activeWindow();
    place.moveCenter(in_use ? in_use->geometry().center() : view_.screen()->availableGeometry().center());
    view_.setGeometry(place);
    QObject::connect(&view_, &QWebEngineView::titleChanged, &view_, &QWidget::setWindowTitle);
    view_.load(url);
    view_.show();
}

void WebWindow::View::closeEvent(QCloseEvent* event) {
    QWebEngineView::closeEvent(event);
    closed();
}

} // namespace zizo
