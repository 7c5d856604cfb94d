/*
 * Writes small source files into a test home, runs the syntax check on them and compares the
 * answers. An answer has three forms: no report where no checker applies, a report with an empty
 * problem list for a sound file, and a report with problems for a broken one. TypeScript is
 * covered by planting a fake compiler in the project, so its output is fixed by the test and not
 * by an installed version.
 */
#include "agent/tools/files/diagnostics.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;

class Diagnostics : public testing::Test {
protected:
    // Replaces the file on each call, so a test can give one name several contents in turn and see
    // only the last one judged.
    std::optional<DiagnosticsReport> check(const std::string& name, std::string_view content) {
        EXPECT_TRUE(replace_file(home / name, content));
        return check_file_syntax(home / name, {});
    }
    // A project's own compiler, which says this.
    void install_typescript(const std::string& output) {
        // The output ends up inside a JavaScript template literal: a `${...}` in it is evaluated
        // when the fake compiler runs, and a backtick would end it early. The first line printed
        // holds the arguments, which must not turn up among the problems.
        EXPECT_TRUE(replace_file(home / "node_modules/typescript/bin/tsc",
                                 "console.log(process.argv.slice(2).join(' ') + `\n" + output +
                                     "`); process.exit(1)"));
    }
    TestHome home;
};

TEST_F(Diagnostics, TellTheMessagesOfNodeWithoutItsStack) {
    const auto broken = check("a.js", "const a = ;");
    ASSERT_TRUE(broken);
    EXPECT_EQ(broken->checker, "node --check");
    EXPECT_THAT(broken->problems, Contains(StartsWith("SyntaxError")));
    EXPECT_THAT(broken->problems, Not(Contains(StartsWith("at "))));
    // Quotes, a space and `$(` in the name would break or change a command line put together for a
    // shell without quoting.
    const auto sound = check("it's \"a\" $(file).mjs", "export const a = 1;");
    ASSERT_TRUE(sound);
    EXPECT_THAT(sound->problems, IsEmpty());
}

TEST_F(Diagnostics, TakeAScriptForWhatItSays) {
    const std::string imports = "import { a } from './a.js';\n";
    // All four files share one name, so the extension can't tell a module from a CommonJS script;
    // the `import` or `require` inside has to.
    EXPECT_THAT(check("a.js", imports + "export const b = a;")->problems, IsEmpty());
    EXPECT_THAT(check("a.js", imports + "const b = ;")->problems, Contains(StartsWith("SyntaxError")));
    EXPECT_THAT(check("a.js", "const a = require('a'); exports.b = a;")->problems, IsEmpty());
    // Node can't parse JSX, so a syntax error here would be false. Having no report is the
    // expected answer.
    EXPECT_FALSE(check("a.js", imports + "export const b = () => <b>{a}</b>;")) << "JSX";
}

TEST_F(Diagnostics, LeaveNothingBehindInAPythonProject) {
    EXPECT_THAT(check("p/a.py", "def f(:\n  pass")->problems, Contains(HasSubstr("SyntaxError")));
    EXPECT_THAT(check("p/a.py", "x = 1\n")->problems, IsEmpty());
    // Python can leave bytecode in this folder when it compiles a file; neither the broken nor the
    // sound check may do so.
    EXPECT_FALSE(fs::exists(home / "p/__pycache__"));
}

