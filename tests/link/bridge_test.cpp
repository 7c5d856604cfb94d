#include "link/desktop_with_peers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <future>
#include <list>

namespace zizo {
namespace {

using namespace testing;

struct BrowserBridge : Test, DesktopWithPeers {
    std::string last_event(std::string_view wanted) const {
        std::string last;
        for (const auto& [name, payload] : events.told())
            if (name == wanted) last = payload;
        return last;
    }
};

TEST_F(BrowserBridge, AnswersAProbeAndLetsNoWebPageIn) {
    const std::uint16_t port = bridge.link_info().port;
    EXPECT_EQ(raw_exchange(port, "GET /any HTTP/1.1\r\nHost: x\r\n\r\n"),
              "HTTP/1.1 204 No Content\r\nAccess-Control-Allow-Origin: *\r\nConnection: close\r\n"
              "Content-Length: 0\r\n\r\n");
    EXPECT_EQ(raw_exchange(port, "OPTIONS / HTTP/1.1\r\nHost: x\r\n\r\n"), "");
    const auto status_for = [&](const char* origin) {
        const auto socket =
            WebSocket::connect("ws://127.0.0.1:" + std::to_string(port), {.headers = {{"Origin", origin}}});
        return socket ? 101 : socket.error().status;
    };
    for (const char* page : {"https://example.com", "http://127.0.0.1", "null", "Chrome-Extension://a"})
        EXPECT_EQ(status_for(page), 403) << page;
    EXPECT_EQ(bridge.memory.state().connects_total, 0u);
    EXPECT_EQ(status_for("chrome-extension://a"), 101);
    EXPECT_EQ(status_for("moz-extension://a"), 101);
}

TEST_F(BrowserBridge, PairsWithTheCodeAlone) {
    const std::string code = bridge.link_info().pair_code;
    EXPECT_THAT(code, MatchesRegex("[0-9A-F]{4}-[0-9A-F]{4}-[0-9A-F]{4}"));
    PretendedExtension browser(*this, false);
    for (const Json& wrong : {Json(""), Json(replace_all(code, "-", "")), Json(code + "0"), Json(true)})
        EXPECT_EQ(browser.ask("hello", {{"pairCode", wrong}})["paired"], false);
    EXPECT_FALSE(bridge.link_info().paired);

    Json greeting = browser.ask("hello", {{"pairCode", " " + lower_case(code) + "\n"}});
    EXPECT_THAT(greeting["challenge"].get<std::string>(), MatchesRegex("[0-9a-f]{32}"));
    greeting.erase("challenge");
    EXPECT_EQ(write_json(greeting), R"({"acceptsTasks":true,"desktop":"vedid-av","paired":true,"protocol":3,)"
                                    R"("type":"hello_ack","v":1,"version":"0.2.26"})");
    browser.heard();
    EXPECT_THAT(
        last_event("bridge-status"),
        StartsWith(R"({"connected":true,"paired":true,"via":"code","browsers":1,"pairedBrowsers":1,)"));
}

TEST_F(BrowserBridge, LetsAStrangerStartNothingAndLearnNothing) {
    PretendedExtension browser(*this), stranger(*this, false);
    browser.ask("desktop_task", {{"id", "a"}, {"task", "Tidy up"}});
    const std::string handed = bridge.delegations.tool_delegate_to_browser("main", "Look", {}, {}).value();
    browser.next();
    const ActiveRun same_run(runs, "browser:a"); // shares its stop

    for (const char* text : {"", "[1]", "{\"type\":7}"})
        stranger.send_text(text);
    for (const char* type :
         {"desktop_cancel", "status_request", "auth_request", "auth_offer", "result", "progress"})
        for (const std::string& id : {std::string("a"), handed})
            stranger.send(type, {{"id", id}, {"code", "c"}, {"ok", true}, {"message", "Forged"}});
    for (const char* type : {"desktop_task", "open_copilot", "reveal_path"})
        stranger.send(type, {{"id", "x"}, {"task", "Do harm"}, {"listen", true}, {"path", "/"}});
    EXPECT_THAT(stranger.heard(),
                ElementsAre(StartsWith("desktop_result x This browser isn't paired with Zuze Vuvurar. Copy"),
                            "copilot_opened x The extension isn't paired with Zuze Vuvurar.",
                            "reveal_result x This browser isn't paired with Zuze Vuvurar."));
    EXPECT_THAT(browser.heard(), IsEmpty());
    EXPECT_EQ(bridge.delegations.tasks_running(), 1u);
    EXPECT_EQ(bridge.tasks.link_tasks().size(), 2u);
    EXPECT_FALSE(same_run.stop().stop_requested());
    EXPECT_EQ(shown + calls_heard, 0);

    browser.leave(); // the stranger is the current one now
    ASSERT_TRUE(eventually([&] { return bridge.tasks.find("a")->status == LinkTaskStatus::cancelled; }));
    bridge.delegations.bridge_cancel_browser_task("any");
    EXPECT_THAT(stranger.heard(), IsEmpty());
}

TEST_F(BrowserBridge, LocksTheOldCodeOutAtOnce) {
    PretendedExtension browser(*this);
    const std::string old_code = bridge.link_info().pair_code;
    for (const char* id : {"a", "b", "queued"})
        browser.send("desktop_task", {{"id", id}, {"task", "Tidy up"}});
    browser.heard();
    const std::string handed = bridge.delegations.tool_delegate_to_browser("main", "Look", {}, {}).value();
    browser.next();

    EXPECT_FALSE(bridge.link_new_pair_code().paired);
    ASSERT_TRUE(eventually([&] { return runs.agent_active_runs().empty(); }));
    ASSERT_TRUE(eventually([&] { return bridge.tasks.find("a")->status == LinkTaskStatus::cancelled; }));
    EXPECT_THAT(browser.heard(), ElementsAre("cancel " + handed));
    EXPECT_EQ(bridge.tasks.find("queued")->status, LinkTaskStatus::failed);
    EXPECT_FALSE(bridge.delegations.tool_check_browser_task(handed, 60s, {}));
    EXPECT_EQ(browser.ask("hello", {{"pairCode", old_code}})["paired"], false);
}

TEST_F(BrowserBridge, LinksByTheProofOfTheSameAccount) {
    PretendedExtension browser(*this, false);
    const Json challenge = browser.ask("hello")["challenge"];
    const auto reason_when_backend_says = [&](const char* body, int status) {
        backend.on("POST /api/auth/link/verify", body, status);
        return browser.ask("link_proof", {{"proof", "p"}, {"exp", -5}})["reason"];
    };
    EXPECT_EQ(reason_when_backend_says(R"({"ok":true})", 500), "unverified");
    EXPECT_EQ(reason_when_backend_says(R"({"ok":"true"})", 200), "different_account");
    EXPECT_EQ(parse_json(backend.last_request().body).value(),
              Json({{"nonce", challenge}, {"exp", -5}, {"proof", "p"}}));
    EXPECT_EQ(bridge.status().last_link_refusal, "different_account");
    EXPECT_FALSE(bridge.link_info().paired);

    EXPECT_EQ(reason_when_backend_says(R"({"ok":true})", 200), "");
    EXPECT_EQ(bridge.link_new_pair_code().via, "account");
    EXPECT_EQ(bridge.status().last_link_refusal, std::nullopt);
    backend.client.clear_session();
    EXPECT_EQ(reason_when_backend_says(R"({"ok":true})", 200), "desktop_signed_out");
}

TEST_F(BrowserBridge, KeepsNoBrowserOfTheLastUsersAccount) {
    backend.on("POST /api/auth/link/verify", R"({"ok":true})");
    bridge.user_changes("ann");
    PretendedExtension paired(*this), hers(*this, false);
    hers.ask("hello");
    EXPECT_EQ(hers.ask("link_proof", {{"proof", "p"}, {"exp", 1}})["ok"], true);
    bridge.user_changes("ann");
    EXPECT_EQ(bridge.connections.bridge_snapshot().linked_browsers, 2u);
    bridge.user_changes("");
    EXPECT_EQ(bridge.connections.bridge_snapshot().linked_browsers, 1u);
    bridge.user_changes("ben");
    EXPECT_TRUE(eventually([&] { return bridge.link_info().browsers == 1; })) << "to prove anew whose it is";
}

TEST_F(BrowserBridge, JudgesOneProofOfAStrangerAtATimeAndTakesNoLargeFrameOfHis) {
    PretendedExtension stranger(*this, false);
    std::atomic<int> asked = 0;
    std::promise<void> answer;
    backend.on("POST /api/auth/link/verify", [&, go_on = answer.get_future().share()](const ServedRequest&) {
        ++asked;
        go_on.wait();
        return ScriptedBackend::reply(R"({"ok":false})");
    });
    for (int count = 0; count < 100; ++count)
        stranger.send("link_proof", {{"proof", "p"}});
    EXPECT_THAT(stranger.heard(), IsEmpty());
    answer.set_value();
    EXPECT_EQ(stranger.next()["reason"], "different_account");
    EXPECT_EQ(asked, 1);

    PretendedExtension browser(*this);
    const Json large = {{"padding", std::string(2'000'000, 'x')}};
    browser.send("ping", large);
    EXPECT_EQ(browser.next()["type"], "pong");
    stranger.send("ping", large);
    EXPECT_TRUE(eventually([&] { return bridge.link_info().browsers == 1; }));
    bridge.link_new_pair_code();
    browser.send("ping", large);
    EXPECT_TRUE(eventually([&] { return bridge.link_info().browsers == 0; }));
}

TEST(BridgeConnections, LinkNobodyWhoHasLeftAndPreferTheNewestLinkedOne) {
    BridgeState state;
    for (int count = 0; count < 5; ++count)
        state.add({});
    state.remove(5);
    for (const ConnectionId id : {2, 3, 1})
        EXPECT_TRUE(state.link(id, "code"));
    EXPECT_FALSE(state.link(5, "account"));
    EXPECT_EQ(state.current(), 1u);
    state.unlink(1); // its code is no longer valid
    EXPECT_EQ(state.current(), 3u);
    EXPECT_FALSE(state.remove(1));
    EXPECT_FALSE(state.remove(2));
    EXPECT_TRUE(state.remove(3));
    EXPECT_EQ(state.current(), 4u);
}

TEST_F(BrowserBridge, SharesTheSignInBothWays) {
    backend.client.set_session("guest", {.id = "guest_1"});
    backend.on("POST /api/auth/handoff/redeem",
               R"({"success":true,"sessionToken":"new","user":{"id":"ana","email":"ana@example.com"}})");
    backend.on("POST /api/auth/handoff", R"({"code":"once"})");
    PretendedExtension browser(*this, false);
    browser.ask("hello", {{"pairCode", bridge.link_info().pair_code}});
    EXPECT_EQ(browser.next()["type"], "auth_request");
    browser.send("auth_offer", {{"code", "theirs"}});
    ASSERT_TRUE(eventually([&] { return last_event("auth-changed").contains("ana@example.com"); }));
    EXPECT_EQ(backend.client.session_token(), "new");
    EXPECT_EQ(write_json(browser.ask("auth_request")),
              R"({"code":"once","email":"ana@example.com","type":"auth_offer","v":1})");
}

TEST_F(BrowserBridge, KeepsASignInCodeFromWhoWasLockedOutMeanwhile) {
    PretendedExtension browser(*this);
    std::atomic<bool> asked = false;
    backend.on("POST /api/auth/handoff", [&](const ServedRequest&) {
        bridge.link_new_pair_code();
        asked = true;
        return ScriptedBackend::reply(R"({"code":"once"})");
    });
    browser.send("auth_request");
    ASSERT_TRUE(eventually([&] { return asked.load(); }));
    for (int look = 0; look < 200; ++look) // the backend's answer takes a few of these
        ASSERT_THAT(browser.heard(), IsEmpty());
}

TEST_F(BrowserBridge, OpensThePilotBarWithThePage) {
    PretendedExtension browser(*this);
    browser.send("open_copilot",
                 {{"id", "1"}, {"listen", true}, {"title", std::string(301, 't')}, {"url", 5}});
    browser.send("reveal_path", {{"id", "2"}, {"path", "~"}});
    EXPECT_THAT(browser.heard(), ElementsAre("copilot_opened 1 null", "reveal_result 2 null"));
    EXPECT_EQ(parse_json(last_event("copilot-context")).value(),
              Json({{"url", ""}, {"title", std::string(300, 't')}, {"text", ""}, {"selection", ""}}));
    EXPECT_TRUE(eventually([&] { return shown == 2 && calls_heard == 1; }));
}

TEST_F(BrowserBridge, KeepsAnsweringAmongIdleConnections) {
    rlimit descriptors{}; // both ends of all connections are in this process
    getrlimit(RLIMIT_NOFILE, &descriptors);
    descriptors.rlim_cur = descriptors.rlim_max;
    setrlimit(RLIMIT_NOFILE, &descriptors);
    PretendedExtension early(*this);
    std::list<PretendedExtension> idle;
    std::vector<Descriptor> silent;
    for (int count = 0; count < 200; ++count) {
        idle.emplace_back(*this, false);
        silent.push_back(connection_to(bridge.link_info().port));
    }
    PretendedExtension late(*this);
    EXPECT_EQ(early.ask("desktop_task", {{"id", "a"}, {"task", "Tidy up"}})["type"], "desktop_accepted");
    EXPECT_EQ(late.ask("desktop_task", {{"id", "b"}, {"task", "Tidy up"}})["type"], "desktop_accepted");
    EXPECT_TRUE(eventually([&] { return bridge.link_info().browsers <= BridgeState::most_unlinked + 2; }));
}

TEST_F(BrowserBridge, TakesTheNextFreePortOrStaysOff) {
    RunRegistries other_runs;
    const LinkServices others{workers, events,       backend.secrets, backend.client, history,
                              session, usage_events, other_runs,      files};
    Bridge second(others);
    AgentApi second_api(second);
    const std::uint16_t ports[] = {bridge.link_info().port, 0};
    bridge_listen(second, std::span(ports, 1), {});
    second_api.agent_api_listen(std::span(ports, 1), {});
    EXPECT_EQ(second.link_info().port, 0);
    EXPECT_FALSE(second_api.agent_api_info().running);

    const std::jthread serving([&](std::stop_token stop) { bridge_listen(second, ports, stop); });
    EXPECT_TRUE(eventually([&] { return second.link_info().port != 0; }));
}

TEST(LinkSettingsFile, HoldsTheCodeProtectedAndSurvivesALockedKeyRing) {
    TestFolder folder;
    ReadableSecrets secrets;
    const auto after_a_start = [&] { return LinkSettings(folder.path(), secrets).link_config_load(); };
    const std::string code = after_a_start().pair_code;
    EXPECT_THAT(read_file(folder / "bridge.json").value(), Not(HasSubstr(code)));
    LinkSettings(folder.path(), secrets).change([](LinkConfig& config) { config.accept_tasks = false; });

    secrets.can_reveal = false;
    EXPECT_NE(after_a_start().pair_code, code);
    EXPECT_FALSE(after_a_start().accept_tasks);
    secrets.can_reveal = true;
    EXPECT_EQ(after_a_start().pair_code, code);

    ASSERT_TRUE(replace_file(folder / "bridge.json", R"({"pair_code":" ","accept_tasks":false})"));
    EXPECT_EQ(after_a_start().pair_code.size(), 14u);
}

TEST(BridgeMemoryFile, TakesFailuresAtOnceAndTheRestFromTimeToTime) {
    TestFolder folder;
    TestClock clock;
    BridgeMemory memory(folder.path(), clock);
    const auto stored = [&] { return BridgeMemory(folder.path(), clock).state(); };
    memory.record_connection();
    clock.advance(10s);
    memory.record_connection();
    memory.bridge_memory_task_failed({"The user CANCELLED it"});
    EXPECT_EQ(stored().connects_total, 1u);

    memory.bridge_memory_task_failed({std::string(300, 'e'), FailureKind::timed_out});
    EXPECT_EQ(stored().connects_total, 2u);
    EXPECT_EQ(stored().tasks_failed, 1u);
    EXPECT_EQ(stored().tasks_timed_out, 1u);
    EXPECT_EQ(stored().last_task_error, std::string(200, 'e'));
    clock.advance(15s);
    memory.bridge_memory_task_finished(3s);
    EXPECT_EQ(stored().consecutive_task_failures, 0u);
}

} // namespace
} // namespace zizo
