#pragma once

#include <QUrl>
#include <QWebEngineUrlSchemeHandler>
#include <functional>
#include <optional>
#include <string_view>

namespace zizo {

inline constexpr char page_scheme[] = "zizo";            // zizo://app/index.html, carried by the program
inline constexpr char local_file_scheme[] = "zizo-file"; // zizo-file://local/home/..., for our pages alone

QUrl page_url(std::string_view page); // "index.html"
bool is_own_page(const QUrl& url);

// The engine has to know the schemes before the application is there.
void register_page_schemes();

// Answers what our pages load of their own.
class PageFiles final : public QWebEngineUrlSchemeHandler {
public:
    using Lookup = std::function<std::optional<std::string_view>(std::string_view path)>;
    explicit PageFiles(Lookup lookup) : lookup_(std::move(lookup)) {}

private:
    void requestStarted(QWebEngineUrlRequestJob* request) override;
    Lookup lookup_;
};

// Pictures, sound and video of this computer, as our pages show them.
class LocalFiles final : public QWebEngineUrlSchemeHandler {
    void requestStarted(QWebEngineUrlRequestJob* request) override;
};

} // namespace zizo
