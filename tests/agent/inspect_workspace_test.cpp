/*
 * Lays out folders in a temporary home, runs the inspect_workspace tool on them and checks the
 * text and the JSON that come back. The fixture registers the tool anew for each test. write() and
 * git() shape the folder, and inspect() then looks at the home itself, so whatever is to be seen
 * must be on the disk before that call. The git steps run real commands and need sh and git on the
 * machine.
 */
#include "agent/tools/files/inspect_workspace.h"
#include "base/files.h"
#include "base/process.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

struct Workspaces : testing::Test {
    TestHome home;
    ToolCalls agent;

    Workspaces() { add_workspace_tool(agent.tools); }
    void write(const char* name, std::string_view text = "") { ASSERT_TRUE(replace_file(home / name, text)); }
    // The name and address go along with the command, so that a commit works where git has no
    // configuration. The line becomes part of a shell command as it is, so callers quote for the
    // shell.
    void git(std::string line) {
        const auto finished = run_process(
            {.arguments = {"sh", "-c", "git -c user.name=Ann -c user.email=ann@example.org " + line},
             .folder = home.path()});
        ASSERT_TRUE(finished && finished->succeeded()) << finished->error.text();
    }
    ToolOutcome inspect() { return agent.call("inspect_workspace", {{"path", home.path().string()}}); }
};

TEST_F(Workspaces, TellWhatTheyHoldAndHowItIsRun) {
    write("package.json",
          R"({"scripts": {"dev": "vite", "build": "vite build", "test:unit": "vitest", "check": "tsc"},
                              "devDependencies": {"vite": "6", "@tauri-apps/cli": "2", "react": "19"}})");
    write("src-tauri/Cargo.toml");
    write("requirements.txt");
    write("App.sln");
    write(".env.local", "SECRET=1");
    write("pnpm-lock.yaml");
    const ToolOutcome outcome = inspect();
    EXPECT_THAT(outcome.text, HasSubstr(" - Node.js (pnpm), React, Vite, Tauri, Rust (cargo), Python, .NET"));
    // The script test:unit is offered as test, and the script check as typecheck. The key check
    // belongs to cargo, whose Cargo.toml lies in src-tauri.
    const Json expected = {{"build", "pnpm run build"},     {"test", "pnpm run test:unit"},
                           {"typecheck", "pnpm run check"}, {"dev", "pnpm run dev"},
                           {"install", "pnpm install"},     {"check", "cargo check (run in src-tauri)"}};
    EXPECT_EQ(outcome.data["suggested_commands"], expected);
    EXPECT_EQ(outcome.data["env_files"], Json({".env.local"}));
    EXPECT_THAT(outcome.data["toolchain"]["git"].get<std::string>(), HasSubstr("git version"));
    EXPECT_EQ(outcome.data["git"], Json({{"repository", false}}));
    EXPECT_EQ(write_json(outcome.data).find("SECRET"), std::string::npos);
}

TEST_F(Workspaces, TellTheirStateInGitWithoutItsSecrets) {
    write("a.txt", "one");
    git("init -q -b main");
    git("add . ");
    git("commit -qm first");
    git("remote add origin 'https://ann:p@ss@example.org/a@b.git'");
    Json state = inspect().data["git"];
    EXPECT_EQ(state["branch"], "main");
    EXPECT_EQ(state["clean"], true);
    EXPECT_EQ(state["origin"], "https://example.org/a@b.git");
    // One tracked file that differs and one untracked file make the 2 below.
    write("a.txt", "two");
    write("b.txt");
    const ToolOutcome changed = inspect();
    EXPECT_EQ(changed.data["git"]["changed_files"], 2);
    EXPECT_THAT(changed.data["notes"].get<std::vector<std::string>>(),
                Contains(HasSubstr("do not discard or reformat them")));
}

TEST_F(Workspaces, RunNothingThatARepositoryNames) {
    write("a.txt", "one");
    git("init -q");
    write(".gitattributes", "*.txt filter=evil");
    git("add .");
    const std::string trap = "sh -c 'touch " + (home.temporary() / "trapped").string() + "; cat'";
    // These are set after git add, which would otherwise spring the trap itself.
    for (const char* setting : {"core.fsmonitor", "filter.evil.clean", "filter.evil.process"})
        git("config " + std::string(setting) + " \"" + trap + "\"");
    // The new text is as long as the old one, so git can't tell by the size and would have to pass
    // the file through the clean filter.
    write("a.txt", "two");
    EXPECT_EQ(inspect().data["git"]["repository"], true);
    EXPECT_FALSE(is_there(home.temporary() / "trapped"));
}

TEST_F(Workspaces, AreFolders) {
    write("file");
    EXPECT_THAT(agent.call("inspect_workspace", {{"path", (home / "file").string()}}).text,
                HasSubstr("is not a folder that exists"));
    EXPECT_THAT(agent.call("inspect_workspace").text, HasSubstr("path is required"));
}

} // namespace
} // namespace zizo
