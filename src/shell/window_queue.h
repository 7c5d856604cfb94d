#pragma once

#include <QObject>
#include <functional>
#include <mutex>
#include <vector>

namespace zizo {

// What other threads want done by the window thread, in the order in which they asked.
class WindowQueue final : public QObject {
public:
    using Work = std::move_only_function<void()>;

    void post(Work work); // from any thread
    void close();         // what is left, and whatever comes later, is dropped

    bool is_window_thread() const;

private:
    bool event(QEvent* event) override;

    std::mutex lock_;
    std::vector<Work> waiting_;
    bool closed_ = false;
};

} // namespace zizo
