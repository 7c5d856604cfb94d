// Our URL schemes in Qt WebEngine.
#include "shell/page_files.h"

#include "shell/page_channel.h"
#include "shell/qt_values.h"

#include <fmt/format.h>

#include <QBuffer>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QWebEngineUrlRequestJob>
#include <QWebEngineUrlScheme>
#include <map>

namespace zizo {

namespace {

constexpr char page_host[] = "app";
constexpr std::string_view shell_script = "/shell.js";

// Styles may stand in the text: formulas, diagrams and terminals are drawn with them. Scripts never may.
constexpr std::string_view security_policy = "default-src 'none'; script-src 'self'; worker-src 'self' "
                                             "blob:; connect-src 'self' data: blob:; style-src 'self' "
                                             "'unsafe-inline'; font-src 'self' data:; img-src 'self' data: "
                                             "blob: zizo-file:; media-src data: blob: zizo-file:; frame-src "
                                             "data: blob:; form-action 'none'; base-uri 'none'";

QByteArray content_type(std::string_view path) {
    static const std::map<std::string_view, const char*> types = {
        {".html", "text/html; charset=utf-8"},
        {".js", "text/javascript; charset=utf-8"},
        {".css", "text/css; charset=utf-8"},
        {".svg", "image/svg+xml"},
        {".png", "image/png"},
        {".jpg", "image/jpeg"},
        {".woff2", "font/woff2"},
        {".json", "application/json"},
        {".wasm", "application/wasm"},
        {".txt", "text/plain"},
    };
    const auto dot = path.rfind('.');
    const auto type = dot == path.npos ? types.end() : types.find(path.substr(dot));
    return type == types.end() ? "application/octet-stream" : type->second;
}

// The engine opens and reads it in a thread of its own, where a slow disk holds up no window.
class LocalFile final : public QFile {
public:
    using QFile::QFile;
    bool open(OpenMode mode) override {
        // A pipe or a device would never end.
        return QFileInfo(fileName()).isFile() && QFile::open(mode);
    }
};

// A page gets its rules and the object `shell` before anything of its own. The engine could run scripts in
// new pages by itself, but forgets them when the process of a page dies.
QByteArray with_shell(std::string_view html) {
    constexpr std::string_view head = "<head>";
    const auto begin = html.find(head);
    if (begin == html.npos) return {};
    return QByteArray::fromStdString(fmt::format(
        R"({}<meta http-equiv="Content-Security-Policy" content="{}"><script src="{}"></script>{})",
        html.substr(0, begin + head.size()), security_policy, shell_script,
        html.substr(begin + head.size())));
}

} // namespace

QUrl page_url(std::string_view page) {
    QUrl url;
    url.setScheme(page_scheme);
    url.setHost(page_host);
    url.setPath('/' + to_qt(page));
    return url;
}

bool is_own_page(const QUrl& url) {
    return url.scheme() == QLatin1String(page_scheme) && url.host() == QLatin1String(page_host);
}

void register_page_schemes() {
    for (const char* name : {page_scheme, local_file_scheme}) {
        QWebEngineUrlScheme scheme(name);
        scheme.setSyntax(QWebEngineUrlScheme::Syntax::Host);
        scheme.setFlags(QWebEngineUrlScheme::SecureScheme | QWebEngineUrlScheme::CorsEnabled);
        QWebEngineUrlScheme::registerScheme(scheme);
    }
}

void PageFiles::requestStarted(QWebEngineUrlRequestJob* request) {
    const std::string path = from_qt(request->requestUrl().path());
    const QByteArray type = content_type(path);
    const auto answer = [&](const QByteArray& content) {
        auto* buffer = new QBuffer(request);
        buffer->setData(content);
        request->reply(type, buffer);
    };
    if (path == shell_script) return answer(PageChannel::page_script());
    const auto file = is_own_page(request->requestUrl()) ? lookup_(path) : std::nullopt;
    if (!file) return request->fail(QWebEngineUrlRequestJob::UrlNotFound);
    if (path.ends_with(".html")) return answer(with_shell(*file));
    answer(QByteArray::fromRawData(file->data(), qsizetype(file->size())));
}

void LocalFiles::requestStarted(QWebEngineUrlRequestJob* request) {
    if (!is_own_page(request->initiator())) return request->fail(QWebEngineUrlRequestJob::RequestDenied);
    const QString path = request->requestUrl().path();
    const QMimeType type = QMimeDatabase().mimeTypeForFile(path, QMimeDatabase::MatchExtension);
    request->reply(type.name().toLatin1(), new LocalFile(path, request));
}

} // namespace zizo
