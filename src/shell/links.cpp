/*
 * Checks a link's scheme against a short list, opens it on a worker and posts the outcome back
 * through the window queue.
 */
#include "shell/links.h"

#include "base/log.h"
#include "platform/external_programs.h"

#include <QStringList>

namespace zizo {

void Links::open(const QUrl& url, Answer answer) {
    static const QStringList schemes = {"http", "https", "mailto", "tel"};
    const std::string address = url.toEncoded().toStdString();
    if (!schemes.contains(url.scheme())) return answer(fail("This link cannot be opened: " + address));
    workers_.run([this, address, answer = std::move(answer)](std::stop_token) mutable {
        // open_externally runs here on the worker, while the capture is filled; only its result
        // travels on.
        queue_.post([answer = std::move(answer), opened = open_externally(address)] mutable {
            answer(std::move(opened));
        });
    });
}

void Links::open(const QUrl& url) {
    open(url, [](Result<> opened) {
        if (!opened) log("links", opened.error().sentence);
    });
}

} // namespace zizo
