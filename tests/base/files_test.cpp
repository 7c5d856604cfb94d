/*
 * Checks that files are read, replaced, created and renamed without losing what was there, even
 * when the disk is full, the system refuses calls or the process is killed. Most tests work in a
 * folder of their own and count its entries afterwards, since a leftover temporary file would show
 * up as one more. The tests with a kill fork a writer, stop it at some moment and let
 * finish_interrupted_writes clean up or complete its work.
 */
#include "base/files.h"
#include "base/unfinished_file.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <signal.h>
#include <thread>
#include <unistd.h>

namespace zizo {
namespace {

// Follows links, so for a link this is the mode of its target.
unsigned mode_of(const fs::path& path) { return unsigned(fs::status(path).permissions()); }

// Counts one level only, with links and hidden files but without "." and "..".
std::size_t count_entries(const fs::path& folder) {
    return std::distance(fs::directory_iterator(folder), fs::directory_iterator());
}

TEST(ReadingAFile, GivesItsContentOrItsBeginning) {
    const TestFolder folder;
    const std::string content(100'000, 'x');
    ASSERT_TRUE(create_file(folder / "file", content));
    EXPECT_EQ(read_file(folder / "file"), content);
    EXPECT_EQ(read_file(folder / "file", 10), std::string(10, 'x'));
    EXPECT_FALSE(read_file("/proc/self/stat")->empty()); // the system gives its size as 0
}

TEST(ReadingAFile, NeverWaitsForAPipeOrADevice) {
    const TestFolder folder;
    // With no writer at the other end, an ordinary open for reading would block here for good.
    ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
    EXPECT_EQ(read_file(folder / "pipe").error().sentence, "Not a regular file");
    EXPECT_EQ(read_file("/dev/zero").error().sentence, "Not a regular file");
    EXPECT_EQ(read_file(folder.path()).error().sentence, "Is a directory");
    EXPECT_EQ(read_file(folder / "missing").error().sentence, "No such file or directory");
}

TEST(ReplacingAFile, KeepsModeAndLink) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "real/script", "old"));
    ::chmod((folder / "real/script").c_str(), 0751);
    fs::create_symlink("real/script", folder / "link");

    ASSERT_TRUE(replace_file(folder / "link", "new"));
    EXPECT_TRUE(fs::is_symlink(folder / "link"));
    EXPECT_EQ(read_file(folder / "real/script"), "new");
    EXPECT_EQ(mode_of(folder / "real/script"), 0751u);
    // One entry means that no temporary file was left beside the target.
    EXPECT_EQ(count_entries(folder / "real"), 1u);
}

TEST(ReplacingAFile, WritesWhereALinkPointsTo) {
    const TestFolder folder;
    // The folder "later" does not exist yet, and the relative target counts from the folder of the
    // link.
    fs::create_symlink("later/file", folder / "link");
    ASSERT_TRUE(replace_file(folder / "link", "content"));
    EXPECT_EQ(read_file(folder / "later/file"), "content");

    // This link points to itself, so there is no target to find and the call must fail instead of
    // following it forever.
    fs::create_symlink("loop", folder / "loop");
    EXPECT_FALSE(replace_file(folder / "loop", "content"));
}

TEST(ReplacingAFile, IsForTheOwnerAloneWhereAsked) {
    const TestFolder folder;
    ASSERT_TRUE(replace_file(folder / "state/file", "secret", Access::only_the_owner));
    EXPECT_EQ(mode_of(folder / "state"), 0700u);
    EXPECT_EQ(mode_of(folder / "state/file"), 0600u);
    ::chmod((folder / "state/file").c_str(), 0644);
    // The file exists with mode 0644 now; the requested access wins over keeping the old mode.
    ASSERT_TRUE(replace_file(folder / "state/file", "secret", Access::only_the_owner));
    EXPECT_EQ(mode_of(folder / "state/file"), 0600u);
}

