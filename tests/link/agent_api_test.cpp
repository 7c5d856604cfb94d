#include "base/process.h"
#include "link/api/agent_api_request.h"
#include "link/desktop_with_peers.h"
#include "net/url.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace zizo {
namespace {

using namespace testing;

struct AgentApiServer : Test, DesktopWithPeers {
    std::string exchange(std::string_view head, std::string_view body) {
        return raw_exchange(port, fmt::format("{}\r\nContent-Length: {}\r\n\r\n{}", head, body.size(), body));
    }
    std::string post(std::string_view body) {
        return exchange("POST /mcp?x=1 HTTP/1.1\r\nHost: localhost:1\r\nauthorization: Bearer " + token,
                        body);
    }
    static std::string body_of(const std::string& reply) { return reply.substr(reply.find("\r\n\r\n") + 4); }
    std::string post_call(std::string_view tool, const Json& arguments) {
        return post(write_json(
            {{"id", 1}, {"method", "tools/call"}, {"params", {{"name", tool}, {"arguments", arguments}}}}));
    }
    // A failure begins with "! ".
    std::string call(std::string_view tool, const Json& arguments = Json::object()) {
        Json result = parse_json(body_of(post_call(tool, arguments))).value()["result"];
        return (result["isError"] == true ? "! " : "") + result["content"][0]["text"].get<std::string>();
    }

    const AgentApiInfo info = api.agent_api_set(true, true);
    const std::string token = info.token;
    const std::uint16_t port = parse_url(info.url)->port;
};

TEST_F(AgentApiServer, RefusesByTheFirstCheckThatFails) {
    const std::string host = "\r\nHost: 127.0.0.1:1", known = host + "\r\nAuthorization: Bearer " + token;
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {"POST /mcp HTTP/1.1" + known + "\r\nOrigin:", "403 Forbidden", "browser origins are not allowed"},
        {"GET / HTTP/1.1\r\nOrigin: http://localhost:1", "403 Forbidden", "browser origins are not allowed"},
        {"POST /mcp HTTP/1.1\r\nHost: localhost.example.com:1" + known, "403 Forbidden", "bad host"},
        {"POST /mcp HTTP/1.1\r\nHost: localhost", "403 Forbidden", "bad host"},
        {"GET / HTTP/1.1" + host, "401 Unauthorized", "wrong bearer token"},
        {"POST /mcp HTTP/1.1" + known + "0", "401 Unauthorized", "wrong bearer token"},
        {"POST /mcp HTTP/1.1" + host + "\r\nAuthorization: bearer " + token, "401 Unauthorized",
         "wrong bearer"},
        {"GET /mcp/ HTTP/1.1" + known, "404 Not Found", "use POST /mcp"},
        {"GET /mcp HTTP/1.1" + known, "405 Method Not Allowed", "POST JSON-RPC to /mcp"},
    };
    const char* task =
        R"({"id":1,"method":"tools/call","params":{"name":"desktop_task","arguments":{"task":"x"}}})";
    for (const auto& [head, status, why] : cases)
        EXPECT_THAT(exchange(head, task),
                    AllOf(StartsWith(std::string("HTTP/1.1 ") + status), HasSubstr(why)))
            << head;
    EXPECT_EQ(post(replace_all(task, "\"id\":1,", "")),
              "HTTP/1.1 202 Accepted\r\nContent-Length: 0\r\nConnection: close\r\n\r\n");
    EXPECT_EQ(post("{"),
              "HTTP/1.1 400 Bad Request\r\nContent-Type: application/json\r\nContent-Length: 75\r\n"
              "Cache-Control: no-store\r\nConnection: close\r\n\r\n"
              R"({"jsonrpc":"2.0","id":null,"error":{"code":-32700,"message":"parse error"}})");

    EXPECT_FALSE(api.agent_api_set(false, true).allow_desktop);
    EXPECT_THAT(post(task), AllOf(StartsWith("HTTP/1.1 403"), HasSubstr("Agent API is off")));
    EXPECT_THAT(prompts(), IsEmpty());
}

