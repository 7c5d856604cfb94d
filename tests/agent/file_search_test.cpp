/*
 * Calls find_files and search_in_files as the agent would, on files put into a test home, and
 * compares the names and lines that come back. One half is about what counts as a match: case,
 * patterns, encodings and line ends. The other is about what is left out, such as forbidden,
 * generated or binary files, and about the limits at which a search stops and has to say so. The
 * helpers cut the home's path from the results, so tests can write short names.
 */
#include "agent/tools/files/file_search.h"
#include "base/file_text.h"
#include "base/files.h"
#include "base/text.h"
#include "platform/folders.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

namespace zizo {
namespace {

using testing::Each;
using testing::EndsWith;
using testing::HasSubstr;
using testing::UnorderedElementsAre;

class FileSearch : public testing::Test, protected ToolCalls {
protected:
    // Rules that a test sets later, after the tools were added, still have to count for them.
    FileSearch() { add_file_search_tools(tools, settings); }

    // The folders in a name needn't exist; replace_file makes them.
    void put(const std::string& name, std::string_view content = "") {
        EXPECT_TRUE(replace_file(home / name, content));
    }
    // Names below the home folder.
    std::vector<std::string> found(const std::string& name, const Json& root = nullptr) {
        // Without a root the whole home is searched. The names are made relative by their text
        // alone, so a link shows up under its own name and not its target's.
        const Json data = call("find_files", {{"name_contains", name}, {"root", root}}).data;
        EXPECT_EQ(data.at("count"), data.at("matches").size());
        std::vector<std::string> names;
        for (const std::string path : data.at("matches"))
            names.push_back(fs::path(path).lexically_relative(home.path()));
        return names;
    }
    // A reply without a result gives "(error)", which keeps a refused query apart from one that
    // found nothing.
    std::string search(const std::string& query, const std::string& extension = "") {
        const Json data =
            call("search_in_files", {{"folder", "~"}, {"query", query}, {"extension", extension}}).data;
        return replace_all(data.value("result", "(error)"), home.path().string() + "/", "");
    }

