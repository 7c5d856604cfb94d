/*
 * Checks how HTML becomes plain text with its title and links, and how a page is fetched and
 * decoded before that. The first tests call readable_text on short snippets; the others let
 * fetch_page_text load from an HttpServer that lives just for the test or the single fetch.
 */
#include "net/http_server.h"
#include "net/readable_page.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

TEST(ReadablePage, KeepsWhatAReaderSees) {
    struct Case {
        const char *html, *text;
    };
    // Tags such as span part words with a space and paragraphs with a blank line, but comments and
    // styles vanish without a gap. A script that never closes swallows the rest. Entities are
    // decoded once, so "&amp;lt;" ends as "&lt;" and not as "<".
    const Case cases[] = {
        {"a<span>b</span>c", "a b c"},
        {"<p>One</p><p>Two</p>", "One\n\nTwo"},
        {"<div><div><div>A", "A"},
        {"Before<SCRIPT>if (a < b) x()</Script>, after", "Before, after"},
        {"Before<script>never closed <p>After</p>", "Before"},
        {"a<!-- <p> -->b<style>p{}</style><svg><text>x</text></svg><noscript>y</noscript>", "ab"},
        {"<p>a \t\u00a0 b&nbsp;c\r\n\n\n \n d</p>", "a b c \n\nd"},
        {"&lt;b&gt; &amp;lt; &amp;nbsp; &#x27; &#8220;&ndash;", "<b> < &nbsp; &#x27; \"-"},
        {"cut <a href=", "cut"},
    };
    for (const Case& each : cases)
        EXPECT_EQ(readable_text(each.html).text, each.text) << each.html;
    EXPECT_EQ(readable_text("<TITLE lang=en>  A &amp; B \n </TITLE>").title, "A & B");
    EXPECT_EQ(readable_text("<title>open").title, "");
}

TEST(ReadablePage, KeepsTheAddressesOfItsLinksWhenItsOwnIsKnown) {
    // The first two links lead to the same address once resolved, so it is written only once. The
    // relative "b" is resolved against /shop/, and links to a fragment or to a script show just
    // their words.
    const char* page =
        "<a href='/hours?a=1&amp;b=2'>Hours</a><a href=\"http://a.example/hours?a=1&amp;b=2\">again</a>"
        "<a class=x HREF=b>B</a> <a href='#top'>up</a> <a href='javascript:go()'>go</a> <a>none</a>";
    EXPECT_EQ(readable_text(page, "http://a.example/shop/").text,
              "Hours (http://a.example/hours?a=1&b=2) again B (http://a.example/shop/b) up go none");
    EXPECT_EQ(readable_text(page).text, "Hours again B up go none");
}

TEST(ReadablePage, IsFetchedWhenItIsText) {
    HttpClient http;
    const auto serve = [&](std::string type, std::string body, int status = 200) {
        const auto site =
            HttpServer::listen(0, [&](auto&, auto) { return ServedResponse{status, body, type}; }).value();
        return fetch_page_text(http, "http://127.0.0.1:" + std::to_string(site.port()), {});
    };
    EXPECT_EQ(serve("application/json", R"({"a": "<b>"})")->text, R"({"a": "<b>"})");
    EXPECT_EQ(serve("", " <p>x")->text, "x");
    EXPECT_EQ(serve("Application/PDF", "x").error().sentence, "not a text page (application/pdf)");
    EXPECT_EQ(serve("text/html", "<script>x").error().sentence, "Nothing readable on that page");
    EXPECT_EQ(serve("text/html", "gone", 404).error().sentence, "HTTP 404");

    // Byte 0x80 is the euro sign in Windows-1252 but a control character in ISO-8859-1, so that
    // label has to be read as the wider set.
    EXPECT_EQ(serve("text/plain; charset=ISO-8859-1", "Gr\xf6\xdf 5 \x80")->text, "Größ 5 €");
    EXPECT_EQ(serve("text/html", "<meta charset='Windows-1251'><title>\xc4\xe0</title>")->title, "Да");
    // The charset in the header wins over the one in the page, and in the next case a byte order
    // mark wins over the header.
    EXPECT_EQ(serve("text/html; charset=utf-8", "<meta charset=koi8-r>Да")->text, "Да");
    EXPECT_EQ(serve("text/html; charset=latin1", "\xef\xbb\xbfДа")->text, "Да");
    // An unknown charset falls back to UTF-8, where 0xff is invalid and becomes the replacement
    // character.
    EXPECT_EQ(serve("text/html; charset=unheard-of", "Да\xff")->text, "Да\ufffd");
}

TEST(ReadablePage, OfAnEndlessOneIsItsBeginning) {
    const auto endless = [](const auto& send, std::stop_token) {
        // Up to 100 pieces of a little over 1 MiB are offered, and send returns false once the
        // client has left. The fetch must succeed with less than 20 MiB of text.
        for (int piece = 0; piece < 100 && send("<p>Prices " + std::string(1024 * 1024, 'x')); ++piece)
            continue;
    };
    const auto site = HttpServer::listen(0, [&](auto&, auto) {
                          return ServedResponse{.content_type = "text/html", .stream = endless};
                      }).value();
    HttpClient http;
    const auto page = fetch_page_text(http, "http://127.0.0.1:" + std::to_string(site.port()), {});
    ASSERT_TRUE(page) << page.error().sentence;
    EXPECT_TRUE(page->text.starts_with("Prices xx"));
    EXPECT_LT(page->text.size(), 20u * 1024 * 1024);
}

} // namespace
} // namespace zizo
