#include "support/eventually.h"
#include "support/scripted_own_model.h"
#include "support/test_clock.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// ---- Chats

Result<ResearchSummary> chat(ScriptedOwnModel& own) {
    return own.direct.research_chat("c", {{"user", "Hi"}}, std::nullopt, std::nullopt)({});
}

std::string deltas(const ScriptedOwnModel& own, std::string_view kind) {
    std::string text;
    for (const auto& [name, payload] : own.events.told())
        if (const auto delta = read_json<ResearchDelta>(payload); delta && delta->kind == kind)
            text += delta->text;
    return text;
}

TEST(AChatWithTheOwnModel, IsReadHoweverItsStreamIsCut) {
    const std::string stream = ": ping\r\n" + delta_event({{"reasoning", "äöü"}}) + "data: {broken\n" +
                               delta_event({{"content", "Käse "}}) + delta_event({{"content", "🧀"}}) +
                               "data:{\"choices\":[],\"usage\":{\"completion_tokens\":7}}\ndata:[DONE]\n" +
                               delta_event({{"content", "too late"}});
    for (const std::size_t size : {std::size_t(1), std::size_t(7), stream.size()}) {
        std::vector<std::string> pieces;
        for (std::size_t at = 0; at < stream.size(); at += size)
            pieces.push_back(stream.substr(at, size));
        ScriptedOwnModel own;
        own.answers(event_stream(pieces));
        const ResearchSummary summary = chat(own).value();
        EXPECT_EQ(deltas(own, "content"), "Käse 🧀");
        EXPECT_EQ(summary.reasoning_chars, 3u);
        EXPECT_EQ(summary.tokens, 7);
    }
}