    TestHome home;
    GuardSettings settings{home / ".config"};
};

TEST_F(FileSearch, LeavesOutWhatTheUserForbids) {
    put("plan.txt", "the plan");
    put("private/plan.txt", "the other plan");
    // The link itself lies outside the forbidden folder, so the rule has to be held against where
    // it leads, in both tools.
    fs::create_symlink(home / "private" / "plan.txt", home / "plan-b.txt");
    ASSERT_TRUE(settings.guard_set({.deny = {"~/private/*"}}));
    EXPECT_EQ(search("plan"), "plan.txt:1: the plan");
    EXPECT_THAT(found("plan"), UnorderedElementsAre("plan.txt"));
}

TEST_F(FileSearch, FindsFilesAndFoldersByName) {
    put("report.txt");
    put("work/Q3-Report.docx");
    put("work/reports/a.txt");
    put("work/GRÖSSE.txt");
    // A search from the home passes these folders over, but one that starts in such a folder finds
    // what is in it, as shown below for My Targets.
    for (const char* skipped : {"node_modules", "My Targets", ".github", "windows-notes"})
        put(std::string(skipped) + "/report.txt");
    // Links to folders aren't followed, or all that is in work would be found twice.
    fs::create_symlink(home / "work", home / "link");

    // The query is trimmed, and only the last part of a path counts: the folder work/reports is a
    // match, but a.txt in it is not.
    EXPECT_THAT(found(" REPORT "), UnorderedElementsAre("report.txt", "work/Q3-Report.docx", "work/reports"));
    // Ö and ö are the same letter here, but ß is not taken for SS.
    EXPECT_THAT(found("größe"), UnorderedElementsAre());
    EXPECT_THAT(found("grösse"), UnorderedElementsAre("work/GRÖSSE.txt"));
    EXPECT_THAT(found("report", (home / "work").string()),
                UnorderedElementsAre("work/Q3-Report.docx", "work/reports"));
    EXPECT_THAT(found("report", (home / "My Targets").string()),
                UnorderedElementsAre("My Targets/report.txt"));
    EXPECT_THAT(found("report", "~/My Targets"), UnorderedElementsAre("My Targets/report.txt"));
    // Both tools get the arguments of both, and each picks out its own.
    for (const char* tool : {"find_files", "search_in_files"})
        EXPECT_EQ(
            call(tool, {{"name_contains", "a"}, {"query", "a"}, {"root", "/none"}, {"folder", "/none"}}).text,
            "error: /none does not exist.");
    EXPECT_EQ(call("find_files", {{"name_contains", "  "}}).text, "error: name_contains is required");
}

TEST_F(FileSearch, FindsNoCopiesThatWeKeepUnlessAskedForThem) {
    // A path below the home, so that a search of the home would come across these copies; naming
    // the folder as root does bring them up.
    const std::string ours = app_data_dir().value().lexically_relative(home.path());
    put(ours + "/undo/main/1-letter.txt", "Dear Sir");
    put("letter.txt", "Dear Sir");
    EXPECT_THAT(found("letter"), UnorderedElementsAre("letter.txt"));
    EXPECT_EQ(search("dear"), "letter.txt:1: Dear Sir");
    EXPECT_THAT(found("letter", "~/" + ours), UnorderedElementsAre(ours + "/undo/main/1-letter.txt"));
}

TEST_F(FileSearch, StopsAtSixtyNames) {
    // 70 matching files, spread over nine folders, so the limit has to hold for the whole search
    // and not for each folder.
    for (int file = 0; file < 70; ++file)
        put("f" + std::to_string(file % 9) + "/note" + std::to_string(file));
    EXPECT_EQ(found("note").size(), 60);
    EXPECT_THAT(call("find_files", {{"name_contains", "note"}}).data.value("note", ""),
                HasSubstr("first 60"));
}

// In a cache lies as much as one likes of whatever the user looks for.
TEST_F(FileSearch, ComesToHiddenFoldersLast) {
    // 300 matches in hidden folders, far more than the limit of 60. Two of the three hidden
    // folders lie inside ordinary ones, so it wouldn't do to put only those at the top last.
    for (int file = 0; file < 100; ++file)
        for (const char* cache : {".cache", "work/.pages", "zoo/.old/deep"})
            put(fmt::format("{}/tax {}.txt", cache, file), "the tax");
    for (const char* own : {"Documents/2025/tax.txt", "work/a/tax.txt", "zoo/tax.txt"})
        put(own, "the tax");
    const auto names = found("tax");
    EXPECT_EQ(names.size(), 60u);
    EXPECT_THAT(std::span(names).first(3),
                UnorderedElementsAre("Documents/2025/tax.txt", "work/a/tax.txt", "zoo/tax.txt"));
    for (const char* own : {"Documents/2025/tax.txt:1", "work/a/tax.txt:1", "zoo/tax.txt:1"})
        EXPECT_THAT(search("the tax"), HasSubstr(own));
}

TEST_F(FileSearch, TakesPatternsAndTellsWhatItLeftOut) {
    put("Bill May.PDF");
    put("bill.pdf.txt");
    put("My Targets/2026/bill.pdf");
    // A pattern has to fit the whole name, whatever its case, so bill.pdf.txt is no match. The PDF
    // in My Targets isn't found either, but the note names the folder that was passed over.
    for (const char* pattern : {"*.pdf", "**/*.pdf"})
        EXPECT_THAT(found(pattern), UnorderedElementsAre("Bill May.PDF"));
    EXPECT_THAT(call("find_files", {{"name_contains", "*.pdf"}}).data.value("note", ""),
                EndsWith((home / "My Targets").string()));
    EXPECT_THAT(found("bill", "~/My Targets"), UnorderedElementsAre("My Targets/2026/bill.pdf"));
}

TEST_F(FileSearch, FindsLinesWhateverTheCaseOfLetters) {
    put("notes.MD", "first\r\n   - Invoice SENT\r\nlast");
    put("a.txt", "invoice " + std::string(300, 'x'));
    put("noextension", "invoice");
    EXPECT_EQ(search(" INVOICE ", "*.md"), "notes.MD:2: - Invoice SENT");
    // A line is cut at 200 characters: "invoice " takes 8, which leaves 192 of the 300 x.
    EXPECT_EQ(search("invoice", ".TXT"), "a.txt:1: invoice " + std::string(192, 'x'));
    EXPECT_EQ(call("search_in_files", {{"folder", "~"}, {"query", "invoice"}}).text, "3 matches");
    EXPECT_EQ(search("nowhere"), "No matches.");
    // The last pattern asks for spaces at the start of the line, so matching comes before the line
    // is trimmed for the reply. "sent$" fits although the line ends in CR LF.
    for (const char* pattern : {"there|sent", "invoice.*sent$", "^ +- "})
        EXPECT_EQ(search(pattern, "md"), "notes.MD:2: - Invoice SENT") << pattern;
    // As a regular expression this would have an empty alternative, which fits every line, so it
    // must not be taken as one.
    EXPECT_EQ(search("a || b"), "No matches.");
    EXPECT_EQ(search(" "), "(error)");
}

TEST_F(FileSearch, FindsWordsInOlderEncodingsAndTellsWhatIsNotSearched) {
    // The same name in Latin-1, in UTF-16 with its byte order mark, and in UTF-8. All have to be
    // found by one query and shown as UTF-8.
    put("old.csv", "a\nM\xFCller;Bad T\xF6lz\n");
    put("excel.txt", "\xFF\xFE" + encode_file_text("Müller;5\n", FileEncoding::Kind::utf16_little));
    put("new.txt", "Herr Müller");
    for (const char* query : {"müller", "LLER"})
        EXPECT_THAT(split(search(query), "\n"),
                    UnorderedElementsAre("old.csv:2: Müller;Bad Tölz", "excel.txt:1: Müller;5",
                                         "new.txt:1: Herr Müller"));
    put("Letter.DOCX", "Müller");
    EXPECT_EQ(search("Mueller"), "No matches. 1 document left out, which read_file reads: Letter.DOCX");
    EXPECT_THAT(search("müller"), EndsWith("\n…1 document left out, which read_file reads: Letter.DOCX"));
    // With the filter a .docx was never asked for, so it isn't reported as left out.
    EXPECT_EQ(search("Mueller", "txt"), "No matches.");
}

TEST_F(FileSearch, ReadsOnlyTextOfTheUsersOwn) {
    put("Build/a", "word");
    // Folder names are compared with their case: build is passed over, but Build, above, may be
    // the user's own.
    for (const char* skipped : {"build/a", "node_modules/a", ".git/a", "target/a", "dist/a", ".venv/a"})
        put(skipped, "word");
    // The length is given because the text holds a zero byte, at which a plain literal would end.
    put("binary", std::string("word \0\xFE", 7));
    put("large", std::string(1'500'001 - 4, '\n') + "word");
    put("full", std::string(1'500'000 - 4, '\n') + "word");
    put("large binary", std::string(1, '\0') + std::string(100'000, ' ') + "word");
    ::mkfifo((home / "pipe").c_str(), 0600);
    // Opening a pipe that nobody writes to would block, and /dev/zero never ends, so neither may
    // be read like a file. The link below leads to a regular file and is searched.
    fs::create_symlink("/dev/zero", home / "endless");
    fs::create_symlink(home / "Build/a", home / "link");
    EXPECT_THAT(split(search("word"), "\n"),
                UnorderedElementsAre("Build/a:1: word", "full:1499997: word", "link:1: word"));
}

TEST_F(FileSearch, SearchesOneFileButNothingThatTheSystemMakesUp) {
    put("a.txt", "name");
    EXPECT_EQ(call("search_in_files", {{"folder", "~/a.txt"}, {"query", "name"}}).text, "1 match");
    // Files there do hold "name", in status for one, yet none of them may count.
    EXPECT_EQ(call("search_in_files", {{"folder", "/proc/self"}, {"query", "name"}}).text, "No matches.");
    // In a folder such files are passed over in silence, but when one is named itself, the reply
    // has to say why it wasn't searched and what to do instead.
    put("large", std::string(1'500'001, 'a'));
    put("picture", std::string("\xFF\xD8\0\x10", 4));
    for (const auto& [file, advice] : {std::pair("~/large", "use grep"), {"~/picture", "no plain text"}})
        EXPECT_THAT(call("search_in_files", {{"folder", file}, {"query", "a"}}).text, HasSubstr(advice));
}

TEST_F(FileSearch, TellsNoResultWhenItWasStopped) {
    // A search that was broken off has to fail, or what it had found so far would pass for the
    // full answer.
    stop.request_stop();
    EXPECT_TRUE(call("search_in_files", {{"folder", "~"}, {"query", "a"}}).failed());
    EXPECT_TRUE(call("find_files", {{"name_contains", "a"}}).failed());
}

TEST_F(FileSearch, TellsWhenItStoppedEarly) {
    const std::string lines = replace_all(std::string(79, '.'), ".", "word\n");
    put("a", lines + "word\nword\n");
    EXPECT_EQ(split(search("word"), "\n").size(), 80);
    // An empty file more to look at, after the limit of 80 lines is reached, brings up the notice,
    // which makes the 81st line.
    put("z/b");
    const std::string found = search("word");
    EXPECT_THAT(found, EndsWith("\n…(stopped early - narrow the search for more)"));
    EXPECT_EQ(split(found, "\n").size(), 81);
}

TEST_F(FileSearch, LooksAtTwentyThousandFiles) {
    fs::create_directories(home / "many");
    // mknod makes an empty regular file in one call, without opening it, which matters for this
    // many.
    for (int file = 0; file < 20'000; ++file)
        ASSERT_EQ(::mknod((home / "many" / std::to_string(file)).c_str(), S_IFREG | 0600, 0), 0);
    EXPECT_EQ(search("word"), "No matches.");
    // Exactly 20,000 files are still searched in full, so the plain answer holds. With one more,
    // "No matches." would claim too much.
    put("many/one more");
    EXPECT_EQ(search("word"),
              "No matches in the files scanned - narrow the folder or add an extension filter.");
}

} // namespace
} // namespace zizo
