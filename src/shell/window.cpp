// A frameless window of Qt Widgets.
#include "shell/window.h"

#include "shell/qt_values.h"

#include <QApplication>
#include <QCloseEvent>
#include <QContextMenuEvent>
#include <QDropEvent>
#include <QMenu>
#include <QMimeData>
#include <QScreen>
#include <QTimer>
#include <QWebEngineContextMenuRequest>
#include <QWindow>
#include <cmath>

namespace zizo {

namespace {

// For so long after we placed or showed a window, its moves are no one's but ours and the window manager's.
constexpr auto settling_time = std::chrono::milliseconds(600);
constexpr auto between_looks = std::chrono::milliseconds(10);
constexpr int most_looks = 200, looks_between_tries = 10; // at a window that is about to appear

QSize rounded(double width, double height) { return {int(std::lround(width)), int(std::lround(height))}; }

// Qt scales what lies within a screen, and leaves the screen's corner where it is.
Point to_physical(QPoint logical, const QScreen& screen) {
    const QPoint corner = screen.geometry().topLeft();
    const QPointF inside = QPointF(logical - corner) * screen.devicePixelRatio();
    return {int(std::lround(corner.x() + inside.x())), int(std::lround(corner.y() + inside.y()))};
}

QPoint to_logical(Point physical) {
    const auto [bounds, scale] = screen_at(scaled_screens(), physical);
    const QPoint corner(bounds.x, bounds.y);
    return corner + (QPointF(QPoint(physical.x, physical.y) - corner) / scale).toPoint();
}

} // namespace

std::vector<ScaledScreen> scaled_screens() {
    std::vector<ScaledScreen> screens;
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QPoint corner = screen->geometry().topLeft();
        const QSize size = screen->size() * screen->devicePixelRatio();
        screens.push_back(
            {{corner.x(), corner.y(), size.width(), size.height()}, screen->devicePixelRatio()});
    }
    return screens;
}

ScaledScreen screen_at(std::span<const ScaledScreen> screens, Point physical) {
    for (const ScaledScreen& screen : screens)
        if (screen.bounds.contains(physical)) return screen;
    return screens.empty() ? ScaledScreen() : screens.front();
}

Window::Window(const WindowSpec& spec, WindowHints& hints, Told told)
    : spec_(spec), hints_(hints), told_(std::move(told)),
      workspaces_(spec.floats ? WindowHints::Workspaces::all : WindowHints::Workspaces::current),
      in_taskbar_(spec.in_taskbar), on_top_(spec.stays_on_top) {
    setWindowFlags(Qt::Window | Qt::FramelessWindowHint);
    setWindowFlag(Qt::WindowStaysOnTopHint, spec.stays_on_top);
    setAttribute(Qt::WA_TranslucentBackground, spec.transparent);
    setWindowTitle(to_qt(spec.title));
    const QRect space = screen()->availableGeometry();
    give_size(std::min(spec.width, double(space.width())), std::min(spec.height, double(space.height())));
    if (spec.centred) {
        QRect centred = rect();
        centred.moveCenter(space.center());
        move(centred.topLeft());
    }
    publish();
}

void Window::appear(OwnWindows::Activate activate) {
    const bool quietly = activate == OwnWindows::Activate::no;
    return_to_a_screen();
    // A window manager restores a window only together with the keyboard.
    if (quietly && isVisible() && isMinimized()) {
        if (looks_until_restored_ > 0) return;
        looks_until_restored_ = most_looks;
        place_when_it_appears_ = place_;
        hints_.restore(winId(), in_taskbar_, workspaces_);
        return end_minimized_state();
    }
    if (isVisible()) return come_forward();
    setAttribute(Qt::WA_ShowWithoutActivating, quietly);
    const auto window = winId(); // makes the native window
    windowHandle()->installEventFilter(this);
    connect(windowHandle(), &QWindow::screenChanged, this, &Window::publish,
            Qt::UniqueConnection); // its scale
    windowHandle()->setProperty("_q_showWithoutActivating", quietly);
    if (!spec_.in_taskbar) hints_.float_over_tiles(window);
    hints_.prepare(window, in_taskbar_, workspaces_);
    placed_by_us_ = std::chrono::steady_clock::now();
    size_when_it_appears_ = size();
    show();
    come_forward();
}

// The monitor on which it was may have gone, and then too little is left to take hold of.
void Window::return_to_a_screen() {
    const QRect head(geometry().topLeft(), QSize(width(), 1));
    const int enough = std::min(width(), 100);
    const auto shows_it = [&](const QScreen* screen) {
        return screen->geometry().intersected(head).width() >= enough;
    };
    if (std::ranges::any_of(QGuiApplication::screens(), shows_it)) return;
    const QScreen& left = *QGuiApplication::primaryScreen();
    const QRect space = left.availableGeometry();
    QRect placed = geometry();
    placed.moveCenter(space.center());
    placed.moveTo(std::max(placed.x(), space.x()), std::max(placed.y(), space.y()));
    const bool was_maximized = isMaximized(); // no window manager moves such a window
    if (was_maximized) setWindowState(windowState() & ~Qt::WindowMaximized);
    place(to_physical(placed.topLeft(), left));
    if (was_maximized) setWindowState(windowState() | Qt::WindowMaximized);
}

