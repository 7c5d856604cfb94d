// The HTTP client, on libcurl.
#include "net/http_client.h"

#include "base/text.h"
#include "net/connect.h"
#include "net/url.h"

#include <boost/beast/http/status.hpp>
#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>

#include <algorithm>
#include <condition_variable>
#include <csignal>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <unordered_set>
#include <utility>

namespace zizo {

namespace {

using Deadline = std::chrono::steady_clock::time_point;

constexpr std::size_t most_waiting = 512 * 1024; // of a streamed body; then the server has to wait
constexpr std::size_t largest_head = 1024 * 1024;

Deadline deadline_after(Milliseconds limit) {
    return std::chrono::steady_clock::now() + std::min<Milliseconds>(limit, std::chrono::hours(24 * 365));
}

// ---- What is sent

Result<> check(const HttpRequest& request) {
    if (request.method.empty() || has_control_character(request.method) ||
        request.method.find(' ') != std::string::npos)
        return fail("invalid request method");
    if (has_control_character(request.url)) return fail("invalid address");
    return check_headers(request.headers);
}

bool speaks_http(const Url& url) { return url.scheme == "http" || url.scheme == "https"; }

bool says_nothing_about_us(const HttpHeader& header) {
    static constexpr std::string_view harmless[] = {"accept", "accept-language", "content-type",
                                                    "user-agent"};
    return std::ranges::find(harmless, lower_case_ascii(header.name)) != std::end(harmless);
}

// "shop.tar.gz" is wanted as it is, also where a server takes its last ending for a way of sending it.
bool is_packed_itself(const Url& url) {
    static constexpr std::string_view endings[] = {".gz", ".tgz", ".svgz", ".br", ".zst"};
    const std::string path = lower_case_ascii(url.target.substr(0, url.target.find_first_of("?#")));
    return std::ranges::any_of(endings, [&](std::string_view ending) { return path.ends_with(ending); });
}

// ---- One exchange, shared between the thread that asked and the one that transfers

struct Transfer {
    Transfer() : easy(curl_easy_init()) {}
    ~Transfer() {
        curl_easy_cleanup(easy);
        curl_slist_free_all(headers);
        curl_mime_free(form);
    }
    Transfer(const Transfer&) = delete;

    CURL* easy;
    curl_slist* headers = nullptr;
    curl_mime* form = nullptr;
    std::uint64_t largest_body = 0;
    bool unpacks = true;

    std::mutex lock; // of what follows
    std::condition_variable_any changed;
    HttpResponse head;
    std::string waiting; // received and not yet taken
    std::size_t head_size = 0, body_size = 0;
    bool connected = false, head_complete = false, paused = false, too_large = false;
    std::optional<CURLcode> ended;
};

int on_connected(void* user, char*, char*, int, int) {
    auto& transfer = *static_cast<Transfer*>(user);
    const std::lock_guard held(transfer.lock);
    transfer.connected = true;
    return CURL_PREREQFUNC_OK;
}

std::size_t on_header(char* data, std::size_t, std::size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    const std::lock_guard held(transfer.lock);
    transfer.head_size += size;
    if (transfer.head_size > largest_head) {
        transfer.too_large = true;
        return 0;
    }
    const std::string_view line = trim(std::string_view(data, size));
    if (transfer.head_complete) return size; // a trailer
    if (line.starts_with("HTTP/")) {
        transfer.head.headers.clear();
    } else if (line.empty()) {
        long status = 0;
        curl_easy_getinfo(transfer.easy, CURLINFO_RESPONSE_CODE, &status);
        transfer.head.status = static_cast<int>(status);
        transfer.head_complete = status >= 200;
        // What is handed on is unpacked, and of another size.
        if (transfer.unpacks && transfer.head.header("content-encoding"))
            std::erase_if(transfer.head.headers, [](const HttpHeader& header) {
                return equal_ignoring_ascii_case(header.name, "content-length");
            });
        transfer.changed.notify_all();
    } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
        transfer.head.headers.push_back(
            {std::string(trim(line.substr(0, colon))), std::string(trim(line.substr(colon + 1)))});
    }
    return size;
}

std::size_t on_body(char* data, std::size_t, std::size_t size, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    const std::lock_guard held(transfer.lock);
    if (transfer.waiting.size() >= most_waiting) {
        transfer.paused = true;
        return CURL_WRITEFUNC_PAUSE; // these bytes come again
    }
    transfer.body_size += size;
    if (transfer.body_size > transfer.largest_body) {
        transfer.too_large = true;
        return CURL_WRITEFUNC_ERROR;
    }
    transfer.waiting.append(data, size);
    transfer.changed.notify_all();
    return size;
}

void add_header(Transfer& transfer, const std::string& line) {
    transfer.headers = curl_slist_append(transfer.headers, line.c_str());
}

void prepare_form(Transfer& transfer, const std::vector<FormPart>& parts) {
    transfer.form = curl_mime_init(transfer.easy);
    for (const FormPart& part : parts) {
        curl_mimepart* field = curl_mime_addpart(transfer.form);
        curl_mime_name(field, part.name.c_str());
        curl_mime_data(field, part.content.data(), part.content.size());
        if (!part.file_name.empty()) curl_mime_filename(field, part.file_name.c_str());
        if (!part.content_type.empty()) curl_mime_type(field, part.content_type.c_str());
    }
    curl_easy_setopt(transfer.easy, CURLOPT_MIMEPOST, transfer.form);
}

void prepare_body(Transfer& transfer, const HttpRequest& request) {
    CURL* easy = transfer.easy;
    const std::string_view body = request.long_body.empty() ? request.body : request.long_body;
    if (!request.form.empty()) {
        prepare_form(transfer, request.form);
    } else if (!body.empty() || request.method == "POST" || request.method == "PUT") {
        curl_easy_setopt(easy, CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(body.size()));
        curl_easy_setopt(easy, CURLOPT_POSTFIELDS,
                         body.data()); // not copied: `request` outlives the transfer
        const auto is_type = [](const HttpHeader& header) {
            return equal_ignoring_ascii_case(header.name, "content-type");
        };
        if (std::ranges::none_of(request.headers, is_type)) add_header(transfer, "Content-Type:");
    } else if (request.method == "HEAD") {
        curl_easy_setopt(easy, CURLOPT_NOBODY, 1L);
    }
    if (request.method != "HEAD") curl_easy_setopt(easy, CURLOPT_CUSTOMREQUEST, request.method.c_str());
}

// On another network nobody answers on a connection of before, and the system takes a quarter of an hour to
// say so.
int limit_silence(void*, curl_socket_t socket, curlsocktype) {
    const unsigned longest_silence = 30'000; // milliseconds, in which nothing that was sent has arrived
    ::setsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &longest_silence, sizeof longest_silence);
    return CURL_SOCKOPT_OK;
}

