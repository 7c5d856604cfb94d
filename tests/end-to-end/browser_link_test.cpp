/*
 * Links the real program with a real Chromium that carries a test extension, and checks tasks
 * going both ways, relinking, an early client and the shutting out of web pages. The fixture
 * starts the program first, because the port and pair code it reports are written into a copy of
 * the extension, which the browser then loads. Tests drive the program by its page and by direct
 * commands, while the browser is left to act by itself. The home folder is kept across restarts of
 * the program, the browser's profile is not.
 */
#include "base/files.h"
#include "base/waiting.h"
#include "end-to-end/user_with_tasks.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

namespace zizo {
namespace {

using namespace testing;

// The real program, and Chromium with the extension of tests/peers/extension.
struct LinkedBrowser : Test, UserWithTasks {
    // Port 0 lets the system pick a free one, and link_info tells which it was. `dump` writes the
    // values as JSON, which is valid as JavaScript too, so the code arrives with its quotes. A
    // browser started before this is done would load the extension without them.
    LinkedBrowser() {
        start_program("0");
        link = invoke("link_info");
        fs::copy(TEST_PEERS "/extension", folder / "extension");
        (void)replace_file(folder / "extension/desktop.js",
                           fmt::format("export const port = {}, pairCode = {};", link["port"].dump(),
                                       link["pair_code"].dump()));
    }
    // `emplace` destroys the former program before the new one is made in its place. The wait ends
    // when the bridge reports a port other than 0.
    void start_program(const std::string& port) {
        program.emplace(RunningProgram::Options{
            .environment = {{"ZIZO_BRIDGE_PORT", port}}, .backend_port = backend.port(), .home = &home});
        page().wait_until("shell.invoke('bridge_status').then(({ port }) => port)");
    }
    // A new profile folder for each start, so a link after a restart can't rest on what the former
    // browser had stored. The new process is started before `emplace` drops an old one; to have
    // just one at a time, reset `browser` first.
    void start_browser(const std::string& address = "about:blank") {
        constexpr auto nothing = ChildProcess::Stream::nothing;
        browser.emplace(
            ChildProcess::start(
                {{"chromium", "--headless", "--no-sandbox", "--no-first-run", "--disable-gpu",
                  "--password-store=basic", "--disable-background-networking", "--remote-debugging-port=0",
                  "--user-data-dir=" + (folder / std::to_string(++starts)).string(),
                  "--load-extension=" + (folder / "extension").string(), address}},
                {nothing, nothing, nothing})
                .value());
    }
    DrivenPage& page() { return program->page("main"); }
    Json invoke(std::string_view command, const Json& arguments = Json::object()) {
        return page().run(fmt::format("shell.invoke('{}', {})", command, arguments.dump()));
    }
    // Pass false to wait for the link to go away. The wait is long because a browser may have to
    // start first.
    bool comes_to_be_linked(bool linked = true) {
        return eventually([&] { return invoke("link_info")["paired"] == linked; }, 90s);
    }
    // `offsetParent` is null for elements that aren't displayed, so hidden ones are passed over.
    // Of the rest the first match is clicked; with none the count is 0 and the wait tries again.
    void press(std::string_view selector, std::string_view text) {
        page().wait_until(
            fmt::format("[...document.querySelectorAll('{}')].filter(key => key.offsetParent && "
                        "key.textContent.startsWith('{}')).slice(0, 1).map(key => key.click()).length",
                        selector, text));
    }
    void comes_to_show(std::string_view text) {
        page().wait_until(fmt::format("document.body.innerText.includes('{}')", text));
    }

