/*
 * Runs real programs, mostly short shell lines, to pin how a child is started, fed, read, limited
 * and ended. run_process covers a whole run in one call, while ChildProcess leaves reading,
 * writing and waiting to the test and ends the child together with its owner. The last tests cover
 * the environment read from a login shell and the process trees that are ended by their notes on
 * disk. Limits of 1h are not meant to be reached; the short ones are there to run out.
 */
#include "base/descriptor.h"
#include "base/files.h"
#include "base/login_environment.h"
#include "base/process.h"
#include "base/process_tree.h"
#include "support/eventually.h"
#include "support/processes.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <fcntl.h>
#include <signal.h>
#include <thread>
#include <unistd.h>

namespace zizo {
namespace {

ProcessSpec shell(std::string line) { return {.arguments = {"sh", "-c", std::move(line)}}; }

// The listing holds a descriptor of its own while it counts, and the result includes it. That
// cancels out when two counts are compared.
std::size_t open_descriptors() {
    return std::distance(fs::directory_iterator("/proc/self/fd"), fs::directory_iterator());
}

// A server of sorts, as a daemon starts one: in a session of its own, its parent gone. It prints its number.
const std::string leave_a_daemon_behind = "(setsid sh -c 'echo $$; exec sleep 1000' &)";

TEST(RunningAProgram, TellsItsOutputAndItsEnd) {
    // A death by signal is told as 128 plus its number, so SIGKILL gives 137. The fourth line
    // closes both streams before it exits: their end must not be taken for the end of the process,
    // or the 4 would be lost.
    struct {
        const char* line;
        int exit_code;
        const char *output, *error;
    } const cases[] = {
        {"echo out; echo err >&2", 0, "out\n", "err\n"},
        {"exit 3", 3, "", ""},
        {"kill -9 $$", 128 + SIGKILL, "", ""},
        {"exec >&- 2>&-; exit 4", 4, "", ""},
        {"yes | head -n 1", 0, "y\n", ""}, // "yes" must die of its closed pipe without a word
    };
    for (const auto& expected : cases) {
        const auto finished = run_process(shell(expected.line));
        ASSERT_TRUE(finished) << expected.line;
        EXPECT_EQ(finished->end, FinishedProcess::End::exited) << expected.line;
        EXPECT_EQ(finished->exit_code, expected.exit_code) << expected.line;
        EXPECT_EQ(finished->output.text(), expected.output) << expected.line;
        EXPECT_EQ(finished->error.text(), expected.error) << expected.line;
    }
}

TEST(RunningAProgram, FailsWithTheReasonWhenItCannotStart) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "text"));
    // A start that fails has to come back as an error with the system's reason, not as a run with
    // some exit code. The second file exists but may not be executed.
    EXPECT_EQ(run_process({.arguments = {"no-such-program"}}).error().sentence, "No such file or directory");
    EXPECT_EQ(run_process({.arguments = {folder / "text"}}).error().sentence, "Permission denied");
    EXPECT_EQ(run_process({.arguments = {"true"}, .folder = folder / "missing"}).error().sentence,
              "No such file or directory");
}

TEST(RunningAProgram, GivesItFolderAndEnvironment) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "own-program", "#!/bin/sh\necho \"$PWD $ADDED ${HOME-no home}\"\n"));
    ::chmod((folder / "own-program").c_str(), 0700);
    // The name has no slash, so it is looked up in the PATH given here. The missing HOME shows
    // that whole_environment replaces ours, and ADDED shows that environment is laid on top of it.
    // A value may contain an equals sign itself.
    const auto finished =
        run_process({.arguments = {"own-program"},
                     .folder = folder.path(),
                     .environment = {{"ADDED", "x=y"}},
                     .whole_environment = Environment{{"PATH", "/nowhere:" + folder.path().string()}}});
    ASSERT_TRUE(finished);
    EXPECT_EQ(finished->output.text(), folder.path().string() + " x=y no home\n");
}

