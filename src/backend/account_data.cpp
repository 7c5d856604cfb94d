#include "backend/account_data.h"

#include "backend/failure_texts.h"
#include "base/encoding.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

// A server that decodes the path and folds its dots would end up at another endpoint, with the user's
// session.
bool leads_elsewhere(const std::string& path) {
    if (path.contains("..") || path.contains('\\')) return true;
    const std::string decoded = replace_all(percent_decode(path.substr(0, path.find('?'))), "\\", "/");
    return std::ranges::any_of(split(decoded, "/"),
                               [](auto segment) { return segment == "." || segment == ".."; });
}

} // namespace

Result<Json> backend_account_request(const UserSession& user, const std::string& method,
                                     const std::string& path, const std::optional<Json>& body,
                                     std::stop_token stop) {
    static constexpr std::string_view methods[] = {"GET", "POST", "PUT", "DELETE"};
    if (!user.is_signed_in()) return fail("Not signed in");
    if (std::ranges::find(methods, method) == std::end(methods)) return fail("Unsupported method");
    const HttpResponse response =
        TRY(user.send({.method = method, .path = path, .body = body, .limit = 12s}, stop));
    TRY(check_success(response, "Account sync failed"));
    return read_reply(response, "Failed to parse account response: ");
}

Result<Json> memory_api(const UserSession& user, const std::string& method, const std::string& path,
                        const std::optional<Json>& body, std::stop_token stop) {
    static constexpr std::string_view endpoints[] = {"/api/memory", "/api/memory-settings", "/api/profile"};
    constexpr std::string_view entries = "/api/memory/";
    const std::string_view base = std::string_view(path).substr(0, path.find('?'));
    const bool belongs = std::ranges::find(endpoints, base) != std::end(endpoints) ||
                         (base.starts_with(entries) && base.size() > entries.size());
    if (!belongs || leads_elsewhere(path)) return fail("Not a memory endpoint");
    return backend_account_request(user, method, path, body, stop);
}

Result<Json> writing_api(const UserSession& user, const std::string& method, const std::string& path,
                         const std::optional<Json>& body, std::stop_token stop) {
    if (!path.starts_with("/api/writing/") || path.contains('?') || leads_elsewhere(path))
        return fail("Not a writing endpoint");
    return backend_account_request(user, method, path, body, stop);
}

std::optional<std::string> account_picture(BackendClient& client, HttpClient& http, std::stop_token stop) {
    const auto user = client.current_user();
    if (!user || !user->picture) return std::nullopt;
    const auto response =
        http.send({.url = *user->picture, .total_limit = 12s, .largest_body = 2 * 1024 * 1024}, stop);
    if (!response || !response->succeeded()) return std::nullopt;
    const std::string_view type = response->header("content-type").value_or("");
    if (!type.starts_with("image/")) return std::nullopt;
    return fmt::format("data:{};base64,{}", type, base64_encode(response->body));
}

Result<bool> backend_link_verify(const UserSession& user, const std::string& nonce, std::int64_t exp,
                                 const std::string& proof, std::stop_token stop) {
    const Json body = {{"nonce", nonce}, {"exp", exp}, {"proof", proof}};
    const HttpResponse response =
        TRY(user.send({.path = "/api/auth/link/verify", .body = body, .limit = 8s}, stop));
    TRY(check_success(response, "Couldn't check the browser's account"));
    const Json reply = TRY(read_reply(response, ""));
    return bool_member(reply, "ok") == true;
}

} // namespace zizo
