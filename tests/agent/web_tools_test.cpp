/*
 * Runs the web tools and the download tool against a scripted HTTP backend and checks the text,
 * the data and the files that each call leaves. The fixture registers the tools and signs in; a
 * test then scripts replies for the routes, makes calls by tool name through call(), and looks at
 * the outcome or at the requests that the backend has recorded. Searches and page reads go to
 * different routes, so a test that needs both scripts both. Pauses run on a test clock, and a test
 * ends one by advancing that clock or by stopping the run.
 */
#include "agent/tools/web/download.h"
#include "agent/tools/web/web.h"
#include "base/files.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/scripted_backend.h"
#include "support/test_clock.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>

#include <thread>

namespace zizo {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class WebTools : public testing::Test, protected ToolCalls {
protected:
    // Signing in comes before user is taken, since user is what the backend holds at that moment.
    // The settings may still change after this: a deny rule that a test adds later has to reach
    // the tools registered here.
    WebTools() {
        add_web_tools(tools, settings, events, clock);
        add_download_tool(tools, backend.http, settings);
        backend.sign_in();
        user = backend.user();
    }

    // Answers a query with these addresses; any other query fails.
    void finds(std::map<std::string, std::vector<std::string>> pages) {
        // The handler runs long after finds() has returned, so it holds a copy of the pages.
        // Queries are compared as they stand: " cats " is not found under "cats".
        backend.on("POST /api/agent/search", [=](const ServedRequest& request) {
            const auto found = pages.find(parse_json(request.body)->at("query"));
            // A search over several queries reports this as "Search failed (400)".
            if (found == pages.end()) return ScriptedBackend::reply(R"({"error": "no luck"})", 400);
            Json results = Json::array();
            for (const std::string& url : found->second)
                results.push_back({{"url", url}, {"title", "T"}});
            return ScriptedBackend::reply(write_json({{"results", results}}));
        });
    }
    void pages_hold(const std::string& text) {
        // Any address gets this text, as the request is not looked at. A second call replaces the
        // first.
        backend.on("POST /api/agent/fetch", write_json({{"title", "T"}, {"text", text}}));
    }
    // Keeps the order of the results, so a comparison with it checks the ranking as well as the
    // counts.
    std::vector<std::pair<std::string, int>> found_by(const Json& data) {
        std::vector<std::pair<std::string, int>> found;
        for (const Json& result : data.at("results"))
            found.emplace_back(result.at("url"), result.at("found_by"));
        return found;
    }

