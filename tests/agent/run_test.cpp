#include "agent/tools/files.h"
#include "support/agent_at_work.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

class AnAgentsRun : public testing::Test {
protected:
    AnAgentsRun() { add_file_tools(agent.tools); }

    std::string file(std::string_view name) const { return (agent.home / name).string(); }

    HurriedClock clock;
    AgentAtWork agent{clock};
    ScriptedModel& model = agent.model;
};

TEST_F(AnAgentsRun, Answers) {
    model.says("It is sunny.");
    const RunEnd end = agent.run("How is the weather?");
    EXPECT_EQ(end.kind, RunEnd::Kind::done);
    EXPECT_EQ(end.text, "It is sunny.");
}

} // namespace
} // namespace zizo
