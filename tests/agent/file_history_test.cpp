/*
 * Makes file changes with the real tools, takes them back through undo_edit, and compares
 * contents, permissions and replies. Each change runs between keep(), which has to see the files
 * before the tool does, and call_ended(), which closes the record. The copies lie on disk below
 * the test home's undo folder, one folder for each run, so a history built anew over that folder
 * can go on where the last one ended. Many tests also play the user, who writes, links or forbids
 * a file behind the tools' back before the undo.
 */
#include "agent/safety/changed_paths.h"
#include "agent/state/file_history.h"
#include "agent/state/paths.h"
#include "agent/tools/files/files.h"
#include "agent/tools/files/undo.h"
#include "base/descriptor.h"
#include "support/test_clock.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fcntl.h>

namespace zizo {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class FileHistoryOfAgent : public testing::Test, protected ToolCalls {
protected:
    // The mandate bears the name that change() takes as its default run, so a plain undo() finds
    // those changes as its own task's. Tests that write under another run name rely on the
    // difference.
    FileHistoryOfAgent() {
        mandate = std::make_shared<Mandate>("main");
        add_file_tools(tools);
        start_program();
    }

    // Plays a restart: emplace destroys the history held so far and builds one over the same
    // folder, so whatever it knows afterwards has come from disk. The undo tool is added again to
    // go with the new history.
    void start_program() {
        history.emplace(home / "undo", clock);
        add_undo_tool(tools, *history, past_tasks, guard_settings);
    }
    // The order matters: keep() must come before the call, while the old content is still there,
    // and paths_changed_by() must read the arguments before they are moved into the call. What
    // comes back is the warning, if there is one, that no copy could be kept; the outcome of the
    // tool itself is dropped.
    std::optional<std::string> change(const std::string& tool, Json arguments,
                                      const std::string& run = "main") {
        const auto kept = history->keep(run, tool, paths_changed_by({tool, arguments}));
        call(tool, std::move(arguments));
        return history->call_ended(kept).warning;
    }
    auto write(const std::string& name, const std::string& text, const std::string& run = "main") {
        return change("write_file", {{"path", home / name}, {"content", text}}, run);
    }
    Json undo(const Json& arguments = Json::object()) { return call("undo_edit", arguments).data; }
    // With an error code, a folder that can't be opened gives an end iterator instead of an
    // exception, so a history that has put nothing aside yet yields an empty list.
    std::vector<fs::path> files_taken_back() {
        std::error_code none;
        const fs::directory_iterator found(home / "undo/taken-back", none);
        return {fs::begin(found), fs::end(found)};
    }
    // A file that is gone reads as "(none)", so tests can compare and join contents without asking
    // first whether the file exists.
    std::string content(const std::string& name) { return read_file(home / name).value_or("(none)"); }

