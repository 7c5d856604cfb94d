#include "base/encoding.h"
#include "base/files.h"
#include "end-to-end/running_program.h"
#include "local-backend/local_backend.h"
#include "support/eventually.h"
#include "support/scripted_backend.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>

namespace zizo {
namespace {

using testing::HasSubstr;
using testing::SizeIs;

// The program, the backend that comes with it, and a model that says what the test wants.
class ChatWithAModel : public testing::Test {
protected:
    ChatWithAModel() {
        page.wait_until("!!document.querySelector('.sign-in')");
        page.run(fmt::format("shell.invoke('sign_in_with_token', {{ accessToken: '{}' }})"
                             ".then(state => shell.emitTo('main', 'auth-changed', state))",
                             access_token()));
        page.wait_until("!document.querySelector('.sign-in') && document.activeElement.matches('textarea')");
    }

    std::string access_token() {
        const std::string page = fmt::format("http://127.0.0.1:{}/sign-in?redirect_uri={}", backend.port(),
                                             percent_encode("http://127.0.0.1:8917/callback/"));
        const auto back =
            model.http.send({.method = "POST", .url = page, .body = "name=Ana", .redirects = 0});
        const std::string_view place = back.value().header("location").value();
        return std::string(place.substr(place.find('=') + 1, 64));
    }

    void ask(const std::string& answer) {
        model.on("POST /chat/completions", write_json({{"choices", {{{"message", {{"content", answer}}}}}}}));
        page.type("Look");
        page.wait_until("!!document.querySelector('.composer .button.solid')");
        page.press("Enter");
        page.wait_until("!!document.querySelector('.answer')");
    }

    VirtualDesktop desktop;
    TestFolder folder;
    ScriptedBackend model;
    LocalBackend backend =
        LocalBackend::start({.folder = folder / "data", .port = 0, .model = Answers::Model{{model.url()}}})
            .value();
    RunningProgram program{{.backend_port = backend.port()}};
    DrivenPage& page = program.page("main");
};

TEST_F(ChatWithAModel, ShowsItADrawingAsAPictureThatItCanRead) {
    const fs::path drawing = folder / "dot.svg";
    ASSERT_TRUE(replace_file(
        drawing, R"(<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 2 2"><circle r="1"/></svg>)"));
    page.run(fmt::format("shell.emitTo('main', 'files-dropped', ['{}'])", drawing.string()));
    page.wait_until("!!document.querySelector('.composer .chip img')");
    ask("A dot");
    EXPECT_THAT(model.last_request().body, HasSubstr(R"("url":"data:image/jpeg;base64,/9j/)"));
    page.wait_until("document.querySelector('.turn img').naturalWidth === 1024");
}

TEST_F(ChatWithAModel, GivenUpItEndsTheModelsWorkAndLeavesNothingInTheHistory) {
    const auto is_writing = std::make_shared<std::atomic<bool>>(false);
    model.on("POST /chat/completions", [is_writing](const ServedRequest&) {
        ServedResponse endless;
        endless.content_type = "text/event-stream";
        endless.stream = [is_writing](const auto& send, std::stop_token stop) {
            while (send("data: {\"choices\":[{\"delta\":{\"content\":\"and \"}}]}\n\n") &&
                   system_clock().sleep(50ms, stop))
                *is_writing = true;
            *is_writing = false;
        };
        return endless;
    });
    page.type("Go on and on");
    page.wait_until("!!document.querySelector('.composer .button.solid')");
    page.press("Enter");
    ASSERT_TRUE(eventually([&] { return is_writing->load(); }));
    page.press("Escape");
    page.wait_until("document.querySelector('textarea').value === 'Go on and on'");
    ASSERT_TRUE(eventually([&] { return !is_writing->load(); }));

    ask("Short");
    EXPECT_EQ(page.run("shell.invoke('get_history_stats').then(stats => stats.messages)"), 2);
}

TEST_F(ChatWithAModel, KeepsWideAnswersInTheirColumn) {
    ask(fmt::format("1. Run\n   ```sh\n   {0}\n   ```\n\n| a |\n|---|\n| {0} |\n\n{0}",
                    std::string(400, 'x')));
    EXPECT_EQ(
        page.run("(answer => answer.scrollWidth - answer.clientWidth)(document.querySelector('.answer'))"),
        0);
}

TEST_F(ChatWithAModel, DrawsWhatItWritesWithoutRunningOrLoadingAnyOfIt) {
    ScriptedBackend stranger;
    ask(fmt::format(R"markdown(![a]({0}/a) <img src="{0}/b" onerror="window.ran = 1">

$\includegraphics{{{0}/c}}$ and $x^2$

```mermaid
flowchart LR
  A@{{ img: "{0}/d" }}
```

```mermaid
%%{{init: {{"securityLevel": "loose", "themeCSS": "* {{ background: url({0}/e) }}"}}}}%%
flowchart LR
  A["<img src=x onerror='window.ran = 1'>"] --> B
  click B "javascript:window.ran = 1"
```

```mermaid
flowchart LR
  Last --> One
```)markdown",
                    stranger.url()));
    page.wait_until("document.querySelector('.diagram img[alt*=Last]')?.naturalWidth > 0");
    page.wait_until("!!document.querySelector('.katex')");
    EXPECT_EQ(page.run("window.ran"), Json());
    EXPECT_EQ(page.run("[...document.images].every(image => image.src.startsWith('data:'))"), true);
    EXPECT_THAT(stranger.requests(), SizeIs(0));
}

} // namespace
} // namespace zizo
