/*
 * Reads from the environment where the outside services are and which keys they take, and asks one
 * of them to search the web. search_web() sends a single GET and hands back an array in which each
 * result has the same three texts, whatever the service left out. A failed request, a status
 * without success or a reply that is not JSON ends it with a failure.
 */
#include "local-backend/outside_services.h"

#include "base/encoding.h"
#include "base/text.h"

#include <cstdlib>

namespace zizo {

std::string environment_variable(const std::string& name) {
    const char* value = std::getenv(name.c_str());
    // getenv() gives null for a name that is not set, and no string can be made from null.
    return value ? std::string(trim(value)) : "";
}

OutsideService OutsideService::from_environment(const std::string& name) {
    const auto part = [&](const char* ending) { return environment_variable("ZIZO_" + name + ending); };
    return {part("_URL"), part("_KEY"), part("_MODEL")};
}

OutsideServices OutsideServices::from_environment() {
    const auto service = OutsideService::from_environment;
    return {service("SEARCH"), service("TRANSCRIPTION"), service("VIDEO"), service("LIVE")};
}

Result<Json> search_web(HttpClient& http, const OutsideService& search, const std::string& query,
                        std::stop_token stop) {
    HttpRequest request;
    // An address that already has a query is extended: "/find?lang=en" becomes
    // "/find?lang=en&format=json&q=…".
    request.url = search.url + (search.url.contains('?') ? "&" : "?") + "format=json&q=" + form_encode(query);
    request.total_limit = 30s;
    if (!search.key.empty()) request.headers.push_back({"Authorization", "Bearer " + search.key});
    const HttpResponse response = TRY(http.send(request, stop));
    if (!response.succeeded())
        return fail("The search service answered " + std::to_string(response.status) + ".");
    const Json reply = TRY(parse_json(response.body));
    Json results = Json::array();
    for (const Json& result : list_member(reply, "results")) {
        // "content" steps in only where there is no snippet.
        const auto snippet = text_member(result, "snippet");
        results.push_back({{"title", text_member(result, "title").value_or("")},
                           {"url", text_member(result, "url").value_or("")},
                           {"snippet", snippet ? *snippet : text_member(result, "content").value_or("")}});
        if (results.size() == 10) break;
    }
    return results;
}

} // namespace zizo
