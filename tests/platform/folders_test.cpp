/*
 * Checks which folders are told for the user's documents, for our own state and for temporary
 * files, all within a temporary home. The fixture remembers and clears the environment variables
 * that matter before each test and restores them afterwards, so a test may set them as it likes.
 * Answers must follow changes made while the process runs, as the tests change a file or variable
 * and ask again.
 */
#include "base/files.h"
#include "platform/folders.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

#include <cstdlib>

namespace zizo {
namespace {

class TheUsersFolders : public testing::Test {
protected:
    void SetUp() override {
        for (const char* name : {"HOME", "XDG_CONFIG_HOME", "TMPDIR"}) {
            const char* value = std::getenv(name);
            // A variable that wasn't set is kept as no value, so that TearDown removes it again
            // rather than leaving it empty.
            before_.emplace_back(name, value ? std::optional<std::string>(value) : std::nullopt);
            ::unsetenv(name);
        }
        ::setenv("HOME", home_.path().c_str(), 1);
    }
    void TearDown() override {
        for (const auto& [name, value] : before_)
            value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
    }

    TestFolder home_;

private:
    std::vector<std::pair<std::string, std::optional<std::string>>> before_;
};

TEST_F(TheUsersFolders, HaveTheNamesThatTheDesktopGaveThem) {
    EXPECT_EQ(user_folder(UserFolder::home), home_.path());
    EXPECT_EQ(user_folder(UserFolder::documents), home_ / "Documents");

    // The escaped quote becomes part of the name, and an absolute path is taken as it is. The line
    // after # and the relative path don't count, so music and pictures keep their usual names.
    ASSERT_TRUE(create_file(home_ / ".config/user-dirs.dirs",
                            "# XDG_MUSIC_DIR=\"$HOME/no\"\n"
                            "XDG_DOCUMENTS_DIR=\"$HOME/Ann\\\"s Dokumente\"\n"
                            "XDG_DOWNLOAD_DIR=\"/data/in\"\n"
                            "XDG_PICTURES_DIR=relative\n"));
    EXPECT_EQ(user_folder(UserFolder::documents), home_ / "Ann\"s Dokumente");
    EXPECT_EQ(user_folder(UserFolder::downloads), "/data/in");
    EXPECT_EQ(user_folder(UserFolder::music), home_ / "Music");
    EXPECT_EQ(user_folder(UserFolder::pictures), home_ / "Pictures");
}

TEST_F(TheUsersFolders, HoldOurStateForTheOwnerAlone) {
    EXPECT_EQ(app_data_dir(), home_ / ".config/vedid-av");
    // Asking for the folder has also created it, with 0700: everything for the owner and nothing
    // for others.
    EXPECT_EQ(unsigned(fs::status(home_ / ".config/vedid-av").permissions()), 0700u);

    ::setenv("XDG_CONFIG_HOME", "not/absolute", 1);
    EXPECT_EQ(app_data_dir(), home_ / ".config/vedid-av");
    ::setenv("XDG_CONFIG_HOME", (home_ / "settings").c_str(), 1);
    fs::create_directories(home_ / "settings");
    fs::create_directories(home_ / "linked");
    fs::create_directory_symlink(home_ / "linked", home_ / "settings/vedid-av");
    // A link in the folder's place is followed, and the answer is where it leads.
    EXPECT_EQ(app_data_dir(), home_ / "linked");
}

TEST_F(TheUsersFolders, LeaveATakenNameInTheSharedFolderAlone) {
    ::setenv("TMPDIR", home_.path().c_str(), 1);
    EXPECT_EQ(private_temporary_folder("scratch"), home_ / "scratch");
    // Our own folder of that name, left by the call before, is used again.
    EXPECT_EQ(private_temporary_folder("scratch"), home_ / "scratch");
    fs::create_directory_symlink("/", home_ / "taken");
    const auto other = private_temporary_folder("taken");
    ASSERT_TRUE(other);
    // The name is taken by a link to the root folder, so the user's number is added: user 1000
    // gets taken-1000.
    EXPECT_EQ(*other, home_ / ("taken-" + std::to_string(::getuid())));
}

} // namespace
} // namespace zizo
