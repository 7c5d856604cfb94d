/*
 * Fetches the release manifest and returns the version it names. The address is checked before
 * anything is sent, and a bad status, unreadable JSON or a missing version each fail with their
 * own text.
 */
#include "backend/update_feed.h"

#include "base/json.h"
#include "net/whose_socket.h"

#include <fmt/format.h>

namespace zizo {

Result<std::string> update_feed_version(HttpClient& http, const std::string& manifest, std::stop_token stop) {
    if (leads_to_another_user(manifest))
        return fail("another user's server is there", FailureKind::unreachable);
    HttpRequest request;
    request.url = manifest;
    request.total_limit = 15s;
    const HttpResponse response = TRY(http.send(request, stop));
    if (!response.succeeded()) {
        const std::string_view phrase = reason_phrase(response.status);
        return fail(fmt::format("Release feed answered {} {}", response.status,
                                phrase.empty() ? "<unknown status code>" : phrase));
    }
    const auto release = parse_json(response.body);
    if (!release) return fail("error decoding response body");
    auto version = text_member(*release, "version");
    if (!version) return fail("Release feed has no version");
    // "v1.2.3" becomes "1.2.3", and "1.2.3" stays, as nothing is erased. A text of nothing but "v"
    // ends up empty.
    version->erase(0, version->find_first_not_of('v'));
    return *version;
}

} // namespace zizo