TEST_F(Diagnostics, TellWhatTypescriptSaysOfThisFile) {
    EXPECT_FALSE(check("src/a.ts", "x")); // no project
    ASSERT_TRUE(replace_file(home / "tsconfig.json", R"({"references": []})"));
    EXPECT_FALSE(check("src/a.ts", "x")); // no compiler

    // Paths are matched without regard to case, so A.ts and a.ts both count as the checked file.
    // The error in b.ts is left out of the problems and becomes the 1 in the note.
    install_typescript(
        "src/A.ts(1,2): error TS1: one\nsrc/b.ts(1,2): error TS2: other\nsrc/a.ts(3,4): error TS3: two");
    auto report = check("src/a.ts", "x");
    ASSERT_TRUE(report);
    EXPECT_THAT(report->problems,
                ElementsAre("src/A.ts(1,2): error TS1: one", "src/a.ts(3,4): error TS3: two"));
    EXPECT_THAT(report->note.value_or(""), StartsWith("1 other TypeScript error(s) exist elsewhere"));

    // The message repeats the arguments the compiler was given, which shows that tsconfig.app.json
    // is chosen while tsconfig.json has only an empty reference list.
    install_typescript("src/a.js(1,1): error TS9: ${process.argv.slice(2).join(' ')}");
    ASSERT_TRUE(replace_file(home / "tsconfig.app.json", "{}"));
    report = check("src/a.js", "let a = 1;"); // sound for node
    ASSERT_TRUE(report);
    EXPECT_THAT(report->problems,
                ElementsAre("src/a.js(1,1): error TS9: --noEmit --pretty false -p tsconfig.app.json"));
}

// It comes with the project, maybe from a stranger, and the user has allowed an edit.
TEST_F(Diagnostics, LetAProjectsOwnCompilerDoNoMoreThanRead) {
    ASSERT_TRUE(replace_file(home / "tsconfig.json", "{}"));
    ASSERT_TRUE(replace_file(home / "secret", "text"));
    // Each action runs in turn, and the names of those that didn't throw are joined into the
    // message. `spawnSync` reports failure by its status, so the last two throw by themselves. If
    // writing worked too, the message would end in "read,write".
    install_typescript(R"(src/a.ts(1,1): error TS1: ${(() => {
        const fs = require('fs'), run = require('child_process');
        const tried = {
            read: () => fs.readFileSync('secret'),
            write: () => fs.writeFileSync('new', 'x'),
            change: () => fs.writeFileSync('secret', 'x'),
            delete: () => fs.unlinkSync('secret'),
            start: () => { if (run.spawnSync('touch', ['new']).status !== 0) throw 0; },
            connect: () => { if (run.spawnSync('node', ['-e',
                'require("net").createServer().listen(0, () => process.exit(0)).on("error", () => process.exit(1))'
                ]).status !== 0) throw 0; },
        };
        return Object.keys(tried).filter((name) => { try { tried[name](); return true; } catch { return false; } });
    })()})");
    const auto report = check("src/a.ts", "x");
    ASSERT_TRUE(report);
    EXPECT_THAT(report->problems, ElementsAre("src/a.ts(1,1): error TS1: read"));
}

TEST_F(Diagnostics, BlameNoFileForAMissingChecker) {
    // A version manager's stand-in for rustfmt complains, since this home has no toolchain.
    const auto report = check("a.rs", "fn main() {}");
    // Either answer is right, depending on the machine; only a problem pinned on the sound file is
    // wrong.
    EXPECT_TRUE(!report || report->problems.empty());
}

TEST_F(Diagnostics, AreSilentAboutAllElse) {
    EXPECT_FALSE(check("a.md", "# A"));
    // These JSON files may hold comments by custom, which a strict parser would reject.
    for (const char* with_comments : {"tsconfig.app.json", ".vscode/settings.json"})
        EXPECT_FALSE(check(with_comments, "{} // strict")) << with_comments;
    EXPECT_FALSE(check("Makefile", "all:"));
    // The size limit is inclusive: 1,000,000 bytes are still checked, one more is not. The second
    // name also shows that the extension's case doesn't matter.
    EXPECT_FALSE(check("a.json", std::string(1'000'001, ' ')));
    EXPECT_TRUE(check("a.JSON", std::string(1'000'000, ' ')));
    EXPECT_FALSE(check_file_syntax(home / "none.json", {}));
    std::stop_source stop;
    stop.request_stop();
    // The file is broken on purpose: without the stop requested beforehand it would get a report,
    // so the missing one comes from the token.
    ASSERT_TRUE(replace_file(home / "a.js", "const a = ;"));
    EXPECT_FALSE(check_file_syntax(home / "a.js", stop.get_token()));
}

} // namespace
} // namespace zizo