// Told before the window is there, Qt asks for it too, and then the manager gives it the keyboard.
void Window::end_minimized_state() {
    if (!isVisible()) { // closed meanwhile
        looks_until_restored_ = 0;
        return;
    }
    if (--looks_until_restored_ > 0 && !hints_.is_mapped(winId())) {
        // A manager that was still busy with minimising it has missed that it shall come back.
        if (looks_until_restored_ % looks_between_tries == 0)
            hints_.restore(winId(), in_taskbar_, workspaces_);
        QTimer::singleShot(between_looks, this, &Window::end_minimized_state);
        return;
    }
    looks_until_restored_ = 0;
    const Qt::WindowStates restored = windowState() & ~Qt::WindowMinimized;
    setWindowState(Qt::WindowNoState); // also no longer maximised, as a new one
    setWindowState(restored);
    come_forward();
}

// A window manager that is late to notice that a window was hidden takes away what was prepared for its next
// appearance. So it is told all of it again.
void Window::come_forward() {
    hints_.set_in_taskbar(winId(), in_taskbar_);
    hints_.bring_to(winId(), workspaces_);
    stay_on_top(spec_.stays_on_top);
    // Over other programs' that are on top, or as one that isn't.
    if (spec_.floats || !spec_.stays_on_top) hints_.raise(winId());
}

void Window::focus() {
    if (isMinimized()) setWindowState(windowState() & ~Qt::WindowMinimized);
    if (isVisible()) come_forward();
    raise();
    activateWindow();
    // Shown again right after it was hidden, Qt believes that it never lost the focus, and activateWindow()
    // doesn't change that.
    QT_WARNING_PUSH
    QT_WARNING_DISABLE_DEPRECATED
    if (isVisible() && QGuiApplication::focusWindow() == windowHandle()) QApplication::setActiveWindow(this);
    QT_WARNING_POP
    setFocus(Qt::ActiveWindowFocusReason); // the page, not only its window
    // A window manager may refuse what a program asks for itself. This is the user's wish.
    if (isVisible()) hints_.activate(winId());
}

void Window::step_back() {
    stay_on_top(false);
    go_below_others();
}

void Window::go_below_others() { hints_.lower(winId()); }

void Window::stay_on_top(bool on_top) {
    hints_.set_on_top(winId(), on_top);
    if (std::exchange(on_top_, on_top) != on_top) publish();
}

void Window::place(Point physical) {
    placed_by_us_ = std::chrono::steady_clock::now();
    if (!windowHandle() || !windowHandle()->isExposed() || !isVisible() || place_when_it_appears_)
        place_when_it_appears_ = physical;
    move(to_logical(physical));
}

void Window::give_size(double logical_width, double logical_height) {
    const QSize size = rounded(logical_width, logical_height);
    if (size_when_it_appears_) size_when_it_appears_ = size;
    limit_user(size);
    resize(size);
}

// The limits bind the user only: the program may go beyond them, and they give way.
void Window::limit_user(QSize size) {
    if (!spec_.resizable) return setFixedSize(size);
    const auto limit = [](const auto& pair, QSize none) {
        return pair ? rounded(pair->first, pair->second) : none;
    };
    setMinimumSize(limit(spec_.minimum, QSize(1, 1)).boundedTo(size));
    setMaximumSize(limit(spec_.maximum, QSize(QWIDGETSIZE_MAX, QWIDGETSIZE_MAX)).expandedTo(size));
}

void Window::set_in_taskbar(bool in_taskbar) {
    in_taskbar_ = in_taskbar;
    if (isVisible()) hints_.set_in_taskbar(winId(), in_taskbar);
}

void Window::set_accepts_focus(bool accepts) {
    winId();
    if (accepts != windowHandle()->flags().testFlag(Qt::WindowDoesNotAcceptFocus)) return;
    windowHandle()->setFlag(Qt::WindowDoesNotAcceptFocus, !accepts);
    if (!spec_.in_taskbar) hints_.float_over_tiles(winId()); // Qt has just forgotten it
}

void Window::set_shape(std::span<const OwnWindows::Panel> panels) {
    shape_.assign(panels.begin(), panels.end());
    hints_.set_shape(winId(), shape_);
}

void Window::minimize() {
    if (spec_.minimizable) showMinimized();
}

void Window::toggle_maximized() {
    if (isMaximized())
        showNormal();
    else if (spec_.maximizable)
        showMaximized();
}

void Window::drag() {
    placed_by_us_ = {};
    if (!windowHandle()->startSystemMove()) begin_own_drag({});
}

void Window::drag_edges(Qt::Edges edges) {
    if (!spec_.resizable || !edges) return;
    if (!windowHandle()->startSystemResize(edges)) begin_own_drag(edges);
}