    // Has to stand before settings, which is built from a path in it, and is removed after
    // everything declared below it has gone.
    TestHome home;
    GuardSettings settings{home / "settings"};
    ScriptedBackend backend;
    RecordedEvents events;
    TestClock clock;
};

TEST_F(WebTools, SearchAndReadTheFirstResult) {
    finds({{" cats ", {"https://a.example", "https://b.example"}}});
    pages_hold(std::string(2501, 'x'));
    const ToolOutcome outcome = call("web_search", {{"query", " cats "}});
    // The blanks around the query stay, both here and in what the backend was asked, or finds()
    // would have answered with 400.
    EXPECT_EQ(outcome.text, "2 results for \" cats \"");
    EXPECT_EQ(outcome.data.at("top_result_url"), "https://a.example");
    // The text of 2501 characters is too long for the excerpt, and the mark at the end tells its
    // full length, not the length of the excerpt.
    EXPECT_THAT(outcome.data.at("top_result_excerpt").get<std::string>(),
                EndsWith("…[truncated, 2501 chars total]"));
    EXPECT_EQ(call("web_search").text, "error: no query provided");
}

TEST_F(WebTools, KeepLongPagesInFiles) {
    // One character more than the 6000 that the answer shows, so the text is cut and the whole of
    // it goes to a file.
    pages_hold(std::string(6001, 'x'));
    const ToolOutcome outcome = call("web_fetch", {{"url", "https://a.example"}});
    EXPECT_EQ(outcome.text, "fetched https://a.example (6001 chars)");
    EXPECT_THAT(outcome.data.at("text").get<std::string>(),
                StartsWith(std::string(6000, 'x') + "\n…\n[Full output: 6001 chars, saved to " +
                           home.temporary().string()));
    // The page was cut in the answer only; the file has all of it, so nothing is said of more to
    // come.
    EXPECT_FALSE(outcome.data.contains("goes_on"));
    // A page that fills all of the 200,000 characters may be longer still, and goes_on has to say
    // that even the file holds just the beginning.
    pages_hold(std::string(200'000, 'x'));
    EXPECT_THAT(call("web_fetch", {{"url", "https://a.example"}}).data["goes_on"].get<std::string>(),
                HasSubstr("first 200000 characters"));
}

TEST_F(WebTools, TryOnceMoreWhenThatMayHelp) {
    struct Case {
        int status;
        std::string body;
        std::size_t requests;
    };
    // A 503 and a page that timed out are asked for a second time; a missing page and an expired
    // session are not. The last two rows both come with status 200, so there the words of the
    // error decide.
    const Case cases[] = {{503, "", 2},
                          {404, "", 1},
                          {200, R"({"error": "The page timed out"})", 2},
                          {200, R"({"error": "Session expired"})", 1}};
    for (const auto& [status, body, requests] : cases) {
        backend.on("POST /api/agent/fetch", body, status);
        const std::size_t before = backend.requests().size();
        // The call needs a thread of its own, for it sleeps on the clock that this thread has to
        // advance.
        std::jthread waiting([&] { call("web_fetch", {{"url", "https://a.example"}}); });
        if (requests == 2) {
            // Time may move only once the call is asleep. Advanced sooner, the clock would have
            // passed before the pause began, and the call would wait for good.
            ASSERT_TRUE(eventually([&] { return clock.sleepers() == 1; })) << body;
            // The second request must not go out before the pause is over.
            EXPECT_EQ(backend.requests().size(), before + 1);
            clock.advance(1200ms);
        }
        // Requests are counted after the call has ended, so that a second one, or one too many, is
        // in the count.
        waiting.join();
        EXPECT_EQ(backend.requests().size(), before + requests) << status << body;
    }
}

TEST_F(WebTools, EndAWaitWhenTheRunIsStopped) {
    backend.on("POST /api/agent/fetch", "", 503);
    std::jthread waiting([&] { call("web_fetch", {{"url", "https://a.example"}}); });
    ASSERT_TRUE(eventually([&] { return clock.sleepers() == 1; }));
    // The clock is not advanced here, so the stop alone ends the pause, and no second try may
    // follow it.
    stop.request_stop();
    waiting.join();
    EXPECT_EQ(backend.requests().size(), 1);
}

TEST_F(WebTools, MergeSearchesAndRankWhatSeveralFound) {
    finds({{"one", {"https://a.example", "https://b.example/?id=3&ref=x", "https://B.example?id=3"}},
           {"two", {"https://c.example/?id=4", "HTTP://www.b.example/?utm_source=y&id=3#part"}},
           {"six", {}}});
    // Seven entries make four searches: " ONE " repeats "one" once blanks and capitals are set
    // aside, and 7 and the empty text are dropped. That leaves "one", "two", "three" and "six".
    const ToolOutcome outcome =
        call("web_search_many", {{"queries", {"one", " ONE ", 7, "", "two", "three", "six"}}});
    EXPECT_EQ(outcome.text, "3 unique results from 4 searches");
    // The count is of searches, not of hits: "one" lists the b.example page twice, yet with "two"
    // that makes 2. It comes first for that and keeps the spelling met first; the others have 1
    // each and follow in the order of their searches.
    EXPECT_THAT(found_by(outcome.data), testing::ElementsAre(std::pair("https://b.example/?id=3&ref=x", 2),
                                                             std::pair("https://a.example", 1),
                                                             std::pair("https://c.example/?id=4", 1)));
    // No pages are scripted for "three". Its failure is told beside the results and does not spoil
    // the other searches.
    EXPECT_EQ(outcome.data.at("failed"), (Json{{{"query", "three"}, {"error", "Search failed (400)"}}}));

    // One failed search and one empty one leave nothing to show, which is an error; an empty
    // search by itself is an answer with 0 results.
    EXPECT_THAT(call("web_search_many", {{"queries", {"three", "six"}}}).text,
                StartsWith("error: Every search failed: "));
    EXPECT_EQ(call("web_search_many", {{"queries", {"six"}}}).text, "0 unique results from 1 searches");
    EXPECT_THAT(call("web_search_many", {{"queries", "one"}}).text, StartsWith("error: queries is required"));
}

TEST_F(WebTools, PassOnWhatASearchSaysInPlaceOfResults) {
    // Such an entry has no address to merge by. Both searches bring it, and it is to appear once.
    backend.on("POST /api/agent/search", R"({"results":[{"title":"Web search is not connected"}]})");
    const Json results = call("web_search_many", {{"queries", {"one", "two"}}}).data["results"];
    ASSERT_EQ(results.size(), 1);
    EXPECT_EQ(results[0]["title"], "Web search is not connected");
}

TEST_F(WebTools, KeepTwentyFiveResultsOfSixSearches) {
    std::map<std::string, std::vector<std::string>> pages;
    std::vector<std::string> queries;
    // Eight queries with five pages each, all different. Six of them are run, which gives 30
    // results, and 25 of those are kept.
    for (int query = 0; query < 8; ++query) {
        queries.push_back("q" + std::to_string(query));
        for (int page = 0; page < 5; ++page)
            pages[queries.back()].push_back("https://" + queries.back() + ".example/" + std::to_string(page));
    }
    finds(pages);
    const Json data = call("web_search_many", {{"queries", queries}}).data;
    EXPECT_EQ(data.at("queries").size(), 6);
    EXPECT_EQ(data.at("results").size(), 25);
}

TEST_F(WebTools, ReadSeveralPagesAtOnce) {
    // The address says how long its page is: "2501" gives 2501 characters. Each reply depends on
    // its own request alone, so the order in which the pages are asked for does not matter.
    backend.on("POST /api/agent/fetch", [](const ServedRequest& request) {
        const std::string url = parse_json(request.body)->at("url");
        if (url == "gone") return ScriptedBackend::reply(R"({"error": "Nothing readable on that page"})");
        return ScriptedBackend::reply(
            write_json({{"title", "T"}, {"text", std::string(std::stoul(url), 'x')}}));
    });
    const ToolOutcome outcome = call("web_fetch_many", {{"urls", {"2501", "gone", "2500"}}});
    EXPECT_EQ(outcome.text, "read 2 of 3 pages");
    // Failed pages are left out and the others move up: 0 is "2501" and 1 is "2500".
    const Json& pages = outcome.data.at("pages");
    EXPECT_EQ(read_file(pages.at(0).at("full_text_file").get<std::string>()).value_or(""),
              "T\n2501\n\n" + std::string(2501, 'x'));
    // 2500 characters still fit into the answer, so no file is written.
    EXPECT_FALSE(pages.at(1).contains("full_text_file"));
    EXPECT_EQ(outcome.data.at("failed").at(0).at("url"), "gone");
    EXPECT_EQ(call("web_fetch_many", {{"urls", {"gone"}}}).text,
              "error: None of the pages could be read: Nothing readable on that page");
}

TEST_F(WebTools, TakeNothingFromADeniedAddressThatTheyComeUpon) {
    // Fits both the address that the search finds and the one that the redirect leads to.
    ASSERT_TRUE(settings.guard_set({.deny = {"*/denied*"}}));
    finds({{"a", {"https://a.example/denied"}}});
    pages_hold("text");
    // The search may answer, but its first result is not read. A text is scripted for that page,
    // so the missing excerpt is the rule's doing.
    EXPECT_FALSE(call("web_search", {{"query", "a"}}).data.contains("top_result_excerpt"));

    backend.on("GET /denied", "text");
    // This address is allowed by itself and only leads to a denied one, so the rule has to be
    // applied again after the redirect.
    backend.on("GET /short", [](const ServedRequest&) {
        auto reply = ScriptedBackend::reply("", 302);
        reply.headers.push_back({"Location", "/denied"});
        return reply;
    });
    EXPECT_THAT(call("download_file", {{"url", backend.url() + "/short"}, {"path", "~/a"}}).text,
                HasSubstr("deny rule"));
    EXPECT_FALSE(is_there(home / "a"));
}

TEST_F(WebTools, GiveUpADownloadWithoutEnd) {
    backend.on("GET /endless", [](const ServedRequest&) {
        // Sends pieces of 1 MiB until send() returns false, which is what ends the loop once the
        // download has been given up.
        return ServedResponse{.stream = [](const auto& send, std::stop_token) {
            for (const std::string piece(1024 * 1024, 'x'); send(piece);)
                continue;
        }};
    });
    EXPECT_EQ(call("download_file", {{"url", backend.url() + "/endless"}, {"path", "~/new/a"}}).text,
              "error: file is larger than 300 MB");
    // The folder made for the download remains, but no part of the file may be left in it.
    // is_empty() would throw if the folder were missing.
    EXPECT_TRUE(fs::is_empty(home / "new"));
}

TEST_F(WebTools, WatchAVideo) {
    backend.on("POST /api/agent/video", R"({"text": "00:00 begins"})");
    // The blanks around the address are taken off before it is sent and shown. "00:00 begins" has
    // 12 characters.
    const ToolOutcome outcome = call("watch_video", {{"url", " https://v.example "}, {"start_sec", 90}});
    EXPECT_EQ(outcome.text, "watched https://v.example (12 chars of notes)");
    const Json sent = *parse_json(backend.last_request().body);
    // Mode and question are sent though the call leaves them out, and the whole number 90 goes out
    // as 90.0.
    EXPECT_EQ(write_json(sent),
              R"({"mode":"notes","question":"","startSec":90.0,"url":"https://v.example"})");
    EXPECT_THAT(events.told().back().second,
                HasSubstr("Watching the video (notes) - this takes a little while…"));
    EXPECT_EQ(call("watch_video").text, "error: watch_video needs the video's URL.");
}

TEST_F(WebTools, DownloadAFileWholeOrNotAtAll) {
    // 1536 bytes are one and a half KB, and the answer says 1 KB: the size is rounded down.
    const std::string body(1536, 'x');
    backend.on("GET /a.bin", body);
    const std::string path = home / "new/a.bin";
    EXPECT_EQ(call("download_file", {{"url", backend.url() + "/a.bin"}, {"path", path}}).text,
              "Saved " + path + " (1 KB).");
    EXPECT_EQ(read_file(path).value_or(""), body);

    // Nothing is scripted for this address. The file from the download before must outlive the
    // failure untouched.
    EXPECT_EQ(call("download_file", {{"url", backend.url() + "/none"}, {"path", path}}).text,
              "error: download failed: HTTP 404 Not Found");
    EXPECT_EQ(read_file(path).value_or(""), body);
    EXPECT_THAT(call("download_file", {{"url", backend.url() + "/a.bin"}, {"path", home.path()}}).text,
                EndsWith(": Is a directory"));
    // The handler runs in the middle of the download, so the file changes after the tool has begun
    // and before the body arrives. The newer text has to win.
    backend.on("GET /slow", [&](const ServedRequest&) {
        EXPECT_TRUE(replace_file(path, "the user's"));
        return ScriptedBackend::reply(body);
    });
    const ToolOutcome refused = call("download_file", {{"url", backend.url() + "/slow"}, {"path", path}});
    EXPECT_THAT(refused.text, HasSubstr("was changed during the download"));
    // Says that the tool itself changed nothing.
    EXPECT_EQ(refused.changed, false);
    EXPECT_EQ(read_file(path).value_or(""), "the user's");
    for (const char* url : {"HTTP://a.example", "file:///etc/passwd", ""})
        EXPECT_THAT(call("download_file", {{"url", url}, {"path", path}}).text,
                    StartsWith("error: download_file needs"));
}

} // namespace
} // namespace zizo