    // Members are built in the order of their declaration: home and clock must stay above those
    // whose initialisers use them.
    TestHome home;
    TestClock clock;
    GuardSettings guard_settings{home / "settings"};
    PastTasks past_tasks{home / "tasks", clock};
    std::optional<FileHistory> history;
};

// a.txt goes through four changes, one, two, three and the delete, with a restart after the second
// and after the last. Undoing the delete therefore leaves three older versions, and the walk back
// is three, two, one, no file. The change of b.txt in between must not be touched while a.txt is
// named.
TEST_F(FileHistoryOfAgent, WalksBackChangeByChangeAlsoAfterARestart) {
    write("a.txt", "one");
    write("a.txt", "two");
    start_program();
    write("a.txt", "three");
    write("b.txt", "other");
    change("delete_file", {{"path", home / "a.txt"}});
    start_program();

    const Json a = {{"path", home / "a.txt"}};
    EXPECT_EQ(undo(a), (Json{{"undone", true},
                             {"path", home / "a.txt"},
                             {"detail", "Restored " + (home / "a.txt").string() +
                                            " to how it was before the delete_file."},
                             {"older_versions_available", 3}}));
    // Nothing stood at the path when the delete was undone, so there was nothing to put aside.
    EXPECT_THAT(files_taken_back(), testing::IsEmpty());
    EXPECT_EQ(content("a.txt"), "three");
    undo(a);
    EXPECT_EQ(content("a.txt"), "two");
    undo(a);
    EXPECT_EQ(content("a.txt"), "one");
    const Json last = undo(a);
    EXPECT_THAT(last.at("detail").get<std::string>(),
                HasSubstr(" - it did not exist before the agent created it."));
    EXPECT_EQ(last.at("older_versions_available"), 0);
    EXPECT_EQ(content("a.txt"), "(none)");
    EXPECT_THAT(undo(a).at("error").get<std::string>(), StartsWith("Nothing to undo"));
    EXPECT_EQ(content("b.txt"), "other");
}

// As a server that watches it, or a container that has it mounted: by the file, and not by its name.
TEST_F(FileHistoryOfAgent, ShowsEachChangeToWhoHasTheFile) {
    // Where sees_changes is true, the tools must write into the existing file, so that whoever
    // holds it open reads the new text. Otherwise the name must get a new file and the holder
    // keeps the old one. The text stays at the head of the file through all changes, because a
    // first line can decide this as well as the extension does.
    struct {
        const char *name, *text;
        bool sees_changes;
    } const cases[] = {{"server.js", "", true},
                       {"server", "#!/usr/bin/env node\n", true},
                       {"run.sh", "", false}, // a shell would go on in the middle of the new text
                       {"run", "#!/bin/bash\n", false},
                       {"build", "", false}};
    for (const auto& each : cases) {
        const std::string text = each.text, one = text + "one", two = text + "two";
        ASSERT_TRUE(create_file(home / each.name, one));
        fs::permissions(home / each.name, fs::perms::owner_all);
        // The descriptor is opened before any change and stays with that file whatever happens to
        // the name. Reading through /proc/self/fd opens the same file afresh from its start, even
        // when the name leads elsewhere by now.
        const Descriptor its_reader(::open((home / each.name).c_str(), O_RDONLY));
        const auto seen = [&] { return read_file(fmt::format("/proc/self/fd/{}", its_reader.get())); };

        change("edit_file", {{"path", home / each.name}, {"old_text", "one"}, {"new_text", "two"}});
        EXPECT_EQ(content(each.name), two);
        EXPECT_EQ(seen(), each.sees_changes ? two : one) << each.name;
        // The new content is shorter than the old, so a write in place that forgot to cut the file
        // would show here as a leftover "two".
        write(each.name, text);
        EXPECT_EQ(seen(), each.sees_changes ? text : one) << each.name;
        undo();
        EXPECT_EQ(seen(), each.sees_changes ? two : one) << each.name;
        undo();
        EXPECT_EQ(content(each.name), one);
        // Both kinds end at "one", for different reasons: a file written in place has been turned
        // back, and a replaced one was never altered under its reader.
        EXPECT_EQ(seen(), one) << each.name;
        EXPECT_EQ(fs::status(home / each.name).permissions(), fs::perms::owner_all);
    }
}

// A copy that was made by a link since, as some backups are, isn't what the agent has changed.
TEST_F(FileHistoryOfAgent, LeavesWhatGotAnotherNameSince) {
    ASSERT_TRUE(create_file(home / "a.txt", "one"));
    write("a.txt", "two");
    fs::create_hard_link(home / "a.txt", home / "backup.txt");
    // Both names lead to one file now, so an undo that wrote in place would turn backup.txt back
    // too. a.txt has to get a file of its own.
    undo();
    EXPECT_EQ(content("a.txt") + content("backup.txt"), "onetwo");
}

TEST_F(FileHistoryOfAgent, KeepsWhatTheUserWroteSince) {
    write("letter.txt", "Dear Bob,\n\nsee you on Monday.\n\nAnn\n");
    write("letter.txt", "Dear Ben,\n\nsee you on Monday.\n\nAnn\n");
    write("new.txt", "one");
    // In the letter the user alters another line than the agent did, so both changes can be told
    // apart. In new.txt nothing of the agent's text is left. The permissions are set after the
    // agent's last write, so an undo has to take them from the file as it is now.
    ASSERT_TRUE(replace_file(home / "letter.txt", "Dear Ben,\n\nsee you on Monday.\n\nYours, Ann\n"));
    ASSERT_TRUE(replace_file(home / "new.txt", "a new chapter"));
    fs::permissions(home / "letter.txt", fs::perms::owner_all);

    EXPECT_THAT(call("undo_edit").text, HasSubstr("has been changed since the write_file"));
    EXPECT_EQ(content("new.txt"), "a new chapter");
    // The refused change of new.txt is passed over this time, and the next older one is merged:
    // Ben goes back to Bob, while "Yours, Ann" stays.
    undo();
    EXPECT_EQ(content("letter.txt"), "Dear Bob,\n\nsee you on Monday.\n\nYours, Ann\n") << "both can stay";
    EXPECT_EQ(fs::status(home / "letter.txt").permissions(), fs::perms::owner_all);
    EXPECT_EQ(content("new.txt"), "a new chapter") << "once more means the call before";
    const ToolOutcome outcome = call("undo_edit", {{"path", home / "new.txt"}});
    EXPECT_EQ(outcome.changed, true);
    EXPECT_EQ(content("new.txt"), "(none)") << "the user was asked";
    // 12 is the length of " is kept in ", so the path starts right behind it; the full stop at the
    // end is cut off below. If the file can't be read, the whole reply stands in for it and shows
    // up in the failure.
    const std::string kept = outcome.text.substr(outcome.text.find(" is kept in ") + 12);
    EXPECT_EQ(read_file(kept.substr(0, kept.size() - 1)).value_or(outcome.text), "a new chapter");

    start_program();
    // What is left is the call that created the letter. Taking that back removes the file, with
    // the user's line in it, so it needs the path to be named.
    EXPECT_TRUE(undo().contains("error")) << "he has written in what would go";
    undo({{"path", home / "letter.txt"}});
    EXPECT_EQ(content("letter.txt"), "(none)");

    // 73 hours are just over the three days after which a run's folder is removed. The new program
    // and the write give the clean-up its occasion, yet what was put aside has to outlast it.
    fs::last_write_time(home / "undo/taken-back", fs::file_time_type::clock::from_sys(clock.now() - 73h));
    start_program();
    write("a.txt", "one");
    EXPECT_EQ(files_taken_back().size(), 3);
}

TEST_F(FileHistoryOfAgent, TakesOnlyItsOwnLinesOutOfAList) {
    // The file before the agent's write, after it, after the user's, and after the undo. An empty
    // undone stands for a refusal, which must leave the file as the user left it.
    struct Case {
        std::string before, left, now, undone;
    };
    const std::string others = "a.txt has been changed since the write_file";
    // First case: the user's line directly follows the agent's, and still only "agent" goes.
    // Second: the user has written in the agent's own line, so it can't be taken out alone. Third:
    // the agent moved z to the end and the user deleted it there, so putting the old order back
    // would bring z back as well.
    for (const Case& each : {Case{"a\nb\n", "a\nb\nagent\n", "a\nb\nagent\nuser\n", "a\nb\nuser\n"},
                             Case{"a\n", "a\nagent\n", "a\nagent, and the user\n", ""},
                             Case{"z\nb\nd\n", "b\nd\nz\n", "b\nd\n", ""}}) { // sorted, and z deleted
        ASSERT_TRUE(replace_file(home / "a.txt", each.before));
        write("a.txt", each.left);
        ASSERT_TRUE(replace_file(home / "a.txt", each.now));
        const ToolOutcome outcome = call("undo_edit");
        EXPECT_EQ(content("a.txt"), each.undone.empty() ? each.now : each.undone) << outcome.text;
        EXPECT_EQ(outcome.text.contains(others), each.undone.empty()) << outcome.text;
    }
}

TEST_F(FileHistoryOfAgent, GoesNoFurtherThanTheLastTask) {
    write("list.txt", "packed", "first");
    write("a.txt", "one", "last");
    write("a.txt", "two", "last");
    // Newest first. The current task, now, has changed nothing, so the undo moves on to last, but
    // it may not go on to first.
    const std::string tasks[] = {"now", "last", "first"};
    const auto undo_last = [&] {
        const Json nothing = Json::object();
        return history->undo_edit_restore(tasks, ToolArguments(nothing),
                                          [](const auto&) { return Result<>(); });
    };
    // One step back leaves a.txt at "one", which is still this task's doing, and the note has to
    // say so.
    EXPECT_THAT(undo_last().data.value("note", ""), HasSubstr("a.txt, which is still so"));
    undo_last();
    EXPECT_EQ(content("a.txt"), "(none)");
    EXPECT_THAT(undo_last().data.value("error", ""), HasSubstr("list.txt"));
    EXPECT_EQ(content("list.txt"), "packed") << "with that he was content";
}

// "weiter" has begun a new one, and he means both.
TEST_F(FileHistoryOfAgent, GoesOnInATaskThatWasInterruptedOnceItWasSaid) {
    write("old.txt", "one", "first");
    write("a.txt", "one", "interrupted");
    write("b.txt", "one", "interrupted");
    write("c.txt", "one", "last");
    const std::string tasks[] = {"now", "last", "interrupted", "first"};
    std::string said;
    // c.txt, of the last task, can go at once. b.txt must still stand after the second call and be
    // gone after the third, since the interrupted task is entered only once the user has been told
    // of it. Six calls are more than there is to undo, which shows that old.txt, from the finished
    // task before, stays out of reach.
    for (int times = 0; times < 6; ++times) {
        const Json nothing = Json::object();
        said += history
                    ->undo_edit_restore(
                        tasks, ToolArguments(nothing), [](const auto&) { return Result<>(); },
                        [](const std::string& task) { return task == "interrupted"; })
                    .data.value("note", "");
        EXPECT_EQ(content("b.txt"), times < 2 ? "one" : "(none)");
    }
    EXPECT_THAT(said, HasSubstr("interrupted, and has changed " + (home / "a.txt").string()));
    EXPECT_EQ(content("a.txt") + content("c.txt") + content("old.txt"), "(none)(none)one");
}

TEST_F(FileHistoryOfAgent, LeavesAloneWhatTheUserHasForbiddenSince) {
    write("a.txt", "one");
    write("a.txt", "two");
    // The rule comes after both writes, so it has to be checked when the undo is asked for, not
    // only when the file was changed.
    ASSERT_TRUE(guard_settings.guard_set({.deny = {"~/a.txt"}}));
    EXPECT_THAT(undo().at("error").get<std::string>(), StartsWith("A deny rule of the user's covers"));
    EXPECT_EQ(content("a.txt"), "two");
}

TEST_F(FileHistoryOfAgent, DoesNothingForAListThatTheAgentHasWritten) {
    ASSERT_TRUE(guard_settings.guard_set({.deny = {"*.pem"}}));
    ASSERT_TRUE(replace_file(home / "key.pem", "key"));
    // Puts a list where the history looks for the first call of run main, though no such call was
    // ever kept.
    const auto forge = [&](const fs::path& path, std::optional<std::string> backup) {
        ASSERT_TRUE(replace_file(home / "undo/main/1/index.json",
                                 write_record(std::vector<Snap>{{1, path, backup, "write_file", 1}})));
    };
    // Here the backup named is a file outside the undo folder, and one that a deny rule covers.
    // Following the list would carry its content to loot.txt.
    forge(home / "loot.txt", home / "key.pem");
    EXPECT_TRUE(undo().contains("error"));
    EXPECT_EQ(content("key.pem"), "key");
    // An entry without a backup stands for a file that did not exist before, so undoing it would
    // mean removing the path, here the user's rules themselves.
    forge(guard_settings.path(), std::nullopt);
    EXPECT_TRUE(undo().contains("error"));
    EXPECT_TRUE(is_there(guard_settings.path()));
}

TEST_F(FileHistoryOfAgent, RemovesWhatWasWrittenThroughALooseLink) {
    // The link's target doesn't exist yet, so writing through the link creates new.txt. That file
    // is what the undo must remove, and not the link, which was there before.
    fs::create_symlink("new.txt", home / "link");
    write("link", "one");
    undo({{"path", home / "link"}});
    EXPECT_FALSE(is_there(home / "new.txt"));
    EXPECT_TRUE(fs::is_symlink(home / "link"));
}

TEST_F(FileHistoryOfAgent, UndoesTheNewestChangeWhenNoFileIsNamed) {
    write("a.txt", "one");
    write("b.txt", "one");
    // A blank path counts as none, and the text "true" is not the boolean, so this undoes a change
    // instead of listing them.
    const Json undone = undo({{"path", "  "}, {"list", "true"}});
    EXPECT_EQ(content("b.txt"), "(none)");
    EXPECT_EQ(content("a.txt"), "one");
    EXPECT_THAT(undone.value("note", ""), HasSubstr("also changed " + (home / "a.txt").string() + ", which"))
        << "who says \"undo that\" may mean both";
}

TEST_F(FileHistoryOfAgent, LeavesOtherTasksAloneUnlessAFileOfTheirsIsNamed) {
    write("a.txt", "one", "chapter");
    // The changes belong to two runs. The second between them gives them different times, so that
    // which one is newer doesn't hang on chance.
    clock.advance(1s);
    write("a.txt", "two", "copilot");
    EXPECT_EQ(undo({{"list", true}}), (Json{{"changes", Json::array()}})); // only its own
    EXPECT_THAT(undo().at("error").get<std::string>(),
                testing::AllOf(StartsWith("Nothing to undo"), HasSubstr((home / "a.txt").string())));
    EXPECT_EQ(content("a.txt"), "two");
    undo({{"path", home / "a.txt"}});
    EXPECT_EQ(content("a.txt"), "one");
}

TEST_F(FileHistoryOfAgent, BringsBackWhatAFileWas) {
    write("script.sh", "echo");
    fs::permissions(home / "script.sh", fs::perms::owner_all);
    fs::create_symlink("script.sh", home / "link");
    change("delete_file", {{"path", home / "script.sh"}});
    change("delete_file", {{"path", home / "link"}});
    // The link comes back while script.sh is still gone, so it must have been kept as a link, with
    // the text of its target, and not as the content it led to.
    undo();
    EXPECT_EQ(fs::read_symlink(home / "link"), "script.sh");
    undo();
    EXPECT_EQ(fs::status(home / "script.sh").permissions(), fs::perms::owner_all);
}

TEST_F(FileHistoryOfAgent, KeepsWhatAFileWasAtFirstAndListsEachOnce) {
    ASSERT_TRUE(create_file(home / "a.txt", "the user's"));
    // a.txt gets 70 versions, "0" to "69", and 40 other files are created in between: 110 changes,
    // but 41 names in the list.
    for (int change = 0; change < 70; ++change) {
        write("a.txt", std::to_string(change));
        if (change < 40) write(std::to_string(change), "new");
    }
    const Json changes = undo({{"list", true}}).at("changes");
    EXPECT_EQ(changes.size(), 41);
    // a.txt was changed last, so it stands first. It was there before the agent's first write, so
    // it is no new file, however often it was written since.
    EXPECT_EQ(changes.at(0),
              (Json{{"path", home / "a.txt"}, {"tool", "write_file"}, {"was_new_file", false}}));
    const Json a = {{"path", home / "a.txt"}};
    undo(a);
    EXPECT_EQ(content("a.txt"), "68");
    // The steps aren't counted: versions in the middle may be dropped, as long as the last step
    // leads to the user's own text.
    while (undo(a).value("older_versions_available", 0) > 0)
        continue;
    EXPECT_EQ(content("a.txt"), "the user's");
}

TEST_F(FileHistoryOfAgent, BringsBackHoweverManyWereDeleted) {
    const auto name = [](int number) { return std::to_string(number) + ".txt"; };
    // Each file holds its own name, so a copy that came back under the wrong name would be
    // noticed.
    for (int file = 0; file < 70; ++file)
        ASSERT_TRUE(create_file(home / name(file), name(file)));
    for (int file = 0; file < 70; ++file)
        change("delete_file", {{"path", home / name(file)}});
    for (int file = 0; file < 70; ++file)
        undo();
    for (int file = 0; file < 70; ++file)
        EXPECT_EQ(content(name(file)), name(file));
}

TEST_F(FileHistoryOfAgent, KnowsNamesThatAreNoUtf8) {
    // The byte FC alone is no valid UTF-8 and can't stand in JSON, so the agent is shown U+FFFD in
    // its place and sends that name back.
    const std::string name = "M\xFCller.txt";
    ASSERT_TRUE(create_file(home / name, "one"));
    const Json shown = {{"path", (home / "M\uFFFDller.txt").string()}};
    change("write_file", {{"path", shown["path"]}, {"content", "two"}});
    change("delete_file", shown);
    EXPECT_FALSE(is_there(home / name));
    // After the delete no file is left to match the shown name with, and after the restart nothing
    // is in memory: only the record on disk can lead to the real name.
    start_program();
    undo(shown);
    EXPECT_EQ(content(name), "two");
    undo(shown);
    EXPECT_EQ(content(name), "one");
}

TEST_F(FileHistoryOfAgent, UndoesNoOtherChangeThanTheLast) {
    write("a.txt", "one");
    write("big", "");
    // Growing the file leaves a hole of 3 GiB, enough to make a copy impossible without filling
    // the disk of the machine that runs the test.
    fs::resize_file(home / "big", 3ull << 30); // takes no room itself
    EXPECT_THAT(write("big", "").value_or(""), StartsWith("There is no room to keep a copy of "));
    // The newest change has no copy. The undo must say so, and not quietly take back an older
    // change that the user didn't mean; asked once more, it goes on to the creation of big.
    EXPECT_THAT(undo().at("error").get<std::string>(), HasSubstr("no copy of the file was kept"));
    EXPECT_EQ(content("a.txt"), "one");
    EXPECT_EQ(content("big"), "");
    undo();
    EXPECT_EQ(content("big"), "(none)");
}

TEST_F(FileHistoryOfAgent, SaysWhatCannotBeUndone) {
    EXPECT_FALSE(change("write_file", {{"path", "scratch.txt"}, {"content", "x"}}));
    EXPECT_FALSE(change("read_file", {{"path", home / "big"}}));
    EXPECT_THAT(undo({{"path", "scratch.txt"}}).at("error").get<std::string>(),
                StartsWith("Nothing to undo"));

    // A plain file stands where the run's folder would have to be made, so keeping a copy fails,
    // and the system's own reason ends up in the warning.
    ASSERT_TRUE(replace_file(home / "undo/other", ""));
    EXPECT_THAT(write("a.txt", "x", "other").value_or(""), EndsWith("a.txt for undo: Not a directory"));
}

TEST_F(FileHistoryOfAgent, LosesNothingOnAFullDisk) {
    const std::string letter(10'000, 'a');
    // Limits how large a file this process may write, which acts like a full disk. The soft limit
    // may not exceed the hard one, hence the min.
    const auto set_room = [](rlim_t bytes) {
        rlimit room{};
        ::getrlimit(RLIMIT_FSIZE, &room);
        room.rlim_cur = std::min(bytes, room.rlim_max);
        ::setrlimit(RLIMIT_FSIZE, &room);
    };
    // A write beyond the limit raises SIGXFSZ, which would end the process by default. Ignored, it
    // makes the write fail with an error that the code can handle. The old handler is put back at
    // the end for the tests that follow.
    const auto signal_before = std::signal(SIGXFSZ, SIG_IGN);
    for (const char* name : {"in/a.txt", "b.txt", "c.txt"})
        ASSERT_TRUE(replace_file(home / name, letter));
    fs::create_hard_link(home / "b.txt", home / "other.txt"); // so it can only be written in place
    const ChangedPath paths[] = {{home / "in/a.txt", ChangedPath::How::deleted},
                                 {home / "b.txt", ChangedPath::How::changed}};
    const auto kept = history->keep("main", "run_command", paths);
    // One call has deleted the first file and cut the second to a single "a".
    fs::remove_all(home / "in");
    fs::resize_file(home / "b.txt", 1);
    history->call_ended(kept);

    set_room(4000);
    // 4000 bytes are too few for the letter's 10,000. b.txt must still hold its "a" afterwards,
    // and not the first 4000 bytes of a write that broke off.
    EXPECT_EQ(undo().value("ok", true), false);
    set_room(RLIM_INFINITY);
    EXPECT_EQ(content("in/a.txt") + content("b.txt"), letter + "a") << "the first needs no room";
    // The failed undo has left the call in the history, so the same request now does the rest.
    const Json undone = undo();
    EXPECT_EQ(undone.value("undone", false), true) << undone;
    EXPECT_EQ(content("in/a.txt") + content("b.txt") + content("c.txt"), letter + letter + letter);
    std::signal(SIGXFSZ, signal_before);
}

TEST_F(FileHistoryOfAgent, ForgetsRunsAfterThreeDays) {
    write("a.txt", "one", "old");
    // Only the folder's time is set back; the clock stays, so the next write falls on the same day
    // as the last look.
    fs::last_write_time(home / "undo/old", fs::file_time_type::clock::from_sys(clock.now() - 73h));
    write("a.txt", "two", "new");
    EXPECT_TRUE(fs::exists(home / "undo/old")); // it looks once a day
    clock.advance(25h);
    write("a.txt", "three", "new");
    EXPECT_FALSE(fs::exists(home / "undo/old"));
    EXPECT_TRUE(fs::exists(home / "undo/new"));
}

TEST(WhatIsDeletedOrReplaced, ComesBackAlsoWhereThereIsNoRoomForCopies) {
    const TestHome home;
    for (const char* name : {"a", "b", "c"})
        ASSERT_TRUE(create_file(home / name, std::string("more than the room: ") + name));
    Keeper keeper(home / "state/undo/call", Keeper::Watches::a_call, 5);
    // mv replaces b and rm removes c, so the old content of both would be lost. That of a lives on
    // under the name b and needs no copy, which is why only b and c are expected. The child
    // process is watched through the environment it is given.
    const auto moved = run_process({.arguments = {"bash", "-c", "mv a b; rm c"},
                                    .folder = home.path(),
                                    .environment = keeper.environment()},
                                   {.limit = 10s});
    ASSERT_TRUE(moved && moved->succeeded());
    std::map<std::string, bool> is_kept;
    for (const FileChange& change : keeper.changes().files)
        if (!change.copy.empty()) is_kept[change.path.filename()] = is_there(change.copy);
    EXPECT_EQ(is_kept, (std::map<std::string, bool>{{"b", true}, {"c", true}}));
}

} // namespace
} // namespace zizo
