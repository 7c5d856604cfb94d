#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// A web address (http, https, ws, wss) in its parts.
struct Url {
    std::string text;         // the whole
    std::string scheme, host; // lower case; the host of an IPv6 address with its brackets
    std::uint16_t port = 0;   // also when the address names none
    std::string target;       // path and query, as they stand

    std::string origin() const { return scheme + "://" + host + ":" + std::to_string(port); }
    bool is_this_machine() const;
};

std::optional<Url> parse_url(const std::string& text);
// Where a link on the page `base` leads.
std::optional<Url> resolve_url(const std::string& base, const std::string& link);

// A decoded value of a query or a sent form ("name=Ann+B&city=…"): the first of that key.
std::optional<std::string> form_value(std::string_view form, std::string_view key);

} // namespace zizo
