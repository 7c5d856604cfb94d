// HTTP/1.1, read by hand: clients rely on which check refuses a faulty request, and on no answer to an
// oversized one. A library would answer both before we see them.
#include "link/api/agent_api_request.h"

#include "base/text.h"

#include <charconv>

namespace zizo {

namespace {

constexpr std::size_t largest_head = 32'768, largest_body = 1'000'000;
constexpr std::string_view end_of_head = "\r\n\r\n";

// "POST /mcp?x=1 HTTP/1.1" gives the method POST, the target "/mcp?x=1" and the path "/mcp". Fewer
// than two words are no request.
std::optional<ServedRequest> parse_head(std::string_view head) {
    const auto lines = split_lines(head);
    const auto words = split_words(lines.empty() ? "" : lines.front());
    if (words.size() < 2) return std::nullopt;
    ServedRequest request{.method = std::string(words[0]), .target = std::string(words[1])};
    request.path = request.target.substr(0, request.target.find('?'));
    for (const std::string_view line : std::span(lines).subspan(1))
        if (const std::size_t colon = line.find(':'); colon != std::string_view::npos)
            request.headers.push_back(
                {std::string(trim(line.substr(0, colon))), std::string(trim(line.substr(colon + 1)))});
    return request;
}

// What is no number counts as 0.
std::size_t content_length(const ServedRequest& request) {
    std::string_view digits = request.header("content-length").value_or("");
    if (digits.starts_with('+')) digits.remove_prefix(1);
    std::size_t length = 0;
    const char* end = digits.data() + digits.size();
    // The digits must reach the end, so "12x" gives 0. A number too large for the type leaves
    // length at 0 as well.
    return std::from_chars(digits.data(), end, length).ptr == end ? length : 0;
}

} // namespace

std::optional<ServedRequest> read_agent_api_request(const std::function<std::string()>& read) {
    std::string bytes;
    const auto read_more = [&] {
        const std::string piece = read();
        bytes += piece;
        return !piece.empty();
    };
    std::size_t head_size;
    // The search covers all bytes so far, and so finds an end that is split between two pieces.
    while ((head_size = bytes.find(end_of_head)) == std::string::npos)
        if (bytes.size() > largest_head || !read_more()) return std::nullopt;
    // A large piece may bring the end along, past the limit, before the loop has checked the size.
    if (head_size > largest_head) return std::nullopt;

    auto request = parse_head(to_valid_utf8(bytes.substr(0, head_size)));
    if (!request) return std::nullopt;
    // Counted in the bytes as received: the head made valid UTF-8 may differ in length.
    const std::size_t body_start = head_size + end_of_head.size(), body_size = content_length(*request);
    if (body_size > largest_body) return std::nullopt;
    while (bytes.size() < body_start + body_size)
        if (!read_more()) return std::nullopt;
    // Bytes after the announced body are dropped.
    request->body = bytes.substr(body_start, body_size);
    return request;
}

} // namespace zizo
