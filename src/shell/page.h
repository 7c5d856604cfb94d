#pragma once

#include "shell/links.h"
#include "shell/page_channel.h"

#include <QTimer>
#include <QWebEnginePage>
#include <string>

namespace zizo {

// A page of ours. It stays where it is: links open in the user's own programs, and should its process die, it
// is loaded again.
class Page final : public QWebEnginePage {
public:
    Page(QWebEngineProfile& profile, WindowQueue& queue, Links& links, std::string window,
         std::string_view file, PageChannel::OnCall on_call);

    void start();
    PageChannel& channel() { return channel_; }

private:
    bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool is_main_frame) override;
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                  const QString& source) override;

    Links& links_;
    const std::string window_;
    const QUrl url_;
    PageChannel channel_;
    QTimer load_again_;
};

} // namespace zizo
