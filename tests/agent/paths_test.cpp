/*
 * Checks how a path as the model writes it is turned into a place on disk, and what counts as
 * lying in the scratch folder. The fixture gives each test a home of its own in which Documents is
 * moved to Dokumente, so a path that was led elsewhere can be told from one left alone. Plain
 * relative names are expected in the scratch folder, and those that begin with a folder of the
 * home are expected there.
 */
#include "agent/state/paths.h"
#include "base/files.h"
#include "support/test_home.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

class AgentPaths : public testing::Test {
protected:
    // The member home is already made when this body runs, so the setting lies in place before a
    // test body resolves its first path.
    AgentPaths() {
        EXPECT_TRUE(replace_file(home / ".config/user-dirs.dirs", "XDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n"));
    }
    TestHome home;
};

TEST_F(AgentPaths, LeadWhereTheModelMeansThem) {
    home.set("PROJECT", "/srv/project");
    // The value contains its own name, so replacing until nothing is left to replace would go on
    // forever, with one more x each round.
    home.set("LOOP", "%LOOP%x");
    home.set("SHELL_LOOP", "$env:SHELL_LOOP");
    const fs::path scratch = agent_scratch_dir();
    // One unknown name leaves the whole text as written: in %NOPE%/%PROJECT% even the known
    // PROJECT stays. The length 14 in the last case is needed because a plain literal would end at
    // its null character.
    const std::pair<std::string, fs::path> cases[] = {
        {"/srv/a.txt", "/srv/a.txt"},
        {"  \"\"/srv/my file.txt\" ", "/srv/my file.txt"},
        {"~/a.txt", home / "a.txt"},
        {"file:///srv/my%20file.txt", "/srv/my file.txt"},
        {"'/srv/my file.txt'", "/srv/my file.txt"},
        {"/srv/my\\ file.txt", "/srv/my file.txt"},
        {"home\\a.txt", home / "a.txt"},
        {"$Home/a.txt", home / "a.txt"},
        {"$HOME/a.txt", home / "a.txt"},
        {"$HOMEWORK.txt", home.path().string() + "WORK.txt"},
        {"%USERPROFILE%\\notes\\a.txt", home / "notes/a.txt"},
        {"%PROJECT%/src/a.c", "/srv/project/src/a.c"},
        {"$ENV:PROJECT\\src\\a.c", "/srv/project/src/a.c"},
        {"Documents\\notes\\a.txt", home / "Dokumente/notes/a.txt"},
        {"documents/a.txt", home / "Dokumente/a.txt"},
        {"./Documents/a.txt", home / "Dokumente/a.txt"},
        {"~/Documents/a.txt", home / "Dokumente/a.txt"},
        {"Dokumente/a.txt", home / "Dokumente/a.txt"},
        {home / "Documents/a.txt", home / "Dokumente/a.txt"}, // which Ann does not have
        {home / "Other/a.txt", home / "Other/a.txt"},
        {"Downloads", home / "Downloads/"},
        {"documents.txt", scratch / "documents.txt"},
        {"report.txt", scratch / "report.txt"},
        {"sub\\report.txt", scratch / "sub/report.txt"},
        {"~ann/a.txt", scratch / "~ann/a.txt"},
        {"%NOPE%/%PROJECT%", scratch / "%NOPE%/%PROJECT%"},
        {"100%.txt", scratch / "100%.txt"},
        {"", scratch / ""},
        {" \"\" ", scratch / ""},
        {std::string("/srv/.env\0.txt", 14), "/srv/.env"}, // as the system reads it
    };
    for (const auto& [written, meant] : cases)
        EXPECT_EQ(resolve_agent_path(written), meant) << written;

    resolve_agent_path("%LOOP%"); // ends
    resolve_agent_path("$env:SHELL_LOOP");
}

TEST_F(AgentPaths, AreThoseOfAListingWhateverTheirNames) {
    // Each name looks like quoting or a variable, yet a file of that name exists and has to win
    // over any rewriting.
    for (const char* name : {"trail ", "\"quoted\"", "100%HOME%.txt", "$env:HOME"}) {
        ASSERT_TRUE(create_file(home / name));
        EXPECT_EQ(resolve_agent_path((home / name).string()), home / name);
        EXPECT_EQ(resolve_agent_path("~/" + std::string(name)), home / name);
    }
}

TEST_F(AgentPaths, FollowNoMovedFolderWhileTheNamedOneExists) {
    fs::create_directories(home / "Documents");
    EXPECT_EQ(resolve_agent_path((home / "Documents/a.txt").string()), home / "Documents/a.txt");
}

TEST_F(AgentPaths, KeepTheScratchFolderFromOthersAndKnowWhatLiesInIt) {
    const fs::path scratch = agent_scratch_dir();
    EXPECT_EQ(fs::status(scratch).permissions(), fs::perms::owner_all);
    fs::create_directories(home / "project");
    // By its text a path through the link lies in the scratch folder, but it leads to the user's
    // project.
    fs::create_symlink(home / "project", scratch / "link");

    EXPECT_TRUE(path_within_dir(scratch, scratch));
    EXPECT_TRUE(path_within_dir(scratch / "new/a.txt", scratch));
    // A sibling folder whose name merely begins with that of the scratch folder.
    EXPECT_FALSE(path_within_dir(scratch.string() + "2/a.txt", scratch));
    // The user's files under another name.
    EXPECT_FALSE(path_within_dir(scratch / "../../ann/a.txt", scratch));
    EXPECT_FALSE(path_within_dir(scratch / "link/a.txt", scratch));
}

} // namespace
} // namespace zizo
