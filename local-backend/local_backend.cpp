/*
 * Answers HTTP requests from programs on this computer, with all data in one SQLite file. start()
 * readies the folder, sets a damaged database aside, saves what it can of it and then listens. A
 * request goes through Running::answer(): foreign web pages are refused, the first endpoint whose
 * method and path fit is taken, the sign-in is checked where it is needed, the body is parsed, and
 * the endpoint's function answers. A failure in one of these steps becomes a JSON error in one
 * place. The requests share one BackendServices, which must outlive the server.
 */
#include "local-backend/local_backend.h"

#include "base/encoding.h"
#include "base/files.h"
#include "base/log.h"
#include "base/text.h"
#include "local-backend/accounts.h"
#include "local-backend/endpoints.h"
#include "net/whose_socket.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// Runs at each start, so a column changed here doesn't reach a table that is already there. Tables
// stand after those they refer to and keep SQLite's rowid, because Database::take_over() copies in
// this order and by rowid. NOCASE makes "Ann" and "ann" one account name.
constexpr std::string_view schema = R"(
CREATE TABLE IF NOT EXISTS account (id TEXT PRIMARY KEY, name TEXT NOT NULL COLLATE NOCASE UNIQUE);
CREATE TABLE IF NOT EXISTS token (
    hash TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES account, purpose TEXT NOT NULL, expires INTEGER NOT NULL);
CREATE TABLE IF NOT EXISTS setting (
    account TEXT NOT NULL REFERENCES account, name TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (account, name));
CREATE TABLE IF NOT EXISTS conversation (
    id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES account, title TEXT NOT NULL, app TEXT NOT NULL,
    kind TEXT NOT NULL, created_at TEXT NOT NULL, updated_at TEXT NOT NULL, change INTEGER NOT NULL,
    deleted INTEGER NOT NULL DEFAULT 0); -- stays, without its messages, so that other programs learn of it
CREATE INDEX IF NOT EXISTS conversation_change ON conversation (change);
CREATE TABLE IF NOT EXISTS message (
    id TEXT PRIMARY KEY, conversation TEXT NOT NULL REFERENCES conversation, role TEXT NOT NULL, content TEXT NOT NULL,
    picture TEXT, created_at TEXT NOT NULL);
CREATE INDEX IF NOT EXISTS message_conversation ON message (conversation);
CREATE TABLE IF NOT EXISTS memory (
    id TEXT PRIMARY KEY, account TEXT NOT NULL REFERENCES account, text TEXT NOT NULL, created_at TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS word (account TEXT NOT NULL REFERENCES account, word TEXT NOT NULL, PRIMARY KEY (account, word));
)";

std::vector<Endpoint> all_endpoints() {
    std::vector<Endpoint> all;
    for (auto part : {sign_in_endpoints, account_endpoints, conversation_endpoints, personal_endpoints,
                      agent_endpoints, web_endpoints})
        std::ranges::move(part(), std::back_inserter(all));
    return all;
}

// What stands for the "{}" of the pattern, or nothing when the path is another one.
std::optional<std::string> fits(std::string_view path, std::string_view pattern) {
    const std::size_t place = pattern.find("{}");
    // An empty string means that the path fits and has no argument, unlike nullopt.
    if (place == std::string_view::npos) return path == pattern ? std::optional(std::string()) : std::nullopt;
    const std::string_view begin = pattern.substr(0, place), end = pattern.substr(place + 2);
    // The length check keeps out an empty argument and an overlap of both ends: "/a/b" starts with
    // "/a/" and ends with "/b", yet doesn't fit "/a/{}/b".
    if (path.size() <= begin.size() + end.size() || !path.starts_with(begin) || !path.ends_with(end))
        return std::nullopt;
    const std::string_view argument = path.substr(begin.size(), path.size() - begin.size() - end.size());
    // Checked before decoding, so a "%2F" can stand in an argument and becomes a slash there.
    if (argument.contains('/')) return std::nullopt;
    return to_valid_utf8(percent_decode(argument));
}

// A web page elsewhere could otherwise use what listens on this machine: by a request of its own, or by a
// name of its own that leads here.
bool comes_from_elsewhere(const ServedRequest& request) {
    const std::string host(request.header("host").value_or(""));
    const std::string name = host.substr(0, host.find(':'));
    if (name != "127.0.0.1" && name != "localhost") return true;
    const std::string_view origin = request.header("origin").value_or("");
    const bool is_extension =
        origin.starts_with("chrome-extension://") || origin.starts_with("moz-extension://");
    // The browser extension shares its user's sign-in. What it can have there takes a token or a code.
    if (is_extension && request.path.starts_with("/api/auth/")) return false;
    // Without an Origin, as from most programs that aren't browsers, a request passes. A page must
    // come from this very host and port: for "localhost:47850", one from "localhost:3000" is
    // refused. So is an extension outside /api/auth/.
    return !origin.empty() && origin != "http://" + host;
}

// Another content type is no error: the body is null then, and the endpoint still has the raw text
// in its request.
Result<Json> body_of(const ServedRequest& request) {
    if (!request.header("content-type").value_or("").starts_with("application/json")) return Json();
    auto body = parse_json(request.body);
    if (!body) return refuse(400, "The request cannot be read: " + body.error().sentence);
    return body;
}

} // namespace

// ---- What endpoints use