void Window::begin_own_drag(Qt::Edges edges) {
    drag_ = Drag{QCursor::pos(), geometry(), edges};
    qApp->installEventFilter(this);
}

bool Window::eventFilter(QObject* target, QEvent* event) {
    if (target == windowHandle() && event->type() == QEvent::Expose && windowHandle()->isExposed()) {
        const QSize given =
            std::exchange(size_when_it_appears_, std::nullopt).value_or(windowHandle()->size());
        if (const auto wanted = std::exchange(place_when_it_appears_, std::nullopt))
            windowHandle()->setGeometry({to_logical(*wanted), given});
    }
    // GNOME has cut off what lay outside of the old size.
    if (target == windowHandle() && event->type() == QEvent::Resize && !shape_.empty())
        hints_.set_shape(winId(), shape_);
    if (!drag_) return QWebEngineView::eventFilter(target, event);
    if (event->type() == QEvent::MouseButtonRelease) {
        drag_.reset();
        qApp->removeEventFilter(this);
        return false; // the page is to see it
    }
    if (event->type() != QEvent::MouseMove) return false;

    const QPoint way = static_cast<QMouseEvent*>(event)->globalPosition().toPoint() - drag_->pointer;
    QRect wanted = drag_->window;
    if (!drag_->edges) {
        move(wanted.topLeft() + way);
        return true;
    }
    const auto between = [](int least, int value, int most) {
        return std::max(least, std::min(value, most));
    };
    const int width = between(
        minimumWidth(), wanted.width() + (drag_->edges & Qt::LeftEdge ? -way.x() : way.x()), maximumWidth());
    const int height =
        between(minimumHeight(), wanted.height() + (drag_->edges & Qt::TopEdge ? -way.y() : way.y()),
                maximumHeight());
    if (drag_->edges & Qt::LeftEdge) wanted.setLeft(wanted.right() + 1 - width);
    if (drag_->edges & Qt::RightEdge) wanted.setWidth(width);
    if (drag_->edges & Qt::TopEdge) wanted.setTop(wanted.bottom() + 1 - height);
    if (drag_->edges & Qt::BottomEdge) wanted.setHeight(height);
    setGeometry(wanted);
    return true;
}

bool Window::event(QEvent* event) {
    const bool handled = QWebEngineView::event(event);
    switch (event->type()) {
    case QEvent::Move:
        note_move();
        [[fallthrough]];
    case QEvent::Resize:
    case QEvent::Show:
    case QEvent::Hide:
    case QEvent::WindowStateChange:
    case QEvent::WindowDeactivate:
        publish();
        break;
    case QEvent::WindowActivate:
        if (on_top_ != spec_.stays_on_top) stay_on_top(spec_.stays_on_top);
        publish();
        if (told_.focused) told_.focused();
        break;
    default:
        break;
    }
    return handled;
}

void Window::note_move() {
    const Point place = to_physical(geometry().topLeft(), *screen());
    if (place == std::exchange(place_, place)) return;
    const bool by_user = std::chrono::steady_clock::now() - placed_by_us_ > settling_time;
    if (by_user && isVisible() && told_.moved) told_.moved(place);
}

void Window::publish() {
    const double scale = devicePixelRatioF();
    const Point corner = place_when_it_appears_.value_or(to_physical(geometry().topLeft(), *screen()));
    told_.changed(
        {.visible = isVisible(),
         .focused = isActiveWindow(),
         .minimized = isMinimized(),
         .on_top = on_top_,
         .frame = {corner.x, corner.y, int(std::lround(width() * scale)), int(std::lround(height() * scale))},
         .scale = scale,
         .id = internalWinId()});
}

void Window::closeEvent(QCloseEvent* event) {
    event->ignore();
    hide();
    if (told_.closing) told_.closing();
}

// The engine gives a page the content of files, but not their places.
void Window::dropEvent(QDropEvent* event) {
    std::vector<std::string> paths;
    for (const QUrl& url : event->mimeData()->urls())
        if (url.isLocalFile()) paths.push_back(from_qt(url.toLocalFile()));
    if (!paths.empty()) told_.files_dropped(paths);
    QWebEngineView::dropEvent(event);
}

void Window::contextMenuEvent(QContextMenuEvent* event) {
    const auto* request = lastContextMenuRequest();
    if (!request) return;
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    if (request->isContentEditable()) {
        for (const auto action : {QWebEnginePage::Undo, QWebEnginePage::Redo, QWebEnginePage::Cut,
                                  QWebEnginePage::Copy, QWebEnginePage::Paste, QWebEnginePage::SelectAll})
            menu->addAction(page()->action(action));
    } else if (!request->selectedText().isEmpty()) {
        menu->addAction(page()->action(QWebEnginePage::Copy));
    }
    if (menu->isEmpty())
        delete menu;
    else
        menu->popup(event->globalPos());
}

} // namespace zizo