TEST(AgentApiRequests, AreReadInAnyPiecesAndWithinLimits) {
    const auto body_of = [](std::string bytes, std::size_t piece) -> std::optional<std::string> {
        const auto request = read_agent_api_request([&] {
            const std::string next = bytes.substr(0, piece);
            bytes.erase(0, piece);
            return next;
        });
        return request ? std::optional(request->body) : std::nullopt;
    };
    const std::string large(1'000'001, 'x');
    const std::pair<std::string, std::optional<std::string>> cases[] = {
        {"POST /\r\nno header\r\ncontent-LENGTH : +2 \r\nContent-Length: 3\r\n\r\nabc", "ab"},
        {"POST /\r\nContent-Length: 2x\r\n\r\nabc", ""},
        {"POST /\r\nContent-Length: 99999999999999999999\r\n\r\nabc", ""},
        {"POST /\r\nContent-Length: 4\r\n\r\nabc", std::nullopt},
        {"POST\r\n\r\n", std::nullopt},
        {"\r\n\r\n", std::nullopt},
    };
    for (const auto& [bytes, body] : cases)
        for (const std::size_t piece : {1, 4096})
            EXPECT_EQ(body_of(bytes, piece), body) << bytes;
    EXPECT_TRUE(body_of("POST /\r\nContent-Length: 1000000\r\n\r\n" + large, 65'536));
    EXPECT_FALSE(body_of("POST /\r\nContent-Length: 1000001\r\n\r\n" + large, 65'536));
    EXPECT_FALSE(body_of("POST /\r\nX: " + large.substr(0, 40'000) + "\r\n\r\n", 65'536));
}

TEST_F(AgentApiServer, SpeaksJsonRpcAmongIdleConnections) {
    std::vector<Descriptor> idle;
    while (idle.size() < 200)
        idle.push_back(connection_to(port));
    EXPECT_EQ(body_of(post(R"({"id":null,"method":"ping"})")), R"({"id":null,"jsonrpc":"2.0","result":{}})");
    EXPECT_EQ(body_of(post(R"({"id":"a","method":"foo"})")),
              R"({"error":{"code":-32601,"message":"method not found: foo"},"id":"a","jsonrpc":"2.0"})");
    EXPECT_THAT(post(R"({"id":1,"method":"initialize","params":7})"),
                HasSubstr(R"("protocolVersion":"2025-03-26")"));
    EXPECT_EQ(call("nothing", 7), "! unknown tool: nothing");
}

TEST_F(AgentApiServer, ServesTheClientOfTheSdk) {
    const auto client = [&](std::vector<std::string> arguments) {
        arguments.insert(arguments.begin(), {"node", TEST_PEERS "/mcp-client.js", info.url});
        const FinishedProcess ended = run_process({arguments}, {.limit = 120s}).value();
        return ended.succeeded() ? std::string(trim(ended.output.text())) : ended.error.text();
    };
    const std::string six = R"(["zizo_status","browser_task","browser_task_result","browser_task_steer",)"
                            R"("browser_task_cancel","browser_read_page")";
    EXPECT_EQ(client({token}), six + R"(,"desktop_task"])");
    end_run("api:1");
    EXPECT_EQ(client({token, "desktop_task", R"({"task":"Tidy up","cwd":"/"})"}),
              R"({"content":[{"type":"text","text":"Answer of api:1"}],"isError":false})");
    EXPECT_THAT(prompts()["api:1"],
                EndsWith("output.]\n\n[Working folder: / - use absolute paths under it.]\n\nTidy up"));

    api.agent_api_set(true, false);
    EXPECT_EQ(client({token}), six + "]");
    EXPECT_THAT(call("desktop_task", {{"task", "Tidy up"}}), StartsWith("! desktop_task is switched off."));
}

TEST_F(AgentApiServer, HasTheBrowserWorkInTheBackground) {
    EXPECT_THAT(call("zizo_status"), HasSubstr("Open Chrome/Edge"));
    PretendedExtension browser(*this);
    const Json started =
        parse_json(call("browser_task", {{"instruction", "Get it"}, {"background", true}})).value();
    const std::string id = browser.next()["id"];
    EXPECT_EQ(started["task_id"], id);
    EXPECT_EQ(
        call("zizo_status"),
        R"({"browser_extension_connected":true,"browser_extension_linked":true,"browser_tasks_running":1,)"
        R"("desktop_task_allowed":true,"hint":"Ready.","linked_browsers":1})");
    EXPECT_THAT(call("browser_task_result", {{"task_id", id}, {"wait_seconds", 0}}),
                HasSubstr("\"running\""));
    EXPECT_THAT(call("browser_task_steer", {{"task_id", id}, {"message", "Faster"}}), StartsWith("Sent."));
    EXPECT_EQ(call("browser_task_cancel", {{"task_id", id}}), "Asked the browser to stop that task.");
    EXPECT_THAT(browser.heard(), ElementsAre("steer " + id + " Faster", "cancel " + id));

    browser.send("result",
                 {{"id", id}, {"ok", true}, {"result", "```zizo-file\n[\"a\",\"\",2,\"aGk=\"]\n```"}});
    EXPECT_THAT(call("browser_task_result", {{"task_id", id}}), StartsWith("[file: a, 2 B - saved to "));
    EXPECT_EQ(read_file(home / "Documents/Zizo/a").value(), "hi");
    EXPECT_THAT(call("browser_task_result", {{"task_id", id}}), StartsWith("! No pending browser task"));
    EXPECT_THAT(call("browser_task_steer", {{"task_id", id}, {"message", "Faster"}}),
                StartsWith("! That task is not"));
}

TEST_F(AgentApiServer, KeepsAResultWhoseClientHasGivenUp) {
    PretendedExtension browser(*this);
    call("browser_task", {{"instruction", "Book it"}, {"background", true}});
    const std::string id = browser.next()["id"];
    const Json look = {{"id", 7},
                       {"method", "tools/call"},
                       {"params", {{"name", "browser_task_result"}, {"arguments", {{"task_id", id}}}}}};
    {
        const Descriptor leaves = connection_to(port);
        const std::string body = write_json(look);
        const std::string request = fmt::format("POST /mcp HTTP/1.1\r\nHost: localhost:1\r\nAuthorization: "
                                                "Bearer {}\r\nContent-Length: {}\r\n\r\n{}",
                                                token, body.size(), body);
        send(leaves.get(), request.data(), request.size(), MSG_NOSIGNAL);
    }
    // The SDK's client stays connected and only says so.
    auto gives_up = std::async([&] { return post(write_json(look)); });
    while (gives_up.wait_for(10ms) != std::future_status::ready)
        post(R"({"method":"notifications/cancelled","params":{"requestId":7}})");
    EXPECT_THAT(gives_up.get(), HasSubstr("call browser_task_result again"));

    browser.send("result", {{"id", id}, {"ok", true}, {"result", "Table 5"}});
    EXPECT_TRUE(eventually([&] { return call("browser_task_result", {{"task_id", id}}) == "Table 5"; }));
}

TEST_F(AgentApiServer, EndsWhatRunsForAnOldToken) {
    PretendedExtension browser(*this);
    auto reading = std::async([&] { return post_call("browser_read_page", {{"question", "prices"}}); });
    const Json task = browser.next();
    EXPECT_THAT(
        task["task"].get<std::string>(),
        AllOf(StartsWith("READ ONLY - do not click, type or submit anything. Read the page in the active"),
              EndsWith("form fields. Focus on: prices")));
    auto working = std::async([&] { return post_call("desktop_task", {{"task", "Tidy up"}}); });
    EXPECT_TRUE(eventually([&] { return prompts().contains("api:2"); }));

    EXPECT_THAT(api.agent_api_new_token().token, AllOf(Ne(token), MatchesRegex("zizo_[0-9a-f]{64}")));
    for (const std::string& reply : {reading.get(), working.get(), post(R"({"id":1,"method":"ping"})")})
        EXPECT_THAT(reply, StartsWith("HTTP/1.1 401"));
    EXPECT_THAT(browser.heard(), ElementsAre("cancel " + task["id"].get<std::string>()));
    EXPECT_THAT(runs.agent_active_runs(), IsEmpty());
}

TEST_F(AgentApiServer, EndsWhatRunsWhenItIsSwitchedOff) {
    auto working = std::async([&] { return post_call("desktop_task", {{"task", "Tidy up"}}); });
    EXPECT_TRUE(eventually([&] { return prompts().contains("api:1"); }));
    api.agent_api_set(false, false);
    EXPECT_THAT(working.get(), AllOf(StartsWith("HTTP/1.1 403"), HasSubstr("Agent API is off")));
    EXPECT_THAT(runs.agent_active_runs(), IsEmpty());
}

TEST_F(AgentApiServer, EndsWhatRunsOnTheDesktopWhenThatIsNoLongerAllowed) {
    PretendedExtension browser(*this);
    auto reading = std::async([&] { return call("browser_read_page", {}); });
    const Json task = browser.next();
    auto working = std::async([&] { return call("desktop_task", {{"task", "Tidy up"}}); });
    EXPECT_TRUE(eventually([&] { return prompts().contains("api:2"); }));
    api.agent_api_set(true, false);
    EXPECT_THAT(working.get(), StartsWith("! "));
    EXPECT_THAT(runs.agent_active_runs(), IsEmpty());
    browser.send("result", {{"id", task["id"]}, {"ok", true}, {"result", "Table 5"}});
    EXPECT_EQ(reading.get(), "Table 5");
}

TEST_F(AgentApiServer, StopsADesktopTaskThatNeverEnds) {
    auto answer = std::async([&] { return call("desktop_task", {{"task", "Tidy up"}}); });
    EXPECT_TRUE(eventually([&] { return clock.sleepers() == 2; })); // the other looks after silent tasks
    clock.advance(900s);
    EXPECT_EQ(answer.get(), "! The desktop task was stopped after 900s.");
    EXPECT_THAT(runs.agent_active_runs(), IsEmpty());
}

TEST_F(AgentApiServer, KeepsItsTokenProtectedAndIsOffWithoutIt) {
    const auto after_a_start = [&] {
        return AgentApiSettings(backend.folder(), backend.secrets).agent_api_config_load();
    };
    EXPECT_THAT(read_file(backend.folder() / "agent_api.json").value(), Not(HasSubstr(token)));
    EXPECT_EQ(after_a_start().token, token);
    EXPECT_TRUE(after_a_start().enabled);
    ASSERT_TRUE(replace_file(backend.folder() / "agent_api.json",
                             R"({"enabled":true,"allow_desktop":true,"token":"short"})"));
    EXPECT_FALSE(after_a_start().enabled);
}

} // namespace
} // namespace zizo
