// URLs, parsed by libcurl.
#include "net/url.h"

#include "base/encoding.h"
#include "base/text.h"

#include <curl/curl.h>

#include <algorithm>
#include <charconv>
#include <memory>

namespace zizo {

namespace {

// Turns the text of an address into a Url by letting libcurl parse it and reading the parts back
// one at a time, where a part that is absent comes back empty. parse_url() is resolve_url()
// without a link, so both refuse the same schemes and an empty host. form_value() stands apart and
// decodes one value of a query or form.
std::string part(CURLU* url, CURLUPart which) {
    char* found = nullptr;
    if (curl_url_get(url, which, &found, 0) != CURLUE_OK) return {};
    std::string text = found;
    curl_free(found);
    return text;
}

std::uint16_t usual_port(const std::string& scheme) {
    return scheme == "https" || scheme == "wss" ? 443 : 80;
}

} // namespace

bool Url::is_this_machine() const {
    return host == "localhost" || host == "[::1]" || host.starts_with("127.");
}

std::optional<Url> parse_url(const std::string& text) { return resolve_url(text, ""); }

std::optional<Url> resolve_url(const std::string& base, const std::string& link) {
    const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
    const unsigned flags = CURLU_NON_SUPPORT_SCHEME; // WebSocket addresses are none that the library knows
    if (curl_url_set(parts.get(), CURLUPART_URL, base.c_str(), flags | CURLU_PATH_AS_IS) != CURLUE_OK)
        return std::nullopt;
    if (!link.empty() &&
        curl_url_set(parts.get(), CURLUPART_URL, link.c_str(), flags | CURLU_URLENCODE) != CURLUE_OK)
        return std::nullopt;

    Url url;
    url.scheme = lower_case_ascii(part(parts.get(), CURLUPART_SCHEME));
    static constexpr std::string_view known[] = {"http", "https", "ws", "wss"};
    if (std::ranges::find(known, url.scheme) == std::end(known)) return std::nullopt;
    url.host = lower_case_ascii(part(parts.get(), CURLUPART_HOST));
    if (url.host.empty()) return std::nullopt;
    url.port = usual_port(url.scheme);
    const std::string port = part(parts.get(), CURLUPART_PORT);
    std::from_chars(port.data(), port.data() + port.size(), url.port);
    url.target = part(parts.get(), CURLUPART_PATH);
    if (const std::string query = part(parts.get(), CURLUPART_QUERY); !query.empty())
        url.target += "?" + query;
    url.text = link.empty() ? base : part(parts.get(), CURLUPART_URL);
    return url;
}

std::optional<std::string> form_value(std::string_view form, std::string_view key) {
    for (const std::string_view piece : split(form, "&")) {
        const std::string_view name = piece.substr(0, piece.find('='));
        if (name != key) continue;
        // A piece without "=" is all name, and min() keeps the start within it, so its value is
        // empty.
        const std::string value(piece.substr(std::min(piece.size(), name.size() + 1)));
        // Plus signs go first, so that an encoded one survives: "1%2B1+2" becomes "1+1 2".
        return to_valid_utf8(percent_decode(replace_all(value, "+", " ")));
    }
    return std::nullopt;
}

} // namespace zizo
