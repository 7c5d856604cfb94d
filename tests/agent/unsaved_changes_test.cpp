/*
 * Checks the note that a tool call gets when it touches a document that is open in LibreOffice.
 * The sign of that is a lock file named .~lock.<name># beside the document. KnownFiles carries
 * what was learned from one call to the next, so the order of the calls matters in the second
 * test.
 */
#include "agent/run/calls/open_editors.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

TEST(ADocumentThatIsOpen, MayHaveChangesThatTheCallDoesNotSee) {
    const TestHome home;
    for (const char* file : {"My sums.ods", ".~lock.My sums.ods#", "other.ods"})
        ASSERT_TRUE(create_file(home / file));
    const std::string sums = home / "My sums.ods", other = home / "other.ods";
    // The same file named in three ways: with a tilde, quoted inside a command, and with an
    // escaped blank relative to cwd.
    const ToolCall calls[] = {
        {"read_file", {{"path", "~/My sums.ods"}}},
        {"run_command", {{"command", "soffice --headless --convert-to pdf '" + sums + "'"}}},
        {"run_command", {{"command", "cp My\\ sums.ods /tmp/"}, {"cwd", home.path()}}},
    };
    KnownFiles known;
    for (const ToolCall& call : calls)
        EXPECT_THAT(note_of_unsaved_changes(call, {}, known).value_or(""),
                    testing::HasSubstr(sums + ". Changes that are not saved there may be missing"))
            << call.subject();
    EXPECT_EQ(note_of_unsaved_changes({"read_file", {{"path", other}}}, {}, known), std::nullopt);
}

TEST(ADocumentThatIsOpen, IsShownAsItWasUntilItsProgramReadsItAnew) {
    const TestHome home;
    const fs::path sums = home / "sums.ods", mark = home / ".~lock.sums.ods#";
    for (const fs::path& file : {sums, mark})
        ASSERT_TRUE(create_file(file));
    KnownFiles known;
    // The command does not name the document; only the recorded change links the two.
    const ToolCall script("run_command", {{"command", "python3 change.py"}}),
        reading("read_file", {{"path", sums.string()}});
    FileChanges changes;
    changes.files.push_back({.path = sums, .copy = home / "copy"});
    const auto tells_to_reload = testing::AllOf(testing::HasSubstr("File > Reload"),
                                                testing::Not(testing::HasSubstr("save them first")));
    EXPECT_THAT(note_of_unsaved_changes(script, changes, known).value_or(""), tells_to_reload);
    // The reading changes nothing itself. It gets this note because known remembers the script's
    // change.
    EXPECT_THAT(note_of_unsaved_changes(reading, {}, known).value_or(""), tells_to_reload);
    // A new lock file means that the document was opened again and shows the changed content, so
    // the advice turns back to saving.
    ASSERT_TRUE(replace_file(mark, ""));
    EXPECT_THAT(note_of_unsaved_changes(reading, {}, known).value_or(""),
                testing::HasSubstr("save them first"));
}

} // namespace
} // namespace zizo
