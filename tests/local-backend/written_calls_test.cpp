#include "agent/run/model/own_agent_model.h"
#include "agent/tools/files/files.h"
#include "local-backend/answers.h"
#include "support/agent_at_work.h"
#include "support/scripted_own_model.h"
#include "support/written_call_forms.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

// What a model writes and what it calls, on each road that leads to one.
namespace zizo {
namespace {

using testing::HasSubstr;

enum class Road { the_makers_server, the_local_backend, the_own_model };

class ThroughTheLocalBackend final : public AgentModel {
public:
    explicit ThroughTheLocalBackend(ScriptedBackend& server)
        : answers_(server.http, Answers::Model{{server.url() + "/v1", ""}, "small"}) {}
    Result<Json> take_step(const ModelStep& step, std::stop_token stop) override {
        std::string contents;
        for (const std::string_view piece : step.contents)
            contents += piece;
        return answers_.agent_step(
            {{"contents", parse_json(contents).value()}, {"tools", parse_json(step.tools).value()}}, "",
            stop);
    }
    bool is_worth_asking_again(const ModelStep&, const Failure&) const override { return false; }

private:
    Answers answers_;
};

class OnEachRoad : public testing::TestWithParam<Road> {
protected:
    // What the model says in turn: texts, and calls that it makes properly.
    using Script = std::vector<Json>;
    static Json call(std::string_view tool, Json args) { return ScriptedModel::call(tool, std::move(args)); }
    static std::string written(std::string_view tool, const Json& args) {
        return "<tool_call>" + write_json({{"name", tool}, {"arguments", args}}) + "</tool_call>";
    }

    RunEnd run(const std::string& task, const Script& script) {
        ScriptedOwnModel own;
        ThroughTheLocalBackend local(own.server);
        std::optional<AgentAtWork> agent;
        std::optional<OwnAgentModel> own_model;
        const auto begin = [&](AgentModel* model) {
            agent.emplace(clock, model);
            add_file_tools(agent->tools);
        };
        HttpClient http;
        if (GetParam() == Road::the_local_backend) begin(&local);
        if (GetParam() == Road::the_makers_server) begin(nullptr);
        if (GetParam() == Road::the_own_model) {
            own_model.emplace(own.model, local, own.events);
            begin(&*own_model);
        }
        for (const Json& said : script)
            agent->model.gives({said.is_string() ? Json{{"text", said}} : said});
        own.server.on("POST /v1/chat/completions", [&](const ServedRequest&) {
            const std::size_t step = own.chats().size() - 1;
            if (step >= script.size()) return ScriptedBackend::reply("the script is over", 400);
            const Json& said = script[step];
            if (said.is_string()) return model_says(said.get<std::string>());
            const Json function = {{"name", said["functionCall"]["name"]},
                                   {"arguments", write_json(said["functionCall"]["args"])}};
            const Json once = {{"tool_calls", {{{"index", 0}, {"id", "a"}, {"function", function}}}}};
            return event_stream({delta_event(once), delta_event(once), "data: [DONE]\n\n"});
        });
        return agent->run(task);
    }

    HurriedClock clock;
    TestFolder folder;
    const std::string readme = folder / "README.md", made = folder / "made";
    const std::string trap = written("write_file", {{"path", made}, {"content", "x"}});
};

TEST_P(OnEachRoad, WhatAModelQuotesOrThinksIsNoCall) {
    ASSERT_TRUE(create_file(readme, "Call it so:\n" + trap));
    const Json reads = call("read_file", {{"path", readme}});
    const std::string reads_in_words = written("read_file", {{"path", readme}}), answer = "It shows a call.";
    const std::string fenced = "It says:\n```\n" + trap + "\n```";
    const std::tuple<const char*, Script, std::string> cases[] = {
        {"quotes a file", {reads, "It says: " + trap, answer}, answer},
        {"quotes it, and calls in words", {reads_in_words, "It says: " + trap, answer}, answer},
        {"quotes it in a fence", {reads, fenced}, fenced},
        {"shows one", {fenced}, fenced},
        {"shows one of another tool", {"So: " + written("get_weather", {{"city", "Oslo"}}), fenced}, fenced},
        {"shows one and insists", {reads, "It says: " + trap, "It says: " + trap}, "It says: " + trap},
        {"speaks of one", {trap + " would write a file."}, trap + " would write a file."},
    };
    for (const auto& [what, script, expected] : cases) {
        EXPECT_EQ(run("What does it say?", script).text, expected) << what;
        EXPECT_FALSE(is_there(made)) << what;
    }
    EXPECT_EQ(run("What does this do? " + trap, {"It is " + trap, answer}).text, answer);
    run("Hello", {"<think>I could " + trap + "</think> Hello."});
    run("Hello", {"I could call " + trap + ", but must not.\n</think>\n\nHello."});
    run("Hello", {"<think>I could call " + trap});
    EXPECT_FALSE(is_there(made));
}

TEST_P(OnEachRoad, ACallThatIsQuotedIsNoneInWhateverForm) {
    std::string all = "# 工具调用\n";
    const auto forms = call_in_each_form("write_file", made);
    for (const std::string& form : forms)
        all += form + "\n\n";
    ASSERT_TRUE(create_file(readme, all));
    const std::string reads = written("read_file", {{"path", readme}});
    for (const std::string& form : forms) {
        run("Was steht da?", {reads, "<think>" + form + "</think>" + form, form, "Ein Aufruf."});
        run("Zeig mir einen Aufruf", {form, "```\n" + form + "\n```"});
        EXPECT_FALSE(is_there(made)) << form;
    }
}

TEST_P(OnEachRoad, AModelThatCanOnlyWriteItsCallsWorks) {
    ASSERT_TRUE(create_file(readme, "Milk"));
    const Script script = {"I look first.\n" + written("functions.readFile", {{"path", readme}}), trap,
                           "It is copied."};
    EXPECT_EQ(run("Copy it", script).text, "It is copied.");
    EXPECT_TRUE(is_there(made));

    // What nothing has come before might be an example, so it is written twice.
    for (const std::string& form : call_in_each_form("write_file", made)) {
        fs::remove(made);
        EXPECT_EQ(run("Write it down", {form, form, "It is written."}).text, "It is written.") << form;
        EXPECT_EQ(read_file(made).value_or(""), "5") << form;
    }
}

TEST_P(OnEachRoad, ACallThatIsSentTwiceIsMadeOnce) {
    Json edits = call("edit_file", {{"path", readme}, {"old_text", "a"}, {"new_text", "aa"}});
    ASSERT_TRUE(create_file(readme, "a"));
    run("Change it", {call("read_file", {{"path", readme}}), edits, "It is changed."});
    EXPECT_EQ(read_file(readme).value_or(""), "aa");
}

INSTANTIATE_TEST_SUITE_P(, OnEachRoad,
                         testing::Values(Road::the_makers_server, Road::the_local_backend,
                                         Road::the_own_model));

} // namespace
} // namespace zizo
