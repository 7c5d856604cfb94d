#pragma once

#include "platform/window_hints.h"
#include "shell/shell.h"

#include <QWebEngineView>
#include <chrono>
#include <functional>
#include <optional>
#include <vector>

namespace zizo {

struct ScaledScreen {
    Rect bounds; // physical
    double scale = 1;
};
std::vector<ScaledScreen> scaled_screens();                                    // the primary one first
ScaledScreen screen_at(std::span<const ScaledScreen> screens, Point physical); // else the first

// One of our windows: no frame, filled by its page. Closing hides it.
class Window final : public QWebEngineView {
public:
    struct Told { // of what happens to it
        std::function<void(const OwnWindow&)> changed;
        std::function<void()> closing, focused;
        std::function<void(Point)> moved; // by the user
        std::function<void(const std::vector<std::string>& paths)> files_dropped;
    };
    Window(const WindowSpec& spec, WindowHints& hints, Told told);

    void appear(OwnWindows::Activate activate);
    void focus();
    void step_back();
    void go_below_others(); // that are on top like it
    void place(Point physical);
    void give_size(double logical_width, double logical_height);
    void set_in_taskbar(bool in_taskbar);
    void set_accepts_focus(bool accepts);
    void set_shape(std::span<const OwnWindows::Panel> panels);

    // What a page asks for its own window, in the name of the user.
    void drag();
    void drag_edges(Qt::Edges edges);
    void minimize();
    void toggle_maximized();

private:
    bool event(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    bool eventFilter(QObject* target, QEvent* event) override;

    void come_forward();
    void return_to_a_screen();
    void end_minimized_state();
    void stay_on_top(bool on_top);
    void publish();
    void note_move();
    void limit_user(QSize size);
    void begin_own_drag(Qt::Edges edges);

    const WindowSpec spec_;
    WindowHints& hints_;
    Told told_;
    const WindowHints::Workspaces workspaces_;
    std::vector<OwnWindows::Panel> shape_; // none: its whole rectangle
    bool in_taskbar_;
    bool on_top_;

    // While a window manager puts it into its frame, Qt may take the corner of the screen for its
    // place, and would send it there with its next size. It also takes the scale of the monitor there.
    std::optional<Point> place_when_it_appears_;
    int looks_until_restored_ = 0;
    std::optional<QSize> size_when_it_appears_;
    Point place_; // the last known one
    std::chrono::steady_clock::time_point
        placed_by_us_{}; // or shown: the desktop reports it late, maybe corrected

    struct Drag {
        QPoint pointer;
        QRect window;
        Qt::Edges edges; // none: the whole window moves
    };
    std::optional<Drag> drag_; // where no window manager does it
};

} // namespace zizo
