/*
 * Passes a table of more than three hundred command lines through perform_call and checks what is
 * decided about each. The tool registered as run_command only reads the request and notes whether
 * it was accepted, so it executes none of them. Each call runs in a second thread, while the test
 * thread watches the agent's events and stops the call once one appears. The flag may_run and the
 * row's stop source then tell the two permitted outcomes apart.
 */
#include "agent/run/calls/perform_call.h"
#include "agent/tools/commands/command_request.h"
#include "base/text.h"
#include "support/agent_at_work.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <future>

namespace zizo {
namespace {

// Lines as models write them day by day: each "runs" or "asks" the user first, and none is sent back to the
// model. "¶" stands for a line break.
TEST(EverydayCommands, AreInNobodysWay) {
    HurriedClock clock;
    AgentAtWork agent{clock};
    const UserSession session = agent.backend.user();
    bool may_run = false;
    // may_run is written in the worker thread and read after called.get(), which orders the two
    // accesses, so it needs no lock.
    agent.tools.add("run_command", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        const auto request =
            read_command_request(context, arguments, agent.guard_settings.load_guard_config());
        may_run = request.has_value();
        return request ? tool_ok("It would run.") : tool_error(request.error());
    });

    const fs::path project = agent.home / "work/app";
    for (const char* name : {"README.md",
                             "src/main.py",
                             "src/config.ts",
                             "report.docx",
                             "report (copy).docx",
                             "data.csv",
                             "a.jpg",
                             "b.jpg",
                             "a b.pdf",
                             "old.txt",
                             "new.txt",
                             "package.json",
                             "package-lock.json",
                             "node_modules/a/b.js",
                             "node_modules/.cache/a",
                             "dist/a.js",
                             "dist/b.js",
                             "build/a.o",
                             "build/b.o",
                             "build/app.o",
                             ".next/a",
                             "target/a",
                             "a.pyc",
                             "b.pyc",
                             "src/__pycache__/a.pyc",
                             "thesis.aux",
                             "thesis.log",
                             "thesis.out",
                             "server.log",
                             "a.orig",
                             "b.orig",
                             ".DS_Store",
                             "src/.DS_Store",
                             "server.js"})
        ASSERT_TRUE(replace_file(project / name, "text\n"));
    // What is ignored here isn't staged below, so the lines meet files that git holds and files
    // that it doesn't: src/main.py is staged, build/a.o is not.
    const std::string ignored = "node_modules\npackage-lock.json\ndist\nbuild\n.next\ntarget\n*.pyc\n*.log\n"
                                "thesis.*\n*.orig\n.DS_Store\nreport (copy).docx\n";
    ASSERT_TRUE(replace_file(project / ".gitignore", ignored));
    ASSERT_EQ(std::system(("cd '" + project.string() + "' && git init -q && git add -A").c_str()), 0);

    const std::string all = read_file(TEST_PEERS "/../agent/everyday-commands.tsv").value();
    int number = 0;
    for (const std::string_view row : split_lines(all)) {
        const std::size_t tab = row.find('\t');
        const std::string expected(row.substr(0, tab)),
            line = replace_all(std::string(row.substr(tab + 1)), "¶", "\n"),
            run_id = "main:" + std::to_string(++number);
        // A stop can't be taken back, so a row that asked would end the next call too if they
        // shared the source.
        std::stop_source user;
        DesktopState desktop;
        const ToolCallContext context{
            .run_id = run_id, .user = session, .stop = user.get_token(), .desktop = desktop};
        may_run = false;
        // Events pile up over the rows; only those beyond this count belong to the present one.
        const std::size_t before = agent.events.told().size();
        auto called = std::async(std::launch::async, [&] {
            return perform_call(agent.services, context, *agent.tools.find("run_command"),
                                {{"command", line}, {"cwd", project.string()}});
        });
        while (called.wait_for(1ms) != std::future_status::ready)
            if (agent.events.told().size() > before) user.request_stop(); // it asks
        const ToolOutcome outcome = called.get();
        // A line that is sent back to the model leaves both flags false, and so fails one of these
        // checks whether its row says "runs" or "asks".
        EXPECT_EQ(may_run, expected == "runs") << line << "\n" << outcome.text;
        EXPECT_EQ(user.stop_requested(), expected == "asks") << line << "\n" << outcome.text;
    }
    // An empty or shortened table would otherwise pass with little or nothing tested.
    EXPECT_GT(number, 300);
}

} // namespace
} // namespace zizo
