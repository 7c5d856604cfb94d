// TCP and TLS connections by libcurl.
#include "net/connect.h"

#include "base/text.h"

#include <curl/curl.h>

#include <algorithm>
#include <cstdlib>
#include <fcntl.h>
#include <memory>

namespace zizo {

namespace {

// The library would take the proxy for unencrypted addresses, because it does not see the encryption that
// follows.
const char* proxy_for_encrypted_addresses() {
    for (const char* name : {"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"}) {
        if (const char* proxy = std::getenv(name); proxy && *proxy) return proxy;
    }
    return "";
}

} // namespace

bool has_control_character(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char byte) { return byte < 32 || byte == 127; });
}

Result<> check_headers(const std::vector<HttpHeader>& headers) {
    for (const HttpHeader& header : headers) {
        const bool good_name = !header.name.empty() && !has_control_character(header.name) &&
                               header.name.find_first_of(": ") == std::string::npos;
        if (!good_name || has_control_character(replace_all(header.value, "\t", " ")))
            return fail("invalid header");
    }
    return {};
}

Result<Descriptor> connect_to(const Url& url, Milliseconds limit, std::stop_token stop) {
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> transfers(curl_multi_init(),
                                                                          curl_multi_cleanup);
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> transfer(curl_easy_init(), curl_easy_cleanup);
    CURL* easy = transfer.get();
    const std::string address = "http://" + url.host + ":" + std::to_string(url.port) + "/";
    curl_easy_setopt(easy, CURLOPT_URL, address.c_str());
    curl_easy_setopt(easy, CURLOPT_CONNECT_ONLY, 1L);
    curl_easy_setopt(easy, CURLOPT_HTTPPROXYTUNNEL, 1L);
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS,
                     static_cast<long>(std::max<std::int64_t>(1, limit.count())));
    if (url.is_this_machine())
        curl_easy_setopt(easy, CURLOPT_NOPROXY, "*");
    else if (url.scheme == "wss")
        curl_easy_setopt(easy, CURLOPT_PROXY, proxy_for_encrypted_addresses());

    curl_multi_add_handle(transfers.get(), easy);
    struct Remove {
        CURLM* transfers;
        CURL* easy;
        ~Remove() { curl_multi_remove_handle(transfers, easy); }
    } remove{transfers.get(), easy};
    const std::stop_callback wake(stop, [&] { curl_multi_wakeup(transfers.get()); });
    for (int running = 1; running > 0;) {
        curl_multi_perform(transfers.get(), &running);
        if (running > 0) curl_multi_poll(transfers.get(), nullptr, 0, 1000, nullptr);
        if (stop.stop_requested()) return fail("stopped", FailureKind::stopped);
    }
    int left = 0;
    const CURLMsg* message = curl_multi_info_read(transfers.get(), &left);
    const CURLcode result = message ? message->data.result : CURLE_FAILED_INIT;
    if (result == CURLE_OPERATION_TIMEDOUT) return fail("timed out", FailureKind::timed_out);
    if (result != CURLE_OK) return fail(curl_easy_strerror(result), FailureKind::unreachable);
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(easy, CURLINFO_ACTIVESOCKET, &socket);
    Descriptor connection(fcntl(socket, F_DUPFD_CLOEXEC, 0)); // the library closes its own
    if (!connection) return fail("the connection was lost", FailureKind::unreachable);
    return connection;
}

} // namespace zizo
