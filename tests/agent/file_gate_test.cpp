/*
 * Tests from end to end that the agent's tools and command lines don't cost the user his files. A
 * test usually lays out files behind the agent's back with put(), lets a tool call or a shell line
 * work on them, reads the outcome's data fields, and compares the disk again after undo(). The
 * shared mandate stands for the current task: what has been seen, made, declined or can be undone
 * hangs on it, so a test installs a new one to begin without that past. Questions to the user are
 * counted, and user_agrees decides how they are answered. Many lines put file names together as
 * they run, so that nothing in their text tells which files they touch.
 */
#include "agent/state/paths.h"
#include "agent/tools/commands/command_request.h"
#include "agent/tools/commands/run_command.h"
#include "agent/tools/files/create_document.h"
#include "agent/tools/files/document_words.h"
#include "agent/tools/files/file_search.h"
#include "agent/tools/files/files.h"
#include "agent/tools/files/undo.h"
#include "base/file_names.h"
#include "base/folder_entries.h"
#include "base/process.h"
#include "base/text.h"
#include "base/zip_archive.h"
#include "support/calls_of_a_task.h"
#include "support/eventually.h"
#include "workspace/documents/documents.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <thread>

namespace zizo {
namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// Gives the tests the file, search, command, document and undo tools on one agent, so that a
// change made through one of them can be refused or taken back through another. The folder is
// "Documents" in the agent's home.
class FilesOfTheUser : public CallsOfATask {
protected:
    // The undo tool shares the agent's file history and guard settings with the rest, which is how
    // it can take back what a shell line has done. Job tools aren't among these; a test that needs
    // them adds them itself.
    FilesOfTheUser() : CallsOfATask("Documents") {
        add_file_tools(agent.tools);
        add_file_search_tools(agent.tools, agent.guard_settings);
        add_command_tool(agent.tools, agent.guard_settings);
        add_document_tool(agent.tools);
        add_undo_tool(agent.tools, agent.file_history, agent.past_tasks, agent.guard_settings);
    }

    // Goes through the tool and thus counts as the task's own doing: it can be refused, and it can
    // be undone. For a change by the user there is put().
    ToolOutcome write(const std::string& name, const std::string& text) {
        return call("write_file", {{"path", folder / name}, {"content", text}});
    }
    // Without a path the tool chooses by itself what to take back, as a rule everything that the
    // last changing call did. A test that wants one particular file passes its path to undo_edit
    // directly.
    ToolOutcome undo() { return call("undo_edit", Json::object()); }

    // Writes past all tools, so to the agent it is a change that the user has made. A failing
    // assertion leaves only this helper, not the test that called it.
    void put(const std::string& name, std::string_view text) {
        ASSERT_TRUE(replace_file(folder / name, text));
    }
    // A file that can't be read gives "(none)", which keeps it apart from an empty one. Tests join
    // several of these texts to check more files at once: "ab(none)" means that the first two are
    // there and the third isn't.
    std::string content(const std::string& name) { return read_file(folder / name).value_or("(none)"); }