// The system then refuses this thread what it refuses everybody in a server's folder that a file manager has
// mounted: to set rights, and to write into a file that is there.
void work_as_in_a_mounted_folder() {
    // The numbers at the end of a jump say how many rules to skip if equal and if not. fchmod
    // skips one and lands on the refusal, fallocate skips none and lands there too, and any other
    // call skips the refusal and is allowed.
    sock_filter rules[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fchmod, 1, 0),
                           BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_fallocate, 0, 1),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM),
                           BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog filter{std::size(rules), rules};
    // Without this the kernel accepts a filter only from a privileged process.
    ASSERT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter), 0);
}

TEST(WritingAFile, WorksInAMountedFolder) {
    const TestFolder folder;
    ASSERT_TRUE(replace_file(folder / "file", "old", Access::only_the_owner));
    // A filter cannot be taken off again and holds for the thread that installs it, so it gets a
    // thread of its own and the later tests stay unaffected.
    std::thread([&] {
        work_as_in_a_mounted_folder();
        EXPECT_TRUE(write_into_file(folder / "file", "new"));
    }).join();
    EXPECT_EQ(read_file(folder / "file"), "new");
}

TEST(WritingAFile, LeavesTheOldOneWhenTheDiskIsFull) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "file", "old"));

    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Files may now grow to 1000 bytes. Only the soft limit is lowered, so that the old one can be
    // set again.
    const rlimit small{1000, before.rlim_max};
    // Passing the limit raises this signal, which would end the process; when it is ignored, the
    // write fails with an error instead. Limit and signal are put back before the checks.
    const auto signal_before = ::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &small);
    const auto saved = replace_file(folder / "file", std::string(5000, 'x'));
    const auto appended = append_to_file(folder / "file", std::string(5000, 'x'));
    ::setrlimit(RLIMIT_FSIZE, &before);
    ::signal(SIGXFSZ, signal_before);

    EXPECT_EQ(saved.error().sentence, "File too large");
    EXPECT_EQ(appended.error().sentence, "File too large");
    // There was room for 997 of the appended bytes, yet none of them may stay.
    EXPECT_EQ(read_file(folder / "file"), "old");
    EXPECT_EQ(count_entries(folder.path()), 1u);
}

TEST(ReplacingAFile, NeverLeavesHalfOfItWhenKilled) {
    const TestFolder folder;
    const fs::path file = folder / "file";
    const std::string one(300'000, '1'), other(500'000, '2');
    ASSERT_TRUE(create_file(file, one));
    const auto is_left = [&] { return count_entries(folder.path()) > 1; }; // unless a kill came between two
    // Runs at least 20 rounds, then goes on until a kill has left a temporary file behind, but for
    // no more than 2000.
    for (int round = 0; round < 20 || (round < 2000 && !is_left()); ++round) {
        const pid_t writer = ::fork();
        if (writer == 0) {
            // The child swaps the two contents until it is killed; it gets past the loop only when
            // a replacement fails.
            while (replace_file(file, other) && replace_file(file, one)) {
            }
            ::_exit(1);
        }
        ::usleep(500 * (round % 100)); // at another moment each time
        ::kill(writer, SIGKILL);
        ::waitpid(writer, nullptr, 0);
        const auto found = read_file(file);
        // The contents differ in length and in every byte, so a mixture or a cut file equals
        // neither.
        ASSERT_TRUE(found == one || found == other);
    }

    EXPECT_TRUE(is_left());
    // This process is alive, so the cleanup must remove what the killed writers left but spare
    // this file: two entries remain, and one after it is finished.
    auto being_written = FileReplacement::begin(file); // by another that lives
    finish_interrupted_writes();
    EXPECT_EQ(count_entries(folder.path()), 2u);
    ASSERT_TRUE(being_written->append(one));
    EXPECT_TRUE(being_written->finish());
    EXPECT_EQ(count_entries(folder.path()), 1u);
    EXPECT_TRUE(is_there(file));
}

