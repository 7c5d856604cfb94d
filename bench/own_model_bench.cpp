// The user's own model: how soon a piece of an answer is on the page, what a step of the agent costs, and how
// soon each wait gives way to a stop.

#include "agent/run/model/own_agent_model.h"
#include "end-to-end/running_program.h"
#include "measure.h"
#include "support/agent_at_work.h"
#include "support/eventually.h"
#include "support/scripted_own_model.h"

namespace zizo {
namespace {

// Each piece tells when it was sent.
void measure_pieces() {
    ScriptedOwnModel own;
    // Sends up to 200 pieces, 30 ms apart, about six seconds in all. Each begins with a space, so
    // that the page can split the answer and find the latest time at its end.
    own.answers(
        {.content_type = "text/event-stream", .stream = [](const auto& send, std::stop_token stop) {
             for (int piece = 0; piece < 200 && system_clock().sleep(30ms, stop); ++piece)
                 send(delta_event({{"content", fmt::format(" {}", system_clock().unix_milliseconds())}}));
         }});
    const TestFolder home;
    // Written before the program starts, so that it finds the model already set up in its home.
    replace_file(home / ".config/vedid-av/kaggle_model.json", write_record(own.model.config())).value();
    RunningProgram program({.backend_port = own.server.port(), .home = &home});
    auto& page = program.page("main");
    // Looks for the key until it is there and clicks it in the same step. The comma makes the test
    // true after the click, which ends the wait.
    for (const char* name : {"Settings", "My AI model"})
        page.wait_until(fmt::format("[...document.querySelectorAll('.side button')]"
                                    ".some(key => key.textContent === '{}' && (key.click(), true))",
                                    name));
    page.wait_until("!!document.querySelector('.direct-chat input')");
    // Takes the last time in the answer at each change and subtracts it from the page's clock.
    // Unlike a time taken after a frame, this ends when the text is in the page, before it is
    // drawn.
    page.run("(window.delays = [], document.querySelector('.direct-chat input').focus(),"
             " new MutationObserver(() => { const sent = document.querySelector('.direct-chat .answer')"
             "  ?.textContent.trim().split(' ').at(-1); if (sent) delays.push(Date.now() - sent); })"
             " .observe(document.querySelector('.exchanges'), { subtree: true, childList: true, "
             "characterData: true }))");
    page.type("Count");
    page.press("Enter");
    // The note ends in a number of seconds once the answer is complete, so all delays are in by
    // then.
    page.wait_until("/\\d s$/.test(document.querySelector('.direct-chat .note')?.textContent)");
    print_row("a piece of the own model's answer is on the page",
              fmt::format("{:.0f} ms", median(page.run("delays").get<std::vector<double>>())), "20 ms");
}

// From one answer of the model to the next request, with the look whether it runs.
void measure_steps() {
    constexpr std::size_t steps = 120;
    ScriptedOwnModel own;
    HurriedClock clock;
    // Each of the two needs the other: at_work takes the address of a model that is not yet
    // constructed, which is fine as long as nothing uses it before the constructor is through.
    struct Agent {
        Agent(Clock& clock, OwnModel& own)
            : at_work(clock, &model), model(own, at_work.backend_model, at_work.events) {}
        AgentAtWork at_work;
        OwnAgentModel model;
    } agent(clock, own.model);
    std::size_t reads = 0;
    // All built-in tools are replaced by one that touches no file. Its long results fill the
    // conversation, and the running number makes each of them different.
    for (const ToolRecord& record : built_in_tools())
        agent.at_work.tools.add(record.declaration.name, [&](const ToolCallContext&, const ToolArguments&) {
            return tool_ok(fmt::format("{} {}", reads++, std::string(19'900, 'x')));
        });
    own.set([](ResearchConfig& config) { config.server_ctx = 32768; });
    own.server.keeps_requests = false;

    Stopwatch since_answer;
    std::vector<double> between;
    own.server.on("POST /v1/chat/completions", [&](const ServedRequest&) {
        // The first entry is the time up to the first request and not a step; it is not among the
        // last fifty, which alone are used.
        between.push_back(since_answer.milliseconds());
        const Json call = {{"name", "read_file"}, {"arguments", {{"path", fmt::format("/{}", reads)}}}};
        // Started anew as the answer goes out, so the next entry holds what the agent did in
        // between, the tool included.
        since_answer = Stopwatch();
        return model_says(reads < steps ? "<tool_call>" + write_json(call) : "They say x.");
    });
    const RunEnd end = agent.at_work.run("/goal read everything");
    // 120 reads and the closing words make 121 requests. With fewer, the run ended early, and the
    // row shows its text in place of a time. The last fifty steps are those with the fullest
    // conversation.
    print_row("a step on the own model, with a conversation at its limit",
              between.size() > steps ? fmt::format("{:.1f} ms", median({between.end() - 50, between.end()}))
                                     : end.text,
              "5 ms");
}

// Brings a chat to the wait in question, cancels it there and times until all work has ended.
// is_silent keeps the request open; runs tells whether the model's server is up.
void measure_stop(std::string_view wait, const std::string& request, bool is_silent, bool runs) {
    ScriptedOwnModel own;
    std::stop_source silence;
    std::atomic<bool> asked = false;
    // An error here makes the model look as if it were not running, which leads on to the request
    // to Kaggle.
    if (!runs) own.server.on("GET /api/tags", "", 530);
    own.server.on(request, [&](const ServedRequest&) {
        asked = true;
        if (is_silent) system_clock().sleep(1h, silence.get_token());
        return ScriptedBackend::reply("{}");
    });
    std::jthread chat([&] { (void)own.direct.research_chat("c", {{"user", "Hi"}}, {}, {})({}); });
    // The stop must fall into the wait itself, so it comes after the request has arrived and a
    // little time has passed.
    eventually([&] { return asked.load(); });
    system_clock().sleep(100ms);
    const double taken = milliseconds([&] {
        own.direct.research_cancel("c");
        chat.join();
        own.workers.finish(20s); // the deployment, too
    });
    print_row(fmt::format("a stop while {}", wait), fmt::format("{:.1f} ms", taken), "200 ms");
    // Lets the handler go, which would otherwise sleep on for up to an hour and hold up the end of
    // the server.
    silence.request_stop();
}

} // namespace
} // namespace zizo

int main() {
    using namespace zizo;
    const VirtualDesktop desktop;
    measure_pieces();
    measure_steps();
    measure_stop("the own model's server does not answer", "GET /api/tags", true, true);
    measure_stop("the own model is silent", "POST /v1/chat/completions", true, true);
    measure_stop("Kaggle does not answer", "POST /kaggle/kernels/push", true, false);
    // Here the push is answered at once, so the stop falls into what comes after it.
    measure_stop("the notebook starts", "POST /kaggle/kernels/push", false, false);
}