TEST(AChatWithTheOwnModel, IsAskedAsTheUserHasSetIt) {
    ScriptedOwnModel own;
    own.answers(model_says("Yes"));
    ASSERT_TRUE(own.model.research_config_set(
        {.temperature = 0.5, .top_p = 1, .max_answer_tokens = 100, .system_prompt = "Be kind."}));
    const std::vector<ChatMsg> said = {
        {"user", std::string(40'000, 'x')}, {"assistant", "Old"}, {"tool", "?"}, {"user", "Hi"}};
    ASSERT_TRUE(own.direct.research_chat("c", said, " ", std::nullopt)({}));
    EXPECT_EQ(own.chats().at(0),
              parse_json(R"({"model":"research","stream":true,"stream_options":{"include_usage":true},
        "messages":[{"role":"system","content":"Be kind."},{"role":"user","content":"Hi"}],
        "reasoning_effort":"none","temperature":0.5,"top_p":1,"max_tokens":100})")
                  .value());
    EXPECT_EQ(own.server.last_request().header("authorization"), "Bearer access-key-5678");

    ASSERT_TRUE(own.direct.research_chat("c", said, "Be short.", true)({}));
    EXPECT_FALSE(own.chats().at(1).contains("reasoning_effort"));
    EXPECT_EQ(own.chats().at(1)["messages"][0]["content"], "Be short.");
}

TEST(AChatWithTheOwnModel, SaysWhatIsWrongWithTheServer) {
    const std::tuple<int, const char*, const char*> cases[] = {
        {401, "", "Your model rejected the access key"},
        {200, R"(data: {"error":{"message":"out of memory"}})", "Your model could not answer: out of memory"},
        {404, "", "the model is not loaded yet"},
        {400, "no tools for access-key-5678", "Your model answered HTTP 400: no tools for [redacted]"},
        {530, "error code: 1033", "Your model server is not running any more"}};
    ScriptedOwnModel own;
    for (const auto& [status, body, sentence] : cases) {
        EXPECT_NE(own.model.config().last_url, "");
        own.answers(ScriptedBackend::reply(body, status));
        EXPECT_THAT(chat(own).error().sentence, HasSubstr(sentence));
    }
    EXPECT_EQ(own.model.config().last_url, "");
    EXPECT_EQ(own.model.research_status({}).message, "Asleep");
}

TEST(AChatWithTheOwnModel, IsCancelledWhileTheServerIsSilent) {
    ScriptedOwnModel own;
    own.answers({.content_type = "text/event-stream", .stream = [](const auto& send, std::stop_token stop) {
                     send(delta_event({{"content", "Well"}}));
                     system_clock().sleep(1h, stop);
                 }});
    own.direct.research_cancel("c"); // of a chat that is over
    auto answer = std::async(std::launch::async, chat, std::ref(own));
    EXPECT_TRUE(eventually([&] { return deltas(own, "content") == "Well"; }));
    own.direct.research_cancel("c");
    EXPECT_EQ(answer.get().error().sentence, "Stopped.");
}

TEST(AChatWithTheOwnModel, WakesNothingThatTheUserHasSwitchedOff) {
    const std::pair<ConfigUpdate, const char*> cases[] = {{{.auto_start = false}, "auto-start is off"},
                                                          {{.enabled = false}, "is turned off"},
                                                          {{.kaggle_token = ""}, "is not set up"}};
    for (const auto& [update, sentence] : cases) {
        ScriptedOwnModel own;
        own.server.on("GET /api/tags", "", 530);
        ASSERT_TRUE(own.model.research_config_set(update));
        EXPECT_THAT(chat(own).error().sentence, HasSubstr(sentence));
        EXPECT_THAT(own.bodies_sent_to("/kaggle/kernels/push"), ElementsAre());
    }
}

// ---- Deployments

// The model sleeps, and a notebook that is pushed says this on its topic.
void notebook_says(ScriptedOwnModel& own, const std::vector<std::string>& messages) {
    std::string lines = "{\"event\":\"open\",\"id\":\"0\",\"message\":\"FAILED\"}\nno JSON\n";
    for (const std::string& message : messages)
        lines += write_json({{"event", "message"}, {"id", message}, {"message", message}}) + "\n";
    own.set([](ResearchConfig& config) { config.last_url = ""; });
    own.server.on("POST /kaggle/kernels/push", [&own, lines](const ServedRequest& request) {
        own.server.on("GET /" + request.body.substr(request.body.find("zrm-"), 18) + "/json", lines);
        return ScriptedBackend::reply(R"({"ref":"ana/notebook","error":""})");
    });
}

struct ADeployment : testing::Test {
    std::string failure() {
        const auto log = [this](std::string line) { lines.push_back(std::move(line)); };
        return kaggle_deploy({own.server.http, own.addresses, clock, log}, own.model.config(), {})
            .error()
            .sentence;
    }
    HurriedClock clock;
    ScriptedOwnModel own;
    std::vector<std::string> lines;
};

TEST_F(ADeployment, TellsWhyKaggleDoesNotTakeIt) {
    const std::tuple<int, const char*, const char*> cases[] = {
        {403, "", "Kaggle rejected the token."},
        {429, "", "too many requests right now"},
        {500, R"({"message":"kaggle-token-1234 broke it"})", "Kaggle answered HTTP 500: [redacted] broke it"},
        {200, R"({"error":"No GPU hours left"})", "Kaggle refused the push: No GPU hours left"}};
    for (const auto& [status, body, sentence] : cases) {
        own.server.on("POST /kaggle/kernels/push", body, status);
        EXPECT_THAT(failure(), HasSubstr(sentence));
    }
}

TEST_F(ADeployment, EndsWhenTheNotebookDoesOrAfterFortyMinutes) {
    notebook_says(own, {"LOG: SHUTDOWN soon"});
    own.server.on("GET /kaggle/kernels/status", R"({"status":"RUNNING"})");
    EXPECT_THAT(failure(), HasSubstr("Gave up after 40 minutes."));
    EXPECT_THAT(lines, ElementsAre("Pushing the server to Kaggle…", HasSubstr("Started ana/notebook"),
                                   "SHUTDOWN soon"));

    own.server.on("GET /kaggle/kernels/status",
                  R"({"status":"CANCEL_ACKNOWLEDGED","failureMessage":"By you"})");
    EXPECT_EQ(failure(), "Kaggle ended the session before the model was ready (cancel_acknowledged): By you");
    notebook_says(own, {"LOG: FAILED no GPU visible"});
    EXPECT_EQ(failure(), "FAILED no GPU visible");
    notebook_says(own, {"https://127.0.0.1:9\n"});
    EXPECT_THAT(failure(), HasSubstr("The server announced itself but did not answer: not reachable: "));
}

TEST(TheOwnModelsServer, IsNotStartedWhileItRuns) {
    ScriptedOwnModel own;
    EXPECT_EQ(own.model.research_start({})->message, "Starting your model on Kaggle…");
    ASSERT_TRUE(eventually([&] { return own.model.research_status({}).state == DeployState::ready; }));
    EXPECT_EQ(own.model.research_status({}).model, "research:latest");
    EXPECT_THAT(own.bodies_sent_to("/kaggle/kernels/push"), ElementsAre());

    own.server.on("GET /api/tags", R"({"models":[]})");
    EXPECT_EQ(own.model.research_status({}).message,
              "Asleep (the server is up but the model is not loaded yet). It starts again when you use it.");
    const ResearchProgress stopped = own.model.research_stop({}).value();
    EXPECT_EQ(stopped.message, "Stopped");
    EXPECT_THAT(stopped.log.back(), HasSubstr("no remote stop; it sleeps by itself after 45 idle minutes"));
    EXPECT_FALSE(own.model.research_config_get().has_server);
}

TEST(TheOwnModelsServer, HasOneStartAfterAStopAndAnotherStart) {
    TestClock clock;
    ScriptedOwnModel own(clock);
    notebook_says(own, {});
    const auto pushes = [&] { return own.bodies_sent_to("/kaggle/kernels/push").size(); };
    ASSERT_TRUE(own.model.research_start({}) && own.model.research_start({}));
    ASSERT_TRUE(eventually([&] { return clock.sleepers() == 1; }));
    EXPECT_EQ(own.model.research_stop({})->message, "Start cancelled.");
    ASSERT_TRUE(own.model.research_start({}));
    ASSERT_TRUE(eventually([&] { // the first one may still be asleep
        return pushes() == 2 && clock.sleepers() == 1 && own.model.research_status({}).log.size() == 3;
    }));
    ASSERT_TRUE(own.workers.finish(20s));
    const ResearchProgress progress = own.model.research_status({});
    EXPECT_EQ(progress.state, DeployState::starting) << "the first one wrote nothing on its way out";
    EXPECT_EQ(progress.log.size(), 3u);
    EXPECT_EQ(pushes(), 2u);
}

TEST(TheOwnModelsServer, TellsWhoeverWaitsHowFarItIsAndWhyItFailed) {
    TestClock clock;
    ScriptedOwnModel own(clock);
    std::vector<std::string> lines;
    for (int line = 1; line <= 70; ++line)
        lines.push_back("LOG: step " + std::to_string(line));
    notebook_says(own, lines);
    auto answer = std::async(std::launch::async, chat, std::ref(own));
    for (int seconds = 0; seconds < 24; ++seconds) {
        EXPECT_TRUE(eventually([&] { return clock.sleepers() == 2; }));
        clock.advance(1s);
    }
    EXPECT_TRUE(eventually([&] { return clock.sleepers() == 2; }));
    EXPECT_THAT(deltas(own, "status"), testing::EndsWith("minutes)…Still starting (22s): step 70"));
    EXPECT_EQ(own.model.research_stop({})->log.size(), 60u);
    clock.advance(2s);
    EXPECT_EQ(answer.get().error().sentence, "Start cancelled.");
}

TEST(TheOwnModelsServer, KeepsWhatIsSetWhileKaggleIsAsked) {
    ScriptedOwnModel own;
    own.set([](ResearchConfig& config) { config.kaggle_username = config.last_url = ""; });
    own.server.on("GET /kaggle/kernels/list", [&](const ServedRequest&) {
        EXPECT_TRUE(own.model.research_config_set({.preset = "fast"}));
        return ScriptedBackend::reply(R"([{"ref":"/nobody"},{"ref":"bob/notes"}])");
    });
    EXPECT_EQ(write_record(own.model.research_test({})),
              R"({"token_ok":true,"username":"bob","kernel_status":"not_found","server_ok":false,"message":)"
              R"("Connected to Kaggle as bob. Your model server has not been created yet - press Start."})");
    EXPECT_EQ(own.model.config().preset, "fast");
    EXPECT_EQ(own.model.config().kaggle_username, "bob");
}

} // namespace
} // namespace zizo