    // Takes the command out of the advice that the agent gives for a document: what stands before
    // "python3" is cut off, then the two placeholders are filled in. If the advice held no such
    // command, find() would give npos and the erase would leave an empty line, which then fails in
    // the test.
    static std::string line_that_changes(const fs::path& document, const char* words, const char* new_words) {
        std::string line = how_to_change_words(document);
        line.erase(0, line.find("python3"));
        return replace_all(replace_all(line, "OLD WORDS", words), "NEW WORDS", new_words);
    }
};

TEST_F(FilesOfTheUser, AreWrittenAnewOnlyByWhoHasSeenThemAsTheyAre) {
    // The four ways all end with the same text, "ideas" and a line break, so one set of checks
    // fits the tool and the shell alike.
    const std::string write_document = "cat > TODO.md <<'E'\nideas\nE";
    const std::function<ToolOutcome()> ways[] = {
        [&] { return write("TODO.md", "ideas\n"); }, [&] { return run(write_document); },
        [&] { return run("printf 'ideas\\n' > TODO.md"); }, [&] { return run("tee TODO.md <<< ideas"); }};
    for (const auto& way : ways) {
        // What the way before has seen and written would count for this one too, and the first
        // call would not be refused.
        mandate = std::make_shared<Mandate>();
        put("TODO.md", "notes\n");
        const ToolOutcome refused = way();
        EXPECT_THAT(refused.data.value("error", ""), StartsWith("Not written: "));
        EXPECT_EQ(refused.data.value("content", ""), "notes\n") << "which saves a step";
        EXPECT_EQ(content("TODO.md"), "notes\n");
        // The refusal above has shown the file, but he changes it before the next try. That
        // knowledge is out of date now, so the second call is refused as well and brings the new
        // text; only the third goes through.
        put("TODO.md", "notes\nand a new one\n");
        EXPECT_THAT(way().data.value("content", ""), HasSubstr("a new one"));
        EXPECT_FALSE(way().failed()) << "it has seen all of it now";
        EXPECT_EQ(content("TODO.md"), "ideas\n");
        EXPECT_FALSE(way().failed()) << "that text is its own";
        // Two writes went through, so two steps are taken back. What must stand there then is his
        // latest text, not the one that the first refusal showed.
        undo();
        undo();
        EXPECT_EQ(content("TODO.md"), "notes\nand a new one\n");
    }
    EXPECT_EQ(questions().size(), 0u);
}

TEST_F(FilesOfTheUser, AreSeenInWhateverWayTheyAreShown) {
    put("README", "one\n");
    run("cat README");
    EXPECT_FALSE(write("README", "two\n").failed());
    put("number", "1\n");
    // The output holds a "1", as the file does, and the line names the file, but neither shows its
    // content. A check that merely looked for the file's text somewhere in the output would be
    // taken in by the 12.
    run("echo 12; cat none; ls number");
    EXPECT_TRUE(write("number", "2\n").failed()) << "that was another number";
    EXPECT_FALSE(
        call("edit_file", {{"path", folder / "README"}, {"old_text", "two"}, {"new_text", "2"}}).failed());
    EXPECT_FALSE(write("README", "three\n").failed()) << "what it changed by itself it knows";
    // The task's own last write is no longer what stands there, so its knowledge of the file ends
    // with this change.
    put("README", "three\nfrom the user\n");
    EXPECT_TRUE(write("README", "four\n").failed());

    // The flag says whether the output counts as having shown the file. Line numbers, a heading or
    // another layout of the JSON do no harm. One line of three is too little for head and grep,
    // and tac prints all of them but in reverse order, which doesn't count either.
    for (const auto& [line, shows_all] :
         {std::pair("cat -n list", true), std::pair("nl -ba list | sed -n '1,200p'", true),
          std::pair("for f in li*; do echo \"== $f\"; cat \"$f\"; done", true),
          std::pair("python3 -m json.tool list", true), std::pair("head -n 1 list", false),
          std::pair("grep -n 2 list", false), std::pair("tac list", false)}) {
        // Put anew for each line, also to end what the round before has learned: a refusal hands
        // over the content, and yet the next line has to show the file again by itself. The text
        // is valid JSON with an empty line in it, so that json.tool can read it and cat has a
        // blank line to number.
        put("list", "{\"first\": [1,\n\n2]}\n");
        run(line);
        EXPECT_EQ(!write("list", "{}").failed(), shows_all) << line;
    }

    std::string lines;
    // 6,000 lines come to 58,890 bytes, too much for a refusal to carry whole. It brings the
    // beginning only, so trying again straight away must fail once more.
    for (int line = 0; line < 6'000; ++line)
        lines += "line " + std::to_string(line) + "\n";
    put("long", lines);
    const ToolOutcome refused = write("long", "short");
    EXPECT_THAT(refused.data.value("error", ""), HasSubstr("Its beginning stands here."));
    EXPECT_TRUE(write("long", "short").failed());
    // Four reads of 1,500 lines begin at 0, 1,500, 3,000 and 4,500 and so cover all 6,000. No
    // single one shows the file whole; they count together.
    for (const int offset : {0, 1'500, 3'000, 4'500})
        call("read_file", {{"path", folder / "long"}, {"offset", offset}, {"limit", 1'500}});
    EXPECT_FALSE(write("long", "short").failed());
}

TEST_F(FilesOfTheUser, AreSeenWhenTheyHaveComeAlongWhole) {
    // Builds a request as it looks when the user attaches a file: its name, its path and the text
    // between fences. The new mandate makes sure that the attachment alone can be the source of
    // what the task knows.
    const auto comes_along = [&](const std::string& text) {
        mandate = std::make_shared<Mandate>();
        task =
            fmt::format("[Attached file: letter]\n[Its path: {}]\n```\n{}\n```\n[End of letter]\n\nShorter, "
                        "please",
                        (folder / "letter").string(), text);
    };
    // Only an attachment with the whole text counts. The other two hold the first or the last line
    // of the same file, as when a part was cut off.
    for (const auto& [text, is_whole] :
         {std::pair("Dear Ann,\nBob\n", true), std::pair("Dear Ann,", false), std::pair("Bob", false)}) {
        put("letter", "Dear Ann,\nBob\n");
        comes_along(text);
        EXPECT_EQ(!write("letter", "Bob").failed(), is_whole) << text;
    }
    put("letter", "Dear Ann,\nBob\n");
    comes_along("Dear Ann,\nBob");
    // The file has grown since it was attached, so the attachment no longer shows what would be
    // overwritten.
    put("letter", "Dear Ann,\nBob\nPS: Tea\n");
    EXPECT_TRUE(write("letter", "Bob").failed()) << "he has gone on writing in it";
}

// Else a scaffold, a formatter or yesterday's list would have to be written twice.
TEST_F(FilesOfTheUser, AreKnownThroughWhatTheTaskItselfDoesToThem) {
    put("template/index.html", "old\n");
    // None of these lines prints what it writes to the page, so the task can know it only as its
    // own work. They cover a copied template, a name put together in code, a change in place, and
    // a rename followed by an append.
    const char* makes[] = {"cp -r template site && mv site/index.html page",
                           "python3 -c \"open('pa' + 'ge', 'w').write('1')\"",
                           "echo 1 > page && sed -i s/1/2/ page",
                           "echo 1 > old && mv old page && python3 -c \"open('pa' + 'ge', 'a').write('1')\""};
    for (const char* line : makes) {
        run("rm -rf site page");
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
        EXPECT_FALSE(write("page", "mine").failed()) << line;
        // The exchange puts a new task in place and yields the old one's id in a single step. The
        // new task is refused at first; after go_on_from has handed it the old one's knowledge,
        // the same kind of write goes through.
        const std::string task = std::exchange(mandate, std::make_shared<Mandate>())->id;
        EXPECT_TRUE(write("page", "another's").failed()) << "of which another chat knows nothing";
        agent.known_files.go_on_from(task, mandate->id);
        EXPECT_FALSE(write("page", "the next task's").failed());
    }

    put("letter", "from the user\n");
    // These lines change or move the user's letter without showing it. Though the last writer was
    // the task, most of the text is still his, and overwriting it blindly would lose what the task
    // has never read.
    for (const char* line :
         {"sed -i s/user/me/ letter", "mv letter old && mv old letter", "echo more >> letter"}) {
        run(line);
        EXPECT_TRUE(write("letter", "short").failed()) << line << " shows nothing of the rest";
        // The refusal has just shown the letter, so the same task would be let through in the next
        // round.
        mandate = std::make_shared<Mandate>();
    }
}

TEST_F(FilesOfTheUser, ComeBackWithWhateverAnotherCallHasChanged) {
    const std::string film(6 << 20, 'x');
    // A date far from today tells a file that was truly brought back from one that was merely
    // written again with the same content.
    const auto date = fs::file_time_type::clock::from_sys(
        std::chrono::sys_time<std::chrono::nanoseconds>(std::chrono::sys_days(2019y / 7 / 1)));
    // Restores the same start before each line: three one-letter files, a film of 6 MiB with an
    // old date, and rights of 0700 and 0600 that differ from what new files commonly get. The
    // checks below look for all of it.
    const auto put_all = [&] {
        put("a.txt", "a");
        put("b.txt", "b");
        put("in/c.txt", "c");
        put("film", film);
        fs::last_write_time(folder / "film", date);
        fs::permissions(folder / "in", fs::perms::owner_all);
        fs::permissions(folder / "a.txt", fs::perms::owner_read | fs::perms::owner_write);
    };
    const auto mode = [&](const char* name) { return int(fs::status(folder / name).permissions()); };
    // Archives that hold another a.txt.
    put("a.txt", "old");
    // The archives lie one folder up, so that they don't count among the entries of the folder
    // under test.
    ASSERT_EQ(std::system(("cd " + folder.string() +
                           " && tar czf ../old.tgz ./a.txt && python3 -m zipfile -c ../old.zip a.txt")
                              .c_str()),
              0);
    // Several lines delete more than one file or a whole folder and would raise a question. A no
    // would end them before there is anything to undo.
    user_agrees = true;
    // Each line has to succeed and then come back with a single undo, however many files it
    // touched and whether or not its text names them. In the renaming loop, for instance, a.txt
    // holds one byte and becomes photo-1-a.txt. Later lines move folders in a circle, put a folder
    // or link where a file was, or make and delete things in passing.
    for (const char* line :
         {"tar xf ../old.tgz", "cd .. && tar -C Documents -xzf old.tgz", "python3 -m zipfile -e ../old.zip .",
          "sort b.txt -oa.txt", "sed -n 'w a.txt' b.txt", "rm a.txt", "rm -r in", "rm *.txt film",
          "mv a.txt b.txt", "mv b.txt in/c.txt", "cp a.txt b.txt",
          "for f in *.txt; do mv -n \"$f\" \"photo-$(wc -c < \"$f\")-$f\"; done", "sed -i s/a/x/ a.txt",
          "sort b.txt > a.txt", "python3 -c 'open(\"a.txt\", \"w\").write(\"z\")'", "mkdir out; mv *.txt out",
          "truncate -s 0 film", "mv in other", "rm film; echo new > film",
          // These lines don't tell which files they are about.
          "for f in *.txt; do : > \"$f\"; done", "perl -e 'unlink glob(\"*.txt\")'",
          "python3 -c 'from pathlib import Path\nfor p in Path.cwd().rglob(\"*.txt\"): p.write_text(\"z\")'",
          "python3 -c 'open(\"a\" + \".txt\", \"a\").write(\"z\")'",
          "python3 -c 'import shutil; shutil.rmtree(\"i\" + \"n\")'",
          "node -e 'fs.renameSync(\"b.\" + \"txt\", \"a.\" + \"txt\")'",
          "printf 'all:\\n\\trm -r in\\n' > ../Makefile; make -f ../Makefile",
          "mv a.txt new.txt && sed -i s/a/x/ new.txt", "echo x >> a.txt; mv a.txt new.txt",
          "mv a.txt /dev/shm/zizo-a.txt; rm /dev/shm/zizo-a.txt", "mkdir -p x/y; mv *.txt x/y; ls x/y",
          "for f in *.txt; do sort \"$f\" > \"${f%.txt}.md\"; done",
          "python3 -c 'import os\nfor d, _, n in os.walk(\".\"):\n  for f in n: os.remove(os.path.join(d, "
          "f))'",
          "cd in && for f in .././*.txt; do : > \"$f\"; done", "mv in/* . && rmdir in",
          "mv in/*.txt . && rm -r in", "rm -r in/c.txt in", "mv a.txt b.txt && ln -s b.txt a.txt",
          "ln -s a.txt new.txt; ln b.txt other.txt",
          "python3 -c 'import os; os.remove(\"a.\" + \"txt\")\nscore = \"/proc/self/\" + \"oom_score_adj\"\n"
          "old = open(score).read(); open(score, \"w\").write(old)'",
          "mv a.txt x && mv b.txt a.txt && mv x b.txt",
          "mkdir all && mv *.txt all && mkdir more && mv all more", "mv in out && mv a.txt b.txt out",
          "mkdir all && mv in/c.txt all && find . -type d -empty -delete",
          "mv in in.old && cp -r in.old in && rm -r in.old", "ln -sf b.txt a.txt", "ln -f b.txt a.txt",
          "mv in in.old && ln -s . in", "cp a.txt new.txt; mv b.txt new.txt",
          "mv in out && mv out/c.txt out/d.txt", // a circle: the folder comes back with the file in it
          "mv in out; mv out/c.txt out/d.txt; mkdir all; mv out all", "mv in out && rm out/c.txt",
          "mv in out && sed -i s/c/x/ out/c.txt", "mv in out && echo x >> out/c.txt",
          "mkdir x; mv in x/; mv x/in y; mv x y/; mv y in", "mv in out; mkdir in; mv out/c.txt in/c.txt",
          "rm -r in; mkdir in", "mv in out; mkdir in; sort b.txt > in/new",
          "ln -s \"$PWD/in\" x; mv x/c.txt x/d.txt; mv a.txt x/", "cd in && rm c.txt && cd .. && rmdir in",
          "sort b.txt > x; mv x a.txt", "rm a.txt && mkdir a.txt && touch a.txt/today",
          "rm a.txt; cp -r in a.txt", "mv a.txt x && mkdir a.txt && mv x a.txt/first",
          // Its first command does nothing.
          "mv -n a.txt b.txt; python3 -c 'open(\"b.\" + \"txt\", \"a\").write(\"z\")'",
          "python3 -c 'import shutil; shutil.rmtree(\"in\")'",
          // A repository in passing, and one around what he had there.
          "rm a.txt; git init -q x && cp b.txt x && git -C x add . && "
          "git -C x -c user.name=a -c user.email=a@b commit -qm a && git clone -q x y && rm -rf x y",
          "git init -q in && rm -rf in",
          "python3 -c 'import os, time; open(\"new\", \"w\").close(); time.sleep(.1); os.utime(\"new\")'; mv "
          "new a.txt"}) {
        put_all();
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
        const ToolOutcome undone = undo();
        EXPECT_FALSE(undone.failed()) << line << undone.text;
        // One letter from each file makes "abc". A missing file would show as "(none)", and
        // contents that changed places would show in the order.
        EXPECT_EQ(content("a.txt") + content("b.txt") + content("in/c.txt"), "abc") << line << undone.text;
        EXPECT_EQ(content("film"), film) << line;
        EXPECT_EQ(fs::last_write_time(folder / "film"), date) << line;
        EXPECT_EQ(mode("in"), 0700) << line;
        EXPECT_EQ(mode("a.txt"), 0600) << line;
        // Asks about the name itself without following links. After a line such as "ln -sf b.txt
        // a.txt", a link left in place could pass for the file.
        EXPECT_TRUE(fs::is_regular_file(fs::symlink_status(folder / "a.txt"))) << line;
        EXPECT_THAT(undone.text, Not(HasSubstr("has been changed since"))) << line;
        // The four are a.txt, b.txt, in and film. A fifth would be something that the line made
        // and the undo forgot.
        EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 4) << line << "\n" << undone.text;
        // The line must be a single step, and the undo itself must not become one. The same task
        // runs through all rounds, so this also shows that nothing from an earlier line is left to
        // take back.
        EXPECT_THAT(undo().data.value("error", ""), StartsWith("Nothing to undo")) << line;
    }
}

// Programs make much of that anew by themselves, but not what the line is about.
TEST_F(FilesOfTheUser, ComeBackWhateverTheyAreAndWhereverTheyLie) {
    // The length is given since the text holds a zero byte, at which a plain C string would end:
    // four bytes of the ELF mark, the zero and "tool" make nine. The book has 2 MiB.
    const std::string tool("\177ELF\0tool", 9), book(2 << 20, 'b');
    const fs::path image = folder / "image";
    const auto mode = [&](const char* name) { return int(fs::status(folder / name).permissions()); };
    for (const char* line :
         {"rm tool", "rm .notes/book", "printf x >> .notes/book", "rm .config/chromium/user.js",
          "sed -i s/a/b/ .config/chromium/user.js", "echo b > .config/chromium/user.js", "chmod 600 tool",
          "chmod -R 777 .notes", "chmod 600 tool && printf x >> tool",
          "printf x | dd of=image conv=notrunc status=none", "printf '\\177ELF\\0new' > new; mv new tool",
          "python3 -c 'for n in [\".config/chromium/us\" + \"er.js\"]: open(n, \"w\")'"}) {
        put("tool", tool);
        put(".notes/book", book);
        put(".config/chromium/user.js", "a");
        fs::remove(image);
        put("image", "");
        // Grown without being written, so its 257 MiB take next to no room on the disk. The dd
        // line changes the first byte alone and keeps the length, which is why a single byte is
        // read back below.
        fs::resize_file(image, 257 << 20);
        fs::permissions(folder / "tool", fs::perms(0755));
        fs::permissions(folder / ".notes", fs::perms(0700));
        // Otherwise the line that overwrites this file could be refused because the task hasn't
        // seen it, and the test would say nothing about undo.
        run("cat .config/chromium/user.js");
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
        const ToolOutcome undone = undo();
        EXPECT_EQ(undone.data.value("undone", false), true) << line << undone.text;
        EXPECT_TRUE(content("tool") == tool && content(".notes/book") == book) << line;
        EXPECT_EQ(content(".config/chromium/user.js"), "a") << line;
        EXPECT_EQ(mode("tool"), 0755) << line;
        EXPECT_EQ(mode(".notes"), 0700) << line;
        EXPECT_EQ(read_file(image, 1).value_or(""), std::string(1, 0)) << line;
    }
    put("one", "same");
    // Two names for one file: after "rm one" the content still lives on under the other name, and
    // only the second command removes it. Both names have to come back.
    fs::create_hard_link(folder / "one", folder / "two");
    run("rm one; rm two");
    undo();
    EXPECT_EQ(content("one") + content("two"), "samesame");
}

TEST_F(FilesOfTheUser, ComeBackWhereHeHasOpenedThemFromAMail) {
    // Both files lie in the temporary folder, but the offer was there before the task and the
    // script is made by it. The place alone therefore can't decide whose a file is.
    const fs::path offer = agent.home.temporary() / "mail/offer", script = agent.home.temporary() / "script";
    fs::create_directories(folder);
    for (const auto& [tool, arguments] : {std::pair("write_file", Json{{"content", "tea 5"}}),
                                          std::pair("edit_file", Json{{"old_text", "4"}, {"new_text", "5"}}),
                                          std::pair("delete_file", Json::object())}) {
        ASSERT_TRUE(replace_file(offer, "tea 4"));
        Json change = arguments;
        change["path"] = offer;
        call(tool, change);
        EXPECT_NE(read_file(offer).value_or(""), "tea 4") << tool;
        // Three calls write to the script after the offer was changed. A single undo must still
        // reach the offer, so work on the task's own temporary file may not count as a step.
        run("python3 -c 'open(\"" + script.string() + "\", \"w\").write(\"made\")'");
        for (const char* text : {"one", "two"})
            call("write_file", {{"path", script}, {"content", text}});
        undo();
        EXPECT_EQ(read_file(offer).value_or(""), "tea 4") << tool;
        EXPECT_EQ(read_file(script).value_or(""), "two") << "which is the task's own";
    }
    const fs::path letter = agent.home.temporary() / "mail/letter.odt";
    // The smallest document that will do: a zip archive with one part, content.xml. Printed with
    // unzip -p it is just that part, which makes the texts before and after easy to compare.
    const std::string
        make = "import sys, zipfile; "
               "zipfile.ZipFile(sys.argv[1], 'w').writestr('content.xml', '<text:p>tea 4</text:p>')",
        before = "<text:p>tea 4</text:p>";
    ASSERT_TRUE(run_process({{"python3", "-c", make, letter}}).value().succeeded());
    const auto words = [&] { return run("unzip -p '" + letter.string() + "'").data.value("stdout", ""); };
    EXPECT_EQ(run(line_that_changes(letter, "tea 4", "tea 5")).data.value("stdout", ""), "1 changed\n");
    EXPECT_NE(words(), before);
    undo();
    EXPECT_EQ(words(), before);
}

TEST_F(FilesOfTheUser, AreNeverTakenForWhatALineHasLeftOfThem) {
    const auto put_film = [&] {
        put("film", "");
        fs::resize_file(folder / "film", 3ull << 30); // takes no room itself, and has none to be copied
    };
    put_film();
    // The file is deleted by a program that gets the name through a pipe. It must come back in its
    // full 3 GiB, although there is no room for a copy.
    run("ls f* | xargs rm");
    EXPECT_FALSE(is_there(folder / "film"));
    undo();
    EXPECT_EQ(fs::file_size(folder / "film"), 3ull << 30);
    put_film();
    // Here the film is emptied in place and then gets one letter. The old content is gone for
    // good, so the call has to say so, and undo must report a failure instead of passing off the
    // remaining "b" as the film.
    EXPECT_THAT(
        run("python3 -c 'open(\"fi\" + \"lm\", \"r+\").truncate(0); open(\"film\", \"a\").write(\"b\")'")
            .data.value("undo_warning", ""),
        HasSubstr("no room to keep a copy"));
    EXPECT_EQ(undo().data.value("undone", false), false);
    EXPECT_EQ(content("film"), "b");
}

// As a converter does that is told to replace what it finds.
TEST_F(FilesOfTheUser, ComeBackFromWhoeverEmptiesThemWithoutRoomForACopy) {
    // Mode "w" empties the file before anything is written, and the name is put together so that
    // the line doesn't announce it.
    const std::string convert = "python3 -c 'open(\"fi\" + \"lm\", \"w\").write(\"short\")'";
    put("film", "");
    fs::resize_file(folder / "film", 3ull << 30); // takes no room itself
    fs::permissions(folder / "film", fs::perms(0640));
    EXPECT_FALSE(run(convert).data.contains("undo_warning"));
    EXPECT_EQ(content("film"), "short");
    // The new content has to appear under the old name with the old rights, and with nothing
    // beside it in the folder, so that the program and the user notice no difference.
    EXPECT_EQ(fs::status(folder / "film").permissions(), fs::perms(0640));
    EXPECT_EQ(entries_in(folder).size(), 1u);
    undo();
    EXPECT_EQ(fs::file_size(folder / "film"), 3ull << 30);

    // While another program holds the file open, its name must go on leading to the same file, or
    // what that program writes would end up out of sight. Then there is a warning instead of a way
    // back, and " and on" lands behind "short" as it would have anyway.
    std::ofstream service(folder / "film", std::ios::app); // goes on writing where it did
    EXPECT_TRUE(run(convert).data.contains("undo_warning"));
    service << " and on" << std::flush;
    EXPECT_EQ(content("film"), "short and on");
}

// As a script does that calls photos by their dates.
TEST_F(FilesOfTheUser, DoNotVanishUnderTheNameOfAnother) {
    for (const char* name : {"a.txt", "b.txt", "c.txt"})
        put(name, name);
    // The first two files both become d.txt, so b.txt overwrites what was a.txt a moment ago. No
    // file stood under d.txt when the line began; the loss shows only to one who follows a.txt
    // through its rename. The call is reported as failed, though Python itself saw no error.
    const ToolOutcome renamed = run("python3 -c 'from os import rename\nrename(\"a.txt\", \"d.txt\")\n"
                                    "rename(\"b.txt\", \"d.txt\")\nrename(\"c.txt\", \"e.txt\")'");
    EXPECT_EQ(renamed.data.value("ok", true), false);
    EXPECT_THAT(renamed.data.value("files_replaced", ""), HasSubstr("a.txt is gone"));
    EXPECT_EQ(undo().data.value("ok", true), true);
    EXPECT_EQ(content("a.txt") + content("b.txt") + content("c.txt"), "a.txtb.txtc.txt");

    // Here a.txt is replaced under its own name, which is what os.replace is for. The loss is
    // still told, but the call stays a success.
    const ToolOutcome replaced =
        run("python3 -c 'import os; os.replace(\"b.txt\", \"a.txt\"); print(open(\"c.txt\").read())'");
    EXPECT_EQ(replaced.data.value("ok", false), true); // which may be meant
    EXPECT_THAT(replaced.data.value("files_replaced", ""), HasSubstr("a.txt is gone"));
}

// What has taken a file's name may have another by the end.
TEST_F(FilesOfTheUser, DoNotVanishWhereNamesShift) {
    // The first two lines count upwards: 1.jpg becomes 2.jpg and destroys the picture there, then
    // goes on as 3.jpg and 4.jpg, so one picture of three is left. The third line goes there and
    // back, and at its end 1.jpg looks untouched while the old 2.jpg is lost.
    for (const char* line :
         {"for i in 1 2 3; do mv $i.jpg $((i + 1)).jpg; done",
          "python3 -c 'import os\nfor i in 1, 2, 3: os.rename(f\"{i}.jpg\", f\"{i+1}.jpg\")'",
          "mv 1.jpg 2.jpg; mv 2.jpg 1.jpg"}) {
        for (const char* name : {"1.jpg", "2.jpg", "3.jpg"})
            put(name, name);
        const ToolOutcome shifted = run(line);
        EXPECT_EQ(shifted.data.value("ok", true), false) << line;
        EXPECT_EQ(shifted.changed, true) << "or the failure would pass for an answer";
        EXPECT_THAT(shifted.data.value("files_replaced", ""), HasSubstr("2.jpg is gone")) << line;
        undo();
        EXPECT_EQ(content("1.jpg") + content("2.jpg") + content("3.jpg"), "1.jpg2.jpg3.jpg") << line;
    }
    // The same renames in an order that loses nothing: from the highest number down, or by way of
    // a spare name. No loss may be reported, although 2.jpg names another picture afterwards.
    for (const char* line :
         {"for i in 3 2 1; do mv $i.jpg $((i + 1)).jpg; done", "mv 1.jpg x; mv 2.jpg 1.jpg; mv x 2.jpg"}) {
        EXPECT_FALSE(run(line).data.contains("files_replaced")) << line;
        undo();
    }
}

TEST_F(FilesOfTheUser, AreNamedWhereTheyStayBehindSinceAnotherHasTheirName) {
    for (const char* name : {"a.txt", "b.txt", "old/a.txt"})
        put(name, name);
    // The number at the start counts the files that stayed. In the first line old/a.txt stops
    // a.txt, while b.txt moves. In the second the new name is the size: both files hold five
    // bytes, a.txt takes old/5 and b.txt stays. In the third both aim at old/a.txt, which is there
    // already, so two stay.
    const std::pair<const char*, const char*> lines[] = {
        {"mv -n *.txt old/", "^1 .*/a.txt\\."},
        {"for f in *.txt; do mv -n $f old/$(stat -c %s $f); done", "^1 .*/b.txt\\."},
        {"find *.txt -exec mv -n {} old/a.txt \\;", "^2 .*/a.txt; .*/b.txt\\."}};
    for (const auto& [line, told] : lines) {
        const ToolOutcome moved = run(line);
        EXPECT_EQ(moved.data.value("ok", false), true) << line;
        EXPECT_THAT(moved.data.value("files_not_moved", ""), ContainsRegex(told)) << line;
        undo();
    }
    // With -f nothing stays behind, and b.txt finds no namesake in the folder, so -n has nothing
    // to hold back.
    EXPECT_FALSE(run("mv -f a.txt old/; mv -n b.txt old/").data.contains("files_not_moved"));
}

TEST_F(FilesOfTheUser, AreToldOfWhereALineIsJoinedToTheirLast) {
    // Without a line break at its end, "milk" and an appended "eggs" become the one line
    // "milkeggs". It doesn't happen where the file ends with a break or the new text begins with
    // one, and then nothing may be said.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"tea\nmilk", "echo eggs >> list", true},
        {"tea\nmilk", "printf 'eggs\\nham\\n' | tee -a list", true},
        {"tea\nmilk\n", "echo eggs >> list", false},
        {"tea\nmilk", "printf '\\neggs' >> list", false}};
    for (const auto& [before, line, is_joined] : cases) {
        put("list", before);
        const std::string told = run(line).data.value("joined_line", "");
        EXPECT_EQ(told.contains("\"milkeggs\""), is_joined) << line << told;
        EXPECT_EQ(told.empty(), !is_joined) << line;
    }
}

// Nobody can tell beforehand which names they get.
TEST_F(FilesOfTheUser, AreToldOfAndComeBackWhereTwoGetOneName) {
    for (const char* name : {"june", "july", "all"})
        fs::create_directories(folder / name);
    put("june/1.jpg", "june");
    put("july/1.jpg", "july");
    // The names arise as the lines run. In the first, each picture is called after its size;
    // "june" and "july" both have four bytes, so both become 4.png. The others move two files
    // named 1.jpg into one folder.
    for (const char* line : {"for f in ju*/*.jpg; do mv \"$f\" \"$(stat -c %s \"$f\").png\"; done",
                             "find june july -name '*.jpg' -exec mv {} all/ \\;",
                             "find june july -name '*.jpg' -print0 | xargs -0 -I{} sh -c 'mv \"{}\" all'",
                             "ls ju*/*.jpg | while read -r photo; do mv \"$photo\" all/; done"}) {
        EXPECT_THAT(run(line).data.value("files_replaced", ""), HasSubstr("1.jpg is gone")) << line;
        undo();
        EXPECT_EQ(content("june/1.jpg") + content("july/1.jpg"), "junejuly") << line;
    }
    const auto tells = [](const ToolOutcome& outcome) {
        return outcome.data.value("files_replaced", "").contains("1.jpg is gone");
    };
    // A command in the background may not have finished when its call returns. What it has lost is
    // then told with the outcome of a later call, here a mere listing of the folder, so either
    // place will do.
    const ToolOutcome begun =
        call("run_command",
             {{"command", "mv june/1.jpg all; mv july/1.jpg all"}, {"cwd", folder}, {"background", true}});
    EXPECT_TRUE(tells(begun) || eventually([&] { return tells(call("list_directory", {{"path", folder}})); }))
        << "at the next look, unless the job was faster";
    undo();
    // A counter gives each picture a name of its own, so there is nothing to report. The shell
    // sorts july before june, hence summer-1 is the one from July and the texts read "julyjune".
    const ToolOutcome numbered =
        run("i=1; for f in ju*/*.jpg; do mv \"$f\" \"all/summer-$i.jpg\"; i=$((i + 1)); done");
    EXPECT_FALSE(numbered.data.contains("files_replaced")) << numbered.text;
    EXPECT_EQ(content("all/summer-1.jpg") + content("all/summer-2.jpg"), "julyjune");
}

TEST_F(FilesOfTheUser, AreNotTakenBackWhereACallHasLeftThemAlone) {
    // This tool downloads nothing. It lets the user write the file during the call and then
    // reports with changed = false that it left the file alone. An undo that went by the path in
    // the arguments would put "old" over his new text.
    agent.tools.add("download_file", [&](const ToolCallContext&, const ToolArguments&) {
        put("a.txt", "his own"); // meanwhile
        ToolOutcome refusal = tool_error("a.txt was left alone.");
        refusal.changed = false;
        return refusal;
    });
    put("a.txt", "old");
    call("download_file", {{"url", "https://a.example/a.txt"}, {"path", folder / "a.txt"}});
    undo();
    EXPECT_EQ(content("a.txt"), "his own");
}

TEST_F(FilesOfTheUser, AreNotSaidToBeBackWhenOneIsNot) {
    put("a.txt", "a");
    put("b.txt", "b");
    // One line changes both files. The user then writes a.txt again, so only b.txt can go back
    // without harm to him. The undo does that half, keeps his text, and reports a failure that
    // names the file.
    run("sed -i 's/./x/' *.txt");
    put("a.txt", "his own"); // since
    const ToolOutcome undone = undo();
    EXPECT_EQ(undone.data.value("ok", true), false);
    EXPECT_THAT(undone.text, StartsWith((folder / "a.txt").string() + " has been changed since"));
    EXPECT_EQ(content("a.txt") + content("b.txt"), "his ownb");
}

// In a project, what a build leaves is made anew by the next, and what git knows lies in its store. What else
// it ignores lies nowhere else.
TEST_F(FilesOfTheUser, ComeBackFromAProjectsOwnScripts) {
    // The ignored names are of two kinds: build/ and *.o are what a build makes, while .env, data/
    // and *.log could hold something that exists once. The checks below treat them differently.
    put("shop/.gitignore", "build/\n*.o\n.env\ndata/\n*.log\n");
    put("shop/a.c", "int a;\n");
    // The targets hide what they do from the command line, which says no more than "make". The
    // last one also spoils .git/HEAD, which git itself could not repair.
    put("shop/Makefile", "clean:\n\tgit clean -fdxq\n\ngit: \n\tgit checkout -q HEAD~1\n"
                         "\nreset:\n\tgit reset -q --hard\n\tsed -i s/./x/ .git/HEAD\n");
    // Two commits, of which the second only adds an empty line to a.c, so that "HEAD~1" has
    // something to go back to. The files put below come after them and are in no commit.
    ASSERT_EQ(std::system(("cd " + (folder / "shop").string() + " && git init -q && git add . && " +
                           "git -c user.name=a -c user.email=a@b commit -qm a && echo >> a.c && " +
                           "git -c user.name=a -c user.email=a@b commit -qam b")
                              .c_str()),
              0);
    put("shop/ideas.txt", "mine\n");
    put("shop/build/out.txt", "made\n");
    put("shop/a.o", "made\n");
    put("shop/.env", "KEY=1\n");
    put("shop/data/stock.json", "[1]\n");
    put("shop/night.log", "42\n");
    put("shop/build/make.log", "made\n");
    EXPECT_EQ(run("make -C shop clean && make -C shop git").data.value("ok", false), true);
    EXPECT_EQ(content("shop/ideas.txt"), "(none)");
    const ToolOutcome undone = undo();
    EXPECT_EQ(content("shop/ideas.txt"), "mine\n") << undone.text;
    // a.c stays as the checkout left it, since both versions are in commits. The object file and
    // the build folder stay away because the next build makes them again; this holds for
    // build/make.log too, though *.log files elsewhere come back.
    EXPECT_EQ(content("shop/a.c") + content("shop/a.o") + content("shop/build/out.txt"),
              "int a;\n(none)(none)");
    EXPECT_EQ(content("shop/.env") + content("shop/data/stock.json") + content("shop/night.log"),
              "KEY=1\n[1]\n42\n")
        << undone.text;
    EXPECT_FALSE(is_there(folder / "shop/build"));

    // This change is in no commit, so the hard reset destroys the only copy. The reset gives "int
    // a;" because the checkout above, which wasn't undone, left the repository at the first
    // commit.
    put("shop/a.c", "int mine;\n");
    const std::string head = content("shop/.git/HEAD");
    run("make -C shop reset");
    EXPECT_EQ(content("shop/a.c"), "int a;\n");
    EXPECT_NE(content("shop/.git/HEAD"), head);
    const ToolOutcome reset = undo();
    EXPECT_EQ(content("shop/a.c") + content("shop/.git/HEAD"), "int mine;\n" + head) << reset.text;
}

TEST_F(FilesOfTheUser, ComeBackThoughATestHasMadeACacheSince) {
    put("cafe.py", "coffee = 6\n");
    // The one change that matters here. Importing the module then leaves a __pycache__, and
    // .coverage is deleted and made twice, yet a single undo must get back to this edit. The
    // variable is unset because Python would write no cache with it.
    call("edit_file", {{"path", folder / "cafe.py"}, {"old_text", "6"}, {"new_text", "7"}});
    run("env -u PYTHONDONTWRITEBYTECODE python3 -c 'import cafe'");
    EXPECT_TRUE(is_there(folder / "__pycache__"));
    for (int time = 0; time < 2; ++time)
        run("rm -f .coverage; date +%N > .coverage");
    undo();
    EXPECT_EQ(content("cafe.py"), "coffee = 6\n");
    // A folder of a kind that is passed over when it appears in passing is a step of its own when
    // the line is about it.
    run("mkdir .venv");
    undo();
    EXPECT_FALSE(is_there(folder / ".venv")) << "which was asked for";
    put(".gradle/gradle.properties", "memory=2\n");
    run("sed -i s/2/4/ .gradle/gradle.properties");
    EXPECT_EQ(content(".gradle/gradle.properties"), "memory=4\n");
    undo();
    EXPECT_EQ(content(".gradle/gradle.properties"), "memory=2\n") << "which is his, wherever it lies";
}

TEST_F(FilesOfTheUser, ComeBackWithAWordOnWhatGitHasOfTheChange) {
    put("shop/a.c", "int a;\n");
    const std::string commit = "git -c user.name=a -c user.email=a@b commit -qam ", in_shop = "cd shop && ";
    // This commit is made outside the agent, so it is part of what was there before. The first
    // call below, which only edits the file, must find nothing to mention in git.
    ASSERT_EQ(std::system(("cd " + (folder / "shop").string() +
                           " && git init -q && git add . && GIT_COMMITTER_DATE=2020-01-01T12:00 " + commit +
                           "first")
                              .c_str()),
              0);
    // Makes the same edit each time, adds what the line does with git, and returns what the undo
    // says of it. The undo brings a.c back but leaves the index and the commits, so the user has
    // to be told what still holds the change.
    const auto left_behind = [&](const std::string& line) {
        run(in_shop + "sed -i s/a/b/ a.c" + line);
        return undo().data.value("left_in_git", "");
    };
    EXPECT_EQ(left_behind(""), "");
    EXPECT_THAT(left_behind(" && git add a.c"), HasSubstr("what was staged"));
    EXPECT_THAT(left_behind(" && " + commit + "wider"), HasSubstr("\"wider\""));
}

// A script takes back what it takes for its own; git has neither what was changed there nor what the user has
// made of a conflict.
TEST_F(FilesOfTheUser, ComeBackFromGitWhereNobodyHasCommittedThem) {
    // Runs past the agent, so whatever is done here counts as the user's own work and not as a
    // step of the task.
    const auto in_shop = [&](const std::string& line) {
        return std::system(("cd " + (folder / "shop").string() + " && " + line).c_str());
    };
    put("shop/a.c", "int a;\n");
    put("shop/b.c", "int b;\n");
    put("shop/Makefile", "docs:\n\tgit checkout -q a.c b.c\nold:\n\tgit checkout -q HEAD~1 a.c b.c\n"
                         "out:\n\tgit rebase --abort\nother:\n\tgit checkout -q other\n");
    // main and other both change the one line of a.c after their common commit. That makes the
    // rebase further down stop with a conflict, while b.c is the same everywhere.
    ASSERT_EQ(
        in_shop("git init -qb main && git config user.name a && git config user.email a@b && git add . &&"
                "git commit -qm 1 && git branch other && echo 'int main;' > a.c && git commit -qam 2 &&"
                "git checkout -q other && echo 'int other;' > a.c && git commit -qam 3 && "
                "git checkout -q main"),
        0);
    // The first target fetches a.c from the index, which gives "int main;", the second from the
    // commit before, which gives "int a;". Either way "int mine;" was nowhere else.
    for (const char* line : {"make -C shop docs", "make -C shop old"}) {
        put("shop/a.c", "int mine;\n");
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
        EXPECT_NE(content("shop/a.c"), "int mine;\n") << line;
        const ToolOutcome undone = undo();
        EXPECT_EQ(content("shop/a.c") + content("shop/b.c"), "int mine;\nint b;\n") << line << undone.text;
        in_shop("git reset -q --hard");
    }

    // The rebase has to fail to leave a conflict open. What the user then writes to resolve it is
    // in no commit and not in the stash, and aborting the rebase sets the file back to "int
    // main;".
    EXPECT_NE(in_shop("git rebase -q other 2> /dev/null"), 0);
    put("shop/a.c", "int both;\n");
    EXPECT_EQ(run("make -C shop out").data.value("ok", false), true);
    EXPECT_EQ(content("shop/a.c"), "int main;\n");
    undo();
    EXPECT_EQ(content("shop/a.c"), "int both;\n");

    in_shop("git reset -q --hard");
    // The tree is clean here, so changing the branch loses nothing that git couldn't give back. It
    // must not count as a step, or undo would quietly put the files of one branch into another.
    EXPECT_EQ(run("make -C shop other").data.value("ok", false), true);
    EXPECT_THAT(undo().data.value("error", ""), StartsWith("Nothing to undo")) << "git has all of it";
    EXPECT_EQ(content("shop/a.c"), "int other;\n");
}

// `git stash; make test; git stash pop` puts his uncommitted work aside for a moment.
TEST_F(FilesOfTheUser, ComeBackFromTheStashWhateverEndsTheirCommand) {
    const auto in_repository = [&](const std::string& line) {
        return run("export TMPDIR=/tmp; " + line).data;
    };
    fs::create_directories(folder);
    in_repository("git init -q; git config user.name a; git config user.email a; echo old > a; git add a; "
                  "git commit -qm a; echo new > a; echo other > b");
    // The first line kills its own shell before the pop; in the second, "false" ends the chain. In
    // both, his change to a and the untracked b would stay hidden in the stash, so the agent has
    // to bring them back and say so.
    for (const char* line :
         {"git stash -u; kill -9 $$; git stash pop", "git stash -u && false && git stash pop"}) {
        EXPECT_TRUE(in_repository(line).contains("stash_note")) << line;
        EXPECT_EQ(content("a") + content("b"), "new\nother\n") << line;
    }
    EXPECT_FALSE(in_repository("git stash; git stash pop").contains("stash_note"));
    // After the new commit the stash no longer fits what is checked out. It is left alone, so a
    // shows the committed text and not his change.
    in_repository("git stash -u; git commit -q --allow-empty -m b; kill -9 $$; git stash pop");
    EXPECT_EQ(content("a"), "old\n") << "it belongs to another commit";
}

// Its line tells neither that it moves files nor which it makes.
TEST_F(FilesOfTheUser, ComeBackFromAScriptThatLiesElsewhere) {
    const fs::path scripts = agent.home / "Scripts";
    // The same script is used in three ways: with the folder as an argument, written into the
    // script, or taken from where the line has changed to. FOLDER is replaced for each, so only
    // the first line names the folder as an argument.
    const std::string sort = "import shutil, sys\nfrom pathlib import Path\nfolder = Path(FOLDER)\n"
                             "(folder / 'sorted').mkdir()\n"
                             "for file in folder.glob('*.txt'):\n"
                             "    shutil.move(str(file), str(folder / 'sorted' / file.name))\n";
    const std::string merge = "import sys\nfrom pathlib import Path\nfolder = Path(FOLDER)\n"
                              "files = sorted(folder.glob('*.txt'))\n"
                              "(folder / 'all.md').write_text(''.join(f.read_text() for f in files))\n";
    const std::string by_itself = "'" + folder.string() + "'", from_line = "sys.argv[1]";
    const std::string overwrite = "open('" + (folder / "a.txt").string() + "', 'w').write('b')\n";
    const std::pair<std::string, std::string> jobs[] = {
        {replace_all(sort, "FOLDER", from_line), "python3 job.py " + folder.string()},
        {replace_all(sort, "FOLDER", by_itself), "python3 job.py"},
        {replace_all(sort, "FOLDER", "'.'"), "cd " + folder.string() + " && python3 ../Scripts/job.py"},
        {replace_all(merge, "FOLDER", from_line), "python3 job.py " + folder.string()},
        {overwrite, "python3 job.py"},
    };
    for (const auto& [script, line] : jobs) {
        put("a.txt", "a");
        put("b.txt", "b");
        ASSERT_TRUE(replace_file(scripts / "job.py", script));
        EXPECT_EQ(call("run_command", {{"command", line}, {"cwd", scripts.string()}}).data.value("ok", false),
                  true);
        // Without this a script that did nothing would pass the undo check below. Sorting gives
        // "(none)(none)", merging "aab" and overwriting "b(none)"; only an untouched folder gives
        // "a(none)".
        EXPECT_NE(content("a.txt") + content("all.md"), "a(none)") << "it has done something";
        const ToolOutcome undone = undo();
        EXPECT_EQ(content("a.txt") + content("b.txt") + content("all.md"), "ab(none)")
            << script << line << undone.text;
        // The script makes this folder with a plain mkdir(), which fails if it exists, so the next
        // job needs it out of the way whatever the undo has left.
        fs::remove_all(folder / "sorted");
    }
    EXPECT_EQ(questions().size(), 0u);
}

TEST_F(FilesOfTheUser, AreNotDeletedByTheDozenWithoutAQuestion) {
    // Lays everything out again, since a line that was let through has deleted some of it, and
    // tells whether the line raised at least one question.
    const auto asks = [&](const std::string& line) {
        for (const char* name : {"Invoices/1.pdf", "Invoices/2.pdf", "a.docx", "b.docx",
                                 "node_modules/a/b.js", "one.txt", ".Trash-1000/files/old.txt"})
            put(name, "text");
        fs::create_directories(folder / "Old/2025");
        const std::size_t before = questions().size();
        run(line);
        return questions().size() > before;
    };
    // The lines reach several files by a folder, a pattern, a loop, find or xargs. The last one
    // deletes a single file, but in the trash, where it had been kept.
    for (const char* line :
         {"rm -rf Invoices", "rm -rf *", "cd Invoices && rm -rf *", "cd Invoices; rm -f ./*", "rm *.docx",
          "find . -type f -delete", "for f in *.docx; do rm \"$f\"; done", "find . -name '*.docx' | xargs rm",
          "rm .Trash-1000/files/old.txt"}) {
        EXPECT_TRUE(asks(line)) << line;
        mandate = std::make_shared<Mandate>(); // one that has heard no such no
    }
    EXPECT_EQ(questions().front().risk, "deleting a whole folder tree by path");
    // Index 2 belongs to the third line, "cd Invoices && rm -rf *": seen from inside the folder it
    // is a number of files and no longer a tree by its path.
    EXPECT_EQ(questions().at(2).risk, "deleting several files at once");
    EXPECT_EQ(content("Invoices/1.pdf"), "text");
    // The order matters: "rm -rf new" may pass because the line before it made that folder in the
    // same task. "rm *.txt" matches one file only, Old holds nothing but an empty folder, and
    // node_modules can be installed again.
    for (const char* line : {"rm a.docx", "rm *.txt", "rm -rf node_modules", "mkdir new && touch new/a",
                             "rm -rf new", "rm -rf none", "mkdir empty && rm -r empty", "rm -r Old"})
        EXPECT_FALSE(asks(line)) << line;
    EXPECT_FALSE(is_there(folder / "new"));
    // Moving his folder asks nothing. The folder "sorted" is the task's own, but that must not
    // make his invoices inside it free to delete.
    EXPECT_FALSE(asks("mkdir sorted; mv Invoices sorted/"));
    EXPECT_TRUE(asks("rm -rf sorted")) << "what lies there is his all the same";
    mandate = std::make_shared<Mandate>();
    // The rule lets the one command pass that it describes. A second command on the same line gets
    // no benefit from it and still raises the question.
    ASSERT_TRUE(agent.guard_settings.guard_set({.allow = {"run_command:rm *.docx"}}));
    EXPECT_FALSE(asks("rm *.docx"));
    EXPECT_TRUE(asks("rm *.docx; rm -rf Invoices"));
}

TEST_F(FilesOfTheUser, AreNotMeantWhereATaskDeletesWhatItHasMade) {
    const auto asks = [&](const std::string& line) { return asked_by([&] { run(line); }) > 0; };
    put("shop/a b.c", "int a;\n");
    ASSERT_EQ(
        std::system(("cd " + (folder / "shop").string() +
                     " && git init -qb main && git config user.name ann && git config user.email a@b && "
                     "git add . && git commit -qm 1 && git switch -qc sale && echo 'int b;' > b.c && "
                     "git add . && git commit -qm 2 && git switch -q main")
                        .c_str()),
        0);
    // Whatever was made in either place, by touch, copy, clone, link or rename, must be free to
    // delete again. The place has to be gone each time, as most of these lines begin with a mkdir
    // that would fail otherwise.
    for (const std::string& place : {(folder / "work").string(), (agent.home.temporary() / "work").string()})
        for (const char* made : {"mkdir THERE && touch THERE/a", "cp -r shop/*.c THERE", "cp -r shop THERE",
                                 "mkdir THERE && cp /bin/true THERE/program && mkdir THERE/none",
                                 "git clone -q shop THERE", "mkdir THERE && cd THERE && git init -q",
                                 "mkdir THERE && touch THERE/a.1 && ln -s a.1 THERE/a.so",
                                 "mkdir THERE && echo a > THERE/a; mv THERE THERE-now; mv THERE-now THERE"}) {
            EXPECT_FALSE(asks(replace_all(made, "THERE", place))) << made;
            EXPECT_FALSE(asks("rm -rf " + place)) << made;
            EXPECT_FALSE(is_there(place));
        }
    call("write_file", {{"path", folder / "new/deep/a.txt"}, {"content", "a"}});
    run("git clone -q shop clone");
    // The lines build on each other: editing a file and changing the branch alter what the task
    // made, and the second brings in files that it hasn't written itself. Both folders still count
    // as its own when they are deleted.
    for (const char* line :
         {"sed -i s/a/b/ new/deep/a.txt", "rm -rf new", "cd clone && git switch -q sale", "rm -rf clone"})
        EXPECT_FALSE(asks(line)) << line << ", which it has gone on with";
}

TEST_F(FilesOfTheUser, AreMeantWhereATaskDeletesThemBesideItsOwn) {
    // Hands on what the old task knew of the files but gives the new one its own id. Knowing a
    // folder is enough to write there, as an earlier test shows, but not to delete it unasked.
    const auto is_next_task = [&] {
        const auto next = std::make_shared<Mandate>();
        agent.known_files.go_on_from(mandate->id, next->id);
        mandate = next;
    };
    const std::string there = folder / "there", one_line = "mkdir THERE; mv speech.txt THERE; rm -rf THERE",
                      by_a_link = "ln -s $PWD/Letters THERE; rm -rf THERE/*";
    // In each case the task has made Trip itself, and then something happens that makes the
    // deletion more than clearing up its own work. A case without a line of its own ends with "rm
    // -rf Trip".
    const struct {
        const char* what;
        std::function<void()> happens;
        std::string line = "rm -rf Trip";
    } cases[] = {
        {"a file of his", [&] { put("Trip/photo.jpg", "photo"); }},
        {"his line", [&] { (void)append_to_file(folder / "Trip/plan.txt", "b\n"); }},
        {"his line, and the task goes on with that",
         [&] { (void)append_to_file(folder / "Trip/plan.txt", "b\n"), run("echo c >> Trip/plan.txt"); }},
        {"moved there by the task", [&] { run("mv speech.txt Trip/"); }},
        {"packed by it, with nothing left of the old one",
         [&] { run("gzip speech.txt && mv speech.txt.gz Trip/"); }},
        {"for the request before", is_next_task},
        {"moved there by the same line", [] {}, one_line},
        {"into a temporary folder", [] {}, "d=$(mktemp -d) && mv speech.txt \"$d\"; rm -rf \"$d\""},
        {"behind a link", [] {}, by_a_link},
        // As a film of 3 GB, of which the disk holds nothing yet.
        {"of which no copy can be kept", [&] { run("truncate -s 3G Trip/film.mov"); }},
    };
    // Exactly one question is expected, and since the user says no, the plan must still be there.
    // With the old mandate that no could stand for the next case and no question would come.
    for (const auto& [what, happens, line] : cases) {
        mandate = std::make_shared<Mandate>(); // one that has heard no such no
        fs::remove_all(folder / "Trip");
        put("speech.txt", "Dear friends\n");
        put("Letters/a.txt", "a");
        run("mkdir Trip && echo a > Trip/plan.txt");
        happens();
        EXPECT_EQ(asked_by([&] { run(replace_all(line, "THERE", there)); }), 1u) << what;
        EXPECT_TRUE(is_there(folder / "Trip/plan.txt")) << what;
    }
}

// Though the task has made what else lies there, or nobody keeps it.
TEST_F(FilesOfTheUser, StayHisWhereverATaskMovesThem) {
    // As a rule /dev/shm is a file system of its own on Linux. A move to it can't be a mere
    // rename: the files are copied and the originals deleted, so their identity has to be carried
    // over to new files.
    const TestFolder disk("/dev/shm");
    const fs::path cloud = agent.home / "Cloud", link = agent.home / "Pictures";
    const std::string by_command = "mv *.txt old THERE",
                      by_script = "python3 -c 'import glob, shutil\n"
                                  "for f in [\"old\"] + glob.glob(\"*.txt\"): shutil.move(f, \"THERE\")'";
    // Places differ in what lies between them and the folder: another disk, a link, or temporary
    // folders where a task may mostly do as it likes. The last move goes by way of a folder in
    // between.
    const struct {
        fs::path place;
        std::string move, removal;
    } cases[] = {
        {disk / "work", by_command, "rm -f THERE/*.txt"},
        {disk / "work", by_script, "rm -r THERE/old"},
        {link / "work", by_command, "rm -r THERE/old"},
        {agent.home.temporary() / "work", by_script, "find THERE -name '*.txt' -delete"},
        {agent_scratch_dir() / "work", "mkdir x; mv *.txt old x; mv x/* THERE; rmdir x", "rm -f THERE/*.txt"},
    };
    for (const auto& [place, move, removal] : cases) {
        SCOPED_TRACE(place.string() + ": " + move);
        for (const fs::path& old : {folder, cloud, link, place})
            fs::remove_all(old);
        for (const char* name : {"a.txt", "b.txt", "old/c.txt", "old/node_modules/d.js"})
            put(name, name);
        fs::create_directories(cloud);
        fs::create_directory_symlink(cloud, link);
        // Each file holds its own name, so both texts together show that the right files lie in
        // the right places.
        const auto lie_there = [&] {
            return read_file(place / "a.txt").value_or("") + read_file(place / "old/c.txt").value_or("") ==
                   "a.txtold/c.txt";
        };
        // Kept under a name of its own, because the test goes on as another task in between and
        // then returns to this one.
        const auto first = mandate = std::make_shared<Mandate>();
        const auto here = [&](const std::string& line) { return replace_all(line, "THERE", place.native()); };
        run(here("mkdir THERE"));
        EXPECT_EQ(run(here(move)).data.value("ok", false), true);
        EXPECT_TRUE(lie_there());

        // Having moved the file doesn't mean having seen it, and its content is still the user's.
        EXPECT_THAT(
            call("write_file", {{"path", place / "a.txt"}, {"content", "new"}}).data.value("error", ""),
            StartsWith("Not written: "));
        EXPECT_EQ(asked_by([&] { run(here(removal)); }), 1u);
        EXPECT_TRUE(lie_there());

        mandate = std::make_shared<Mandate>();
        // A second task deletes the files with his consent and takes that back. Its undo must
        // bring them to where the first task had moved them, not to where they came from.
        user_agrees = true;
        run(here("rm THERE/a.txt THERE/old/c.txt"));
        user_agrees = false;
        EXPECT_FALSE(lie_there());
        EXPECT_EQ(undo().data.value("ok", true), true);
        EXPECT_TRUE(lie_there());
        // Back in the first task, whose own steps must have outlived the deletion by the other.
        // The first undo takes back the rename to 2.txt, the second the move, and everything is in
        // the folder again, even what lay in node_modules.
        mandate = first;
        run(here("mv THERE/b.txt THERE/2.txt"));
        EXPECT_EQ(undo().data.value("ok", true), true);
        const ToolOutcome undone = undo();
        for (const char* name : {"a.txt", "b.txt", "old/c.txt", "old/node_modules/d.js"})
            EXPECT_EQ(content(name), name) << undone.text;
        EXPECT_FALSE(name_is_taken(place / "a.txt") || name_is_taken(place / "old"));
    }
}

// Scripts write over what has the name already, and then delete what they have copied.
TEST_F(FilesOfTheUser, DoNotVanishOnAnotherDiskUnderOneName) {
    const TestFolder disk("/dev/shm");
    // Each photo is 100,000 times the same letter and then its path. The paths have nine letters
    // each, so all three files are 100,009 bytes long and differ only at the very end.
    const std::string photo(100'000, 'x'),
        script = "import os, shutil\nfor n in \"Ann\", \"Kim\", \"Tom\": shutil.move(n + \"/1.jpg\", \"" +
                 (disk / "1.jpg").string() + "\")";
    for (const char* name : {"Ann/1.jpg", "Kim/1.jpg", "Tom/1.jpg"})
        put(name, photo + name);
    // Ann's photo arrives first, Kim's overwrites it and Tom's overwrites Kim's, so two are lost.
    // The originals are deleted after each copy, and the name on the other disk was free when the
    // line began.
    const ToolOutcome moved = run("python3 -c '" + script + "'");
    EXPECT_EQ(moved.data.value("ok", true), false);
    EXPECT_THAT(moved.data.value("files_replaced", ""),
                AllOf(StartsWith("2 "), HasSubstr("Ann/1.jpg is gone"), HasSubstr("Kim/1.jpg is gone")));
    undo();
    for (const char* name : {"Ann/1.jpg", "Kim/1.jpg", "Tom/1.jpg"})
        EXPECT_TRUE(content(name) == photo + name) << name;
    EXPECT_TRUE(fs::is_empty(disk.path()));
}

TEST_F(FilesOfTheUser, StayWhereTheyAreWhenTheirCardIsGone) {
    const TestFolder disk("/dev/shm");
    const fs::path card = disk / "card";
    ASSERT_TRUE(replace_file(card / "film", "film"));
    put("letter", "letter");
    run("mv " + (card / "film").string() + " .");
    // Takes the card away. The film's old folder is gone, and making it anew would put the film
    // where the user doesn't expect it, so undo has to fail and leave the film where it is.
    fs::rename(card, disk / "elsewhere");
    const ToolOutcome undone = undo();
    EXPECT_TRUE(undone.failed());
    EXPECT_THAT(undone.text, HasSubstr("the disk that it came from isn't there"));
    EXPECT_EQ(content("film"), "film");
    EXPECT_FALSE(is_there(card));
    // The failed undo must not have used up the step: with the card back, the same call succeeds.
    fs::rename(disk / "elsewhere", card);
    undo();
    EXPECT_EQ(read_file(card / "film").value_or(""), "film");
    EXPECT_EQ(content("film"), "(none)");
}

// What a film keeps on the disk is no room that was used for copies.
TEST_F(FilesOfTheUser, ComeBackAfterSomethingLargeWasDeleted) {
    put("film", "");
    // Half of the free space by its length, but next to nothing on the disk. If this length
    // counted as room used for copies, there would be none left for the small photo below.
    fs::resize_file(folder / "film", fs::space(folder).available / 2); // takes no room itself
    put("photo", std::string(3 << 20, 'x'));
    user_agrees = true; // there is no room to copy it
    EXPECT_THAT(run("rm film").data.value("disk_space", ""), HasSubstr("after three days"));
    EXPECT_FALSE(run("echo small > photo").data.contains("undo_warning"));
    // The photo is small by now, so deleting it is no reason to speak of disk space.
    EXPECT_FALSE(call("delete_file", {{"path", folder / "photo"}}).data.contains("disk_space"));
    // Takes back the deletion and then the overwriting, which gives the photo its 3 MiB again. The
    // deleted film is an earlier step and stays as it is.
    undo();
    undo();
    EXPECT_EQ(fs::file_size(folder / "photo"), 3u << 20);
}

TEST_F(FilesOfTheUser, AreNotDeletedByWhatIsTypedIntoAJobEither) {
    add_job_tools(agent.tools, agent.jobs, agent.guard_settings);
    agent.services.jobs = [&] { return agent.jobs.agent_jobs_list(); };
    put("Invoices/1.pdf", "text");
    // The shell starts once in the folder itself and once in the home above it. In the second
    // round "rm -rf Invoices" means his files only after the typed "cd Documents", so the guard
    // has to keep track of where the shell is.
    for (const fs::path& begins_in : {folder, agent.home.path()}) {
        mandate = std::make_shared<Mandate>();
        const ToolOutcome shell = call("job_start", {{"command", "bash"}, {"cwd", begins_in.string()}});
        const auto type = [&](const std::string& line) {
            return call("job_write", {{"job_id", shell.data["job_id"]}, {"input", line}}).text;
        };
        if (begins_in != folder) type("cd Documents");
        EXPECT_THAT(type("rm -rf Invoices"), HasSubstr("declined this risky command")) << begins_in;
        EXPECT_EQ(content("Invoices/1.pdf"), "text");
    }
    // The shells would otherwise go on waiting for input after the test.
    agent.jobs.stop_all();
}

// Static programs and Go's call the system past every library, and some scripts give others an empty
// environment.
TEST_F(FilesOfTheUser, ComeBackFromWhateverProgram) {
    // Starts its arguments with an empty environment, so nothing that relies on a variable reaches
    // the program.
    put("tool.py", "import subprocess, sys\nsubprocess.run(sys.argv[1:], env={})\n");
    // One script writes into the files as they are, the other replaces them with a new file of the
    // same name. Both also touch a hidden folder and delete in a nested one.
    put("short.sh", "for f in *.txt .github/*.yml; do echo short > \"$f\"; done; rm deep/er/*.md\n");
    put("swap.sh",
        "for f in *.txt .github/*.yml; do echo short > new; mv new \"$f\"; done; rm deep/er/*.md\n");
    for (const char* line :
         {"busybox sh swap.sh", "sh short.sh", "busybox sh short.sh", "env -i /bin/sh short.sh",
          "python3 tool.py /bin/sh short.sh", "python3 tool.py \"$(command -v busybox)\" sh short.sh"}) {
        put("a.txt", "a");
        put(".github/b.yml", "b");
        put("deep/er/c.md", "c");
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
        // Makes sure that the script has run as meant before the undo is judged: two files hold
        // "short" and the third is gone.
        EXPECT_EQ(content("a.txt") + content(".github/b.yml") + content("deep/er/c.md"),
                  "short\nshort\n(none)");
        const ToolOutcome undone = undo();
        EXPECT_EQ(content("a.txt") + content(".github/b.yml") + content("deep/er/c.md"), "abc")
            << line << undone.text;
    }
}

TEST_F(FilesOfTheUser, ComeBackFromTheTrashAndFromHisSettings) {
    put("old/a.txt", "a");
    put("b.txt", "b");
    const fs::path settings = agent.home / ".config/i3/config", cache = agent.home / ".cache/i3/state";
    for (const fs::path& file : {settings, cache})
        ASSERT_TRUE(replace_file(file, "mine"));
    // The pattern matches the settings and the cache alike, and both are overwritten. Only the
    // settings are expected back, since programs make a cache again by themselves; hence "mine"
    // followed by "its".
    run("python3 -c \"import pathlib\nfor f in pathlib.Path('" + agent.home.path().string() +
        "').glob('.c*/i3/*'): f.write_text('its')\"");
    undo();
    EXPECT_EQ(read_file(settings).value() + read_file(cache).value(), "mineits");

    // HOME points gio to the agent's home, so that the trash lies there. A folder and a file go
    // into it with one call and must come back with one undo.
    EXPECT_EQ(run("HOME=" + agent.home.path().string() + " gio trash old b.txt").data.value("stderr", ""),
              "");
    EXPECT_EQ(content("old/a.txt") + content("b.txt"), "(none)(none)");
    const ToolOutcome undone = undo();
    EXPECT_EQ(content("old/a.txt") + content("b.txt"), "ab") << undone.text;
}

// He goes on working while a long command runs.
TEST_F(FilesOfTheUser, KeepWhatHeWritesWhileACommandRuns) {
    // Holds the command in the middle of its work: it makes the file "ready" and waits until
    // somebody removes it.
    const std::string wait = "touch ready; while [ -e ready ]; do sleep 0.01; done; ";
    const auto run_while = [&](const std::string& line, const std::function<void()>& user) {
        // Plays the user: waits for the command to reach its pause, does his part and lets it go
        // on. The thread is joined when this function ends, so his part is done before the checks
        // begin.
        const std::jthread writer([&] {
            while (!is_there(folder / "ready"))
                std::this_thread::sleep_for(1ms);
            user();
            fs::remove(folder / "ready");
        });
        EXPECT_EQ(run(line).data.value("ok", false), true) << line;
    };
    const auto append = [&](const std::string& name) {
        std::ofstream(folder / name, std::ios::app) << "from the user\n";
    };
    // The command reads the chapter, changes it by name, or changes it without naming it; the user
    // saves it anew or appends to it. Taking back the command's part must not cost him his line in
    // any of the six combinations.
    for (const std::string before : {"cat chapter.txt; ", "sed -i s/1/2/ chapter.txt; ",
                                     "python3 -c \"open('chapter' + '.txt', 'a').write('2')\"; "})
        for (const bool saves_anew : {false, true}) {
            put("chapter.txt", "chapter 1\n");
            run_while(before + wait, [&] {
                saves_anew ? put("chapter.txt", content("chapter.txt") + "from the user\n")
                           : append("chapter.txt");
            });
            const ToolOutcome undone = undo();
            EXPECT_THAT(content("chapter.txt"), HasSubstr("from the user")) << before << undone.text;
        }

    put("page.html", "old");
    // Here he writes first and the command overwrites him. What has to come back is "his", the
    // text just before the command's write, and not the "old" that stood there when the command
    // began.
    run_while(wait + "python3 -c \"open('page' + '.html', 'w').write('made')\"",
              [&] { put("page.html", "his"); });
    EXPECT_EQ(content("page.html"), "made");
    undo();
    EXPECT_EQ(content("page.html"), "his");
}

// It goes on behind its call, and may still be at it when the user wants it undone.
TEST_F(FilesOfTheUser, ComeBackFromWhatRunsInTheBackground) {
    add_job_tools(agent.tools, agent.jobs, agent.guard_settings);
    agent.services.jobs = [&] { return agent.jobs.agent_jobs_list(); };
    // Overwrites each file it finds, renames one, and only then prints "done". Its length of stay
    // is filled in, so the same program can be over at once or still running when the undo comes.
    const std::string line =
        "python3 -c \"import os, time\nfor f in os.listdir('.'): open(f, 'w').write('short')\n"
        "os.rename('b.txt', 'c.txt'); print('done', flush=True); time.sleep(LONG)\"";
    const auto start = [&](const std::string& tool, const char* seconds, Json more) {
        put("a.txt", "long a");
        put("b.txt", "long b");
        more.update({{"command", replace_all(line, "LONG", seconds)}, {"cwd", folder.string()}});
        return call(tool, more);
    };
    const auto expect_all_back = [&] {
        const ToolOutcome undone = undo();
        EXPECT_EQ(content("a.txt") + content("b.txt") + content("c.txt"), "long along b(none)")
            << undone.text;
        EXPECT_THAT(undo().data.value("error", ""), StartsWith("Nothing to undo"));
    };
    // Makes the call return once the program has printed "done", that is, after its last change.
    // The checks need no guess at how long that takes.
    const Json until_done = {{"ready_when", "done"}, {"wait_ms", 60'000}};
    EXPECT_EQ(start("job_start", "0", until_done).data["matched"], true);
    expect_all_back();

    const ToolOutcome long_job = start("job_start", "600", until_done);
    EXPECT_EQ(long_job.data["matched"], true);
    expect_all_back();
    // Written after the undo while the job still runs. Stopping the job then must neither count
    // his text as the job's work nor make the step available a second time.
    put("a.txt", "long a, and more");
    call("job_stop", {{"job_id", long_job.data["job_id"]}});
    EXPECT_THAT(undo().data.value("error", ""), StartsWith("Nothing to undo"));

    start("run_command", "0", {{"background", true}});
    // The rename comes after the overwriting, so once c.txt is there all changes have been made.
    while (content("c.txt") == "(none)")
        std::this_thread::sleep_for(1ms);
    expect_all_back();

    put("typed.txt", "mine");
    const ToolOutcome shell = call("job_start", {{"command", "bash"}, {"cwd", folder.string()}});
    // The shell itself was started without any change to a file. What is typed into it later has
    // to be undone just the same.
    call("job_write", {{"job_id", shell.data["job_id"]},
                       {"input", "for f in typed.*; do sed -i s/mine/its/ $f; done; echo done"}});
    while (content("typed.txt") == "mine")
        std::this_thread::sleep_for(1ms);
    undo();
    EXPECT_EQ(content("typed.txt"), "mine");
    agent.jobs.stop_all();
}

// Nobody waits then for the record of what it has done, which is there all the same.
TEST_F(FilesOfTheUser, ComeBackFromACommandThatWasStopped) {
    put("a.txt", "a");
    put("b.txt", "b");
    {
        // Waits for "ready", which the line makes after both changes, so the stop always falls
        // into the long sleep and never between the changes.
        const std::jthread user([&] {
            while (!is_there(folder / "ready"))
                std::this_thread::sleep_for(1ms);
            stop.request_stop();
        });
        EXPECT_TRUE(run("sed -i s/a/x/ a.txt; mv b.txt c.txt; touch ready; sleep 600").failed());
    }
    EXPECT_EQ(content("a.txt") + content("b.txt"), "x(none)");
    // A stop source that was used stays stopped, and the call of the undo would be over before it
    // began. The undo then also removes c.txt and "ready", which the line had made.
    stop = std::stop_source();
    const ToolOutcome undone = undo();
    EXPECT_EQ(content("a.txt") + content("b.txt") + content("c.txt") + content("ready"), "ab(none)(none)")
        << undone.text;
}

TEST_F(FilesOfTheUser, AreToldOfWhereACommandHasOnlyDoneAPart) {
    put("a.txt", "a");
    // The limit of one second ends the long sleep, so the command is cut off after its first part.
    const auto note_after = [&](const std::string& command) {
        return call("run_command", {{"command", command}, {"cwd", folder}, {"timeout_seconds", 1}})
            .data.value("note", "");
    };
    // Running this line again would append a second time, so the model has to hear that a file has
    // changed. Where the line has only made a new file, as below, no old content is at stake.
    EXPECT_THAT(note_after("echo a >> a.txt; sleep 600"), HasSubstr("have other content now"));
    EXPECT_THAT(note_after("echo new > new.txt; sleep 600"), Not(HasSubstr("have other content now")));
}

// There he may be at work himself: nobody can tell what is the task's.
TEST_F(FilesOfTheUser, StayAsTheyAreWhereHeUsesAServerOfTheTask) {
    add_job_tools(agent.tools, agent.jobs, agent.guard_settings);
    put("notebook.txt", "old");
    // The program listens on any free port, which makes it a server that the user may be using. It
    // then makes a log and overwrites the notebook, whose name it puts together as it runs.
    const std::string serve = "python3 -c \"import socket, time\nopen('log', 'w')\ns = socket.socket()\n"
                              "s.bind(('127.0.0.1', 0)); s.listen()\n"
                              "open('note' + 'book.txt', 'w').write('new'); print('done', flush=True)\n"
                              "time.sleep(600)\"";
    call("job_start",
         {{"command", serve}, {"cwd", folder.string()}, {"ready_when", "done"}, {"wait_ms", 60'000}});
    // A plain undo removes the log but leaves the notebook, since the new text could have come
    // from the user by way of the server. Asked again, it says why; with the path named, it is
    // clear what is meant and the old text returns.
    undo();
    EXPECT_EQ(content("notebook.txt"), "new");
    EXPECT_EQ(content("log"), "(none)") << "that was the program's own";
    EXPECT_THAT(undo().data.value("error", ""), HasSubstr("nobody can tell"));
    call("undo_edit", {{"path", folder / "notebook.txt"}});
    EXPECT_EQ(content("notebook.txt"), "old");
    agent.jobs.stop_all();
}

// As a disk image of 3 GB, of which the disk holds nothing yet.
TEST_F(FilesOfTheUser, AreChangedWithoutACopyOnlyIfHeAgrees) {
    put("disk.img", "");
    fs::resize_file(folder / "disk.img", 3ULL << 30);
    // Gives 0 for a missing file, since fs::file_size would throw and end the test there.
    const auto size = [&] { return is_there(folder / "disk.img") ? fs::file_size(folder / "disk.img") : 0; };
    // The tool refuses by itself and asks nobody, while a command line that does the same kind of
    // harm puts the question to the user.
    EXPECT_THAT(call("delete_file", {{"path", folder / "disk.img"}}).text, HasSubstr("Not deleted"));
    EXPECT_EQ(questions().size(), 0u);
    EXPECT_THAT(run("truncate -s 5 disk.img").text, HasSubstr("declined"));
    EXPECT_EQ(questions().size(), 1u);
    EXPECT_EQ(size(), 3ULL << 30);

    user_agrees = true;
    EXPECT_TRUE(run("truncate -s 5 disk.img").data.contains("undo_warning"));
    EXPECT_EQ(size(), 5u);

    fs::resize_file(folder / "disk.img", 3ULL << 30);
    mandate = std::make_shared<Mandate>();
    // A rule that allows the command takes the place of the question. user_agrees is still true
    // here, so the size alone would prove nothing; the unchanged number of questions does.
    ASSERT_TRUE(agent.guard_settings.guard_set({.allow = {"run_command:truncate *"}}));
    const std::size_t before = questions().size();
    run("truncate -s 5 disk.img");
    EXPECT_EQ(size(), 5u);
    EXPECT_EQ(questions().size(), before);
}

// As on a full disk, or one that can't be written to.
TEST_F(FilesOfTheUser, AreNotChangedUnaskedWhereNoCopyCanBeKept) {
    const fs::path copies = agent.backend.folder() / "undo";
    fs::remove_all(copies);
    // A plain file now stands where the folder for copies should be, so no copy can be made
    // beneath it.
    ASSERT_TRUE(replace_file(copies, ""));
    const std::function<ToolOutcome()> ways[] = {
        [&] { return write("speech.txt", "Thanks\n"); },
        [&] { return run("echo Thanks > speech.txt"); },
        [&] { return run("sed -i s/friends/all/ speech.txt"); },
        [&] { return run("sort -r -o speech.txt speech.txt"); },
        [&] { return run("python3 -c 'open(\"speech\" + \".txt\", \"w\").write(\"Thanks\")'"); },
    };
    for (const auto& way : ways) {
        mandate = std::make_shared<Mandate>();
        put("speech.txt", "Dear friends\nmy own words\n");
        // Shows the file first, so that what is tested is the missing copy and not a refusal for a
        // file that the task hasn't seen.
        run("cat speech.txt");
        EXPECT_EQ(asked_by([&] { EXPECT_THAT(way().text, HasSubstr("declined")); }), 1u);
        EXPECT_EQ(content("speech.txt"), "Dear friends\nmy own words\n");
    }
    EXPECT_EQ(asked_by([&] { write("new.txt", "text"); }), 0u) << "nothing is lost by it";

    user_agrees = true;
    // With his consent the same ways go through, but the call warns, and a later undo has to admit
    // that it can't help. The text must really have changed: the sort, for one, puts the second
    // line first.
    for (const auto& way : ways) {
        mandate = std::make_shared<Mandate>();
        put("speech.txt", "Dear friends\nmy own words\n");
        run("cat speech.txt");
        EXPECT_TRUE(way().data.contains("undo_warning"));
        EXPECT_TRUE(undo().data.contains("error"));
        EXPECT_NE(content("speech.txt"), "Dear friends\nmy own words\n");
    }
}

// Who then asks for an undo doesn't mean what an earlier call has done.
TEST_F(FilesOfTheUser, AreNotPromisedToComeBackWhereNoListCanBeWritten) {
    for (const char* line : {"touch new.txt", "sed -i s/a/x/ a.txt"}) {
        mandate = std::make_shared<Mandate>();
        put("a.txt", "a");
        // The task's list of changes would lie in a folder of this name. A file in its place makes
        // the copies' folder usable but not this task's part of it.
        ASSERT_TRUE(replace_file(agent.backend.folder() / "undo" / mandate->id, ""));
        EXPECT_THAT(run(line).data.value("undo_warning", ""), HasSubstr(".txt")) << line;
        // There is nothing on record for this task, so the undo must say why instead of falling
        // back on something older.
        EXPECT_THAT(undo().data.value("error", ""), HasSubstr("could not be noted")) << line;
        EXPECT_TRUE(is_there(folder / "new.txt"));
    }
}

// Named by its first call alone: what else is in its window nobody can see from here.
TEST_F(FilesOfTheUser, AreNotChangedBehindAnOpenEditor) {
    const Json edit = {{"path", folder / "letter.txt"}, {"old_text", "Sir"}, {"new_text", "Madam"}};
    // The mark for unsaved work differs by editor and stands before or after the name. A title
    // without one refuses nothing, nor does a longer name that merely contains this one, nor the
    // same name in another folder, where the title tells it.
    const std::pair<const char*, bool> titles[] = {
        {"*letter.txt - Mousepad", true},
        {"● letter.txt - app - Visual Studio Code", true},
        {"letter.txt • - Zed", true},
        {"*letter.txt (~/Documents) - gedit", true},
        {"*letter.txt (~/Desktop) - gedit", false},
        {"letter.txt - Mousepad", false},
        {"*old-letter.txt - Mousepad", false},
        {"*letter.txt.bak - Mousepad", false},
    };
    for (const auto& [title, is_refused] : titles) {
        // The second call of a task is let through, so each title needs a task that hasn't been
        // refused yet.
        mandate = std::make_shared<Mandate>();
        put("letter.txt", "Dear Sir\n");
        agent.windows.windows = {{.id = 7, .title = title}};
        const ToolOutcome first = call("edit_file", edit);
        EXPECT_EQ(first.failed(), is_refused) << title;
        if (!is_refused) continue;
        EXPECT_THAT(first.data.value("error", ""), HasSubstr(title));
        EXPECT_EQ(content("letter.txt"), "Dear Sir\n");
        EXPECT_FALSE(call("edit_file", edit).failed()) << "the same call again is meant";
    }
}

TEST_F(FilesOfTheUser, AreNotChangedBehindOurOwnEditor) {
    put("letter.txt", "Dear Sir\n");
    fs::create_symlink(folder, agent.home / "Letters");
    // The editor has the file open by way of a link, while the calls below use its real path.
    // Comparing the two as texts would miss that they are the same file.
    std::optional<fs::path> unsaved = agent.home / "Letters" / "letter.txt";
    // Reads the variable at each call, so resetting it below has the effect of saving the file.
    agent.services.unsaved_file = [&] { return unsaved; };
    const std::function<ToolOutcome()> ways[] = {
        [&] {
            return call("edit_file",
                        {{"path", folder / "letter.txt"}, {"old_text", "Sir"}, {"new_text", "Madam"}});
        },
        [&] { return run("sed -i s/Sir/Madam/ letter.txt"); },
        [&] { return call("delete_file", {{"path", folder / "letter.txt"}}); }};
    for (const auto& way : ways) {
        mandate = std::make_shared<Mandate>();
        EXPECT_THAT(way().data.value("error", ""), HasSubstr("not saved yet"));
        EXPECT_EQ(content("letter.txt"), "Dear Sir\n");
    }
    unsaved.reset(); // he has saved it
    EXPECT_FALSE(ways[0]().failed());
    EXPECT_EQ(content("letter.txt"), "Dear Madam\n");
}

// A Mac takes "ä" apart.
// Code puts its paths together as it runs.
TEST_F(FilesOfTheUser, StayClosedWhereHeHasForbiddenThem) {
    // The rule says "Private" and the folder is "private", so the rule must hold however the
    // letters are written.
    ASSERT_TRUE(agent.guard_settings.guard_set({.deny = {"~/Documents/Private/*"}}));
    put("private/diary.txt", "mine");
    put("open.txt", "all");
    const std::string code =
        "python3 -c 'import os; from pathlib import Path; p = Path(\"pri\" + \"vate\") / \"diary.txt\"; ";
    // Reading, writing, deleting and renaming must each fail, and so must the detour of giving the
    // file a second name by a hard or symbolic link and reading that.
    for (const char* way : {"print(p.read_text())", "p.write_text(\"x\")", "os.remove(p)", "p.rename(\"x\")",
                            "os.link(p, \"x\"); print(open(\"x\").read())",
                            "os.symlink(p.resolve(), \"x\"); print(open(\"x\").read())"}) {
        const Json result = run(code + way + "'").data;
        EXPECT_EQ(result.value("ok", true), false) << way;
        EXPECT_EQ(result.value("stdout", ""), "") << way;
        EXPECT_EQ(content("private/diary.txt"), "mine") << way;
        // A link left by one way would be in the way of the next, which uses the same name.
        fs::remove(folder / "x");
    }
    // The same code before the last step, but with another file: Python itself may run, and only
    // the forbidden file is closed to it.
    EXPECT_EQ(run(code + "print(Path(\"open.txt\").read_text())'").data["stdout"], "all\n");
}

TEST_F(FilesOfTheUser, AreFoundHoweverTheirLettersAreWritten) {
    // The two names look the same but differ in their bytes: the first has an "a" followed by a
    // combining mark, the second one single character for both.
    const std::string of_a_mac = "Ga\u0308steliste.txt", as_written = "G\u00e4steliste.txt";
    put(of_a_mac, "Ann\n");
    EXPECT_EQ(call("read_file", {{"path", folder / as_written}}).data.value("content", ""), "Ann\n");
    EXPECT_FALSE(write(as_written, "Ann\nBen\n").failed());
    EXPECT_EQ(content(of_a_mac), "Ann\nBen\n");
    // The write must have gone to the file that is there. A second one beside it would look like
    // the same name twice.
    EXPECT_FALSE(is_there(folder / as_written));
    // The search has to bridge the two spellings as well, with a small first letter and with a
    // wildcard.
    for (const char* name : {"g\u00e4ste", "G\u00e4ste*"})
        EXPECT_EQ(call("find_files", {{"name_contains", name}, {"root", folder}}).data.value("count", 0), 1);
}

TEST_F(FilesOfTheUser, AreFilledInWhereATemplateHasABlank) {
    const std::string letter = folder / "letter.odt";
    put("letter.odt", "");
    // The name appears in a placeholder and in a field, the town in a placeholder that is not
    // meant. The frame with a paragraph of its own comes first, so the inner paragraph ends before
    // the outer one does.
    const std::string make = "import sys, zipfile; zipfile.ZipFile(sys.argv[1], 'w').writestr('content.xml', "
                             "'<text:p><draw:frame><text:p>Logo</text:p></draw:frame><text:placeholder "
                             "type=\"text\">&lt;Name&gt;</text:placeholder>, <text:placeholder>&lt;Town&gt;"
                             "</text:placeholder><text:user-field-get text:name=\"n\">&lt;Name&gt;"
                             "</text:user-field-get></text:p>')";
    ASSERT_TRUE(run_process({{"python3", "-c", make, letter}}).value().succeeded());
    EXPECT_EQ(run(line_that_changes(letter, "<Name>", "Ann & Co")).data.value("stdout", ""), "2 changed\n");
    // Both places with the name are replaced by plain text without the element around it, and the
    // "&" is escaped, as the XML would be broken otherwise.
    EXPECT_THAT(run("unzip -p letter.odt content.xml").data.value("stdout", ""),
                HasSubstr("</draw:frame>Ann &amp; Co, <text:placeholder>&lt;Town&gt;</text:placeholder>"
                          "Ann &amp; Co</text:p>"))
        << "a field would show its old value again";
}

TEST_F(FilesOfTheUser, ChangeInAFolderWhereNoRightsCanBeSet) {
    put("letter.odt", "");
    // Python imports a module of this name when it starts. Found through PYTHONPATH, this one
    // makes every os.chmod fail in the command under test, as on a disk that knows no rights.
    put("server/sitecustomize.py",
        "import os\ndef refuse(*_, **__): raise OSError('not here')\nos.chmod = refuse");
    const std::string make = "import zipfile; zipfile.ZipFile('letter.odt', 'w').writestr('content.xml', "
                             "'<text:p>tea 4</text:p>')";
    ASSERT_TRUE(run_process({{"python3", "-c", make}, folder}).value().succeeded());
    const auto change = [&](const char* words, const char* new_words) {
        return run("PYTHONPATH=server " + line_that_changes(folder / "letter.odt", words, new_words)).data;
    };
    EXPECT_EQ(change("tea 4", "tea 5").value("stdout", ""), "1 changed\n");
    // With rights of 0600 the failure matters: the changed document could become readable to more
    // people than the old one. The command must then report the error and leave no half-finished
    // file behind.
    ASSERT_EQ(::chmod((folder / "letter.odt").c_str(), 0600), 0);
    EXPECT_THAT(change("tea 5", "tea 6").value("stderr", ""), HasSubstr("not here"));
    EXPECT_FALSE(is_there(folder / "letter.odt.new"));
}

// A workbook keeps a text once, however many cells show it.
TEST_F(FilesOfTheUser, ChangeInTheCellThatIsMeant) {
    const std::string table = folder / "guests.xlsx";
    put("old/guests.xlsx", "");
    // The target is relative to the folder of the link. The change has to reach the workbook
    // behind it, and the link must still be a link afterwards.
    fs::create_symlink("old/guests.xlsx", table);
    // Text 0 is "Ann" and text 1 is "yes". A1 refers to 0, while B1 and B2 both refer to 1, so
    // changing the shared text would change two cells at once.
    const std::string make =
        "import sys, zipfile; z = zipfile.ZipFile(sys.argv[1], 'w'); "
        "z.writestr('xl/sharedStrings.xml', '<sst><si><t>Ann</t></si><si><t>yes</t></si></sst>'); "
        "z.writestr('xl/worksheets/sheet1.xml', '<row><c r=\"A1\" t=\"s\"><v>0</v></c>"
        "<c r=\"B1\" t=\"s\"><v>1</v></c><c r=\"B2\" s=\"3\" t=\"s\"><v>1</v></c></row>'); z.close()";
    ASSERT_TRUE(run_process({{"python3", "-c", make, table}}).value().succeeded());
    const std::string command = line_that_changes(table, "yes", "no");
    // Without a cell the command changes nothing and names the candidates, with the text beside
    // the first to tell them apart. With the cell added, B2 gets a text of its own and keeps its
    // style 3, while B1 still refers to the shared "yes".
    EXPECT_THAT(run(command).data.value("stderr", ""), HasSubstr("sheet1!B1 (Ann), sheet1!B2"));
    EXPECT_EQ(run(command + " 'sheet1!B2'").data.value("stdout", ""), "1 changed\n");
    EXPECT_THAT(run("unzip -p guests.xlsx").data.value("stdout", ""),
                testing::AllOf(HasSubstr("<t>yes</t>"), HasSubstr(R"(r="B1" t="s"><v>1</v>)"),
                               HasSubstr(R"(r="B2" s="3" t="inlineStr"><is><t>no</t>)")));
    EXPECT_TRUE(fs::is_symlink(table));
}

TEST_F(FilesOfTheUser, HaveTimesThatAreChangedAsTheyAreShown) {
    put("hours.xlsx", "");
    put("hours.ods", "");
    // A workbook stores a time as a part of the day: 0.5 is noon. Both files hold a plain 0.5
    // beside a real time, told apart by the cell's style in one and by its value type in the
    // other. The 0.500001 is 43,200.09 seconds, which still shows as 12:00:00.
    const std::string make =
        "import zipfile; z = zipfile.ZipFile('hours.xlsx', 'w'); "
        "z.writestr('xl/styles.xml', '<cellXfs><xf numFmtId=\"0\"/><xf numFmtId=\"20\"/></cellXfs>'); "
        "z.writestr('xl/worksheets/sheet1.xml', '<row><c r=\"A1\"><v>0.5</v></c>"
        "<c r=\"B1\" s=\"1\"><v>0.500001</v></c></row>'); z.close(); "
        "z = zipfile.ZipFile('hours.ods', 'w'); "
        "z.writestr('mimetype', 'application/vnd.oasis.opendocument.spreadsheet'); "
        "z.writestr('content.xml', '<table:table table:name=\"S\"><table:table-row>"
        "<table:table-cell office:value-type=\"float\" office:value=\"0.5\"/><table:table-cell "
        "office:value-type=\"time\" office:time-value=\"PT12H00M00S\"/></table:table-row></table:table>')";
    ASSERT_TRUE(run_process({{"python3", "-c", make}, folder}).value().succeeded());
    for (const auto& [file, changed] : std::vector<std::pair<std::string, std::string>>{
             {"hours.xlsx", R"(<v>0.5</v></c><c r="B1" s="1"><v>0.75</v>)"},
             {"hours.ods", R"(office:value="0.5"/><table:table-cell office:value-type="time" )"
                           R"(office:time-value="PT18H00M00S"><text:p>18:00</text:p>)"}}) {
        const auto change = [&](const char* time) {
            return run(line_that_changes(folder / file, "12:00:00", time));
        };
        // "18" could be an hour or just a number, so the command asks for a clear form. With 18:00
        // the time becomes 0.75, or PT18H00M00S in the other format, and the plain 0.5 stays.
        EXPECT_THAT(change("18").data.value("stderr", ""), HasSubstr("a time as 07:30"));
        change("18:00");
        EXPECT_THAT(run("unzip -p " + file).data.value("stdout", ""), HasSubstr(changed));
    }
}

// Programs that add a row count the columns there.
TEST_F(FilesOfTheUser, HaveTablesThatOtherProgramsCanGoOnWith) {
    call("create_document",
         {{"path", folder / "prices"}, {"markdown", "|Article|Price|\n|---|---|\n|Nail|1|"}});
    // The grid has to list one entry for each column ahead of the first row: two columns of equal
    // width, 4,819 each and 9,638 together.
    EXPECT_THAT(run("unzip -p prices.docx word/document.xml").data.value("stdout", ""),
                HasSubstr(R"(<w:tblGrid><w:gridCol w:w="4819"/><w:gridCol w:w="4819"/></w:tblGrid><w:tr>)"));
}

TEST_F(FilesOfTheUser, KeepThePicturesOfADocument) {
    const auto create = [&] {
        return call("create_document",
                    {{"path", folder / "minutes"}, {"markdown", "Dear **Sir** Smith & Sons"}});
    };
    EXPECT_FALSE(create().failed());
    EXPECT_FALSE(create().failed()) << "its own";
    // For a new task the document is no longer its own work, so creating it again is refused and
    // the answer shows the text, as with plain files.
    mandate = std::make_shared<Mandate>(); // next week
    EXPECT_THAT(create().data.value("content", ""), HasSubstr("Smith"));

    // As Word saves it: with more parts, and a sentence in many pieces.
    const std::string document = folder / "minutes.docx";
    const std::string add_a_picture =
        "import sys, zipfile; "
        "zipfile.ZipFile(sys.argv[1], 'a').writestr('word/media/a.png', b'picture')";
    ASSERT_TRUE(run_process({{"python3", "-c", add_a_picture, document}}).value().succeeded());
    // This task has just been shown the text, which would be enough for a plain file. It isn't
    // here, since writing the document anew from Markdown would drop the picture.
    EXPECT_THAT(create().data.value("error", ""), HasSubstr("pictures and styles"));

    const ToolOutcome edited =
        call("edit_file", {{"path", document}, {"old_text", "Sir Smith"}, {"new_text", "Madam <Jones>"}});
    const std::string advice = edited.data.value("error", "");
    EXPECT_THAT(advice, Not(HasSubstr("UTF-8")));
    // If the advice held no command, find() would give npos and substr would throw. The smaller of
    // the two positions gives an empty command instead, and the check below fails with the advice
    // printed.
    std::string command = advice.substr(std::min(advice.find("python3"), advice.size()));
    // "Sir" is bold and the rest is not, so the words lie in separate pieces of the document and
    // have to be found across them. The new words hold characters that XML needs escaped.
    command = replace_all(replace_all(command, "OLD WORDS", "Sir Smith &"), "NEW WORDS", "Madam <Jones> &");
    EXPECT_EQ(run(command).data.value("stdout", ""), "1 changed\n") << advice;
    EXPECT_THAT(extract_document_text(document).value(), HasSubstr("Dear Madam <Jones> & Sons"));
    EXPECT_TRUE(ZipArchive::open(Descriptor(::open(document.c_str(), O_RDONLY | O_CLOEXEC)))
                    ->has("word/media/a.png"));
    // The document was changed by a command from the advice and not by a file tool; it comes back
    // like any other file.
    undo();
    EXPECT_THAT(extract_document_text(document).value(), HasSubstr("Dear Sir Smith"));
}

} // namespace
} // namespace zizo
