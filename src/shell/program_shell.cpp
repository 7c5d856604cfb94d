// The Qt application and its event loop.
#include "shell/program_shell.h"

#include "base/log.h"
#include "base/waiting.h"
#include "shell/granted_commands.h"
#include "shell/palette.h"
#include "shell/qt_values.h"
#include "shell/web_engine.h"

#include <QLoggingCategory>
#include <QOpenGLContext>
#include <QQuickWindow>
#include <QTimer>
#include <clocale>

namespace zizo {

namespace {

constexpr int failed_start = 101;
// Counted from the start of the end, so it includes the wait for the pages below and has to be
// longer than that. If the pages use up their whole second, one second is left for hooks_.end.
constexpr auto longest_end = std::chrono::seconds(2);
constexpr Milliseconds longest_wait_for_pages = 1s;
constexpr Milliseconds longest_settling = 10s;

std::unique_ptr<QApplication> make_application(int& argument_count, char** arguments) {
    register_page_schemes();
    // Qt keeps the arguments as long as the application is there.
    static std::vector<QByteArray> texts;
    // These pointers lead into the arrays of `texts`, so both have to live as long as the
    // application does. The caller's own argument list is copied and stays as it was.
    static std::vector<char*> all;
    texts.assign(arguments, arguments + argument_count);
    for (const QString& argument : web_engine_arguments())
        texts.push_back(argument.toUtf8());
    texts.insert(texts.end(), {"-platform", "xcb"}); // also under Wayland, where no window can place itself
    for (QByteArray& text : texts)
        all.push_back(text.data());
    // QApplication keeps a reference to this count and lowers it as it takes out arguments it
    // knows, so it is static as well. It is taken before the closing null pointer is added: two
    // arguments of the caller's, none for the engine and the two for the platform make 4, while
    // `all` ends up with 5 entries.
    static int count = int(all.size());
    all.push_back(nullptr);

    QLoggingCategory::setFilterRules("qt.webenginecontext*=false"); // a page of text at every start
    QQuickWindow::setGraphicsApi(QSGRendererInterface::Software);
    // All is drawn by the processor, and to load the graphics drivers takes a tenth of a second. Qt reads
    // this when it is first asked about them. The programs that we start may need them.
    constexpr const char* drivers = "QT_XCB_GL_INTEGRATION";
    const bool is_set = qEnvironmentVariableIsSet(drivers);
    if (!is_set) qputenv(drivers, "none");
    auto application = std::make_unique<QApplication>(count, all.data());
    (void)QOpenGLContext::supportsThreadedOpenGL();
    // The call above matters for its side effect alone: Qt reads the variable while it still
    // stands. A value that the user had set is neither replaced nor removed.
    if (!is_set) qunsetenv(drivers);
    // It has just taken over the user's locale. Numbers and dates that we write are the same everywhere.
    std::setlocale(LC_ALL, "C.UTF-8");
    // Hidden windows are the normal state here, so the loop ends by QApplication::exit, which
    // begin_end arranges.
    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setQuitLockEnabled(false); // which a desktop's file dialog may hold
    QApplication::setCursorFlashTime(0);     // a caret that blinks has its page drawn twice a second, all day
    return application;
}

} // namespace

std::unique_ptr<Shell> Shell::create(int& argument_count, char** arguments, Options options) {
    return std::make_unique<ProgramShell>(argument_count, arguments, std::move(options));
}

ProgramShell::ProgramShell(int& argument_count, char** arguments, Options options)
    : options_(std::move(options)), application_(make_application(argument_count, arguments)),
      end_signals_(std::make_unique<EndSignals>([this] { begin_end(0); })),
      reach_{.version = options_.version,
             .links = links_,
             .emit_to = [this](auto window, auto event,
                               std::string payload) { emit_json_to(window, event, std::move(payload)); },
             .restart =
                 [this] {
                     // Set even when an end is already under way and begin_end returns at once;
                     // run() reads it after the loop, so the new start still happens.
                     start_again_ = true;
                     begin_end(0);
                 }},
      page_files_(options_.asset), profile_(page_profile(options_.data_folder)) {
    QApplication::setWindowIcon(picture_from_png(options_.icon_png));
    profile_->installUrlSchemeHandler(page_scheme, &page_files_);
    profile_->installUrlSchemeHandler(local_file_scheme, &local_files_);
    // Every window is in open_ before the first page starts, because load_pages looks the labels
    // up with at(), which throws for one that is not there.
    for (const WindowSpec& spec : options_.windows)
        open(spec);
    load_pages();
}

// What the user sees first. The others follow when it stands; what happens meanwhile is kept for them.
void ProgramShell::load_pages() {
    const auto load_all = [this](bool seen_first) {
        for (const WindowSpec& spec : options_.windows)
            if (spec.seen_first == seen_first) open_.at(spec.label).page->start();
    };
    const auto first = std::ranges::find(options_.windows, true, &WindowSpec::seen_first);
    // Without a window marked as seen first there is nothing to wait for, and load_all(false) fits
    // them all.
    if (first == options_.windows.end()) return load_all(false);
    // Connected before the first page starts, so that its signal can't be missed. The signal also
    // comes when loading has failed, so the other pages are not held up by that. With A and B seen
    // first and C not, A and B start now and C starts when A is done, whatever B does. Single
    // shot, since a page that is loaded again must not start the others again.
    QObject::connect(
        open_.at(first->label).page.get(), &QWebEnginePage::loadFinished, application_.get(),
        [load_all] { load_all(false); }, Qt::SingleShotConnection);
    load_all(true);
}

// Does the work when run() was never called. After run() the owners are empty already.
ProgramShell::~ProgramShell() { close_everything(); }

// Makes a window and its page and ties both to the hooks by a copy of the label. Each window hook
// is tested before its call, because windows exist before run() has filled hooks_, and the program
// may leave a hook empty.
void ProgramShell::open(const WindowSpec& spec) {
    const std::string& label = spec.label;
    Window::Told told{
        .changed =
            [this, label](const OwnWindow& state) {
                // Other threads read these two through state() and scale_at(). The lock is given
                // back before the hook runs, since a hook that asks for the state of a window
                // would otherwise wait for itself.
                std::unique_lock held(states_lock_);
                // At a window's first report there is no entry yet, so `before` is a default
                // OwnWindow and the scales are compared with its value.
                const OwnWindow before = std::exchange(states_[label], state);
                screens_ = scaled_screens();
                held.unlock();
                if (state.scale != before.scale && hooks_.rescaled) hooks_.rescaled(label);
            },
        .closing =
            [this, label] {
                if (hooks_.closing) hooks_.closing(label);
            },
        .focused =
            [this, label] {
                if (hooks_.focused) hooks_.focused(label);
            },
        .moved =
            [this, label](Point place) {
                if (hooks_.moved) hooks_.moved(label, place);
            },
        .files_dropped = [this, label](const auto& paths) { emit_to(label, "files-dropped", paths); },
    };
    auto page =
        std::make_unique<Page>(*profile_, queue_, links_, label, spec.page,
                               [this, label](auto number, std::string command, std::string arguments) {
                                   call(label, number, std::move(command), std::move(arguments));
                               });
    auto window = std::make_unique<Window>(spec, *hints_, std::move(told));
    // A web page is painted on white unless told otherwise, which would fill the window that
    // should be seen through.
    if (spec.transparent) page->setBackgroundColor(Qt::transparent);
    window->setPage(page.get());
    open_[label] = {std::move(window), std::move(page)};
}

int ProgramShell::run(ShellHooks hooks) {
    hooks_ = std::move(hooks);
    if (hooks_.set_up) {
        if (const auto done = hooks_.set_up(); !done) {
            log("start", done.error().sentence);
            // The failure takes the ordinary way out: the loop below runs, the pages hear of the
            // closing, hooks_.end does its work, and exec() returns 101 if no other end was asked
            // for first.
            quit(failed_start);
        }
    }
    const int exit_code = QApplication::exec();
    close_everything();
    // Comes after close_everything, so the profile has been let go, and before the hard exit
    // below, so that a slow end does not prevent the new start.
    if (start_again_ && hooks_.start_again) hooks_.start_again();
    // What did not end in time would go on with services that are being taken down.
    if (!ended_) std::_Exit(exit_code);
    return exit_code;
}

// The end: the pages' last word; no more commands; everything that is ours is asked to stop while the windows
// go on; then the pages, their profile, which writes the pages' storage only now, and the application.

void ProgramShell::quit(int exit_code) {
    // begin_end works with plain members and a Qt timer, so it is carried over to the window
    // thread.
    queue_.post([this, exit_code] { begin_end(exit_code); });
}

// The first request decides the exit code: after quit(101) a later request with 0 changes nothing.
// Two things can then end the loop, whichever is sooner: the thread when it has finished, or the
// timer.
void ProgramShell::begin_end(int exit_code) {
    if (std::exchange(asked_to_end_, true)) return;
    // Has to stand before the thread starts, or it could wipe out the `true` that a quick thread
    // sets.
    ended_ = false;
    // A thread of its own, because both the wait for the pages and the hook may block, while the
    // window thread has to go on delivering events and answers.
    end_ = std::jthread([this, exit_code](std::stop_token limit) {
        emit_json_and_wait("closing", "null"); // they keep what was typed a moment ago
        // Not earlier: what the pages still call for in reply to "closing" has to get through.
        // From here on call() refuses.
        ending_ = true;
        if (hooks_.end) hooks_.end(std::move(limit));
        // Set before the exit is posted, so that close_everything and run() find it true once the
        // loop has ended this way.
        ended_ = true;
        queue_.post([exit_code] { QApplication::exit(exit_code); });
    });
    QTimer::singleShot(longest_end, application_.get(), [exit_code] { QApplication::exit(exit_code); });
}

void ProgramShell::close_everything() {
    queue_.close();
    // A thread that has finished is joined. One that has overrun is told so by its stop token and
    // then detached, because joining could block for as long as the hook does. It may still use
    // this object, which is why run() then leaves by _Exit. Were it neither joined nor detached,
    // the destructor of jthread would join it.
    if (end_.joinable()) {
        end_.request_stop();
        if (ended_)
            end_.join();
        else
            end_.detach();
    }
    // Qt moves the focus on from what goes away, which a page takes for its Tab key.
    if (QWidget* focused = QApplication::focusWidget()) focused->clearFocus();
    tray_.reset();
    web_window_.reset();
    // All windows go before any page, so that none is left showing a page that is gone. The
    // profile must outlive its pages, and the application must outlive everything built on Qt, so
    // these two follow in that order.
    for (auto& [label, open] : open_)
        open.window.reset();
    open_.clear();
    profile_.reset();
    end_signals_.reset();
    application_.reset();
}

void ProgramShell::on_window_thread(std::function<void()> work) { queue_.post(std::move(work)); }

void ProgramShell::show_web_page(const std::string& url, std::function<void()> closed) {
    // The work runs later, when the caller's text may be gone, so it holds a copy. The assignment
    // destroys an earlier window, which keeps it to one at a time.
    queue_.post([this, url, closed = std::move(closed)] mutable {
        web_window_ = std::make_unique<WebWindow>(QUrl(to_qt(url)), std::move(closed));
    });
}

void ProgramShell::close_web_page() {
    queue_.post([this] { web_window_.reset(); });
}

void ProgramShell::set_dark(bool dark) {
    queue_.post([dark] { QApplication::setPalette(page_palette(dark)); });
}

bool ProgramShell::show_tray(std::string_view icon_png, std::string_view tooltip, std::vector<TrayItem> items,
                             std::function<void(std::string_view id)> chosen, std::function<void()> clicked) {
    // Done at once and not posted, since the caller waits for the answer. An earlier tray is
    // replaced, and the new one is kept even when the answer is false.
    tray_ = std::make_unique<Tray>(icon_png, tooltip, items, std::move(chosen), std::move(clicked));
    return Tray::has_place();
}

void ProgramShell::set_tray_checked(std::string_view id, bool checked) {
    queue_.post([this, id = std::string(id), checked] {
        if (tray_) tray_->set_checked(id, checked);
    });
}

// Calls of the pages

void ProgramShell::call(const std::string& window, PageChannel::CallNumber number, std::string command,
                        std::string arguments) {
    // The inner quotes belong to the text: an answer has to be JSON, here a string with the
    // sentence.
    if (ending_) return answer(window, number, false, R"("Zuze Vuvurar is closing.")");
    // Two ways from here. A plain command goes to hooks_.invoke, and so does a granted one that
    // begins with "plugin:updater|". Any other "plugin:" command goes to call_shell, including one
    // for the updater that is not granted.
    const bool for_the_updater = command.starts_with("plugin:updater|") && is_granted(command);
    if (command.starts_with("plugin:") && !for_the_updater)
        return call_shell(window, number, std::move(command), arguments);
    // The program may answer from any thread, so the answer travels back through the queue. The
    // window's label and the call's number are copied, for this method has long returned by then.
    hooks_.invoke({window, std::move(command), std::move(arguments),
                   [this, window, number](bool succeeded, std::string json) {
                       queue_.post([this, window, number, succeeded, json = std::move(json)] {
                           answer(window, number, succeeded, json);
                       });
                   }});
}

void ProgramShell::call_shell(const std::string& window, PageChannel::CallNumber number, std::string command,
                              std::string_view arguments) {
    const Open& open = open_.at(window);
    // Arguments that can't be parsed become a default Json instead of an error here. The answer
    // goes straight to the page without the queue, so a shell command has to give it in the window
    // thread. An error crosses as a JSON string of its sentence.
    run_shell_command(reach_,
                      {std::move(command), *open.window, *open.page, parse_json(arguments).value_or(Json()),
                       [this, window, number](Result<Json> result) {
                           answer(window, number, result.has_value(),
                                  write_json(result ? *result : Json(result.error().sentence)));
                       }});
}

void ProgramShell::answer(const std::string& window, PageChannel::CallNumber number, bool succeeded,
                          std::string_view json) {
    // Entries leave open_ in close_everything and not before, so at() finds the label of a calling
    // page while the loop runs.
    open_.at(window).page->channel().answer(number, succeeded, json);
}

// Events

void ProgramShell::emit_json(std::string_view name, std::string payload) {
    // The program's own listeners are called first, in the caller's thread and before this
    // returns. It has to come before the move below, which takes the payload away. The pages then
    // share one copy of the text.
    tell_listeners(name, payload);
    queue_.post(
        [this, name = std::string(name), payload = std::make_shared<const std::string>(std::move(payload))] {
            for (const auto& [label, open] : open_)
                open.page->channel().send_event(name, payload);
        });
}

void ProgramShell::emit_json_to(std::string_view window, std::string_view name, std::string payload) {
    // Goes to the one page and not to those who used listen(). An unknown label is passed over in
    // silence.
    queue_.post([this, window = std::string(window), name = std::string(name),
                 payload = std::make_shared<const std::string>(std::move(payload))] {
        if (const auto found = open_.find(window); found != open_.end())
            found->second.page->channel().send_event(name, payload);
    });
}

void ProgramShell::emit_json_and_wait(std::string_view name, std::string payload) {
    emit_json(name, std::move(payload));
    if (queue_.is_window_thread()) return; // it would wait for itself
    // Every page holds a share of the sender until it has taken the event. The last one to let go ends the
    // wait.
    OneAnswer<bool> taken;
    // Posted after the event and relies on the queue keeping that order, so that the receipt asked
    // for covers the event. No value is ever sent. If of three pages one does not listen and the
    // others take the event after 10 and 40 ms, the wait is over at about 40 ms; if one stays
    // silent, the limit ends it after a second.
    queue_.post(
        [this, name = std::string(name), share = std::make_shared<OneAnswer<bool>::Sender>(taken.sender())] {
            for (const auto& [label, open] : open_)
                open.page->channel().when_taken(name, share);
        });
    (void)taken.wait(longest_wait_for_pages);
}

void ProgramShell::listen(std::string_view name, std::function<void(std::string_view payload)> listener) {
    std::lock_guard held(listeners_lock_);
    // A name may have several listeners. They are called in the order in which they were added.
    listeners_.emplace(name, std::move(listener));
}

void ProgramShell::tell_listeners(std::string_view name, std::string_view payload) {
    std::vector<std::function<void(std::string_view)>> found;
    {
        // The listeners are copied under the lock and called without it, so that one of them may
        // itself call listen() or emit an event without blocking on the lock.
        std::lock_guard held(listeners_lock_);
        for (auto [next, end] = listeners_.equal_range(name); next != end; ++next)
            found.push_back(next->second);
    }
    for (const auto& listener : found)
        listener(payload);
}

// Windows

std::optional<OwnWindow> ProgramShell::state(std::string_view label) const {
    std::lock_guard held(states_lock_);
    // Nothing is found until the window has reported its first change. The caller gets a copy,
    // which later changes do not touch.
    const auto found = states_.find(label);
    return found == states_.end() ? std::nullopt : std::optional(found->second);
}

double ProgramShell::scale_at(Point physical) const {
    std::lock_guard held(states_lock_);
    // Uses the screens as stored by the last change of a window; they are not asked for anew here.
    return screen_at(screens_, physical).scale;
}

void ProgramShell::with_window(std::string_view label, std::function<void(Window&)> change) {
    // Label and change are kept by value because the caller doesn't wait: the methods below return
    // before the window has changed. A label without a window is ignored.
    queue_.post([this, label = std::string(label), change = std::move(change)] {
        if (const auto found = open_.find(label); found != open_.end()) change(*found->second.window);
    });
}

void ProgramShell::show(std::string_view label, Activate activate) {
    with_window(label, [=](Window& window) { window.appear(activate); });
}

void ProgramShell::hide(std::string_view label) {
    with_window(label, [](Window& window) { window.hide(); });
}

void ProgramShell::focus(std::string_view label) {
    with_window(label, [](Window& window) { window.focus(); });
}

void ProgramShell::lower(std::string_view label) {
    with_window(label, [](Window& window) { window.go_below_others(); });
}

void ProgramShell::step_back(std::string_view label) {
    with_window(label, [](Window& window) { window.step_back(); });
}

void ProgramShell::move(std::string_view label, Point physical) {
    with_window(label, [=](Window& window) { window.place(physical); });
}

void ProgramShell::resize(std::string_view label, double logical_width, double logical_height) {
    with_window(label, [=](Window& window) { window.give_size(logical_width, logical_height); });
}

void ProgramShell::set_in_taskbar(std::string_view label, bool in_taskbar) {
    with_window(label, [=](Window& window) { window.set_in_taskbar(in_taskbar); });
}

void ProgramShell::set_accepts_focus(std::string_view label, bool accepts) {
    with_window(label, [=](Window& window) { window.set_accepts_focus(accepts); });
}

void ProgramShell::set_shape(std::string_view label, std::span<const Panel> panels) {
    // The span only points to the caller's panels, so they are copied for the later call.
    with_window(label, [panels = std::vector(panels.begin(), panels.end())](Window& window) {
        window.set_shape(panels);
    });
}

void ProgramShell::settle() {
    OneAnswer<bool> settled;
    // A marker behind everything posted so far: when its turn comes, the earlier work has been
    // run. It has to be called from another thread than the window thread, which alone can get to
    // the marker.
    queue_.post([sender = settled.sender()] { sender.send(true); });
    (void)settled.wait(longest_settling);
}

} // namespace zizo
