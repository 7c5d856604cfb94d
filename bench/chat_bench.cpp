// Talking with Zizo: what the program adds to a turn, and how a long conversation opens and scrolls.

#include "end-to-end/running_program.h"
#include "measure.h"
#include "support/scripted_backend.h"

namespace zizo {
namespace {

std::string repeated(std::string_view text, int times) {
    std::string result;
    for (int time = 0; time < times; ++time)
        result += text;
    return result;
}

// 100 questions with long answers that hold code, tables and mathematics.
std::string long_conversation() {
    const std::string sentence =
        "The difference between the two quotes lies in the pump itself, not in the pipes, "
        "and both firms count the old tank as waste that they take along. ";
    Json messages = Json::array();
    const auto add = [&](std::string_view role, std::string text) {
        // The size before the insertion serves as the id, so the 200 messages are numbered from 0
        // to 199, questions even and answers odd.
        messages.push_back({{"id", std::to_string(messages.size())},
                            {"role", role},
                            {"content", std::move(text)},
                            {"created_at", "2026-01-01T10:00:00Z"}});
    };
    for (int number = 1; number <= 100; ++number) {
        add("user", fmt::format("Question {}: how do they compare?", number));
        // The text passes through fmt, where a doubled brace stands for one: E_{{{0}}} becomes
        // E_{7} in the seventh answer. The number in the formulas makes them differ from answer to
        // answer.
        add("assistant",
            fmt::format(
                "## Answer {0}\n\n{1}\n\nWith $E_{{{0}}} = m c^2$ we have\n\n"
                "$$\\int_0^{{{0}}} x^2 \\, dx = \\frac{{{0}^3}}{{3}}$$\n\n"
                "```python\n# compares them\n{2}```\n\n| Quote | Price |\n|---|---|\n{3}\n- {4}\n- **{4}**\n",
                number, repeated(sentence, 8), repeated("    print(row, \"and so on\")  # more\n", 25),
                repeated("| North | 12,400 € |\n", 6), sentence));
    }
    return write_json({{"messages", messages}});
}

// The backend gets its answers before the program starts, which signs in and loads the list of
// conversations from it. The three measurements then use the same page, and the last one needs the
// conversation that the second has left open.
void measure() {
    ScriptedBackend backend;
    backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token","user":{"id":"ana"}})");
    backend.on("GET /api/auth/me", R"({"success":true,"user":{"id":"ana"}})");
    backend.on("GET /api/history/changes", R"({"now":"1"})");
    backend.on("GET /api/history/conversations", R"({"conversations":[{"id":"long","title":"Long",)"
                                                 R"("created_at":"2026-01-01","updated_at":"2026-01-01"}]})");
    backend.on("GET /api/history/conversations/long/messages", long_conversation());
    backend.on("POST /api/chat", R"({"success":true,"text":"Yes","conversationId":"c1"})");

    RunningProgram program({.backend_port = backend.port()});
    auto& page = program.page("main");
    page.run("shell.invoke('sign_in_with_token', { accessToken: 'x' })");

    // Timed within the page, so that the way to the program and back is included. The turns follow
    // one another, and element 100 of the 200 sorted times is their median.
    const double turn = page.run("(async () => { const times = [];"
                                 " for (let at = 0; at < 200; ++at) { const start = performance.now();"
                                 "  await shell.invoke('send_chat', { text: 'Hi' });"
                                 "  times.push(performance.now() - start); }"
                                 " return times.sort((a, b) => a - b)[100]; })()")
                            .get<double>();
    print_row("a chat turn with a backend that answers at once", fmt::format("{:.1f} ms", turn), "5 ms");

    // Readable: formatted, with its formulas, and drawn.
    std::vector<double> openings;
    for (int round = 0; round < 5; ++round) {
        // The stored tabs are removed before the reload, so that each round begins without them
        // and opens the conversation by the click.
        page.run("localStorage.removeItem('vedid-av-tabs'), location.reload()");
        page.wait_until("!!document.querySelector('.conversation .item')");
        // drawn() waits for a frame and then for a timer, which fires after that frame's work. The
        // loop ends when the last turn has its formula, and one more drawn() counts the frame that
        // shows it.
        openings.push_back(
            page.run(
                    "(async () => { const start = performance.now();"
                    " document.querySelector('.conversation .item').click();"
                    " const drawn = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));"
                    " while (!document.querySelector('.turn:last-of-type .katex')) await drawn();"
                    " await drawn();"
                    " return performance.now() - start; })()")
                .get<double>());
    }
    print_row("open a conversation of 200 long messages", fmt::format("{:.0f} ms", median(openings)),
              "300 ms");

    // Scrolls up by 120 pixels a frame, to the top or for 600 frames at most. Of the sorted times
    // it takes the one at 99 %: of 600 that is index 594, with five slower ones behind it. A
    // single hiccup therefore does not decide the result.
    const double slowest_frame =
        page.run("(async () => { const list = document.querySelector('.panel:not([hidden]) .scroll');"
                 " const times = [], frame = () => new Promise(requestAnimationFrame);"
                 " let last = await frame();"
                 " while (list.scrollTop > 0 && times.length < 600) {"
                 "  list.scrollTop -= 120; const now = await frame(); times.push(now - last); last = now; }"
                 " return times.sort((a, b) => a - b)[Math.floor(times.length * 0.99)]; })()")
            .get<double>();
    print_row("the slowest of 100 frames while it scrolls", fmt::format("{:.0f} ms", slowest_frame), "34 ms");
}

} // namespace
} // namespace zizo

int main() {
    // Declared first, so that it outlives the program that measure() starts.
    zizo::VirtualDesktop desktop;
    zizo::measure();
}