std::unexpected<Failure> refuse(int status, std::string sentence) {
    // status_of() reads the status for this kind alone; a failure of another kind is answered with
    // 500.
    auto refusal = fail(std::move(sentence), FailureKind::http_status);
    refusal.error().status = status;
    return refusal;
}

int status_of(const Failure& failure) {
    return failure.kind == FailureKind::http_status ? failure.status : 500;
}

ServedResponse json_response(const Json& body, int status) {
    ServedResponse response;
    response.status = status;
    response.body = write_json(body);
    return response;
}

// What the function returns decides which constructor is taken. This one wraps the Json in a
// response with status 200 and passes a failure on unchanged. The captured answer is the
// parameter, not the member of that name.
Endpoint::Endpoint(std::string_view method, std::string_view path, For whom,
                   Result<Json> (*answer)(const Call&))
    : method(method), path(path), whom(whom), answer([answer](const Call& call) -> Result<ServedResponse> {
          return json_response(TRY(answer(call)));
      }) {}

Endpoint::Endpoint(std::string_view method, std::string_view path, For whom,
                   Result<ServedResponse> (*answer)(const Call&))
    : method(method), path(path), whom(whom), answer(answer) {}

// ---- The server

struct LocalBackend::Running {
    // Stands before services, which keeps a reference to it: members are made in this order and
    // destroyed in the reverse, the server first.
    HttpClient http;
    BackendServices services;
    const std::vector<Endpoint> endpoints = all_endpoints();
    std::string remark;
    std::optional<HttpServer> server; // last: its threads use the others

    Running(Database database, Options options)
        : services{std::move(database),
                   http,
                   Answers(http, std::move(options.model)),
                   std::move(options.outside),
                   std::move(options.version),
                   options.clock} {}

    ServedResponse answer(const ServedRequest& request, std::stop_token stop) {
        auto response = answer_or_failure(request, stop);
        if (response) return std::move(*response);
        const Failure& failure = response.error();
        ServedResponse refusal = json_response({{"error", failure.sentence}}, status_of(failure));
        if (failure.retry_after)
            refusal.headers.push_back({"Retry-After", std::to_string(failure.retry_after->count())});
        return refusal;
    }

private:
    Result<ServedResponse> answer_or_failure(const ServedRequest& request, std::stop_token stop) {
        if (comes_from_elsewhere(request))
            return refuse(403, "This server is for programs on this computer.");
        // Where two patterns fit one path, the earlier in all_endpoints() wins. A known path with
        // another method ends in the 404 below.
        for (const Endpoint& endpoint : endpoints) {
            const auto argument =
                endpoint.method == request.method ? fits(request.path, endpoint.path) : std::nullopt;
            if (!argument) continue;
            std::string account;
            if (endpoint.whom == For::signed_in) account = TRY(signed_in_account(services.database, request));
            Json body = TRY(body_of(request));
            return endpoint.answer({services, request, account, *argument, std::move(body), stop});
        }
        return refuse(404, "There is nothing at this address.");
    }
};

Result<LocalBackend> LocalBackend::start(Options options) {
    TRY(make_private_folder(options.folder));
    const std::uint16_t port = options.port;
    const std::string file = options.folder / "data.sqlite";
    // Asked before open(), which can fail on a damaged file and would then end the start. The time
    // in the new name keeps the files of several such starts apart.
    const bool is_damaged = Database::is_damaged(file);
    const std::string old = fmt::format("{}.unreadable-{}", file, options.clock.unix_milliseconds());
    if (is_damaged) TRY(Database::put_aside(file, old));
    Database database = TRY(Database::open(file, schema));
    std::string remark;
    if (is_damaged) {
        remark =
            database.take_over(old)
                ? "The file with your chats was damaged. What could be read of it is still here. The old "
                  "one lies in "
                : "The file with your chats is damaged, so new ones begin. The old ones lie in ";
        remark += old + ".";
        log("backend", remark);
    }
    auto running = std::make_unique<Running>(std::move(database), std::move(options));
    running->remark = std::move(remark);
    // Keeps a plain reference to Running. It stays valid when a LocalBackend is moved, as just the
    // pointer moves and Running stays in its place.
    const auto answer = [&it = *running](const ServedRequest& request, std::stop_token stop) {
        return it.answer(request, stop);
    };
    // Where one of our own user answers, another is not needed.
    const std::uint16_t ports[] = {port, 0};
    // With one port to try, a port held by a program of the same user makes the start fail. With
    // two, the 0 lets the system choose a free one.
    const std::size_t tried = is_taken_by_another_user(port) ? std::size(ports) : 1;
    running->server =
        TRY(HttpServer::listen(std::span(ports, tried), answer, {.stop_when_client_leaves = true}));
    return LocalBackend(std::move(running));
}

LocalBackend::LocalBackend(std::unique_ptr<Running> running) : running_(std::move(running)) {}
// Defined here because unique_ptr needs the whole of Running to destroy it, and the header just
// declares it.
LocalBackend::LocalBackend(LocalBackend&&) noexcept = default;
LocalBackend::~LocalBackend() = default;
// The port really listened on, which can differ from Options::port. A moved-from object has no
// running_ and can't be asked.
std::uint16_t LocalBackend::port() const { return running_->server->port(); }
const std::string& LocalBackend::remark() const { return running_->remark; }

} // namespace zizo
