/*
 * Runs an HTTP server on this machine whose answers a test sets by method and path, and a client
 * that talks to it. A request is recorded by answer(), which then looks for its answer in
 * answers_. The order of the members matters: the server comes after the lock and the containers
 * that its handler uses, and the client after the server, whose port is in its address.
 */
#pragma once

#include "backend/backend_client.h"
#include "net/http_server.h"
#include "support/test_folder.h"

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace zizo {

// Tells protected from plain as the real ones do, and lets a test read both.
class ReadableSecrets : public Secrets {
public:
    // Switched off, only protected texts fail; plain ones are still given back as they are.
    bool can_reveal = true;
    Result<std::string> protect(std::string_view plain) override {
        // Reversed behind the prefix: "abc" becomes "protected:cba", so a test sees at once which
        // form was stored.
        return "protected:" + std::string(plain.rbegin(), plain.rend());
    }
    Result<std::string> reveal(std::string_view stored) override {
        if (!stored.starts_with("protected:")) return std::string(stored);
        if (!can_reveal) return fail("the key ring is locked");
        // Read backwards, the ten characters of "protected:" come last and are left out:
        // "protected:cba" gives "abc" again.
        return std::string(stored.rbegin(), stored.rend() - 10);
    }
};

// A backend that answers what a test wants, and a client that talks to it.
class ScriptedBackend {
public:
    using Answer = std::function<ServedResponse(const ServedRequest&)>;

    static ServedResponse reply(std::string body, int status = 200) {
        ServedResponse response;
        response.status = status;
        response.body = std::move(body);
        return response;
    }

    // To "GET /api/path", without the query. Whatever has no answer gets a 404.
    void on(const std::string& request, Answer answer) {
        const std::lock_guard held(lock_);
        // A second answer to the same request replaces the first, so a test can change it on the
        // way.
        answers_[request] = std::move(answer);
    }
    void on(const std::string& request, std::string body, int status = 200) {
        on(request, [=](const ServedRequest&) { return reply(body, status); });
    }

    // Switched off, requests are still answered but no longer stored.
    bool keeps_requests = true;
    std::vector<ServedRequest> requests() const {
        const std::lock_guard held(lock_);
        return requests_;
    }
    // At least one request must have been recorded.
    ServedRequest last_request() const { return requests().back(); }

    std::uint16_t port() const { return server_.port(); }
    std::string url() const { return "http://127.0.0.1:" + std::to_string(port()); }
    std::filesystem::path folder() const { return folder_.path(); }

private:
    ServedResponse answer(const ServedRequest& request) {
        Answer found;
        {
            const std::lock_guard held(lock_);
            if (keeps_requests) requests_.push_back(request);
            // The answer is copied out and called after the lock is released, so it can take its
            // time or call on() and requests() itself without a deadlock.
            if (const auto answer = answers_.find(request.method + " " + request.path);
                answer != answers_.end())
                found = answer->second;
        }
        return found ? found(request) : reply("", 404);
    }

    TestFolder folder_;
    mutable std::mutex lock_;
    std::map<std::string, Answer> answers_;
    std::vector<ServedRequest> requests_;

public:
    HttpClient http;
    ReadableSecrets secrets;

private:
    // With port 0 the system chooses a free one, so several of these can run side by side; port()
    // tells which it is.
    HttpServer server_ = HttpServer::listen(0, [this](const ServedRequest& request, std::stop_token) {
                             return answer(request);
                         }).value();

public:
    BackendClient client{http, secrets, url(), folder_.path()};
    void sign_in(const std::string& token = "session-token") { client.set_session(token, {.id = "user-1"}); }
    UserSession user() { return client.present_user(); }
};

// Who isn't signed in, for what never asks the backend.
inline UserSession nobody() {
    static HttpClient http;
    static ReadableSecrets secrets;
    // Made at the first call and shared by all later ones.
    static BackendClient client(http, secrets, "http://127.0.0.1:9", std::nullopt);
    return client.present_user();
}

} // namespace zizo
