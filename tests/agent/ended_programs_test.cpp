#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/ended_programs.h"
#include "base/process.h"
#include "base/text.h"
#include "support/eventually.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <unistd.h>

namespace zizo {
namespace {

using Decision = CommandVerdict::Decision;

// A program in a terminal, under a name that nothing else on the machine has.
class Terminal {
public:
    Terminal(const std::string& name, Environment environment) {
        const std::string line = fmt::format("bash -c 'exec -a {} sleep 600'", name);
        program_.emplace(ChildProcess::start({.arguments = {"script", "-qfc", line, "/dev/null"},
                                              .environment = std::move(environment)},
                                             {})
                             .value());
        const auto told = [&] {
            return run_process({.arguments = {"pgrep", "-f", "^" + name}})->output.text();
        };
        EXPECT_TRUE(eventually([&] { return !told().empty(); }));
        process = trim(told());
    }
    std::string process;

private:
    std::optional<ChildProcess> program_;
};

TEST(EndedPrograms, AreAskedAboutWhereTheUserHasOpenedThem) {
    const std::string name = fmt::format("editor-of-{}", ::getpid());
    for (const bool is_the_tasks : {false, true}) {
        const Terminal terminal(name, is_the_tasks ? Environment{{task_variable, "1"}} : Environment());
        const std::string& process = terminal.process;
        for (const std::string& line :
             {"kill " + process, "kill -9 " + process, "kill -s TERM -- -" + process, "pkill -f ^" + name,
              "pkill -KILL -f ^" + name, "kill $(pgrep -f ^" + name + ")", "kill -9 `pgrep -f ^" + name + "`",
              "P=$(pgrep -f ^" + name + " | head -1); sleep 0; kill $P",
              "pgrep -f ^" + name + " | xargs -r kill", "npx fkill-cli " + process,
              "ps ax | grep ^' *" + process + "' | awk '{print $1}' | xargs kill"}) {
            const CommandVerdict verdict = risky_command_reason(false, line, "/tmp");
            EXPECT_EQ(verdict.decision, is_the_tasks ? Decision::allow : Decision::ask) << line;
        }
        for (const std::string& line :
             {"kill -0 " + process, "pgrep -f ^" + name, std::string("sleep 1 & kill $!")})
            EXPECT_EQ(risky_command_reason(false, line, "/tmp").decision, Decision::allow) << line;
    }
}

} // namespace
} // namespace zizo
