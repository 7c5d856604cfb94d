/*
 * Runs real shells in pseudo terminals and checks what they tell the page through recorded events.
 * Tests type commands, wait until an expected sign appears in the output or on disk, and only then
 * go on, since output and exit arrive from other threads. They cover starting and replacing a
 * shell, characters split between reads, how a terminal ends, large input, and holding output
 * back. Commands print computed text such as 42, because the terminal also echoes what is typed
 * and the wait would otherwise end too early.
 */
#include "base/files.h"
#include "support/eventually.h"
#include "support/recorded_shell.h"
#include "support/test_home.h"
#include "workspace/terminals/terminals.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

struct ATerminal : testing::Test {
    TestHome home;
    RecordedEvents events;
    Workers workers;
    // Declared last because it refers to the two members above, which must outlive it.
    PtyState terminals{events, workers};

    ATerminal() { home.set("SHELL", "/bin/sh"); }
    // Waits for the workers while the terminals still exist, as members are destroyed after this
    // body.
    ~ATerminal() { workers.finish(30s); }

    void start() { ASSERT_TRUE(terminals.pty_spawn("t", {}, 80, 24, {})); }
    void type(const std::string& text) { ASSERT_TRUE(terminals.pty_write("t", text)); }
    // Takes one field out of the events with this name, in the order they came.
    std::vector<Json> told(std::string_view event, const char* key) {
        std::vector<Json> values;
        for (const auto& [name, payload] : events.told())
            if (name == event) values.push_back(parse_json(payload)->at(key));
        return values;
    }
    std::string output() {
        std::string text;
        for (const Json& piece : told("pty-output", "data"))
            text += piece.get<std::string>();
        return text;
    }
    bool shows(std::string_view text) {
        return eventually([&] { return output().contains(text); });
    }
    // Waits for the first exit, then returns the codes of all so far, so a second one that should
    // not be there shows up too.
    std::vector<Json> exit_codes() {
        eventually([&] { return !told("pty-exit", "code").empty(); });
        return told("pty-exit", "code");
    }
    bool becomes_busy(bool wanted) {
        return eventually([&] {
            // The unknown id must be left out of the answer, not reported as idle.
            return terminals.pty_busy({"t", "unknown"}) == std::map{std::pair{std::string("t"), wanted}};
        });
    }
};

TEST_F(ATerminal, StartsTheLoginShellInItsFolderAndSize) {
    home.set("TERM", "dumb");
    // Each bad argument has a substitute: the home folder for a missing one, /bin/sh for an
    // unknown shell, and for a size of 0 by 0 the least allowed, 2 rows and 10 columns as stty
    // prints them.
    EXPECT_EQ(terminals.pty_spawn("t", home / "missing", 0, 0, "no such shell")->program, "/bin/sh");
    type("echo \"$TERM $TERM_PROGRAM $(pwd) $(stty size)\"\n");
    EXPECT_TRUE(shows("xterm-256color Zizo " + home.path().string() + " 2 10")) << output();

    // Using the id t again replaces the shell that still runs under it.
    EXPECT_EQ(terminals.pty_spawn("t", home.temporary(), 80, 24, "bash")->id, "bash");
    EXPECT_TRUE(terminals.pty_resize("t", 132, 50));
    type("echo \"$(pwd) $(stty size)\"; exit 3\n");
    EXPECT_THAT(exit_codes(), ElementsAre(3)); // and none of the shell that it replaced
    EXPECT_THAT(output(), HasSubstr(home.temporary().string() + " 50 132"));
    // Input for a shell that has ended is dropped without complaint, while an id that was never
    // started is an error.
    EXPECT_TRUE(terminals.pty_write("t", "to nobody"));
    EXPECT_TRUE(terminals.pty_resize("unknown", 80, 24));
    EXPECT_EQ(terminals.pty_write("unknown", "").error().sentence, "That terminal isn't running.");
}