TEST(RunningAProgram, KeepsHeadAndTailOfALongOutput) {
    // Up to 262'144 bytes fit exactly, as 16'384 of head plus 245'760 of tail. Of 300'000 the
    // 37'856 in the middle are dropped, yet total_bytes still counts them.
    struct {
        std::size_t said, head, tail;
        bool truncated;
    } const cases[] = {{262'144, 16'384, 245'760, false},
                       {300'000, 16'384, 245'760, true},
                       {5'000'000, 16'384, 245'760, true}};
    for (const auto& expected : cases) {
        // The marks "ab" and "yz" make up the other four bytes.
        const std::string count = std::to_string(expected.said - 4);
        const auto finished = run_process(shell("printf ab; head -c " + count + " /dev/zero; printf yz"));
        ASSERT_TRUE(finished);
        const BoundedOutput& output = finished->output;
        EXPECT_EQ(output.total_bytes, expected.said);
        EXPECT_EQ(output.head.size(), expected.head);
        EXPECT_EQ(output.tail.size(), expected.tail);
        EXPECT_EQ(output.truncated(), expected.truncated);
        EXPECT_TRUE(output.head.starts_with("ab") && output.tail.ends_with("yz"));
    }
}

TEST(RunningAProgram, WritesInputWhileItReadsOutput) {
    // This is far more than a pipe holds. Writing it all before the first read would hang, because
    // cat stops reading once its own output pipe is full. keep_tail is raised above this size so
    // that nothing is cut from the middle.
    const std::string input(3'000'000, 'x');
    const auto echoed =
        run_process({.arguments = {"cat"}}, {.limit = 1h, .input = input, .keep_tail = 4'000'000});
    ASSERT_TRUE(echoed);
    // EXPECT_EQ would print both texts of three million bytes on a failure.
    EXPECT_TRUE(echoed->output.text() == input);

    // A program that ends without reading breaks the pipe under the writer, which must not turn
    // its success into a failure.
    const auto not_interested = run_process({.arguments = {"true"}}, {.limit = 1h, .input = input});
    EXPECT_TRUE(not_interested && not_interested->succeeded());
    // The limit has to hold while the write is blocked, too.
    const auto never_reads = run_process({.arguments = {"sleep", "1000"}}, {.limit = 50ms, .input = input});
    EXPECT_EQ(never_reads->end, FinishedProcess::End::timed_out);
}

TEST(RunningAProgram, DoesNotWaitForWhatItLeftBehind) {
    // The background sleep inherits the output pipe, so the output does not end when the shell
    // exits. The run returns after its grace with what it has, and output_held_open tells that
    // more could have come.
    const auto finished = run_process(shell("sleep 1000 & echo $!; exit 5"),
                                      {.limit = 1h, .output_grace = 50ms, .error_grace = 1ms});
    ASSERT_TRUE(finished);
    EXPECT_EQ(finished->exit_code, 5);
    EXPECT_TRUE(finished->output_held_open);
    const pid_t left_behind = std::atoi(finished->output.text().c_str());
    EXPECT_TRUE(is_running(left_behind));
    ::kill(left_behind, SIGKILL);
}

TEST(RunningAProgram, LetsWhatItLeftBehindGoOnWriting) {
    const TestFolder folder;
    // The writer begins only after the run has returned. Were the reading ends of the pipes closed
    // by then, the first echo would meet SIGPIPE and the file "wrote" would not appear.
    const auto finished = run_process(
        {.arguments =
             {"sh", "-c",
              "{ while [ ! -e go ]; do sleep 0.01; done; echo a; echo b >&2; echo c; : > wrote; } &"},
         .folder = folder.path()},
        {.limit = 1h, .output_grace = 1ms, .error_grace = 1ms});
    ASSERT_TRUE(finished);
    EXPECT_TRUE(finished->output_held_open);
    ASSERT_TRUE(create_file(folder / "go"));
    EXPECT_TRUE(eventually([&] { return is_there(folder / "wrote"); }));
}

TEST(RunningAProgram, EndsWithEverythingItStartedWhenStopped) {
    const TestFolder folder;
    const fs::path number = folder / "number";
    // Gives 0 while the file is missing or still empty, because the shell creates it before the
    // daemon has printed anything.
    const auto daemon = [&] { return std::atoi(read_file(number).value_or("").c_str()); };
    std::stop_source stop;
    // Stopping has to wait for the number, or the run could end before there is a daemon to look
    // for.
    const std::jthread stopper([&] {
        EXPECT_TRUE(eventually([&] { return daemon() > 0; }));
        stop.request_stop();
    });
    const auto finished =
        run_process(shell(leave_a_daemon_behind + " > '" + number.string() + "'; sleep 1000"), {.limit = 1h},
                    stop.get_token());
    EXPECT_EQ(finished->end, FinishedProcess::End::stopped);
    // Ending just the shell's process group would miss the daemon, which setsid took out of it.
    EXPECT_FALSE(is_running(daemon()));
}

TEST(AChildProcess, InheritsNoDescriptorAndLeavesNone) {
    const std::size_t before = open_descriptors();
    {
        // Opened without O_CLOEXEC, so an exec by itself would pass it on to the child.
        const int careless = ::open("/dev/null", O_RDONLY);
        const auto finished = run_process(shell("ls /proc/$$/fd"));
        EXPECT_EQ(finished->output.text(), "0\n1\n2\n");
        ::close(careless);
    }
    EXPECT_EQ(open_descriptors(), before);
}

TEST(AChildProcess, CanBeTalkedTo) {
    auto child = ChildProcess::start({.arguments = {"cat"}});
    ASSERT_TRUE(child);
    EXPECT_EQ(child->read(1ms).error().kind, FailureKind::timed_out);
    std::stop_source stop;
    // A stop requested before the call counts as well, and the read must not sit out its hour.
    stop.request_stop();
    EXPECT_EQ(child->read(1h, stop.get_token()).error().kind, FailureKind::stopped);

    ASSERT_TRUE(child->write("hello", 1h));
    EXPECT_EQ(child->read(1h), "hello");
    // Nobody reads what cat echoes, so its output pipe fills, cat stops reading, the pipe to it
    // fills as well and the write runs into its limit.
    EXPECT_EQ(child->write(std::string(1'000'000, 'x'), 50ms).error().kind, FailureKind::timed_out);
    EXPECT_EQ(child->exit_code(), std::nullopt);

    child->close_input();
    EXPECT_FALSE(child->write("more", 1h));
    // An empty read marks the end of the output. Without this draining, cat would stay blocked on
    // its full pipe and could not exit.
    while (!child->read(1h)->empty()) {
    }
    EXPECT_EQ(child->wait(1h), 0);
    EXPECT_EQ(child->exit_code(), 0);
}

TEST(AChildProcess, TakesWhatItLeftBehindWithIt) {
    auto child = ChildProcess::start(shell(leave_a_daemon_behind));
    ASSERT_TRUE(child);
    const pid_t daemon = std::atoi(child->read(1h)->c_str());
    EXPECT_EQ(child->wait(1h), 0);
    EXPECT_TRUE(is_running(daemon));
    // The shell's normal exit left the daemon alone. Its tree can still be ended after the shell
    // itself is gone and has been waited for.
    child->end_tree();
    EXPECT_FALSE(is_running(daemon));
}

TEST(AChildProcess, EndsWithItsOwnerUnlessItIsLetGo) {
    std::optional<ChildProcess> ended, let_go;
    ended = std::move(*ChildProcess::start({.arguments = {"sleep", "1000"}}));
    let_go = std::move(*ChildProcess::start({.arguments = {"sleep", "1000"}}));
    const pid_t ended_id = ended->id(), let_go_id = let_go->id();
    let_go->let_go();
    ended.reset();
    let_go.reset();
    // Signal 0 just asks whether the number is in use. A child that was killed but not yet waited
    // for would still answer, so this shows that it was reaped.
    EXPECT_NE(::kill(ended_id, 0), 0);
    EXPECT_TRUE(is_running(let_go_id));

    ::kill(let_go_id, SIGKILL);
    EXPECT_TRUE(eventually([&] { return ::kill(let_go_id, 0) != 0; })); // reaped as well
}

TEST(AChildProcess, WritesBothStreamsToOneFile) {
    using enum ChildProcess::Stream;
    const TestFolder folder;
    // Two separate opens without append would each begin at offset 0 and overwrite one another, so
    // both streams have to share one position in the file.
    auto child = ChildProcess::start(shell("echo one; echo two >&2; echo three"),
                                     {nothing, file, same_as_output, folder / "log"});
    ASSERT_TRUE(child);
    EXPECT_EQ(child->wait(1h), 0);
    EXPECT_EQ(read_file(folder / "log"), "one\ntwo\nthree\n");
}

TEST(AChildProcess, GetsATerminalOfItsOwn) {
    using enum ChildProcess::Stream;
    // O_NOCTTY keeps the new terminal from becoming the controlling one of the test program.
    // grantpt and unlockpt have to come before the other side is opened by its ptsname.
    const Descriptor ours(::posix_openpt(O_RDWR | O_NOCTTY | O_CLOEXEC));
    ASSERT_TRUE(ours && ::grantpt(ours.get()) == 0 && ::unlockpt(ours.get()) == 0);
    // Opening /dev/tty needs a controlling terminal, so it is not enough to connect the streams to
    // one.
    auto child = ChildProcess::start(shell("test -t 0 && test -t 2 && : > /dev/tty"),
                                     {terminal, terminal, same_as_output, ::ptsname(ours.get())});
    ASSERT_TRUE(child);
    EXPECT_EQ(child->wait(1h), 0);
}

TEST(TheLoginShell, TellsItsEnvironmentWhateverElseItPrints) {
    const TestFolder folder;
    const auto write_shell = [&](const char* name, const char* text) {
        EXPECT_TRUE(create_file(folder / name, text));
        ::chmod((folder / name).c_str(), 0700);
        return folder / name;
    };
    // Prints a line that looks like a variable, then drops its first two arguments and runs the
    // rest with sh. The line break inside TOOLS would be misread if the environment were split at
    // line ends.
    const auto talkative =
        write_shell("talkative", "#!/bin/sh\necho WELCOME=x\nexport TOOLS='a\nb'\nshift 2\nexec sh \"$@\"\n");
    const auto environment = read_shell_environment(talkative, our_environment(), 1h);
    ASSERT_TRUE(environment);
    EXPECT_EQ(environment->at("TOOLS"), "a\nb");
    EXPECT_FALSE(environment->contains("WELCOME"));
    EXPECT_FALSE(environment->contains("PWD"));

    EXPECT_FALSE(
        read_shell_environment(write_shell("hanging", "#!/bin/sh\nsleep 1000\n"), our_environment(), 50ms));
    EXPECT_FALSE(read_shell_environment("/bin/false", our_environment(), 1h));

    // Holds its answer back until a file with the script's name plus ".go" exists, so that the
    // test can look before and after.
    const auto slow = write_shell(
        "slow",
        "#!/bin/sh\nuntil [ -e \"$0.go\" ]; do sleep 0.01; done\nexport TOOLS=x\nshift 2\nexec sh \"$@\"\n");
    LoginEnvironment ours_until_then(slow, 50ms);
    // There has to be a usable environment even while the shell has not answered. The check relies
    // on TOOLS not being set for the test program itself.
    EXPECT_FALSE(ours_until_then.get().contains("TOOLS"));
    EXPECT_FALSE(ours_until_then.is_known());
    ASSERT_TRUE(create_file(slow.string() + ".go"));
    EXPECT_TRUE(eventually([&] { return ours_until_then.is_known(); }));
    EXPECT_EQ(ours_until_then.get().at("TOOLS"), "x");
}

TEST(AbandonedTrees, AreOnlyThoseOfANoteThatNobodyHolds) {
    const TestFolder folder;
    const auto start = [&](const char* notes, std::vector<std::string> arguments = {"sleep", "600"}) {
        return ChildProcess::start({.arguments = std::move(arguments), .noted_in = folder / notes}).value();
    };
    // A copy is a note without its lock, as a kill leaves it.
    const auto abandon = [&] { fs::copy(folder / "others", folder / "notes"); };
    // "env -i" empties the environment of the third process, so it cannot be found by a variable
    // handed down to it.
    ChildProcess held = start("notes"), left = start("others"),
                 bare = start("others", {"env", "-i", "sleep", "600"}), free = start("others");
    // Has to come before the copy, which would otherwise hold the note of a tree that is not yet
    // let go.
    free.let_go();
    abandon();
    // Its number has gone to another process meanwhile.
    ASSERT_TRUE(create_file(folder / "notes" / new_tree_mark(), std::to_string(held.id()) + " 1"));

    // The false note names a living process by its number, which alone must not be enough to end
    // it.
    end_abandoned_trees(folder / "notes");
    EXPECT_TRUE(left.wait(30s));
    EXPECT_TRUE(bare.wait(30s));
    EXPECT_FALSE(held.exit_code());
    EXPECT_TRUE(is_running(free.id()));
    // The copies and the false note are gone, and the note of the living owner stays.
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(folder / "notes")), 1);
    ::kill(free.id(), SIGKILL);
}

} // namespace
} // namespace zizo