void prepare(Transfer& transfer, const HttpRequest& request, const Url& url) {
    CURL* easy = transfer.easy;
    transfer.largest_body = request.largest_body;
    transfer.head.final_url = request.url;
    curl_easy_setopt(easy, CURLOPT_URL, request.url.c_str());
    curl_easy_setopt(easy, CURLOPT_PATH_AS_IS, 1L);
    // Some servers pack whatever they send. We don't ask for it: a stream would come in heaps.
    transfer.unpacks = !is_packed_itself(url);
    if (transfer.unpacks) curl_easy_setopt(easy, CURLOPT_ACCEPT_ENCODING, "identity");
    curl_easy_setopt(easy, CURLOPT_PROTOCOLS_STR, "http,https");
    curl_easy_setopt(easy, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(easy, CURLOPT_QUICK_EXIT, 1L); // a stop does not wait for a slow name server
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPALIVE, 1L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPIDLE, 20L);
    curl_easy_setopt(easy, CURLOPT_TCP_KEEPINTVL, 5L);
    if (!url.is_this_machine()) curl_easy_setopt(easy, CURLOPT_SOCKOPTFUNCTION, limit_silence);
    curl_easy_setopt(easy, CURLOPT_BUFFERSIZE, 128L * 1024);
    curl_easy_setopt(easy, CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);
    curl_easy_setopt(easy, CURLOPT_CONNECTTIMEOUT_MS,
                     static_cast<long>(std::max<std::int64_t>(1, request.connect_limit.count())));
    // Who names a proxy seldom thinks of his own machine. Who also lists what shall go past it has.
    if (url.is_this_machine() && !std::getenv("no_proxy")) curl_easy_setopt(easy, CURLOPT_NOPROXY, "*");
    if (const char* file = std::getenv("SSL_CERT_FILE")) curl_easy_setopt(easy, CURLOPT_CAINFO, file);
    if (const char* folder = std::getenv("SSL_CERT_DIR")) curl_easy_setopt(easy, CURLOPT_CAPATH, folder);

    for (const HttpHeader& header : request.headers)
        add_header(transfer, header.value.empty() ? header.name + ";" : header.name + ": " + header.value);
    add_header(transfer,
               "Expect:"); // else a large body waits a second for a server that does not know the question
    prepare_body(transfer, request);
    curl_easy_setopt(easy, CURLOPT_HTTPHEADER, transfer.headers);

    curl_easy_setopt(easy, CURLOPT_PRIVATE, &transfer);
    curl_easy_setopt(easy, CURLOPT_PREREQFUNCTION, on_connected);
    curl_easy_setopt(easy, CURLOPT_PREREQDATA, &transfer);
    curl_easy_setopt(easy, CURLOPT_HEADERFUNCTION, on_header);
    curl_easy_setopt(easy, CURLOPT_HEADERDATA, &transfer);
    curl_easy_setopt(easy, CURLOPT_WRITEFUNCTION, on_body);
    curl_easy_setopt(easy, CURLOPT_WRITEDATA, &transfer);
}

