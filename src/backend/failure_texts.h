#pragma once

#include "base/json.h"
#include "base/result.h"
#include "net/http_client.h"

#include <fmt/format.h>

#include <string>
#include <string_view>

// How a failure of a backend request reaches the user. Code looks at the failure's kind, status and wait
// instead.
namespace zizo {

// For a request that got no answer.
std::string backend_network_error_text(const Failure& failure, bool is_on_this_machine);
// What a refusal says, when it is made for people, or else a sentence of ours.
std::string backend_error_text(int status, std::string_view body);

// How long a refusal asks us to wait. A date is none.
std::optional<std::uint64_t> seconds_asked_for(const HttpResponse& response);
// A refusal as a failure, with its status and the wait that the server asks for.
std::unexpected<Failure> refusal(const HttpResponse& response, std::string sentence);
// Fails for one: "Search failed (502)", or with what the refusal says, "Chat failed (402): …".
enum class Reason { untold, told };
Result<> check_success(const HttpResponse& response, std::string_view what_failed,
                       Reason reason = Reason::untold);

// The body of a success. What cannot be read fails with `sentence`, which ends in ": ", and the reason.
Result<Json> read_reply(const HttpResponse& response, std::string_view sentence);
template<class Record>
Result<Record> read_reply_as(const HttpResponse& response, std::string_view sentence) {
    auto reply = from_json_value<Record>(parse_json(response.body).value_or(Json()));
    // A reply may hold a session's token: nothing of it gets into a failure.
    if (!reply) return fail(fmt::format("{}error decoding response body", sentence));
    return reply;
}

} // namespace zizo