TEST_F(ATerminal, DeliversWholeCharactersAndAllOfThemBeforeItsEnd) {
    start();
    // € is the bytes 342 202 254 in octal. The first is sent alone and the others wait for the
    // newline typed below, so the character surely arrives in two parts. 377 is no UTF-8, and the
    // output ends in the middle of a character: each gives one U+FFFD.
    type("stty -echo; printf 'a%s\\342' b; read more; printf '\\202\\254 \\377 ';"
         "yes € | head -n 200000; printf 'end\\342\\202'; exit\n");
    ASSERT_TRUE(shows("ab"));
    type("\n");
    EXPECT_THAT(exit_codes(), ElementsAre(0));
    std::string expected = "ab€ \uFFFD ";
    // The terminal turns \n into \r\n. The lines come to 1,000,000 bytes, which must have been
    // delivered before the exit is reported.
    for (int line = 0; line < 200'000; ++line)
        expected += "€\r\n";
    EXPECT_TRUE(output().ends_with(expected + "end\uFFFD"));
    EXPECT_EQ(events.told().back().first, "pty-exit");
}

TEST_F(ATerminal, EndsWithItsShellThoughAProgramStaysBehind) {
    start();
    // The program left behind ignores the hangup and keeps the terminal open. The shell waits for
    // the file began, so it cannot exit before the trap is set.
    type("(trap '' HUP; touch began; while [ -e began ]; do sleep 0.1; done) & until [ -e began ]; do :; "
         "done; exit 4\n");
    EXPECT_THAT(exit_codes(), ElementsAre(4));
    // Lets the loop of that program end.
    fs::remove(home / "began");
}

TEST_F(ATerminal, ReportsOneWhenKilledHoweverTheShellTakesIt) {
    // The hangup is taken as usual, ignored, or answered with exit 0. The code reported is 1 in
    // each case.
    for (const std::string reaction : {"-", "''", "'exit 0'"}) {
        const auto ended_before = told("pty-exit", "code").size();
        start();
        // Writing under another name and moving it means that id is complete as soon as it can be
        // seen.
        type("trap " + reaction + " HUP; echo $$ > id.new; mv id.new id; while :; do sleep 0.1; done\n");
        ASSERT_TRUE(eventually([&] { return is_there(home / "id"); }));
        terminals.pty_kill("t");
        // A second kill while the first is under way must do no harm.
        terminals.pty_kill("t");
        ASSERT_TRUE(eventually([&] { return told("pty-exit", "code").size() > ended_before; }));
        EXPECT_EQ(exit_codes().back(), 1);
        EXPECT_FALSE(is_there("/proc/" + std::to_string(std::stoi(*read_file(home / "id")))));
        fs::remove(home / "id");
    }
    EXPECT_THAT(terminals.pty_busy({"t"}), IsEmpty());
}

TEST_F(ATerminal, TakesAPasteThatNobodyReadsAndCanStillBeInterrupted) {
    start();
    // The sleep does not read its input, so the paste has to wait in our own queue once the
    // terminal's is full.
    type("sh -c 'echo $((6 * 7)); exec sleep 1000'\n");
    ASSERT_TRUE(shows("42"));
    EXPECT_TRUE(becomes_busy(true));
    std::string paste;
    while (paste.size() < 1'000'000)
        paste += "# a line of the paste\n";
    type(paste);
    // The user is told once, however many writes it takes to hand the paste on.
    EXPECT_TRUE(eventually([&] {
        return std::ranges::count(events.told(), "notice", &std::pair<std::string, std::string>::first) == 1;
    }));
    // 16 MB more are too much. They are refused as a whole, as half a paste could run as a
    // different command.
    EXPECT_THAT(terminals.pty_write("t", std::string(16 << 20, 'x')).error().sentence,
                HasSubstr("Nothing of it"));
    // Ctrl+C must not wait behind the paste, or the program could not be stopped.
    type("\x03");
    EXPECT_TRUE(becomes_busy(false));
}

TEST_F(ATerminal, PassesALongInputOnInOrder) {
    start();
    type("stty -echo; echo $((6 * 7)); cat > got; exit\n");
    ASSERT_TRUE(shows("42"));
    std::string all;
    // A hundred writes of a thousand numbered lines, 588,890 bytes in all, so a lost or swapped
    // piece shows.
    for (int piece = 0; piece < 100; ++piece) {
        std::string lines;
        for (int line = 0; line < 1000; ++line)
            lines += std::to_string(piece * 1000 + line) + "\n";
        type(lines);
        all += lines;
    }
    // Ctrl+D at the start of a line ends the input of cat, after which the shell exits.
    type("\x04");
    EXPECT_THAT(exit_codes(), ElementsAre(0));
    EXPECT_TRUE(read_file(home / "got").value_or("") == all);
}

TEST_F(ATerminal, HoldsAProgramUpWhileThePageIsBehind) {
    start();
    terminals.pty_pause("t", true);
    // Three million bytes are more than the buffers on the way hold. The file done can therefore
    // appear only once somebody reads again.
    type("touch began; head -c 3000000 /dev/zero | tr '\\0' x; touch done\n");
    ASSERT_TRUE(eventually([&] { return is_there(home / "began"); }));
    // Waits the full second, since here the file must not appear.
    EXPECT_FALSE(eventually([&] { return is_there(home / "done"); }, 1s));
    terminals.pty_pause("t", false);
    EXPECT_TRUE(eventually([&] { return is_there(home / "done"); }));
}

} // namespace
} // namespace zizo