// ---- What came of it

std::unexpected<Failure> stopped() { return fail("stopped", FailureKind::stopped); }

std::unexpected<Failure> failure_of(const Transfer& transfer, CURLcode code) {
    if (transfer.too_large) return fail("the answer is too large");
    const char* sentence = curl_easy_strerror(code); // a fixed text: never an address or a header
    if (!transfer.connected) return fail(sentence, FailureKind::unreachable);
    return fail(sentence, code == CURLE_OPERATION_TIMEDOUT ? FailureKind::timed_out : FailureKind::other);
}

std::optional<std::string> redirect_target(const HttpResponse& response) {
    static constexpr int redirects[] = {301, 302, 303, 307, 308};
    if (std::ranges::find(redirects, response.status) == std::end(redirects)) return std::nullopt;
    const auto location = response.header("location");
    if (!location || location->empty()) return std::nullopt;
    return std::string(*location);
}

HttpRequest redirected(const HttpRequest& request, const Url& from, const Url& to, int status) {
    HttpRequest next = request;
    next.url = to.text;
    if ((status == 303 && request.method != "HEAD") || (status < 303 && request.method == "POST")) {
        next.method = "GET";
        next.body.clear();
        next.long_body = {};
        next.form.clear();
        std::erase_if(next.headers, [](const HttpHeader& header) {
            return equal_ignoring_ascii_case(header.name, "content-type");
        });
    }
    if (from.origin() != to.origin()) std::erase_if(next.headers, std::not_fn(says_nothing_about_us));
    return next;
}

} // namespace

// ---- One thread transfers for all others, so that connections are kept and shared

struct HttpClient::Transfers {
    using NextDeadline = std::function<Deadline()>; // asked before each wait

    Transfers() : multi_(curl_multi_init()), thread_([this](std::stop_token stop) { run(stop); }) {}

    ~Transfers() {
        thread_.request_stop();
        curl_multi_wakeup(multi_);
        thread_.join();
        curl_multi_cleanup(multi_);
    }

    Result<HttpResponse> exchange(const HttpRequest& original, const OnHead& on_head, const OnPiece& on_piece,
                                  const NextDeadline& deadline, std::stop_token stop) {
        TRY(check(original));
        std::optional<Url> url = parse_url(original.url);
        if (!url || !speaks_http(*url)) return fail("invalid address");

        HttpRequest request_after_redirect;
        const HttpRequest* request = &original;
        for (int redirects_left = original.redirects;; --redirects_left) {
            std::optional<std::string> target;
            const auto head = [&](const HttpResponse& response) {
                if (original.redirects > 0) target = redirect_target(response);
                return target || on_head(response);
            };
            const auto piece = [&](std::string_view bytes) { return target || on_piece(bytes); };
            HttpResponse response = TRY(exchange_once(*request, *url, head, piece, deadline, stop));
            if (!target) return response;
            if (redirects_left == 0) return fail("too many redirects");
            const std::optional<Url> next = resolve_url(url->text, *target);
            if (!next || !speaks_http(*next)) return fail("redirected to something that is no web address");
            request_after_redirect = redirected(*request, *url, *next, response.status);
            request = &request_after_redirect;
            url = next;
        }
    }

private:
    enum class Order { start, go_on, end };

    // In the thread that asked.
    Result<HttpResponse> exchange_once(const HttpRequest& request, const Url& url, const OnHead& on_head,
                                       const OnPiece& on_piece, const NextDeadline& deadline,
                                       std::stop_token stop) {
        if (stop.stop_requested()) return stopped();
        Transfer transfer;
        prepare(transfer, request, url);
        tell(Order::start, transfer);
        struct AtTheEnd {
            Transfers& transfers;
            Transfer& transfer;
            ~AtTheEnd() { transfers.end(transfer); }
        } at_the_end{*this, transfer};

        bool head_told = false;
        std::unique_lock held(transfer.lock);
        const auto something_new = [&] {
            return transfer.ended || !transfer.waiting.empty() || (transfer.head_complete && !head_told);
        };
        for (;;) {
            transfer.changed.wait_until(held, stop, deadline(), something_new);
            if (stop.stop_requested()) return stopped();
            if (!something_new()) return failure_of(transfer, CURLE_OPERATION_TIMEDOUT);

            if (transfer.head_complete && !head_told) {
                head_told = true;
                held.unlock();
                if (!on_head(transfer.head)) return transfer.head;
                held.lock();
            } else if (!transfer.waiting.empty()) {
                const std::string piece = std::exchange(transfer.waiting, {});
                if (std::exchange(transfer.paused, false)) tell(Order::go_on, transfer);
                held.unlock();
                if (!on_piece(piece)) return transfer.head;
                held.lock();
            } else {
                if (*transfer.ended != CURLE_OK) return failure_of(transfer, *transfer.ended);
                return transfer.head;
            }
        }
    }

