#pragma once

#include "overlay/application_window.h"
#include "overlay/quill_selection.h"
#include "platform/events.h"
#include "platform/own_windows.h"
#include "platform/screen.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

struct QuillCapture {
    std::string text;                // with "\n" for every line end
    std::string scope = "selection"; // or "all"
    std::string app;                 // the title of its window
    std::optional<std::string> error;

    FIELDS(QuillCapture, text, scope, app, error)
};

// Brings the text that the user is writing in another program into the Quill window, and the mended text back
// in its place. From any thread.
class Quill {
public:
    struct Desktop {
        OwnWindows& own_windows;
        DesktopWindows& windows;
        Screen& screen;
        Input& input;
        Keyboard& keyboard;
        Clipboard& clipboard;
        UserActivity& activity;
    };
    Quill(Desktop desktop, ApplicationWindow& application, Events& events, Workers& workers);

    // Returns at once; does nothing while a text is on its way. Keeps `writing` until it has that.
    void quill_shortcut_pressed(std::shared_ptr<void> writing = nullptr);
    std::optional<QuillCapture> quill_pending();
    void quill_hide(); // the page keeps its text, and that still belongs where it was taken
    // Gives back what was taken last. With `own` the user has written it in the window, and it goes to the
    // program that he was in. After a failure the window is there again, with his text.
    Result<> quill_apply(std::string text, std::optional<bool> own, std::stop_token stop);
    void user_leaves(); // as the page does, this forgets his text
    // Whether keys for the main window would go to a terminal of its dock, which only its page knows.
    void terminal_focused(bool focused) { in_own_terminal_ = focused; }

private:
    struct Origin {
        WindowId window = 0;
        TakenText taken;
    };
    void quill_capture_run(const DesktopWindow& window, const std::stop_token& stop);
    Result<TakenText> take_from(const DesktopWindow& window, UsersKeys* users_keys,
                                const std::stop_token& stop);
    bool is_own_terminal(WindowId window);
    void show_at_cursor();
    void wait_until_up();
    Result<WindowId> destination(const std::optional<Origin>& from);
    Result<> give_back(WindowId window, const std::optional<Origin>& from, std::string text,
                       UsersKeys* users_keys, const std::stop_token& stop);
    std::optional<Origin> origin();
    void set_origin(std::optional<Origin> origin);

    Desktop desktop_;
    ApplicationWindow& application_;
    Events& events_;
    Workers& workers_;
    QuillSelection selection_;

    std::atomic<bool> busy_ = false; // with the keyboard and the clipboard
    std::atomic<bool> in_own_terminal_ = false;
    std::mutex lock_;
    std::optional<QuillCapture> pending_;
    std::optional<Origin> origin_; // of what was taken last, until it is given back
};

} // namespace zizo
