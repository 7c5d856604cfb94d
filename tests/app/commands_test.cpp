/*
 * Holds the commands that the program registers against those that the pages declare, by name,
 * parameters and types. One side is read by pattern from a TypeScript file, the other from a table
 * filled without any window. Both become maps, so the order of the commands does not matter.
 */
#include "app/commands.h"
#include "app/quiet_shell.h"
#include "base/files.h"
#include "base/text.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>

namespace zizo {
namespace {

using Signatures = std::map<std::string, std::string>; // name and parameters: "x: number; name?: string"

// Rows of the pages' list: "agent_steer(args\??: { source?: string; text: string }): boolean;", long ones
// over several lines.
Signatures commands_of_the_pages() {
    const std::string file =
        read_file(fs::path(TEST_FILES) / "../../frontend/src/native/commands.ts").value_or("");
    // Makes one line of the file, so that a row spread over several lines fits the pattern.
    const std::string list = std::regex_replace(file, std::regex(R"(\s+)"), " ");
    static const std::regex row(R"( ([a-z0-9_]+)\((?:args\??: \{ (.*?);? \})?\): )");
    Signatures found;
    for (std::sregex_iterator next(list.begin(), list.end(), row), end; next != end; ++next)
        found.emplace((*next)[1], (*next)[2]);
    return found;
}

TEST(TheCommandsOfThePages, AreThoseOfTheProgram) {
    TestFolder home;
    // Must come before the services are built, as they may look there for their settings.
    setenv("XDG_CONFIG_HOME", home.path().c_str(), 1);
    QuietShell shell;
    Services services(shell);
    CommandTable table(services.workers, [](std::function<void()> work) { work(); });
    add_commands(table, services);

    Signatures offered;
    for (const Command* command : table.commands())
        if (!command->name.starts_with("plugin:"))
            offered.emplace(command->name, join(command->parameters, "; "));
    // Has to be changed whenever a command comes or goes.
    EXPECT_EQ(offered.size(), 164u);
    EXPECT_THAT(commands_of_the_pages(), testing::ContainerEq(offered));
}

} // namespace
} // namespace zizo
