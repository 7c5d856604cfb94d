/*
 * Builds small folder trees in a temporary folder and checks what the file browser lists, finds
 * and reads there. The fixture makes files by relative name and gives search results back as
 * relative paths, so expectations hold wherever the folder lies. Order matters in most
 * expectations: folders before files, visible names before hidden ones, better matches before
 * weaker ones. Limits are tested from both sides, for depth and number of results as well as size.
 */
#include "base/files.h"
#include "support/test_folder.h"
#include "workspace/files/file_browser.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

class TheFileTree : public testing::Test {
protected:
    std::string path(std::string_view name) { return folder / name; }
    void make(std::string_view name, std::string_view content = {}) {
        ASSERT_TRUE(create_file(folder / name, content));
    }
    // Searches from the top of the test folder. Without a limit the search uses its own default.
    std::vector<std::string> found(const std::string& query, std::optional<std::uint32_t> limit = {}) {
        std::vector<std::string> names;
        for (const DirEntryInfo& entry : fs_search_files(folder.path(), query, limit, {}).entries)
            names.push_back(fs::relative(entry.path, folder.path()));
        return names;
    }
    TestFolder folder;
};

TEST_F(TheFileTree, ListsFoldersFirstWithoutWhatToolsKeep) {
    // Here dist is a file and gets listed, while other/dist is a folder and is left out, so that
    // other looks empty below.
    for (const char* name : {"b.txt", "A.md", ".profile", ".cache/x", "src/x", "Docs/x", ".git/x",
                             "node_modules/x", "dist", "other/dist/x"})
        make(name);
    // A link to a folder counts as a folder. The dangling link and the pipe must not appear in the
    // list.
    fs::create_symlink("Docs", folder / "link");
    fs::create_symlink("nowhere", folder / "broken");
    ASSERT_EQ(::mkfifo(path("pipe").c_str(), 0600), 0);

    std::vector<std::string> names;
    const auto entries = fs_list_dir(folder.path());
    ASSERT_TRUE(entries);
    for (const DirEntryInfo& entry : *entries)
        names.push_back(entry.name + (entry.is_dir ? "/" : ""));
    // Three groups: visible folders, visible files, hidden entries. Letter case does not count
    // within a group, so Docs precedes link and A.md precedes b.txt.
    EXPECT_THAT(names, ElementsAre("Docs/", "link/", "other/", "src/", "A.md", "b.txt", "dist", ".cache/",
                                   ".profile"));
    EXPECT_EQ(entries->back().path, path(".profile"));
    EXPECT_THAT(*fs_list_dir(path("other")), SizeIs(0));
    EXPECT_EQ(fs_list_dir("/no").error().sentence, "Could not open /no: No such file or directory");
}

TEST_F(TheFileTree, IsSearchedByNameAlone) {
    for (const char* name : {"README.md", "thread.rs", "readme-old/notes.txt", "node_modules/read.js",
                             "1/2/3/4/5/6/7/8/deep", "1/2/3/4/5/6/7/8/9/deeper"})
        make(name);
    // The query is trimmed and its case ignored. Names that begin with it come before those that
    // contain it, and notes.txt stays out because only its folder's name matches.
    EXPECT_THAT(found(" Read "), ElementsAre("readme-old", "README.md", "thread.rs"));
    // A limit of 0 is raised to 1.
    EXPECT_THAT(found("read", 0), SizeIs(1));
    // A file eight folders down is still found, the one nine down is not.
    EXPECT_THAT(found("deep"), ElementsAre("1/2/3/4/5/6/7/8/deep"));
    EXPECT_THAT(found("  "), SizeIs(0));
    for (int number = 0; number < 120; ++number)
        make(fmt::format("many/{}.log", number));
    // 120 files match, so both numbers are limits: 30 when none is given, 100 however many are
    // asked for.
    EXPECT_THAT(found(".log"), SizeIs(30));
    EXPECT_THAT(found(".log", 500), SizeIs(100));
}