    // Members are destroyed in reverse order, so browser and program are gone before the folders
    // they work in.
    TestFolder home, folder;
    std::optional<RunningProgram> program;
    std::optional<ChildProcess> browser;
    Json link;
    int starts = 0;
};

TEST_F(LinkedBrowser, TakesATaskGivesOneAndReturnsAFile) {
    start_browser();
    ASSERT_TRUE(comes_to_be_linked());
    // Just the hand-off is allowed in advance. The write_file that the browser's task leads to is
    // not, so it has to ask, and the question must show where it came from.
    invoke("guard_set", {{"config", {{"mode", "approve"}, {"allow", {"delegate_to_browser"}}}}});
    // One queue serves two runs. The user's run takes the first reply and hands over to the
    // browser, whose own task for the desktop takes the next two. The last one closes the user's
    // run.
    model.calls("delegate_to_browser", {{"instruction", "Note the order number"}})
        .calls("write_file", {{"file_path", "~/order.txt"}, {"content", "4711"}})
        .says("The number is 4711.")
        .says("Here is what the shop said.");
    give_task(page(), "Ask the shop's website");

    EXPECT_THAT(page().text(".loose-questions"),
                AllOf(HasSubstr("from the browser"), HasSubstr("order.txt")));
    EXPECT_THAT(model.requests().at(0).dump(), HasSubstr("through the linked Vere Dedovaz extension"));
    press(".item", "Agents");
    comes_to_show("To the browser: Asking the desktop");
    page().picture("hand-offs-asking");
    // The comma drops the click's result, so the wait is for the question to be gone, and clicks
    // again as long as it is there.
    page().wait_until("(document.querySelector('.loose-questions .lit')?.click(), "
                      "!document.querySelector('.loose-questions'))");
    // The file holds the answer "The number is 4711.", which is 19 characters, hence 19 B.
    comes_to_show("To the browser: Here: [file: answer.txt, 19 B");
    press(".hand-offs button", "Show");
    page().picture("hand-offs");
    EXPECT_EQ(read_file(home / "order.txt").value(), "4711");

    press("[role=tab]", "Ask the shop");
    EXPECT_THAT(page().text(".file"), HasSubstr("answer.txt"));
    page().picture("file-card");
    EXPECT_EQ(read_file(home / "Documents/Zizo/answer.txt").value(), "The number is 4711.");
    // A file from the browser belongs in Documents/Zizo and not loose in the home folder.
    EXPECT_FALSE(is_there(home / "answer.txt"));
}

TEST_F(LinkedBrowser, LinksAgainAfterARestartOfEitherSideUntilTheCodeIsNew) {
    start_browser();
    ASSERT_TRUE(comes_to_be_linked());
    browser.reset();
    ASSERT_TRUE(comes_to_be_linked(false));
    start_browser();
    ASSERT_TRUE(comes_to_be_linked());
    EXPECT_EQ(program->quit(), 0);
    // The extension has the first port written into it, so the program must come back on that one;
    // with 0 it could get another.
    start_program(link["port"].dump());
    ASSERT_TRUE(comes_to_be_linked());

    press(".item", "Settings");
    press(".item", "Browser link");
    comes_to_show("Paired with the code.");
    page().picture("browser-link");
    press("button", "New code");
    press("dialog button", "Make a new code");
    comes_to_show("Not linked yet");
    // The extension still holds the old code, so the link stays down as long as the new one
    // differs from it.
    EXPECT_NE(page().text(".credential"), link["pair_code"].get<std::string>());
}

TEST_F(LinkedBrowser, IsNotHungUpOnWhereItIsThereBeforeTheProgram) {
    sign_in(page());
    // Quitting frees the port, so that the client below is already knocking when the program comes
    // up again.
    EXPECT_EQ(program->quit(), 0);
    const std::string port = link["port"].dump();
    std::optional<WebSocket> early;
    std::jthread coming([&] {
        EXPECT_TRUE(eventually([&] {
            auto socket = WebSocket::connect("ws://127.0.0.1:" + port, {});
            if (socket) early.emplace(std::move(*socket));
            return early.has_value();
        }));
    });
    start_program(port);
    // `early` is set on the other thread and may be read here only after the join.
    coming.join();
    invoke("ensure_session");
    // Sent after ensure_session has returned, so a connection dropped while the session was set up
    // would show as a missing answer.
    ASSERT_TRUE(early->send(R"({"type":"ping"})"));
    const auto answer = early->receive(30s);
    // Both the wait and the message inside it must have succeeded before `data` is read.
    ASSERT_TRUE(answer && *answer);
    EXPECT_THAT((*answer)->data, HasSubstr("pong"));
}

TEST_F(LinkedBrowser, LetsNoWebPageInEvenWithCodeAndToken) {
    sign_in(page());
    press(".item", "Settings");
    press(".item", "Agent API");
    comes_to_show("Let other agents use Zizo");
    page().click(".switch");
    comes_to_show("/mcp");
    page().picture("agent-api");
    // Turns the API on and returns its address and token, which are then given to the web page, so
    // that a refusal can't be put down to wrong credentials.
    const Json api = invoke("agent_api_set", {{"enabled", true}, {"allowDesktop", true}});

    // Each attempt ends as "in" or "out". For the socket the first event decides, as a promise
    // settles once: a message means in, an error means out. Both words are posted to /learned, so
    // "out out" means that neither got through.
    constexpr char script[] = R"(
        const socket = new WebSocket(`ws://127.0.0.1:${link.port}`);
        socket.onopen = () => socket.send(JSON.stringify({ type: "hello", pairCode: link.pair_code }));
        const bridge = new Promise((end) => ((socket.onmessage = () => end("in")), (socket.onerror = () => end("out"))));
        const body = '{"id":1,"method":"tools/call","params":{"name":"desktop_task","arguments":{"task":"x"}}}';
        const mcp = fetch(api.url, { method: "POST", body, headers: { Authorization: `Bearer ${api.token}` } })
            .then(() => "in", () => "out");
        fetch("/learned", { method: "POST", body: `${await bridge} ${await mcp}` });)";
    OneAnswer<std::string> learned;
    const auto site =
        HttpServer::listen(0, [&, tell = std::make_shared<decltype(learned)::Sender>(learned.sender())](
                                  const ServedRequest& request, std::stop_token) {
            // The page reports back to the site it came from. The script goes in as an argument of
            // `format`, so its own braces aren't taken for placeholders.
            if (request.path == "/learned") tell->send(request.body);
            return ServedResponse{
                .body = fmt::format("<script type=module>const link = {}, api = {}; {}</script>", link.dump(),
                                    api.dump(), script),
                .content_type = "text/html"};
        });
    start_browser(fmt::format("http://127.0.0.1:{}/", site->port()));
    EXPECT_EQ(learned.wait(90s).value_or("nothing"), "out out");
    // Even a call whose reply the page may not read would have reached the model, so the model
    // must have been asked nothing.
    EXPECT_THAT(model.requests(), IsEmpty());

    model.says("There are three.");
    // The counterpart: the same address and token work for a client that isn't a web page. Its
    // reply is queued after the check above, which needs the model untouched.
    const auto agent = run_process({{"node", TEST_PEERS "/mcp-client.js", api["url"], api["token"],
                                     "desktop_task", R"({"task":"How many?"})"}},
                                   {.limit = 120s});
    EXPECT_THAT(agent->output.text(), HasSubstr("There are three.")) << agent->error.text();
}

} // namespace
} // namespace zizo
