/*
 * Fetches a web page and reduces it to a title and plain text. The body is read only up to a size
 * and a deadline, checked by status and content type, and converted to UTF-8. HTML then loses its
 * tags and silent parts, after that its entities are decoded, and last its white space is tidied;
 * other text is handed on as it is. The HTML functions work on two copies of equal length, one in
 * lower case for searching and the original for cutting, so a position found in one holds in the
 * other.
 */
#include "net/readable_page.h"

#include "base/file_text.h"
#include "base/regular_expression.h"
#include "base/text.h"
#include "net/url.h"

#include <algorithm>
#include <set>
#include <utility>

namespace zizo {

namespace {

constexpr std::string_view user_agent = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) ZizoDesktop/1.0";

// Takes a name without brackets, in lower case. Opening and closing tags both count, so "</p><p>"
// gives two line feeds and thus an empty line between paragraphs.
bool starts_a_line(std::string_view tag) {
    static constexpr std::string_view tags[] = {
        "p",    "br",    "li",    "ul",     "ol",     "h1",      "h2",      "h3",        "h4",  "h5",
        "h6",   "tr",    "td",    "th",     "dd",     "dt",      "hr",      "div",       "nav", "pre",
        "main", "table", "aside", "header", "footer", "article", "section", "blockquote"};
    return is_one_of(tag, tags);
}

// The end of what begins here and says nothing to a reader; npos when it is something else.
std::size_t end_of_silent_part(std::string_view lower, std::size_t begin) {
    static constexpr std::pair<std::string_view, std::string_view> parts[] = {{"<script", "</script>"},
                                                                              {"<style", "</style>"},
                                                                              {"<noscript", "</noscript>"},
                                                                              {"<svg", "</svg>"},
                                                                              {"<!--", "-->"}};
    for (const auto& [opening, closing] : parts) {
        if (!lower.substr(begin).starts_with(opening)) continue;
        // In "<style>p{}</style>Hi" the closing tag is found at 10 and is 8 long, so the result is
        // 18, where "Hi" begins. If the closing is missing, the rest of the page is silent.
        const std::size_t end = lower.find(closing, begin);
        return end == std::string_view::npos ? lower.size() : end + closing.size();
    }
    return std::string_view::npos;
}

// Expects lower case. "</h2>" gives "h2" and "<br/>" gives "br"; a doctype gives an empty name, as
// its exclamation mark is no letter or digit.
std::string_view name_of(std::string_view tag) {
    tag.remove_prefix(std::min(tag.find_first_not_of('<'), tag.size()));
    tag.remove_prefix(std::min(tag.find_first_not_of('/'), tag.size()));
    const auto end = std::ranges::find_if_not(tag, [](char character) {
        return (character >= 'a' && character <= 'z') || (character >= '0' && character <= '9');
    });
    return tag.substr(0, std::size_t(end - tag.begin()));
}

// The addresses of a page's links, each once: a picture and a title often lead to the same place.
class LinkAddresses {
public:
    // Only a reference is kept, so the address must outlive this object. If it is empty, links get
    // no addresses.
    explicit LinkAddresses(const std::string& page) : page_(page) {}