    // Returns when nothing touches the transfer any more, which takes no waiting for the other side.
    void end(Transfer& transfer) {
        tell(Order::end, transfer);
        std::unique_lock held(transfer.lock);
        transfer.changed.wait(held, [&] { return transfer.ended.has_value(); });
    }

    void tell(Order order, Transfer& transfer) {
        {
            const std::lock_guard held(orders_lock_);
            orders_.emplace_back(order, &transfer);
        }
        curl_multi_wakeup(multi_);
    }

    // In the transferring thread.
    void run(std::stop_token stop) {
        // Signals are for others, and a broken pipe is an answer here and no reason to die.
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_BLOCK, &all, nullptr);
        while (!stop.stop_requested()) {
            carry_out_orders();
            int running = 0;
            curl_multi_perform(multi_, &running);
            int left = 0;
            while (const CURLMsg* message = curl_multi_info_read(multi_, &left)) {
                if (message->msg == CURLMSG_DONE) finish(message->easy_handle, message->data.result);
            }
            curl_multi_poll(multi_, nullptr, 0, 60'000, nullptr);
        }
    }

    void carry_out_orders() {
        std::vector<std::pair<Order, Transfer*>> orders;
        {
            const std::lock_guard held(orders_lock_);
            orders.swap(orders_);
        }
        for (const auto& [order, transfer] : orders) {
            if (order == Order::start) {
                active_.insert(transfer);
                curl_multi_add_handle(multi_, transfer->easy);
            } else if (!active_.contains(transfer)) {
                continue; // it has ended meanwhile and may be gone
            } else if (order == Order::go_on) {
                curl_easy_pause(transfer->easy, CURLPAUSE_CONT);
            } else {
                finish(transfer->easy, CURLE_ABORTED_BY_CALLBACK);
            }
        }
    }

    void finish(CURL* easy, CURLcode result) {
        Transfer* transfer = nullptr;
        curl_easy_getinfo(easy, CURLINFO_PRIVATE, &transfer);
        curl_multi_remove_handle(multi_, easy);
        active_.erase(transfer);
        const std::lock_guard held(
            transfer->lock); // under the lock: the other thread destroys it once it can take it
        transfer->ended = result;
        transfer->changed.notify_all();
    }

    CURLM* multi_;
    std::mutex orders_lock_;
    std::vector<std::pair<Order, Transfer*>> orders_;
    std::unordered_set<Transfer*> active_;
    std::jthread thread_;
};

std::optional<std::string_view> HttpResponse::header(std::string_view name) const {
    for (const HttpHeader& header : headers) {
        if (equal_ignoring_ascii_case(header.name, name)) return header.value;
    }
    return std::nullopt;
}

std::string_view reason_phrase(int status) {
    namespace http = boost::beast::http;
    const http::status known = http::int_to_status(static_cast<unsigned>(status));
    if (known == http::status::unknown) return {};
    const auto phrase = http::obsolete_reason(known);
    return {phrase.data(), phrase.size()};
}

HttpClient::HttpClient() {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    (void)started;
    transfers_ = std::make_unique<Transfers>();
}

HttpClient::~HttpClient() = default;

Result<HttpResponse> HttpClient::send(const HttpRequest& request, std::stop_token stop) {
    const Deadline deadline = deadline_after(request.total_limit);
    std::string body;
    const auto on_piece = [&](std::string_view piece) {
        body += piece;
        return true;
    };
    HttpResponse response = TRY(transfers_->exchange(
        request, [](const HttpResponse&) { return true; }, on_piece, [&] { return deadline; }, stop));
    response.body = std::move(body);
    return response;
}

Result<HttpResponse> HttpClient::stream(const HttpRequest& request, const OnHead& on_head,
                                        const OnPiece& on_piece, std::stop_token stop) {
    return transfers_->exchange(
        request, on_head, on_piece, [&] { return deadline_after(request.total_limit); }, stop);
}

} // namespace zizo
