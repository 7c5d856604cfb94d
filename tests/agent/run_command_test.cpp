#include "agent/tools/commands/run_command.h"
#include "base/files.h"
#include "base/login_environment.h"
#include "base/process.h"
#include "base/text.h"
#include "support/eventually.h"
#include "support/processes.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <signal.h>
#include <thread>

namespace zizo {
namespace {

using testing::HasSubstr;

struct Commands : testing::Test {
    TestHome home;
    GuardSettings settings{home / "settings"};
    ToolCalls agent;

    Commands() {
        add_command_tool(agent.tools, settings, [this] {
            return std::vector{
                DesktopWindow{.id = 1, .program = shown_program, .process = std::uint32_t(editor())}};
        });
    }
    std::string shown_program = "zenity";                                                // which no menu has
    pid_t editor() const { return std::stoi(read_file(home / "editor").value_or("0")); } // shows a window
    ToolOutcome run(Json arguments) { return agent.call("run_command", std::move(arguments)); }
    ToolOutcome run(const char* command) { return run(Json{{"command", command}}); }
    std::string error_of(Json arguments) { return run(std::move(arguments)).data.value("error", ""); }
};

TEST_F(Commands, SpeakOfPowerShellWhereItIs) {
    const auto is_offered = [&] {
        return agent.tools.declarations()[0]["parameters"]["properties"].contains("shell");
    };
    home.set("PATH", (home / "bin").c_str());
    EXPECT_FALSE(is_offered());
    ASSERT_TRUE(replace_file(home / "bin/pwsh", "#!/bin/sh\n"));
    fs::permissions(home / "bin/pwsh", fs::perms::owner_all);
    EXPECT_TRUE(is_offered());
}

TEST_F(Commands, ThatOnlyLookRunNoCodeOfARepository) {
    const std::string repository = home / "shop", ran = home / "ran";
    const auto in_repository = [&](std::string line) {
        return run({{"command", line}, {"cwd", repository}}).data;
    };
    fs::create_directories(repository);
    // Git needs its temporary folder. Commands keep that of the first test, which may have gone.
    const fs::path temporary =
        login_environment().contains("TMPDIR") ? login_environment().at("TMPDIR") : "/tmp";
    const bool was_gone = fs::create_directories(temporary);
    const Json made =
        in_repository(fmt::format(R"(set -e; HOME={}; export GIT_{{AUTHOR,COMMITTER}}_{{NAME,EMAIL}}=ann
        printf '#!/bin/sh\necho "$0 $*" >> {}\n' > ~/code; chmod +x ~/code
        make() {{
            git init -q; echo "* filter=$1 diff=$1" > .gitattributes; echo old > a; git add -A; git commit -qm first
        }}
        poison() {{
            for key in core.fsmonitor filter.$1.clean diff.$1.textconv diff.$1.command diff.external; do
                git config $key ~/code
            done
            cp ~/code .git/hooks/post-index-change; echo new > a
        }}
        mkdir inner; (cd inner; make y); make x; (cd inner; poison y); poison x)",
                                  home.path().string(), ran));
    ASSERT_EQ(made["ok"], true) << made;

