#include "agent/tools/files/files.h"
#include "base/clock.h"
#include "local-backend/rules.h"
#include "support/agent_at_work.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::IsSupersetOf;

TEST(WithoutAModel, AnswersWhatNeedsNoUnderstanding) {
    EXPECT_EQ(answer_by_rules("What is 12 * (3 + 4.5)?"), "12 * (3 + 4.5) = 90");
    EXPECT_EQ(answer_by_rules("2*3*4"), "2 * 3 * 4 = 24");
    EXPECT_EQ(answer_by_rules("1 - 2 - 3="), "1 - 2 - 3 = -4");
    EXPECT_THAT(answer_by_rules("What time is it?"),
                HasSubstr(local_time_text(system_clock().now(), "%A, %Y-%m-%d")));
    const std::string brackets = std::string(10'000, '(') + "1+1";
    for (const std::string& other : {std::string("2026"), std::string("1 / 0"), std::string("1 + x"),
                                     std::string(), brackets, std::string("Write a poem")})
        EXPECT_THAT(answer_by_rules(other), HasSubstr("No model is connected"));
}

// Does a job as a run of the agent would, with these results of the tools.
std::string run(const std::string& task, std::vector<Json> results, std::vector<std::string>& calls) {
    const Json tools = {{{"name", "run_command"}},
                        {{"name", "write_file"}},
                        {{"name", "read_file"}},
                        {{"name", "list_directory"}}};
    Json contents = {
        {{"role", "user"}, {"parts", {{{"text", "[YOU CAN] List the files in x\n\n[TASK]\n" + task}}}}}};
    for (const Json& result : results) {
        const Json parts = agent_turn_by_rules(contents, tools);
        const Json& call = parts.at(0).at("functionCall");
        calls.push_back(call["name"].get<std::string>() + " " + call["args"].dump());
        contents.push_back({{"role", "model"}, {"parts", parts}});
        contents.push_back(
            {{"role", "user"},
             {"parts", {{{"functionResponse", {{"name", call["name"]}, {"response", result}}}}}}});
    }
    return agent_turn_by_rules(contents, tools).at(0).at("text");
}

TEST(WithoutAModel, DoesAFewRealJobs) {
    struct Case {
        std::string task;
        std::vector<Json> results;
        std::vector<std::string> calls;
        std::string answer;
    };
    const Case cases[] = {
        {"Create a folder called \"Trip\" on my desktop with a note: Pack the tent.\nAnd go.",
         {{{"path", "/d/Trip/Note.md"}},
          {{"path", "/d/Trip/Note.md"}, {"content", "Pack the tent.\nAnd go.\n"}}},
         {R"(write_file {"content":"Pack the tent.\nAnd go.\n","path":"Desktop/Trip/Note.md"})",
          R"(read_file {"path":"Desktop/Trip/Note.md"})"},
         "`/d/Trip/Note.md`"},
        {"[Project folder: /p - work inside this folder.]\n\nlist the files in my Downloads folder.",
         {{{"entries", {"a.txt", "b/"}}}},
         {R"(list_directory {"path":"Downloads"})"},
         "Downloads holds 2 entries.\n\n- `a.txt`\n- `b/`"},
        {"Find the largest files in Downloads and write a report",
         {{{"stdout", "2500000\tfilm.mkv\n"}}, {{"path", "/d/Largest files.md"}}},
         {R"(run_command {"command":"find . -type f -printf '%s\\t%P\\n' | sort -rn | head -n 10","cwd":"Downloads"})",
          R"(write_file {"content":"# Largest files in Downloads\n\n| Size | File |\n| ---: | --- |\n| 2.5 MB | film.mkv |\n","path":"Documents/Largest files.md"})"},
         "The report is in `/d/Largest files.md`."},
        {"Run `df -h`\n\n[RESUMING] An earlier attempt was interrupted.",
         {{{"stdout", "/ 50%\n"}}},
         {R"(run_command {"command":"df -h"})"},
         "```\n/ 50%\n```"},
        {"Run `df`", {{{"error", "Refused"}}}, {R"(run_command {"command":"df"})"}, "It went wrong: Refused"},
        {"Run `df`",
         {{{"error", "The user declined this risky command. Do not retry it - ask, or stop."}}},
         {R"(run_command {"command":"df"})"},
         "You said no, so nothing was done."},
        {"Run `make`",
         {{{"ok", false}, {"exit_code", 2}, {"stdout", ""}, {"stderr", "No makefile\n"}}},
         {R"(run_command {"command":"make"})"},
         "The command ended with the code 2.\n\n```\nNo makefile\n```"},
        {"Write a poem", {}, {}, "No model is connected"},
    };
    for (const Case& each : cases) {
        std::vector<std::string> calls;
        EXPECT_THAT(run(each.task, each.results, calls), HasSubstr(each.answer)) << each.task;
        EXPECT_EQ(calls, each.calls);
    }
}

TEST(WithoutAModel, LeadsARealRunAlongItsPlan) {
    HurriedClock clock;
    AgentAtWork agent(clock);
    add_file_tools(agent.tools);
    agent.backend.on("POST /api/agent/step", [&](const ServedRequest& request) {
        const Json step = parse_json(request.body).value();
        if (step["contents"].size() == 1) agent.runs.agent_steer("main:1", "in French");
        return ScriptedModel::reply(agent_turn_by_rules(step["contents"], step["tools"]));
    });
    const RunEnd end = agent.run("Create a folder Trip with a note Pack the tent");
    EXPECT_EQ(end.kind, RunEnd::Kind::done);
    EXPECT_THAT(end.text, AllOf(HasSubstr("> Pack the tent"), HasSubstr("What you added was left out")));
    EXPECT_THAT(agent.feed(), IsSupersetOf({"plan Plan: → Write the note · Read it back",
                                            "plan Plan: ✓ Write the note → Read it back",
                                            "plan Plan: ✓ Write the note ✓ Read it back"}));
}

} // namespace
} // namespace zizo
