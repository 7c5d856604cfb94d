#include "base/files.h"
#include "support/bus_service.h"
#include "support/test_home.h"
#include "workspace/files/file_browser.h"
#include "workspace/files/file_changes.h"
#include "workspace/files/mentioned_files.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>

namespace zizo {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::HasSubstr;

// An empty string means success, so one comparison checks both the outcome and its wording.
std::string refusal(const Result<>& result) { return result ? "" : result.error().sentence; }

struct ChangingFiles : testing::Test {
    TestHome home;
    // The é and the blank make sure that names pass through as they are, and are escaped where an
    // address is needed.
    const std::string file = home / "é b.txt";
    std::string bytes() { return read_file(file).value_or("(none)"); }
};

TEST_F(ChangingFiles, KeepsEncodingMarkModeAndLink) {
    // Each pair holds the bytes before and after saving the same text. EF BB is only two thirds of
    // a UTF-8 mark and is not kept. The emoji is U+1F600, in UTF-16 the pair D83D DE00: 3D D8 00
    // DE with the low byte first, D8 3D DE 00 with the high byte first.
    const std::pair<std::string, std::string> cases[] = {
        {"a long old text", "a\r\n😀"},
        {"\xEF\xBB\xBFold", "\xEF\xBB\xBF"s + "a\r\n😀"},
        {"\xEF\xBB", "a\r\n😀"},
        {"\xFF\xFEo\0l\0d\0e\0r\0 \0!\0"s, "\xFF\xFE\x61\0\r\0\n\0\x3D\xD8\x00\xDE"s},
        {"\xFE\xFF", "\xFE\xFF\0a\0\r\0\n\xD8\x3D\xDE\x00"s},
    };
    // Saving goes through this link while the bytes are read from the file itself. Replacing the
    // link by a new file would leave the old bytes there.
    fs::create_symlink(file, home / "link");
    for (const auto& [before, after] : cases) {
        ASSERT_TRUE(replace_file(file, before));
        fs::permissions(file, fs::perms(0751));
        EXPECT_EQ(refusal(fs_write_text_file(home / "link", "a\r\n😀")), "");
        EXPECT_EQ(bytes(), after);
        EXPECT_EQ(fs::status(file).permissions(), fs::perms(0751));
    }
}

TEST_F(ChangingFiles, NeverSavesOverLettersThatCouldNotBeRead) {
    ASSERT_TRUE(create_file(file, "caf\xE9"));
    // The file holds é as the single byte E9, an encoding with no place for U+FFFD. Writing that
    // character as UTF-8 would lose the letter it replaced.
    EXPECT_THAT(refusal(fs_write_text_file(file, "caf\uFFFD!")), HasSubstr("Could not write " + file + ": "));
    EXPECT_EQ(bytes(), "caf\xE9");
    EXPECT_TRUE(fs_write_text_file(file, fs_read_text_file(file).value() + "s"));
    EXPECT_EQ(bytes(), "caf\xE9s");
    // The emoji does not fit into the file's encoding. This failure is of the kind refused, unlike
    // the broken files below.
    EXPECT_EQ(fs_write_text_file(file, "café 😀").error().kind, FailureKind::refused);
    EXPECT_EQ(bytes(), "caf\xE9s");
    // In a UTF-8 file U+FFFD is a character like others and may be saved.
    ASSERT_TRUE(replace_file(file, "café"));
    EXPECT_TRUE(fs_write_text_file(file, "\uFFFD is meant"));

    // A UTF-8 mark followed by a byte that is no UTF-8, half a surrogate pair before an a, and
    // UTF-16 with an odd byte at its end. Reading gives some text for each of them, but saving
    // that text could not restore the bytes.
    for (const std::string& broken : {"\xEF\xBB\xBF"
                                      "caf\xE9"s,
                                      "\xFF\xFE\x00\xD8\x61\x00"s, "\xFF\xFE\x61\x00\x62"s}) {
        ASSERT_TRUE(replace_file(file, broken));
        const auto written = fs_write_text_file(file, fs_read_text_file(file).value() + "!");
        EXPECT_EQ(written.error().kind, FailureKind::other) << "no other encoding helps here";
        EXPECT_EQ(bytes(), broken);
    }
}

TEST_F(ChangingFiles, KeepsUtf16ThatHasNoMark) {
    ASSERT_TRUE(create_file(file, "a\0b\0c\0"s));
    // The € is AC 20 here, without a zero byte, so the second text leaves fewer zeros to recognise
    // the encoding by when it is read again.
    for (const char* text : {"abcd", "ab€"}) {
        EXPECT_TRUE(fs_write_text_file(file, text));
        EXPECT_EQ(fs_read_text_file(file), text);
        EXPECT_THAT(bytes(), HasSubstr("a\0b\0"s));
    }
}

TEST_F(ChangingFiles, KnowsNamesThatAreNoUtf8) {
    ASSERT_TRUE(create_file(home / "caf\xE9/na\xEFve.txt", "old"));
    // Bytes that are no UTF-8 are shown as U+FFFD. A path with such signs has to be matched
    // against the real names, folder by folder.
    const std::string shown = home / "caf\uFFFD/na\uFFFDve.txt";
    EXPECT_EQ(fs_read_text_file(shown), "old");
    EXPECT_TRUE(fs_write_text_file(shown, "new"));
    EXPECT_EQ(read_file(home / "caf\xE9/na\xEFve.txt"), "new");

    ASSERT_TRUE(create_file(home / "caf\xE9/na\xEBve.txt")); // which of them is meant?
    EXPECT_FALSE(fs_delete(shown));
}

TEST_F(ChangingFiles, LeavesTheOldContentWhenThereIsNoRoom) {
    ASSERT_TRUE(create_file(file, "old"));
    // EXPECT_EXIT runs this in a child process, so neither the limit nor the ignored signal
    // reaches the other tests.
    const auto save_without_room = [&] {
        // Going over the limit raises SIGXFSZ, which would end the process. Ignored, it lets the
        // write fail with an error instead.
        std::signal(SIGXFSZ, SIG_IGN);
        const rlimit little{1000, 1000};
        setrlimit(RLIMIT_FSIZE, &little);
        // 5000 bytes do not fit under the limit of 1000, so the save must fail and the exit code
        // be 1.
        _exit(fs_write_text_file(file, std::string(5000, 'x')) ? 0 : 1);
    };
    EXPECT_EXIT(save_without_room(), testing::ExitedWithCode(1), "");
    EXPECT_EQ(bytes(), "old");
}

TEST_F(ChangingFiles, WritesNeitherIntoAPipeNorAMissingFolder) {
    // Nobody reads from this pipe, so simply opening it for writing would wait forever.
    ASSERT_EQ(mkfifo(file.c_str(), 0600), 0);
    EXPECT_EQ(refusal(fs_write_text_file(file, "x")), "Could not write " + file + ": Not a regular file");
    EXPECT_THAT(refusal(fs_write_base64(home / "no/a", "aGk=")), HasSubstr("No such file or directory"));
    // Base64 without its padding is refused, while blanks and line breaks inside it are skipped.
    EXPECT_THAT(refusal(fs_write_base64(home / "a", "aGk")), HasSubstr("invalid base64: "));
    EXPECT_TRUE(fs_write_base64(home / "a", "aG\n k="));
    EXPECT_EQ(read_file(home / "a").value_or(""), "hi");
}

TEST_F(ChangingFiles, ReplacesNothingNotEvenADanglingLink) {
    ASSERT_TRUE(fs_create_file(home / "a/b/c"));
    ASSERT_TRUE(fs_create_dir(home / "d/e"));
    ASSERT_TRUE(create_file(file, "mine"));
    // The target is missing, so a check that follows the link would take the name as free.
    fs::create_symlink("nowhere", home / "link");
    // Three ways to take a name meet a file, a folder and a dangling link. That the file can still
    // be renamed afterwards shows that none of the attempts moved it.
    for (const std::string taken : {home / "a/b/c", home / "d/e", home / "link"})
        for (const auto& attempt : {fs_create_file(taken), fs_create_dir(taken), fs_rename(file, taken)})
            EXPECT_EQ(refusal(attempt), "A file or folder with that name already exists.") << taken;
    EXPECT_TRUE(fs_rename(file, home / "d/moved"));
    EXPECT_EQ(read_file(home / "d/moved").value_or(""), "mine");
    EXPECT_EQ(refusal(fs_rename(file, home / "other")), "Could not rename: No such file or directory");
}

TEST_F(ChangingFiles, FindsThoseThatATextNames) {
    ASSERT_TRUE(create_file(file, "text"));
    const std::string home_path = home.path().string();
    // Three of the six remain, in the order given: the file, the home folder and /etc/passwd. A
    // relative name, a missing file and a device are dropped.
    const auto found =
        fs_mentioned_files({"~/é b.txt", "é b.txt", home_path, "~/gone", "/dev/null", "/etc/passwd"});
    ASSERT_EQ(found.size(), 3u);
    EXPECT_EQ(
        write_record(found[0]),
        fmt::format(R"({{"written":"~/é b.txt","path":"{}","is_dir":false,"is_own":true,"size":4}})", file));
    EXPECT_TRUE(found[1].is_dir);
    EXPECT_FALSE(found[2].is_own);
}

// GLib looks for the user's folders once in a process, so no other test here can use the trash.
TEST_F(ChangingFiles, DeletesIntoTheTrash) {
    // Without this variable GLib puts the trash under .local/share in the home folder, where the
    // test looks for it.
    home.set("XDG_DATA_HOME", nullptr);
    home.set("GIO_USE_VFS", "local"); // or GVfs would hold on to the session bus, which another test replaces
    // A name with a quote, a dollar sign, blanks and a semicolon would come apart if it ever went
    // through a shell unquoted.
    ASSERT_TRUE(create_file(home / "it's $x; y/inside", "kept"));
    fs::create_symlink("nowhere", home / "link");
    EXPECT_EQ(refusal(fs_delete(home / "it's $x; y")), "");
    EXPECT_EQ(refusal(fs_delete(home / "link")), "");
    const fs::path trash = home / ".local/share/Trash";
    EXPECT_EQ(read_file(trash / "files/it's $x; y/inside").value_or(""), "kept");
    // The link itself goes into the trash, though what it points to does not exist.
    EXPECT_TRUE(is_there(trash / "info/link.trashinfo"));
    EXPECT_EQ(refusal(fs_delete(home / "link")), "It no longer exists.");
}

TEST_F(ChangingFiles, ShowsThemInTheFileManager) {
    // Guards asked, since the service may answer on a thread other than the test's.
    std::mutex lock;
    std::vector<std::string> asked;
    const std::string arguments = "<arg type='as' direction='in'/><arg type='s' direction='in'/></method>";
    const BusService file_manager("org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
                                  "<interface name='org.freedesktop.FileManager1'><method name='ShowItems'>" +
                                      arguments + "<method name='ShowFolders'>" + arguments + "</interface>",
                                  [&](std::string_view method, GVariant* given) -> GVariant* {
                                      const gchar** addresses = nullptr;
                                      // With ^a&s only the array is ours, the strings stay with
                                      // the variant. Hence g_free and not g_strfreev, and the copy
                                      // made before it.
                                      g_variant_get_child(given, 0, "^a&s", &addresses);
                                      const std::lock_guard held(lock);
                                      asked.push_back(std::string(method) + " " + addresses[0]);
                                      g_free(addresses);
                                      return nullptr;
                                  });
    ASSERT_TRUE(create_file(file));
    // Blanks and quotes around the path are taken off, and ~ and the backslash understood. A file
    // is shown with ShowItems, a folder with ShowFolders.
    EXPECT_EQ(refusal(reveal_in_explorer(" \"~\\é b.txt\" ")), "");
    EXPECT_EQ(refusal(reveal_in_explorer("%USERPROFILE%")), "");
    EXPECT_EQ(refusal(reveal_in_explorer("\"--help\"")), "Not an absolute path: --help");
    EXPECT_EQ(refusal(reveal_in_explorer("~/gone")), "Nothing exists at " + (home / "gone").string());
    EXPECT_EQ(refusal(fs_open_default("https://example.org")), "Not an absolute path: https://example.org");
    const std::string address = "file://" + home.path().string();
    const std::lock_guard held(lock);
    // Just two calls may arrive, as the refused paths must not reach the file manager. In the
    // address é becomes its UTF-8 bytes C3 A9 and the blank 20.
    EXPECT_THAT(asked, ElementsAre("ShowItems " + address + "/%C3%A9%20b.txt", "ShowFolders " + address));
}

} // namespace
} // namespace zizo
