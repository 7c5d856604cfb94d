#pragma once

#include "base/result.h"
#include "net/http_client.h"

#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

struct PageText {
    std::string title; // may be empty
    std::string text;
};

enum class Links { text_alone, with_address };

// The readable text of a web page, asked for directly.
Result<PageText> fetch_page_text(HttpClient& http, const std::string& url, std::stop_token stop,
                                 Links links = Links::text_alone);

// What HTML says to a reader. Scripts, styles, comments and drawings say nothing. With the address of the
// page, each link is followed by its own.
PageText readable_text(std::string_view html, const std::string& address = "");

std::string decode_html_entities(std::string text); // the usual ones

} // namespace zizo