    // What follows the text so far.
    std::string at_tag(std::string_view tag) {
        // White space is required in front, so that "data-href" is not taken for it. The three
        // groups are a value in double quotes, in single quotes, and without quotes.
        static const RegularExpression reference(R"-(\shref\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+)))-",
                                                 RegularExpression::Case::ignored);
        if (page_.empty()) return {};
        // An address waits from its opening tag to the next "a" tag, so it follows the link's
        // words: a link to Q around "Home" gives "Home (Q)". An opening tag releases it as well,
        // in case the closing one was left out.
        const std::string address = std::exchange(open_, "");
        if (const auto found = tag.starts_with("</") ? std::nullopt : reference.find(tag)) {
            std::string link;
            // One group at most has matched; the others add nothing.
            for (std::size_t quotes = 1; quotes <= 3; ++quotes)
                link += found->groups[quotes].value_or("");
            const auto url = link.starts_with('#') ? std::nullopt : resolve_url(page_, link);
            // The insertion stands last, so that only addresses fit to be shown are remembered. A
            // repeated one is not inserted, and its link stays without an address.
            if (url && url->scheme.starts_with("http") && known_.insert(url->text).second) open_ = url->text;
        }
        return address.empty() ? "" : " (" + address + ")";
    }

private:
    const std::string& page_;
    std::string open_;
    std::set<std::string> known_;
};

std::string without_tags(std::string_view html, std::string_view lower, const std::string& address) {
    LinkAddresses links(address);
    std::string text;
    for (std::size_t at = 0; at < html.size();) {
        if (html[at] != '<') {
            const std::size_t end = std::min(html.find('<', at), html.size());
            text += html.substr(at, end - at);
            at = end;
        } else if (const std::size_t end = end_of_silent_part(lower, at); end != std::string_view::npos) {
            at = end;
        } else {
            const std::size_t bracket = html.find('>', at);
            // A tag that is never closed swallows the rest of the page.
            const std::size_t after = bracket == std::string_view::npos ? html.size() : bracket + 1;
            const std::string_view name = name_of(lower.substr(at, after - at));
            if (name == "a") text += links.at_tag(to_valid_utf8(html.substr(at, after - at)));
            // Other tags leave a blank so that neighbours do not run together:
            // "<span>a</span><span>b</span>" becomes " a b ", and the outer blanks are trimmed
            // later.
            if (starts_a_line(name))
                text += '\n';
            else if (!text.ends_with(' '))
                text += ' ';
            at = after;
        }
    }
    return text;
}

// One blank between words, one empty line between paragraphs.
std::string with_plain_spaces(std::string_view text) {
    std::string result;
    int line_feeds = 0;
    bool after_blank = false;
    for (const char32_t character : to_characters(text)) {
        if (character == U'\n') {
            // Blanks do not reset the count, so lines holding nothing but blanks fold too: three
            // line feeds with blanks between them leave two.
            if (++line_feeds <= 2) result += '\n';
            after_blank = false;
        } else if (is_white_space(character)) {
            // No line begins with a blank, since none is added right after a line feed.
            if (!after_blank && !result.ends_with('\n')) result += ' ';
            after_blank = true;
        } else {
            append_character(result, character);
            line_feeds = 0;
            after_blank = false;
        }
    }
    return std::string(trim(result));
}

std::string title_of(std::string_view html, std::string_view lower) {
    const std::size_t tag = lower.find("<title");
    // Once a search fails, npos is carried through the next ones and tested in one place. For
    // "<title>A B</title>" the bracket is at 6 and the closing tag at 10, which leaves the 3
    // characters from 7 on.
    const std::size_t begin = tag == std::string_view::npos ? tag : lower.find('>', tag);
    const std::size_t end = begin == std::string_view::npos ? begin : lower.find("</title>", begin);
    if (end == std::string_view::npos) return "";
    const std::string title = decode_html_entities(std::string(html.substr(begin + 1, end - begin - 1)));
    std::string words;
    // Joining the words anew turns line breaks and indentation inside the title into single
    // blanks.
    for (const std::string_view word : split_words(title))
        words += (words.empty() ? "" : " ") + std::string(word);
    return words;
}

std::string character_set_in(const RegularExpression& pattern, std::string_view text) {
    const auto found = pattern.find(text);
    // The pattern must have a first group that takes part in each match. Lower case lets the name
    // be compared with the constants in decoded().
    return found ? lower_case_ascii(*found->groups[1]) : "";
}

// As browsers tell it (WHATWG): by a byte-order mark, the header, or what the page says at its beginning.
std::string decoded(std::string_view body, std::string_view content_type) {
    // This pattern minds letter case, so the caller has to pass the content type in lower case, as
    // fetch_page_text() does.
    static const RegularExpression in_header(R"(charset\s*=\s*["']?([a-z0-9_-]+))");
    static const RegularExpression in_page(
        R"(<(?:meta|\?xml)\s[^>]*?(?:charset|encoding)\s*=\s*["']?([a-z0-9_-]+))",
        RegularExpression::Case::ignored);
    static constexpr std::string_view meant_as_windows[] = {"iso-8859-1", "latin1", "us-ascii"};
    if (encoding_of(body).mark_bytes > 0) return decode_file_text(body);
    std::string name = character_set_in(in_header, content_type);
    // JSON is not searched: a "meta" tag in it would be part of its data.
    if (name.empty() && !content_type.contains("json")) {
        name = character_set_in(in_page, to_valid_utf8(body.substr(0, 2048)));
        if (name.starts_with("utf-16")) name.clear(); // or that could not have been read
    }
    if (name.empty() || name == "utf-8") return to_valid_utf8(body);
    // Pages that name these sets often use bytes that only Windows-1252 prints: 0x93 is an opening
    // quotation mark there, but a control character in ISO-8859-1.
    return decode_character_set(body, is_one_of(name, meant_as_windows) ? "windows-1252" : name);
}

// A page may be endless, and nobody reads more than its beginning.
Result<HttpResponse> beginning_of(HttpClient& http, const HttpRequest& request, const std::stop_token& stop) {
    constexpr std::size_t enough = 4 * 1024 * 1024;
    // stream() applies total_limit to the wait for each piece, so a page that trickles in could go
    // on for long. This deadline covers the whole, though it is looked at only when a piece
    // arrives.
    const auto deadline = system_clock().steady_now() + request.total_limit;
    std::string body;
    const auto keep = [&](std::string_view piece) {
        body += piece;
        // Returning false ends the exchange without a failure, so a page cut short counts as a
        // good answer. The size is checked after adding, so the body can pass the limit by part of
        // a piece.
        return body.size() < enough && system_clock().steady_now() < deadline;
    };
    // With any status outside 200 to 299 the exchange ends at the head. That is no failure either,
    // so the caller has to check the status.
    HttpResponse response = TRY(http.stream(request, &HttpResponse::succeeded, keep, stop));
    response.body = std::move(body);
    return response;
}

} // namespace

std::string decode_html_entities(std::string text) {
    static constexpr std::pair<std::string_view, std::string_view> entities[] = {
        {"&nbsp;", " "},   {"&amp;", "&"},   {"&lt;", "<"},    {"&gt;", ">"},    {"&quot;", "\""},
        {"&#39;", "'"},    {"&apos;", "'"},  {"&#8217;", "'"}, {"&#8216;", "'"}, {"&#8220;", "\""},
        {"&#8221;", "\""}, {"&ndash;", "-"}, {"&mdash;", "-"}};
    // Entities outside the table stay as they are written.
    for (const auto& [entity, meaning] : entities)
        text = replace_all(std::move(text), entity, meaning);
    return text;
}

PageText readable_text(std::string_view html, const std::string& address) {
    const std::string lower = lower_case_ascii(html); // of the same length, so that places agree
    // Entities are decoded only after the tags are gone, or "&lt;b&gt;" in the text would be
    // removed as a tag. White space comes last, so that blanks made from "&nbsp;" fold as well.
    return {title_of(html, lower),
            with_plain_spaces(decode_html_entities(without_tags(html, lower, address)))};
}

Result<PageText> fetch_page_text(HttpClient& http, const std::string& url, std::stop_token stop,
                                 Links links) {
    HttpRequest request;
    request.url = url;
    request.headers = {{"User-Agent", std::string(user_agent)}};
    request.total_limit = 15s;
    const HttpResponse response = TRY(beginning_of(http, request, stop));
    if (!response.succeeded()) return fail("HTTP " + std::to_string(response.status));

    const std::string type = lower_case_ascii(response.header("content-type").value_or(""));
    static constexpr std::string_view readable[] = {"html", "text/", "json", "xml"};
    const auto is_named = [&](std::string_view kind) { return type.contains(kind); };
    // A missing content type is let through. Parts of the name are enough: "application/xhtml+xml"
    // passes by "html".
    if (!type.empty() && std::ranges::none_of(readable, is_named))
        return fail("not a text page (" + type + ")");

    std::string body = decoded(response.body, type);
    // The second test catches markup sent without a type or as plain text. XML that begins with a
    // bracket is stripped of its tags in the same way.
    const bool is_html = type.contains("html") || trim_start(body).starts_with('<');
    // The final address, after redirects, is the one that relative links have to be resolved
    // against.
    const std::string address = links == Links::with_address ? response.final_url : "";
    PageText page = is_html ? readable_text(body, address) : PageText{"", std::move(body)};
    // A page made of scripts alone ends here, even if it has a title.
    if (is_blank(page.text)) return fail("Nothing readable on that page");
    return page;
}

} // namespace zizo
