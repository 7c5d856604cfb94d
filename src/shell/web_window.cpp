// A plain browser window in Qt WebEngine.
#include "shell/web_window.h"

#include <QApplication>
#include <QCloseEvent>
#include <QScreen>
#include <QWebEnginePage>
#include <QWindow>

namespace zizo {

WebWindow::WebWindow(const QUrl& url, std::function<void()> closed_by_user) {
    view_.closed = std::move(closed_by_user);
    view_.setPage(new QWebEnginePage(&profile_, &view_));
    // On top, as the window that asked for it, and always above that.
    view_.setWindowFlags(Qt::Dialog | Qt::WindowStaysOnTopHint);
    QRect place(0, 0, 520, 640);
    const QWidget* in_use = QApplication::activeWindow();
    place.moveCenter(in_use ? in_use->geometry().center() : view_.screen()->availableGeometry().center());
    view_.setGeometry(place);
    QObject::connect(&view_, &QWebEngineView::titleChanged, &view_, &QWidget::setWindowTitle);
    view_.load(url);
    view_.winId(); // makes the native window
    if (in_use) view_.windowHandle()->setTransientParent(in_use->windowHandle());
    view_.show();
    view_.activateWindow();
}

void WebWindow::View::closeEvent(QCloseEvent* event) {
    QWebEngineView::closeEvent(event);
    closed();
}

} // namespace zizo