// A kill may leave half of it until the next start.
TEST(ReplacingAFile, WrittenInPlaceIsFinishedAfterAKill) {
    const TestFolder folder;
    const fs::path file = folder / "file", other = folder / "other";
    // The sizes make the writing last long enough for a kill to fall into the middle of it.
    const std::string old(30'000'000, '1'), wanted(40'000'000, '2');
    ASSERT_TRUE(create_file(file, old));
    fs::create_hard_link(file, other);

    // First the file has a second hard link, which a rename over it would cut off, so replace_file
    // has to write in place; then it has one name and write_into_file is used.
    for (const bool has_other_name : {true, false}) {
        if (!has_other_name) fs::remove(other);
        // Repeats until a kill has really hit a half-written file; rounds where the writer was too
        // quick or had not got far do not count.
        for (bool is_half = false; !is_half;) {
            ASSERT_TRUE(replace_file(file, old));
            const pid_t writer = ::fork();
            if (writer == 0)
                ::_exit((has_other_name ? replace_file(file, wanted) : write_into_file(file, wanted)) ? 0
                                                                                                      : 1);
            // The first byte turns from 1 to something else once the writing in place has begun.
            while (read_file(file, 1) == "1")
                continue;
            ::kill(writer, SIGKILL);
            ::waitpid(writer, nullptr, 0);
            const auto left = read_file(file);
            is_half = left != old && left != wanted;
            finish_interrupted_writes();
            // Read through the other name while there is one, which also proves that both names
            // still share one file.
            ASSERT_TRUE(read_file(has_other_name ? other : file) == wanted);
        }
    }
    EXPECT_EQ(count_entries(folder.path()), 1u);

    // By now somebody may have written something else.
    ASSERT_TRUE(replace_file(file, "mine"));
    // Nothing is unfinished any more, so the earlier content must not be written over the new one.
    finish_interrupted_writes();
    EXPECT_EQ(read_file(file), "mine");
}

TEST(ANewName, NeverReplacesWhatIsThere) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "taken", "mine"));
    ASSERT_TRUE(create_file(folder / "new/deep/file", "other"));
    ASSERT_TRUE(create_folder(folder / "new/folder/"));
    // The target does not exist, but the name is taken by the link itself.
    fs::create_symlink("nowhere", folder / "link");

    for (const char* taken : {"taken", "new", "link"}) {
        EXPECT_EQ(create_file(folder / taken, "x").error().sentence, "File exists") << taken;
        EXPECT_EQ(create_folder(folder / taken).error().sentence, "File exists") << taken;
        EXPECT_EQ(rename_without_replacing(folder / "new/deep/file", folder / taken).error().sentence,
                  "File exists")
            << taken;
    }
    EXPECT_EQ(read_file(folder / "taken"), "mine");
    // These are "taken", "new" and "link"; the failed calls have added nothing.
    EXPECT_EQ(count_entries(folder.path()), 3u);

    EXPECT_TRUE(rename_without_replacing(folder / "new/deep/file", folder / "free"));
    EXPECT_EQ(read_file(folder / "free"), "other");
}

TEST(APrivateFolder, IsClosedToOthersAndNoLink) {
    const TestFolder folder;
    fs::create_directory(folder / "open");
    ::chmod((folder / "open").c_str(), 0755);
    EXPECT_TRUE(make_private_folder(folder / "open"));
    EXPECT_EQ(mode_of(folder / "open"), 0700u);

    fs::create_directory_symlink("open", folder / "link");
    // Refused although the link leads to a folder that would be accepted under its own name.
    EXPECT_FALSE(make_private_folder(folder / "link"));
    ASSERT_TRUE(create_file(folder / "file"));
    EXPECT_FALSE(make_private_folder(folder / "file"));
}

} // namespace
} // namespace zizo
