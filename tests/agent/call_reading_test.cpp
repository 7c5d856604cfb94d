/*
 * Checks that a tool call has its command line read once, however many parts of the program ask
 * about it. Each call runs with tracing on, and the lengths of the lines read are picked out of
 * what it wrote to stderr. A length that turns up twice within one call means that a line was read
 * twice.
 */
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/files.h"
#include "base/regular_expression.h"
#include "support/calls_of_a_task.h"

namespace zizo {
namespace {

class ACall : public CallsOfATask {
protected:
    ACall() : CallsOfATask("shop") {
        add_file_tools(agent.tools);
        add_command_tool(agent.tools, agent.guard_settings);
        add_job_tools(agent.tools, agent.jobs, agent.guard_settings);
        EXPECT_TRUE(replace_file(folder / "Makefile", "test:\n\ttrue\n"));
        // Without tracing no lengths would be found, and the check that commands do have lines
        // read would fail.
        agent.home.set("ZIZO_TRACE", "1");
    }

    // How long the lines were that had to be read for it.
    std::vector<std::string> lines_read_by(const std::string& tool, Json arguments) {
        arguments["cwd"] = folder.string();
        testing::internal::CaptureStderr();
        call(tool, arguments);
        const std::string trace = testing::internal::GetCapturedStderr();
        // The text around the number is matched but not taken, so "a line of 9 bytes is read"
        // yields "9". Empty lines are passed over, since the number cannot begin with 0.
        static const RegularExpression line(R"((?<=a line of )[1-9]\d*(?= bytes is read))");
        std::vector<std::string> lengths;
        std::size_t at = 0;
        while (const auto found = line.find(trace, at)) {
            lengths.push_back(trace.substr(found->begin, found->end - found->begin));
            at = found->end;
        }
        return lengths;
    }
};

// Everybody who stands on its way asks the same reading.
TEST_F(ACall, ReadsNoLineTwice) {
    // Lengths stand for the lines themselves. A new case must not make two different lines of
    // equal length be read, or it would look like a repetition.
    const std::pair<const char*, Json> calls[] = {
        {"run_command", {{"command", "make test"}}},
        {"run_command", {{"command", "ls -la"}}},
        {"run_command", {{"command", "sed -i s/a/b/ Makefile && git status"}}},
        {"run_command", {{"command", "rm -rf gone"}}},
        {"job_start", {{"command", "sleep 0.01; make"}, {"wait_ms", 0}}},
        {"write_file", {{"path", (folder / "a").string()}, {"content", "a"}}},
    };
    for (const auto& [tool, arguments] : calls) {
        auto lines = lines_read_by(tool, arguments);
        EXPECT_EQ(lines.empty(), std::string_view(tool) == "write_file") << arguments;
        // Sorting brings equal lengths next to each other, which is where adjacent_find looks.
        std::ranges::sort(lines);
        EXPECT_EQ(std::ranges::adjacent_find(lines), lines.end())
            << arguments << *std::ranges::adjacent_find(lines);
    }
    agent.jobs.stop_all();
}

} // namespace
} // namespace zizo
