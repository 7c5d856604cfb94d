// A page in Qt WebEngine.
#include "shell/page.h"

#include "base/log.h"
#include "shell/page_files.h"
#include "shell/qt_values.h"

#include <fmt/format.h>

#include <QWebEngineNewWindowRequest>

namespace zizo {

Page::Page(QWebEngineProfile& profile, WindowQueue& queue, Links& links, std::string window,
           std::string_view file, PageChannel::OnCall on_call)
    : QWebEnginePage(&profile), links_(links), window_(std::move(window)), url_(page_url(file)),
      channel_(queue, *this, std::move(on_call)) {
    // No second page is made for such a request; its address takes the same way out as a clicked
    // link.
    connect(this, &QWebEnginePage::newWindowRequested,
            [this](QWebEngineNewWindowRequest& request) { links_.open(request.requestedUrl()); });
    connect(this, &QWebEnginePage::renderProcessTerminated, this,
            [this](RenderProcessTerminationStatus status, int exit_code) {
                if (status == NormalTerminationStatus) return;
                log("pages",
                    fmt::format("the page of {} ended ({}) and is loaded again", window_, exit_code));
                // Comes before the reload so that the dead page's listeners and receipts are
                // dropped and new events are kept for its successor.
                channel_.page_is_gone();
                load_again_.start();
            });
    // A page that dies at once, again and again, shall not keep the computer busy.
    load_again_.setSingleShot(true);
    // Half a second between a death and the next load; another death meanwhile restarts the wait.
    load_again_.setInterval(500);
    connect(&load_again_, &QTimer::timeout, this, &Page::start);
}

void Page::start() { load(url_); }

bool Page::acceptNavigationRequest(const QUrl& url, NavigationType type, bool is_main_frame) {
    if (!is_main_frame) return true; // what a page may frame, its security policy says
    // Lets the page's own address through, which the loads in start() need, as well as jumps
    // within the page: an added "#top" does not count as leaving.
    if (url.matches(url_, QUrl::RemoveFragment)) return true;
    // Only a clicked link goes outside. Other navigation, such as a script changing the address,
    // is dropped without a trace.
    if (type == NavigationTypeLinkClicked) links_.open(url);
    return false;
}

void Page::javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                    const QString& source) {
    if (level != ErrorMessageLevel) return;
    log("pages", fmt::format("{}: {} ({}:{})", window_, from_qt(message), from_qt(source), line));
}

} // namespace zizo