    EXPECT_THAT(in_repository("git status --short").value("stdout", ""), HasSubstr("M a"));
    EXPECT_THAT(in_repository("git diff | grep new").value("stdout", ""), HasSubstr("+new"));
    EXPECT_THAT(in_repository("git log -p").value("stdout", ""), HasSubstr("+old"));
    EXPECT_EQ(read_file(ran).value_or(""), "");
    in_repository("git add a");
    EXPECT_TRUE(is_there(ran)) << "what the user lets change things is git as it is";
    if (was_gone) {
        std::error_code stays;
        for (const fs::path& folder : {temporary, temporary.parent_path()})
            fs::remove(folder, stays);
    }
}

TEST_F(Commands, TellWhatTheyPrintedAndHowTheyEnded) {
    struct {
        const char *command, *text, *output, *error;
        int exit_code;
    } const cases[] = {
        {"echo hello", "hello", "hello\n", "", 0},
        {"true", "(no output)", "", "", 0},
        {"echo wrong >&2; exit 3", "wrong [exit 3]", "", "wrong\n", 3},
        {"echo warning >&2; echo result", "warning\nresult", "result\n", "warning\n", 0},
        {"read answer || echo nobody answers", "nobody answers", "nobody answers\n", "", 0},
        {"echo $GIT_TERMINAL_PROMPT$NO_COLOR", "01", "01\n", "", 0},
        {"printf '\\033[32mgreen\\033[0m\\n1 %%\\r2 %%\\r3 %%\\na\\rb'", "green\n3 %\na\nb",
         "green\n3 %\na\nb", "", 0},
        {"printf '\\xff'", "\uFFFD", "\uFFFD", "", 0},
        {"kill -9 $$", " [exit 137]", "", "", 137},
    };
    for (const auto& expected : cases) {
        const ToolOutcome outcome = run(expected.command);
        EXPECT_EQ(outcome.text, expected.text) << expected.command;
        EXPECT_EQ(outcome.data["stdout"], expected.output) << expected.command;
        EXPECT_EQ(outcome.data["stderr"], expected.error) << expected.command;
        EXPECT_EQ(outcome.data["exit_code"], expected.exit_code) << expected.command;
        EXPECT_EQ(outcome.data["ok"], expected.exit_code == 0) << expected.command;
    }
    EXPECT_EQ(run("cat <<E\nhas no end").data["stdout"], "has no end\n") << "and nothing of ours in it";
}

TEST_F(Commands, LoseNoFileToAnotherOfTheSameName) {
    for (const char* name : {"a.jpg", "b.jpg"})
        ASSERT_TRUE(create_file(home / name, name));
    const auto run_at_home = [&](const std::string& line) {
        return run({{"command", line}, {"cwd", home.path()}}).data;
    };
    EXPECT_TRUE(run_at_home("for f in *.jpg; do mv --backup=numbered \"$f\" \"$(stat -c %s $f).png\"; done")
                    .at("ok"));
    EXPECT_EQ(read_file(home / "5.png.~1~").value_or(""), "a.jpg");
    EXPECT_TRUE(run_at_home("name=c; mv 5.png $name.png").at("ok")) << "that one can be seen";

    for (const char* file : {"june/1.jpg", "july/1.jpg", "all/2.jpg", "2.jpg"}) {
        fs::create_directories((home / file).parent_path());
        ASSERT_TRUE(create_file(home / file, file));
    }
    for (const char* line :
         {"for photo in ju*/*.jpg; do mv \"$photo\" all; done", "mv *.jpg all",
          "mkdir new; for photo in ju*/*.jpg; do mv \"$photo\" new; done", "cd all && mv ../2.jpg ."})
        EXPECT_THAT(run_at_home(line).value("error", ""), HasSubstr("mv would overwrite")) << line;
    for (const char* line : {"mv june/*.jpg all", "mv -f 2.jpg all/",
                             "draft=$(mktemp -p .) && echo new > $draft && mv $draft all/1.jpg",
                             "find july -name '*.jpg' -exec mv --backup=numbered {} all/ \\;"})
        EXPECT_TRUE(run_at_home(line).at("ok")) << line;
    EXPECT_EQ(read_file(home / "all/1.jpg.~1~").value_or(""), "new\n");
    run_at_home("for 'f; do touch " + (home / "ran").string() +
                "; done; for f' in *; do mv a.txt b.txt; done");
    EXPECT_FALSE(is_there(home / "ran")) << "the names were worked out by running it";
}

TEST_F(Commands, GiveManyPhotosManyNames) {
    const auto photos = [&] {
        std::size_t count = 0;
        for (const auto& entry : fs::directory_iterator(home.path()))
            count += entry.path().extension() == ".jpg";
        return count;
    };
    for (const char* name : {"a.jpg", "b.jpg", "c.jpg"})
        ASSERT_TRUE(create_file(home / name, name));
    const auto fails = [&](const std::string& line) {
        return !error_of({{"command", line}, {"cwd", home.path()}}).empty();
    };
    for (const char* line :
         {"i=1; for f in *.jpg; do mv \"$f\" summer-$i.jpg; i=$((i+1)); done",
          "i=1\nfor f in *.jpg; do\n  mv \"$f\" \"summer-$i.jpg\"\n  ((i++))\ndone",
          "n=1; for f in *.jpg; do mv \"$f\" \"summer-${n}.jpg\"; let n++; done",
          "n=1; for f in *.jpg; do new=summer-$n.jpg; mv \"$f\" \"$new\"; n=$((n + 1)); done",
          "i=0; ls *.jpg | while read -r f; do mv \"$f\" summer-$i.jpg; let \"i += 1\"; done",
          "for f in *.jpg; do tac \"$f\" > \"$f.new\" && mv \"$f.new\" \"$f\"; done"})
        EXPECT_FALSE(fails(line)) << line;
    EXPECT_TRUE(fails("for f in *.jpg; do mv \"$f\" summer.jpg; done"));
    EXPECT_FALSE(fails("i=1; for f in *.jpg; do mv -n \"$f\" summer-$i.jpg; i=$((i+1)); done"));
    EXPECT_EQ(error_of({{"command", "for f in *.jpg; do mv \"$f\" \"old $f\"; done"}, {"cwd", home.path()}}),
              "")
        << "each keeps its name";
    EXPECT_FALSE(fails("mv 'old summer-1.jpg' \"summer $(date +%F).jpg\"")) << "it is one";
    EXPECT_EQ(photos(), 3u);
}

TEST_F(Commands, EmptyNoFileThatTheyRead) {
    const auto run_on = [&](const std::string& line) {
        (void)replace_file(home / "f", "b\na\n");
        (void)replace_file(home / "g", "c\n");
        const std::string error = error_of({{"command", line}, {"cwd", home.path()}});
        EXPECT_TRUE(error.empty() || read_file(home / "f") == "b\na\n") << line;
        return error;
    };
    for (const char* line :
         {"sort f > f", "cat f | sort > f", "grep a < f > f", "jq . ./f > f", "{ echo first; cat f; } > f",
          "(head -1 f; date) >f", "true && sed s/a/b/ f > f"})
        EXPECT_THAT(run_on(line), HasSubstr("Not run: the shell empties")) << line;
    for (const char* line : {"sort f > g", "sort f >> g", "echo f > f", "sort -o f f", "cat f; date > f"})
        EXPECT_EQ(run_on(line), "") << line;
    (void)replace_file(home / "f", "b\na\n");
    run({{"command", "sort -o f f"}, {"cwd", home.path()}});
    EXPECT_EQ(read_file(home / "f").value_or(""), "a\nb\n");
}

TEST_F(Commands, RunWhereTheyAreTold) {
    EXPECT_THAT(run("pwd").text, HasSubstr("vedid-av-agent-scratch"));
    EXPECT_EQ(run({{"command", "pwd"}, {"cwd", "~"}}).text, home.path().string());
    ASSERT_TRUE(create_file(home / "file"));
    EXPECT_EQ(error_of({{"command", "pwd"}, {"cwd", (home / "file").string()}}),
              "cwd \"" + (home / "file").string() + "\" doesn't exist or isn't a folder.");
}

TEST_F(Commands, ThatWouldDestroyTheSystemAreRefusedUnlessTheUserLiftsIt) {
    // It is judged from where it runs, and would do nothing here if it ran.
    const Json destructive = {{"command", "env echo mkfs /dev/null"}};
    EXPECT_THAT(error_of(destructive), HasSubstr("I won't run destructive commands automatically."));
    ASSERT_TRUE(settings.guard_set({.unrestricted = true}));
    EXPECT_EQ(run(destructive).text, "mkfs /dev/null");
    EXPECT_EQ(error_of({{"command", "  "}}), "no command provided");
}

TEST_F(Commands, EndAfterTheirTimeWithEverythingTheyStarted) {
    const ToolOutcome outcome = run({{"command", "echo begun; sleep 1000 & echo $! > ~+/child; wait"},
                                     {"timeout_seconds", 0},
                                     {"cwd", "~"}});
    EXPECT_EQ(outcome.text, "begun [timed out]");
    EXPECT_EQ(outcome.data["exit_code"], nullptr);
    EXPECT_THAT(outcome.data["note"].get<std::string>(), HasSubstr("ended after 1s with its process tree"));
    const pid_t child = std::stoi(read_file(home / "child").value_or("0"));
    EXPECT_TRUE(child > 0 && !is_running(child));
}

TEST_F(Commands, LiveOnWhereTheyShowAWindow) {
    const ToolOutcome outcome =
        run({{"command", "echo $$ > editor; exec sleep 1000"}, {"timeout_seconds", 2}, {"cwd", "~"}});
    EXPECT_EQ(outcome.data["ok"], true);
    EXPECT_TRUE(is_running(editor())) << "the user may be at work there";
    ::kill(editor(), SIGKILL);
}

TEST_F(Commands, AreWaitedForNoLongerThanAnApplicationNeedsToOpen) {
    shown_program = "mousepad";
    for (const char* line : {"echo begun; echo $$ > editor; exec sleep 1000",
                             "echo begun; sh -c 'echo $$ > editor; exec sleep 1000'; echo closed"}) {
        const ToolOutcome outcome = run({{"command", line}, {"timeout_seconds", 60}, {"cwd", "~"}});
        EXPECT_EQ(outcome.data["ok"], true) << line;
        EXPECT_EQ(outcome.data["stdout"], "begun\n") << line;
        EXPECT_LT(outcome.data["duration_ms"], 30'000) << line;
        EXPECT_TRUE(is_running(editor())) << line;
        ::kill(editor(), SIGKILL);
    }
    EXPECT_EQ(
        run({{"command", "sh -c 'echo $$ > editor; exec sleep 1000' & sleep 3; echo looked"}, {"cwd", "~"}})
            .data["stdout"],
        "looked\n");
    ::kill(editor(), SIGKILL);
    const char* const test = "import subprocess\n"
                             "subprocess.run(['sh', '-c', 'echo $$ > editor; exec sleep 2'])\n"
                             "print('2 tests passed')";
    EXPECT_EQ(
        run({{"command", fmt::format("python3 -c \"{}\"", replace_all(test, "$", "\\$"))}, {"cwd", "~"}})
            .data["stdout"],
        "2 tests passed\n")
        << "it works with the application";
}

// Whoever types the line in a terminal doesn't end that by it.
TEST_F(Commands, AreNotFoundByWhatTheyLookFor) {
    EXPECT_EQ(run("pkill -f no-such-server-8791; echo no-such-server-8791").text, "no-such-server-8791");
}

TEST_F(Commands, EndWhenTheUserStopsTheRun) {
    const std::jthread user([&] {
        EXPECT_TRUE(eventually([&] { return is_there(home / "begun"); }));
        agent.stop.request_stop();
    });
    EXPECT_EQ(error_of({{"command", "touch begun; sleep 1000"}, {"cwd", "~"}}),
              "Stopped at your request (the command and its child processes were ended).");
}

TEST_F(Commands, KeepHeadAndTailOfALongOutputAndSpillItToAFile) {
    const ToolOutcome outcome = run("echo first; head -c 300000 /dev/zero | tr '\\0' x; echo last");
    const std::string output = outcome.data["stdout"];
    EXPECT_TRUE(output.starts_with("first\n"));
    EXPECT_EQ(outcome.data["truncated"], true);
    EXPECT_THAT(outcome.data["truncation_note"].get<std::string>(), HasSubstr("(head, tail, a filter"));
    const auto begin = output.find("saved to ") + 9;
    const std::string whole =
        read_file(output.substr(begin, output.find(" - read_file it") - begin)).value_or("");
    EXPECT_THAT(whole, HasSubstr("x\n…[37867 bytes omitted - output capped at 256 KiB per stream]…\nx"));
    EXPECT_TRUE(whole.ends_with("last\n"));
}

TEST_F(Commands, LeaveTheirServersRunning) {
    const ToolOutcome outcome = run({{"command", "sleep 1000 & echo $! > server; exit 4"}, {"cwd", "~"}});
    EXPECT_EQ(outcome.data["stdout"], "(output stream still held open by a background child process)");
    EXPECT_EQ(outcome.data["exit_code"], 4);
    const pid_t server = std::stoi(read_file(home / "server").value_or("0"));
    ASSERT_TRUE(server > 0 && is_running(server));
    ::kill(server, SIGKILL);
    const Json said = run("sleep 1000 & echo $! > server; echo answer; echo why >&2; exit 4").data;
    EXPECT_EQ(said["stdout"], "answer\n");
    EXPECT_EQ(said["stderr"], "why\n");
    ::kill(std::stoi(read_file(home / "server").value()), SIGKILL);
}

TEST_F(Commands, InTheBackgroundWriteALogAndLiveOn) {
    const ToolOutcome outcome =
        run({{"command", "echo out; echo err >&2; sleep 1000"}, {"background", true}});
    const fs::path log = outcome.data["log_path"].get<std::string>();
    const pid_t id = outcome.data["pid"];
    EXPECT_EQ(outcome.data["stop_hint"], "kill " + std::to_string(id) + " (or kill -- -" +
                                             std::to_string(id) + " for its whole process group)");
    EXPECT_TRUE(eventually([&] { return read_file(log) == "out\nerr\n"; }));
    EXPECT_EQ(::kill(-id, SIGKILL), 0);
    EXPECT_TRUE(eventually([&] { return ::kill(id, 0) != 0; })); // and somebody reaps it
}

TEST_F(Commands, FailWithWhatFailedBeforeAPipe) {
    const std::pair<const char*, int> cases[] = {
        {"sh -c 'echo no rule; exit 2' 2>&1 | tail -3", 2},
        {"cd / && (true && sh -c 'exit 3') | cat", 3},
        {"sh -c 'exit 4' | grep -c x", 4},
        {"sh -c 'exit 2' | cat; echo ${PIPESTATUS[0]} $?", 2},
        {"for i in 1 2; do sh -c 'exit 2' | cat; done && ls / | cat | head -1", 2},
        {"IFS=,; (cd /; sh -c 'exit 5') | cat", 5},
        {"(sh -c 'exit 6') 2> /dev/null | cat", 6},
        {"{ [ -d / ] || mkdir x; sh -c 'exit 7'; } | cat", 7},
        {"mkdir -p x; for f in *; do [ -d $f/x ] && echo $f; done | sort", 0},
        {"ls / | while read -r f; do [ -d /$f ] || continue; [ -f /$f ] && echo $f; done | cat", 0},
        {"for f in a b; do [ $f = a ] && mkdir $f; done | cat", 0}, // of its last round alone
        {"(for f in a b; do [ $f = a ] && touch $f; done; sh -c 'exit 8') | cat", 8},
        {"(grep x /dev/null) 2> /dev/null | cat", 0},
        {"sh -c 'exit 2' | cat; sh -c 'exit 0'", 0},      // later work counts
        {"sh -c 'exit 0' | tail -3; ls /gone | head", 0}, // bash can't tell the two pipes apart
        {"sh -c 'exit 0' | cat; echo done", 0},
        {"yes | head -1", 0},
        {"grep -E 'gone|lost' /dev/null | wc -l", 0},
        {"ls /gone 2>/dev/null | wc -l", 0},
        {"diff /dev/null /etc/passwd | head -1", 0},
        {"trap 'echo bye' EXIT; echo | cat", 0},
        {"a=1 | cat", 0},
    };
    for (const auto& [line, exit_code] : cases) {
        const Json result = run(line).data;
        EXPECT_EQ(result["exit_code"], exit_code) << line;
        EXPECT_EQ(result["stderr"].get<std::string>().contains("before the pipe"), exit_code != 0) << result;
    }
    EXPECT_EQ(run("sh -c 'exit 2' | cat; echo ${PIPESTATUS[0]} $?").data["stdout"], "2 0\n");
    const Json after_a_loop =
        run("for i in {1..10000}; do :; done; trap -p DEBUG; sh -c 'exit 2' | cat").data;
    EXPECT_EQ(after_a_loop["exit_code"], 2);
    EXPECT_EQ(after_a_loop["stdout"], "") << "it would take many times as long";
}

TEST_F(Commands, FailWithWhatFailedBeforeTheLastLook) {
    const std::pair<const char*, int> cases[] = {
        {"sh -c 'exit 2'; ls / && pwd", 2},      {"cp /gone . 2>/dev/null\nls /; pwd", 1},
        {"echo $?; sh -c 'exit 3'; echo $?", 3}, {"sh -c 'exit 2'; sh -c 'exit 0'; ls /", 0},
        {"sh -c 'exit 2' || true; ls /", 0}, // which was foreseen
        {"grep x /dev/null; ls /", 0},           {"mkdir -p x; cd x; pwd", 0},
    };
    for (const auto& [line, exit_code] : cases)
        EXPECT_EQ(run(line).data["exit_code"], exit_code) << line;
    EXPECT_EQ(run("echo $?; sh -c 'exit 3'; echo $?").data["stdout"], "0\n3\n");
    for (const char* line :
         {"mkdir -p deep; cd $_; basename $PWD", "mkdir -p deep | cat; touch deep; cd $_; basename $PWD"})
        EXPECT_EQ(run(line).data["stdout"], "deep\n") << line;
}

// Nobody takes a no for a failure, wherever it is said.
TEST_F(Commands, TellANoFromAFailure) {
    const std::pair<const char*, bool> cases[] = {
        {"grep -q milk list", true},
        {"grep -q milk list && echo yes", true},
        {"[ -d old ] && mv old new", true},
        {"[ -f list ] && mv list /gone/list", false},
        {"for f in *; do [ -d $f ] && rm -r $f; done", true},
        {"ls | while read f; do grep -q milk $f && echo $f; done", true},
        {"while read l; do sh -c 'exit 1'; done < list", false},
        {"i=1; while [ $i -lt 2 ]; do i=2; sh -c 'exit 1'; done", false},
        {"(cd . && grep milk list)", true},
        {"n=$(grep -c milk list)", true},
        {"grep milk list || exit 1", false},
        {"grep -q tea list && sh -c 'echo 2 tests failed; exit 1'", false},
        {"cat gone", false},
        {"touch a.jpg; mkdir -p Images; mv *.jpg *.png Images/ 2>/dev/null", true},
        {"touch a.jpg; for f in *.jpg *.png; do mv -n $f Images 2>/dev/null; done", true},
        {"touch a.jpg; mv *.jpg *.png Gone/ 2>/dev/null", false},
        {"touch a.jpg; mv -f *.jpg *.png Images/", true},
        {"touch a.jpg; mv -f *.jpg gone.png Images/", false},
        {"touch a.jpg; mv -f *.jpg *.png Images/; sh -c 'echo 2 tests failed; exit 1'", false},
        {"mv * Images/", true},
        {"for f in *; do mv $f ${f// /_}; done", true},
        // The disk tells what was left out.
        {"touch 'a [1].jpg' b.jpg; mkdir -p Backup '[2] old'; cp *.jpg '[2] old' Backup", false},
        {"touch b.jpg; cp b.jpg *.gif Backup", true},
        {"touch b.jpg; cp b.jpg *.gif *old Backup 2>/dev/null", false},
        {"touch b.jpg; cp -r b.jpg *.gif *old Backup 2>/dev/null", true},
        {"touch b.tmp; rm b.tmp *.bak", true},
        {"mkdir -p Backup; cp Pictures/* Backup/", false},
        {"mv *.gif Backup/ 2>/dev/null", false},
        {"rm *.gif 2>/dev/null", false},
        // `tar` says it of files that change meanwhile, and has packed them.
        {"n=a; tar cf $n.tar list; echo milk > list; tar df $n.tar 2>/dev/null && ls", true},
        {"tar cf a.tar list; echo milk > list; tar df a.tar && mv a.tar b.tar", false},
        {"tar cf a.tar list; echo milk > list; tar df a.tar && tar cf b.tar list", false},
    };
    for (const auto& [line, is_a_no] : cases) {
        run("echo tea > list");
        const ToolOutcome outcome = run(line);
        EXPECT_EQ(outcome.data.value("exit_code", 0), 1) << line << outcome.data;
        EXPECT_EQ(outcome.found_nothing, is_a_no) << line;
    }
}

TEST_F(Commands, WaitForNoEditorAndColourNothing) {
    const Json committed =
        run("git init -q . && git -c user.name=a -c user.email=a commit --allow-empty").data;
    EXPECT_EQ(committed["timed_out"], false);
    EXPECT_THAT(committed["stderr"], HasSubstr("empty commit message"));
    EXPECT_EQ(run("EDITOR=ed; echo $EDITOR $PAGER").data["stdout"], "ed cat\n");
    EXPECT_EQ(
        run(R"(printf '\033(B\033[1;31ma\033[0m\033]0;title\007b\033P1$r\033\\c\007\033[3')").data["stdout"],
        "abc");
}

} // namespace
} // namespace zizo