// Caches lie there, with as much as one likes of whatever the user looks for.
TEST_F(TheFileTree, IsSearchedInHiddenFoldersLast) {
    // Makes 400 matches in hidden folders. Taken in plain order, .cache alone would fill the three
    // places asked for below.
    for (int number = 0; number < 200; ++number)
        for (const char* cache : {".cache/deep", "work/.pages"})
            make(fmt::format("{}/tax {}.txt", cache, number));
    for (const char* name : {".tax", "work/tax.txt", "zoo/tax.txt"})
        make(name);
    EXPECT_THAT(found("tax", 3), ElementsAre("work/tax.txt", "zoo/tax.txt", ".tax"));
}

TEST_F(TheFileTree, KnowsTheWayUp) {
    EXPECT_EQ(fs_parent_dir("/"), std::nullopt);
    // A bare name has no folder in front of it, and the root has none above it.
    EXPECT_EQ(fs_parent_dir("notes.txt"), std::nullopt);
    EXPECT_EQ(fs_parent_dir("/a/b/"), "/a");
    EXPECT_EQ(fs_parent_dir("/a"), "/");
}

TEST_F(TheFileTree, TellsWhatAFileIs) {
    struct Case {
        std::string name, content, kind;
        bool crlf;
    };
    using namespace std::string_literals;
    // A known extension decides before the content does, and line ends are not reported for a
    // picture. FF FE marks UTF-16, whose zero bytes do not make it binary, unlike the one in
    // program. Single bytes above 7F pass as text in latin, but not mixed with control characters
    // in noise. The literal is split before "es" because \xDF would take the e as another hex
    // digit.
    const Case cases[] = {
        {"Photo.PNG", "no picture\r\n", "image", false},
        {".png", "a name, not an extension", "text", false},
        {"table.ods", "", "sheet", false},
        {"empty", "", "text", false},
        {"windows.txt", "a\r\nb", "text", true},
        {"wide.txt", "\xFF\xFE"s + "a\0\r\0\n\0"s, "text", true},
        {"program", "\x7F"s + "ELF\0"s, "binary", false},
        {"latin",
         "K\xE4se, \xD6l und S\xFC\xDF"
         "es",
         "text", false},
        {"noise", "\xE4\x01\xF6\x02\xFC\x03", "binary", false},
    };
    for (const auto& [name, content, kind, crlf] : cases) {
        make(name, content);
        const auto info = fs_file_info(path(name));
        ASSERT_TRUE(info) << name;
        EXPECT_EQ(std::tuple(info->size, info->kind, info->crlf), std::tuple(content.size(), kind, crlf))
            << name;
        // Moves the time on by a whole second, so that the check does not depend on how finely the
        // file system counts.
        fs::last_write_time(folder / name, fs::last_write_time(folder / name) + std::chrono::seconds(1));
        EXPECT_NE(fs_file_info(path(name))->modified, info->modified);
    }
    EXPECT_EQ(fs_file_info(folder.path()).error().sentence, folder.path().string() + " is a folder");
}

TEST_F(TheFileTree, ReadsTextsAndPictures) {
    // The length is given because the text contains a zero byte. FE FF means high byte first: 00
    // 61 is a, 20 AC is €.
    make("wide.txt", std::string("\xFE\xFF\0a\x20\xAC", 6));
    EXPECT_EQ(fs_read_text_file(path("wide.txt")), "a€");
    make("dot.svg", "<svg/>");
    EXPECT_EQ(fs_read_data_url(path("dot.svg")), "data:image/svg+xml;base64,PHN2Zy8+");
    make("large.png");
    // 25 * 1024 * 1024 is 26,214,400, so this is one byte over.
    fs::resize_file(folder / "large.png", 26'214'401);
    EXPECT_EQ(fs_read_data_url(path("large.png")).error().sentence, "Too large to preview (over 25 MB).");
    // Neither of them ever ends.
    EXPECT_FALSE(fs_read_text_file("/dev/zero"));
    EXPECT_FALSE(fs_read_data_url("/dev/zero"));
}

} // namespace
} // namespace zizo
