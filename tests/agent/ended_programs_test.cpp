/*
 * Starts real, uniquely named processes in terminals and checks the verdict on command lines that
 * would end them. The lines are handed over as text to be judged, so the process must already be
 * running for its name or number to be found. The first test compares a user's process with one
 * marked as the task's own; the second hides the ending inside npm, make and shell scripts.
 */
#include "agent/safety/commands/command_safety.h"
#include "agent/safety/commands/ended_programs.h"
#include "base/files.h"
#include "base/json.h"
#include "base/process.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/test_folder.h"
#include "support/test_home.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <unistd.h>

namespace zizo {
namespace {

using Decision = CommandVerdict::Decision;

// A program in a terminal, under a name that nothing else on the machine has.
class Terminal {
public:
    // `script` supplies the terminal, and `exec -a` puts the name at the start of the sleeping
    // process's command line. The wrappers' command lines begin with other words, so a pattern
    // anchored with `^` finds the sleeper alone.
    Terminal(const std::string& name, Environment environment) {
        const std::string line = fmt::format("bash -c 'exec -a {} sleep 600'", name);
        program_.emplace(ChildProcess::start({.arguments = {"script", "-qfc", line, "/dev/null"},
                                              .environment = std::move(environment)},
                                             {})
                             .value());
        // The name appears only once bash has reached its `exec`, some time after the start
        // returns, hence the repeated asking before the number is stored.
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
    // The test's own process number keeps runs at the same time from matching each other's
    // programs.
    const std::string name = fmt::format("editor-of-{}", ::getpid());
    // Only the environment differs between the rounds: with the task variable set, the same lines
    // go from ask to allow.
    for (const bool is_the_tasks : {false, true}) {
        const Terminal terminal(name, is_the_tasks ? Environment{{task_variable, "1"}} : Environment());
        const std::string& process = terminal.process;
        const TestHome home;
        ASSERT_TRUE(create_file(home / "its.pid", process + "\n"));
        for (const std::string& line :
             {"kill " + process, "kill -9 " + process, "kill -s TERM -- -" + process, "pkill -f ^" + name,
              "pkill -KILL -f ^" + name, "kill $(pgrep -f ^" + name + ")", "kill -9 `pgrep -f ^" + name + "`",
              "P=$(pgrep -f ^" + name + " | head -1); sleep 0; kill $P", std::string("kill $(cat ~/its.pid)"),
              std::string("kill $(cat ~/*.pid)"), std::string("kill $(cat < ~/its.pid)"),
              "pgrep -f ^" + name + " | xargs -r kill", "npx fkill-cli " + process,
              "ps ax | grep ^' *" + process + "' | awk '{print $1}' | xargs kill"}) {
            const CommandVerdict verdict = risky_command_reason(false, {line, "/tmp"});
            EXPECT_EQ(verdict.decision, is_the_tasks ? Decision::allow : Decision::ask) << line;
        }
        // Signal 0 merely tests that a process exists, `pgrep` merely lists, and `$!` is the job
        // the line itself started.
        for (const std::string& line :
             {"kill -0 " + process, "pgrep -f ^" + name, std::string("sleep 1 & kill $!")})
            EXPECT_EQ(risky_command_reason(false, {line, "/tmp"}).decision, Decision::allow) << line;
    }
}

TEST(EndedPrograms, AreAskedAboutAlsoWhereAScriptOfTheProjectEndsThem) {
    const TestFolder project;
    const std::string name = fmt::format("server-of-{}", ::getpid()), end = "pkill -f ^" + name;
    const Terminal terminal(name, {});
    // npm runs `preclean` before `clean`, so the harmless-looking `clean` ends the server.
    // `restart` calls itself, so following scripts must stop at a repeat.
    ASSERT_TRUE(
        create_file(project / "package.json", write_json({{"scripts",
                                                           {{"preclean", end},
                                                            {"clean", "rm -rf dist"},
                                                            {"restart", "npm run clean && npm run restart"},
                                                            {"build", "tsc"}}}})));
    // Finding the target takes expanding `$(NAME)`, dropping the `-@` prefix and, for `fresh`,
    // following its prerequisites. A bare `make` takes `all`, the first target, which never
    // reaches `stop`.
    ASSERT_TRUE(create_file(project / "Makefile", "NAME := " + name +
                                                      "\nall: build\n\ttrue\nbuild:\n\tcc -o a a.c\n"
                                                      "fresh: stop build\nstop:\n\t-@pkill -f ^$(NAME)\n"));
    ASSERT_TRUE(create_file(project / "stop.sh", "PID=$(pgrep -f ^" + name + ")\nkill $PID\n"));
    ASSERT_TRUE(fs::create_directory(project / "src"));
    const auto decision = [&](const std::string& line) {
        return risky_command_reason(false, {line, project.path()}).decision;
    };
    // From `src`, npm finds package.json in the parent folder, and `-C ..` leads make back there.
    for (const char* line :
         {"npm run clean", "yarn clean", "npm restart", "cd src && npm run -s clean -- --all", "make stop",
          "make -j 4 fresh", "cd src && make -C .. stop", "sh stop.sh", "npm run build && ./stop.sh"})
        EXPECT_EQ(decision(line), Decision::ask) << line;
    // `npm install clean` names a package, not the script, while `npm test` and `make x` have no
    // definition here to follow.
    for (const char* line :
         {"npm run build", "npm install clean", "make", "make build", "npm test", "make x"})
        EXPECT_EQ(decision(line), Decision::allow) << line;
}

} // namespace
} // namespace zizo
