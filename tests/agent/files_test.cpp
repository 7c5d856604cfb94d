/*
 * Drives the agent's file tools by name with JSON arguments and compares their answers, and the
 * bytes left on disk, with exact expectations. Most tests put a file into the test home, call a
 * tool through the inherited call() and then look at the outcome's data, text or changed-line
 * counts. The tools work on real files, so links, permissions, encodings and line endings count as
 * much as the text. Calls within one test often build on the file the previous call left, so their
 * order matters. Two helpers of the tools, line_change_counts and tell_what_broke, are called
 * directly.
 */
#include "agent/state/paths.h"
#include "agent/tools/files/changed_lines.h"
#include "agent/tools/files/diagnostics.h"
#include "agent/tools/files/files.h"
#include "base/file_text.h"
#include "base/files.h"
#include "base/zip_archive.h"
#include "support/test_home.h"
#include "support/tool_calls.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <thread>

namespace zizo {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

// The registry `tools` and call() come from ToolCalls. Bases and members are built before the
// constructor's body, so the registry and `home` both exist when the tools are added.
class FileTools : public testing::Test, protected ToolCalls {
protected:
    FileTools() { add_file_tools(tools); }

    // Returns the full path so that a call can create its file within its own arguments. An
    // existing file of that name is replaced, which lets loops reuse "a.txt". It uses EXPECT
    // because ASSERT can't leave a function that returns a value.
    std::string put(const std::string& name, std::string_view content) {
        EXPECT_TRUE(replace_file(home / name, content));
        return home / name;
    }
    // A file that can't be read gives a text that no expectation contains, so it shows up as a
    // plain mismatch.
    std::string content(const std::string& name) { return read_file(home / name).value_or("(unreadable)"); }
    // The fallback makes an unexpected success fail the caller's matcher and say so.
    std::string error_of(const std::string& tool, const Json& arguments) {
        return call(tool, arguments).data.value("error", "(no error)");
    }

    TestHome home;
};

// Gives the bare code units with no byte order mark. Callers that want one put "\xFF\xFE" in
// front, so both forms can be tested.
std::string utf16(std::string_view text) { return encode_file_text(text, FileEncoding::Kind::utf16_little); }

TEST_F(FileTools, ReadAWindowOfLinesOrAllOfThem) {
    const std::string path = put("a.txt", "one\r\ntwo\r\nthree\r\n");
    // A negative limit counts as none: the whole text comes back with its own "\r\n" and no
    // start_line. A window, as in the cases below, joins its lines with "\n" and drops the last
    // line end.
    const Json whole = call("read_file", {{"path", path}, {"limit", -1}}).data;
    EXPECT_EQ(whole, (Json{{"path", path}, {"content", "one\r\ntwo\r\nthree\r\n"}, {"total_lines", 3}}));

    struct Case {
        // Offset and limit are Json rather than numbers so that null and a string can be passed
        // too.
        Json offset, limit;
        std::string content;
        int start_line;
    };
    const Case cases[] = {
        {1, 1, "two", 2},      {0, 100, "one\ntwo\nthree", 1},   {0, 0, "", 1},
        {10, nullptr, "", 11}, {1, UINT64_MAX, "two\nthree", 2}, {"1", 2, "one\ntwo", 1}}; // "1" is no number
    for (const auto& [offset, limit, content, start_line] : cases) {
        const Json data = call("read_file", {{"path", path}, {"offset", offset}, {"limit", limit}}).data;
        EXPECT_EQ(data.at("content"), content) << offset << limit;
        EXPECT_EQ(data.at("start_line"), start_line);
        EXPECT_EQ(data.contains("note"), offset == 10) << "nothing stands there";
    }
}

TEST_F(FileTools, ReadTextInWhateverEncodingAndNothingElse) {
    // The encoding is told by a byte order mark, by the zero bytes of unmarked UTF-16, or by the
    // bytes themselves. A valid two-byte "ü" keeps a text UTF-8, so its one broken byte becomes
    // U+FFFD, while lone high bytes are read in an older code page. "Müller" appears in two such
    // code pages, with ü as 0xFC and as 0x81.
    const std::pair<std::string, std::string> readable[] = {
        {"\xEF\xBB\xBFgrün", "grün"},
        {"\xFF\xFE" + utf16("grün 😀"), "grün 😀"},
        {"\xFE\xFF" + encode_file_text("grün", FileEncoding::Kind::utf16_big), "grün"},
        {utf16("plain"), "plain"},
        {"gr\xC3\xBCn, then broken \xFF!", "grün, then broken \uFFFD!"},
        {"M\xFCller;5 \x80", "Müller;5 €"},
        {"M\x81ller;K\x94ln", "Müller;Köln"},
        {"\xC8\xE2\xE0\xED;\xCC\xEE\xF1\xEA\xE2\xE0", "Иван;Москва"},
        {"", ""},
    };
    for (const auto& [bytes, text] : readable)
        EXPECT_EQ(call("read_file", {{"path", put("a.txt", bytes)}}).data.at("content"), text);

    // A zip with just this one part is enough for the reader, and the ending counts in capitals
    // too. The paragraph's end becomes the "\n".
    const auto document = write_zip(
        std::vector<ZipContent>{{"word/document.xml", "<w:p><w:r><w:t>Dear Sir</w:t></w:r></w:p>"}});
    EXPECT_EQ(call("read_file", {{"path", put("Letter.DOCX", *document)}}).data.at("content"), "Dear Sir\n");
    // The name decides which reader is used: plain text in an .xls is an error, not a text file.
    EXPECT_THAT(
        error_of("read_file", {{"path", put("a.xls", "text")}}),
        testing::AllOf(StartsWith("could not read "), HasSubstr("Could not open this spreadsheet: ")));

    // The explicit length keeps the bytes behind the zero, where a string made from the bare
    // literal would end.
    EXPECT_THAT(error_of("read_file", {{"path", put("a.bin", std::string("a\0b\1c", 5))}}),
                EndsWith("is a binary file (no text to read)."));
    EXPECT_THAT(error_of("read_file", {{"path", put("receipt.jpg", std::string("\xFF\xD8\0", 3))}}),
                EndsWith("receipt.jpg is a picture. open_app shows it in its screenshot."));
    EXPECT_THAT(error_of("read_file", {{"path", home.path()}}),
                EndsWith("is a folder - use list_directory."));
    EXPECT_THAT(error_of("read_file", {{"path", home / "none"}}), EndsWith(": No such file or directory"));
    ::mkfifo((home / "pipe").c_str(), 0600);
    // Opening a pipe that nobody writes to blocks, and /dev/zero never ends. A tool that opened or
    // read either without asking what it is would hang here instead of failing.
    EXPECT_THAT(error_of("read_file", {{"path", home / "pipe"}}), EndsWith(": Not a regular file"));
    EXPECT_THAT(error_of("read_file", {{"path", "/dev/zero"}}), EndsWith(": Not a regular file"));
    put("big.log", "x");
    // One byte more than 20 MiB, 20,971,521 in all, made by stretching a one-byte file so that the
    // test needn't write them.
    fs::resize_file(home / "big.log", 20 * 1024 * 1024 + 1);
    EXPECT_THAT(error_of("read_file", {{"path", home / "big.log"}}),
                HasSubstr("is 20 MB - too large to read whole"));
}

TEST_F(FileTools, ReadDocumentsAsPeopleDo) {
    const fs::path letter = TEST_PEERS "/../reader/documents/files/letter.pdf";
    EXPECT_THAT(call("read_file", {{"path", letter}}).data.value("content", ""), HasSubstr("A bold"));
    // The same bytes without an ending are not read as a PDF. The answer tells the model which
    // ending the name needs.
    fs::copy(letter, home / "download");
    EXPECT_THAT(call("read_file", {{"path", home / "download"}}).text, HasSubstr("a name that ends in .pdf"));
}

TEST_F(FileTools, ReadTwentyThousandCharactersAtOnce) {
    std::string text;
    // The limit counts characters, not bytes: 20,000 times "ü" is 40,000 bytes and still comes
    // back whole. One more "x" makes 20,001, and the cut falls behind the last "ü" without
    // splitting it.
    for (int count = 0; count < 20'000; ++count)
        text += "ü";
    EXPECT_FALSE(call("read_file", {{"path", put("a.txt", text)}}).data.contains("note"));
    const Json data = call("read_file", {{"path", put("a.txt", text + "x")}}).data;
    EXPECT_EQ(data.at("content"), text + "\n…[truncated, 20001 chars total]");
    EXPECT_TRUE(data.contains("note"));
}

TEST_F(FileTools, CreateOverwriteAndAppend) {
    // Neither folder exists yet. The tool creates both and names the inner one in its result.
    const std::string path = home / "new/folder/a.txt";
    ToolOutcome outcome = call("write_file", {{"path", path}, {"content", "one\ntwo\n"}});
    EXPECT_EQ(outcome.text, "Created " + path + " (8 bytes)");
    EXPECT_EQ(outcome.data.at("result"), "Created " + path + " - now 8 bytes on disk. (Created the folder " +
                                             (home / "new/folder").string() +
                                             ".) Tell the user this exact path.");
    EXPECT_EQ(outcome.data.at("created"), true);
    EXPECT_EQ(outcome.changed_lines->added, 2);

    // The 8 bytes end in a line break, so the 5 new ones follow directly and make 13.
    outcome = call("write_file", {{"path", path}, {"content", "three"}, {"append", true}});
    EXPECT_EQ(outcome.text, "Appended to " + path + " (13 bytes)");
    EXPECT_EQ(content("new/folder/a.txt"), "one\ntwo\nthree");

    // A string is not taken for the boolean, so the file is overwritten. The lines one, two, three
    // become just two: none added, two removed. That "two" has lost its line break doesn't count
    // as a change.
    outcome = call("write_file", {{"path", path}, {"content", "two"}, {"append", "true"}}); // no flag
    EXPECT_EQ(outcome.text, "Overwrote " + path + " (3 bytes)");
    EXPECT_EQ(outcome.changed_lines->added, 0);
    EXPECT_EQ(outcome.changed_lines->removed, 2);

    // A relative path leads into the agent's scratch folder, not into the directory the program
    // runs in.
    outcome = call("write_file", {{"path", "notes.txt"}, {"content", "x"}});
    EXPECT_THAT(outcome.data.at("result").get<std::string>(),
                HasSubstr("This is your private scratch folder"));
    EXPECT_TRUE(fs::exists(agent_scratch_dir() / "notes.txt"));
}

TEST_F(FileTools, KeepWhatAFileIs) {
    const std::string path = put("script.sh", "echo one\n");
    fs::permissions(path, fs::perms::owner_all);
    // The edit goes through the link and has to end up in the script. Putting a new file in place
    // of the link's own name would turn the link into a file and leave the script as it was, and a
    // new file put in the script's place would lose its mode if that weren't carried over.
    fs::create_symlink(path, home / "link.sh");
    call("edit_file", {{"path", home / "link.sh"}, {"old_text", "one"}, {"new_text", "two"}});
    EXPECT_EQ(content("script.sh"), "echo two\n");
    EXPECT_EQ(fs::status(path).permissions(), fs::perms::owner_all);
    EXPECT_TRUE(fs::is_symlink(home / "link.sh"));

    // Text appended to a UTF-16 file is encoded the same way and brings no second byte order mark.
    // UTF-8 bytes behind UTF-16 ones would make the end unreadable.
    put("a.reg", "\xFF\xFE" + utf16("one\n"));
    call("write_file", {{"path", home / "a.reg"}, {"content", "zwölf\n"}, {"append", true}});
    EXPECT_EQ(content("a.reg"), "\xFF\xFE" + utf16("one\nzwölf\n"));

    const std::string zeros(8, '\0');
    // Overwriting is different from appending: neither UTF-16, nor a byte order mark, nor the
    // zeros of the old content carry over, and the new file is plain UTF-8.
    for (const std::string& old : {"\xFF\xFE" + utf16("one"), utf16("one"), zeros, std::string("\uFEFF1")}) {
        call("write_file", {{"path", put("a.py", old)}, {"content", "x = 'grün'"}});
        EXPECT_EQ(content("a.py"), "x = 'grün'");
    }
    // A file that is no text gets the bytes as they are. Its last byte is no line break, yet none
    // is inserted, unlike in AddWholeLines.
    call("write_file", {{"path", put("a.log", zeros)}, {"content", "line"}, {"append", true}});
    EXPECT_EQ(content("a.log"), zeros + "line");
}

TEST_F(FileTools, KeepTheOlderEncodingOfAFile) {
    const std::string latin = "M\xFCller;K\xF6ln\n", path = put("a.csv", latin);
    const Json read = call("read_file", {{"path", path}}).data;
    EXPECT_THAT(read.value("encoding_note", ""), HasSubstr("windows-1252"));
    // Windows-1252 has no "Ł" and no "ź". Rather than replace letters or switch the encoding
    // midway, both ways of writing refuse, and the file keeps every byte.
    EXPECT_THAT(error_of("edit_file", {{"path", path}, {"old_text", "Köln"}, {"new_text", "Łódź"}}),
                HasSubstr("lacks some of these letters"));
    EXPECT_THAT(error_of("write_file", {{"path", path}, {"content", "Łódź\n"}, {"append", true}}),
                HasSubstr("lacks some of these letters"));
    EXPECT_EQ(content("a.csv"), latin);

    call("write_file", {{"path", path}, {"content", "Jäger;Ulm\n"}, {"append", true}});
    EXPECT_EQ(content("a.csv"), latin + "J\xE4ger;Ulm\n");
    call("edit_file", {{"path", path}, {"old_text", "Ulm"}, {"new_text", "Fürth"}});
    EXPECT_EQ(content("a.csv"), latin + "J\xE4ger;F\xFCrth\n");
    // Overwriting keeps the older encoding too, as long as it has all the new letters.
    call("write_file", {{"path", path}, {"content", "Jäger;Ulm\n"}});
    EXPECT_EQ(content("a.csv"), "J\xE4ger;Ulm\n");
}

TEST_F(FileTools, WriteNoTextWhereADocumentIsExpected) {
    put("sum.xlsx", "PK\3\4");
    // What counts is the name, whether the file exists or not and in whatever case. Formats that
    // are text themselves, such as .csv and .svg, and names without an ending pass.
    for (const char* name : {"sum.xlsx", "new.PDF", "letter.docx", "letter.odt", "photo.jpg"})
        EXPECT_THAT(error_of("write_file", {{"path", home / name}, {"content", "text"}}),
                    StartsWith("Not written: "));
    EXPECT_EQ(content("sum.xlsx"), "PK\3\4");
    for (const char* name : {"a.csv", "a.svg", "a.html", "Makefile"})
        EXPECT_FALSE(call("write_file", {{"path", home / name}, {"content", "text"}}).failed()) << name;
}

TEST_F(FileTools, AddWholeLines) {
    // A line break is put between old and new text only where both lack one: "1,2" and "3,4\n"
    // need it, "1,2\n" or "\n3,4" don't, and an empty file gets none. The file's own "\r\n" is
    // used for that break and for those in the added text.
    const struct {
        const char *before, *added, *after;
    } cases[] = {
        {"a,b\n1,2", "3,4\n", "a,b\n1,2\n3,4\n"},
        {"a\r\nb", "c\nd\n", "a\r\nb\r\nc\r\nd\r\n"},
        {"1,2\n", "3,4", "1,2\n3,4"},
        {"1,2", "\n3,4", "1,2\n3,4"},
        {"", "3,4", "3,4"},
    };
    for (const auto& [before, added, after] : cases) {
        call("write_file", {{"path", put("a.csv", before)}, {"content", added}, {"append", true}});
        EXPECT_EQ(content("a.csv"), after);
    }
}

TEST_F(FileTools, LeaveNothingHalfWrittenWhenTheDiskIsFull) {
    const std::string path = put("folder/a.txt", "old"), large(10'000, 'x');
    // Going beyond the size limit raises SIGXFSZ, which would end the test program. Ignored, it
    // leaves the write to fail with an error, as on a full disk.
    const auto on_signal = std::signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    ::getrlimit(RLIMIT_FSIZE, &before);
    // Only the soft limit is lowered, since a lowered hard limit couldn't be raised again without
    // privileges. With 3 bytes in the file, 97 of the 10,000 would still fit, so a plain append
    // would leave a piece behind.
    const rlimit little = {100, before.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &little);
    // The answers are collected first and judged once the limit is gone, because a failure report
    // written to a file would run into it too.
    const std::string errors[] = {
        error_of("write_file", {{"path", path}, {"content", large}}),
        error_of("write_file", {{"path", path}, {"content", large}, {"append", true}}),
        error_of("write_file", {{"path", path + ".new"}, {"content", large}, {"append", true}}),
        error_of("edit_file", {{"path", path}, {"old_text", "old"}, {"new_text", large}})};
    ::setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, on_signal);

    EXPECT_THAT(errors, testing::Each(StartsWith("could not write " + path)));
    EXPECT_EQ(content("folder/a.txt"), "old");
    // Neither a temporary file nor the beginning of a.txt.new may be left.
    EXPECT_THAT(call("list_directory", {{"path", home / "folder"}}).data.at("entries"), ElementsAre("a.txt"));
}

TEST_F(FileTools, EditAnExactSnippet) {
    const std::string path = put("a.txt", "a\r\nb\r\na\r\n");
    // The "\n" in old_text matches the file's "\r\n", and the mixed line ends of new_text all come
    // out as "\r\n". The second "a" stays, as no "b" follows it.
    EXPECT_EQ(call("edit_file", {{"path", path}, {"old_text", "a\nb"}, {"new_text", "x\r\ny\nz"}}).text,
              "Edited " + path + " (1 replacement).");
    EXPECT_EQ(content("a.txt"), "x\r\ny\r\nz\r\na\r\n");

    // Matches don't overlap: "aaaa" holds "aa" twice, not three times.
    put("a.txt", "aaaa b");
    EXPECT_THAT(error_of("edit_file", {{"path", path}, {"old_text", "aa"}}),
                StartsWith("old_text appears 2 times in"));
    EXPECT_THAT(error_of("edit_file", {{"path", path}, {"old_text", "c"}}),
                StartsWith("old_text was not found in"));
    // The first snippet has the wrong indentation, the second has line numbers copied into it.
    // Neither matches, but the error ends with the file's real lines, which the model can copy for
    // its next try.
    for (const char* text : {"b:\n  c: 1", "2\tb:\n3\t    c: 1\n"})
        EXPECT_THAT(error_of("edit_file",
                             {{"path", put("b.yaml", "a: 1\nb:\n    c: 1\nd: 1\n")}, {"old_text", text}}),
                    EndsWith(":\nb:\n    c: 1\n"));
    // The failed edits above left "aaaa b" alone. Each of the two matches becomes "aaa", which
    // makes six, and the search goes on behind the inserted text, as otherwise it would find "aa"
    // forever.
    EXPECT_EQ(
        call("edit_file", {{"path", path}, {"old_text", "aa"}, {"new_text", "aaa"}, {"replace_all", true}})
            .text,
        "Edited " + path + " (2 replacements).");
    EXPECT_EQ(content("a.txt"), "aaaaaa b");

    // Editing UTF-16 is refused, with or without the mark, although read_file reads it and
    // write_file can append to it.
    for (const char* mark : {"\xFF\xFE", ""})
        EXPECT_THAT(error_of("edit_file", {{"path", put("b.txt", mark + utf16("text"))}, {"old_text", "x"}}),
                    StartsWith("could not read "));
}

TEST_F(FileTools, DeleteFilesAndNoFolders) {
    const std::string path = put("folder/a.txt", "one\ntwo");
    const ToolOutcome outcome = call("delete_file", {{"path", path}});
    EXPECT_EQ(outcome.text, "Deleted " + path + ".");
    EXPECT_EQ(outcome.changed_lines->removed, 2);
    // The folder is empty by now, so this isn't about its content: the tool removes no folder at
    // all.
    EXPECT_THAT(error_of("delete_file", {{"path", home / "folder"}}), EndsWith(": Is a directory"));
    EXPECT_TRUE(fs::exists(home / "folder"));
}

TEST_F(FileTools, ListAFolder) {
    put("f/a.txt", "");
    put("f/B.txt", "");
    fs::create_directories(home / "f/c");
    fs::create_symlink(home / "f/c", home / "f/d");
    const ToolOutcome outcome = call("list_directory", {{"path", home / "f"}});
    // Names are ordered by their bytes, so capitals come first. A real folder gets a slash, a link
    // to one doesn't.
    EXPECT_THAT(outcome.data.at("entries"), ElementsAre("B.txt", "a.txt", "c/", "d"));
    EXPECT_EQ(outcome.text, "4 items in " + (home / "f").string());
}

TEST_F(FileTools, SayWhatIsMissing) {
    // Missing, empty, of the wrong type, or in arguments that are no object at all: each gives the
    // same answer instead of an exception.
    for (const char* tool : {"read_file", "write_file", "delete_file", "list_directory"})
        for (const Json& arguments :
             {Json::object(), Json{{"path", ""}}, Json{{"path", 7}}, Json("path"), Json()})
            EXPECT_EQ(error_of(tool, arguments), "no path provided");
    EXPECT_EQ(error_of("edit_file", {{"path", "a"}}), "edit_file needs 'path' and a non-empty 'old_text'");
    EXPECT_EQ(call("Read_file").text, "error: Unknown tool: Read_file");
}

TEST_F(FileTools, CountChangedLinesWhileThatIsCheap) {
    std::string old_lines, new_lines;
    for (int line = 0; line < 2000; ++line) {
        old_lines += "old " + std::to_string(line) + "\n";
        new_lines += "new " + std::to_string(line) + "\n";
    }
    // With no line in common, 2000 against 2000 is still counted. One more new line is too much,
    // and the result is empty rather than a guess.
    EXPECT_EQ(line_change_counts(old_lines, new_lines)->added, 2000);
    EXPECT_FALSE(line_change_counts(old_lines, new_lines + "one more\n"));
    // Lines are compared without their ends, so "d" equals "d\n". Only b and d remain, so a and c
    // are the two removed.
    EXPECT_EQ(line_change_counts("a\nb\nc\nd\n", "b\nx\r\nd")->removed, 2);
}

TEST_F(FileTools, FindLinesWhateverEndsThem) {
    struct Case {
        std::string before, old_text, new_text, after;
    };
    // Lines that the edit leaves as they were keep their own ends, and new lines take the one used
    // at that place: "x" behind "b\r\n" gets "\r\n". Straight quotes, plain hyphens and missing
    // trailing spaces match their typographic forms, but the file's characters are written back.
    // An exact match goes first: in "it’s, it's" only the second is replaced, where a loose search
    // would find two.
    const Case cases[] = {
        {"a\r\nb\nc\r\n", "a\nb\nc", "a\nB\nc", "a\r\nB\nc\r\n"},
        {"a\r\nb\nc\r\n", "b\nc", "b\nx\ny\nc", "a\r\nb\nx\ny\nc\r\n"},
        {"a\nb\r\nc\n", "b", "b\nx", "a\nb\r\nx\r\nc\n"},
        {"a\r\nb\nc", "\nb\n", "\n", "a\r\nc"},
        {"a\r\nb\r\n", "a\r\nb\r\n", "a\nb\n", "a\nb\n"}, // to change them is the job
        {"a\nb\n", "a\r\nb", "a\r\nc", "a\nc\n"},
        {"It’s “nice” –  \r\nyes", "It's \"nice\" -\nyes", "It's \"so\nnice\" -\nyes",
         "It’s “so\r\nnice” –  \r\nyes"},
        {"it’s, it's", "it's", "is", "it’s, is"},
        // What the model has changed itself is meant, also where it can hardly be seen.
        {"It is \"so\".  \nyes", "is \"so\".\nyes", "is “so”.\nyes", "It is “so”.  \nyes"},
        {"a\u00A0= “b”", "a = “b”", "a = \"b\"", "a\u00A0= \"b\""},
        {"a – “b”", "a - “b”", "a - ”b“", "a – ”b“"},
    };
    for (const auto& [before, old_text, new_text, after] : cases) {
        const std::string path = put("a.txt", before);
        const ToolOutcome outcome =
            call("edit_file", {{"path", path}, {"old_text", old_text}, {"new_text", new_text}});
        EXPECT_EQ(content("a.txt"), after) << outcome.text;
        EXPECT_EQ(outcome.changed, true);
    }
    // Overwriting keeps "\r\n" as well, so just the line "x" counts as added. Otherwise every line
    // would count as changed.
    const ToolOutcome written =
        call("write_file", {{"path", put("a.txt", "a\r\nb\r\n")}, {"content", "a\nx\nb\n"}});
    EXPECT_EQ(content("a.txt"), "a\r\nx\r\nb\r\n");
    EXPECT_EQ(written.changed_lines->removed, 0);

    // "\r\r\n" is neither usual line end, so an appended line gets a plain "\n" and the old bytes
    // stay. An edit that changes nothing is reported as an error.
    const std::string odd = put("a.txt", "a\r\r\nb\r\r\n");
    EXPECT_THAT(error_of("edit_file", {{"path", odd}, {"old_text", "b"}, {"new_text", "b"}}),
                StartsWith("Nothing was changed in"));
    call("write_file", {{"path", odd}, {"content", "c\n"}, {"append", true}});
    EXPECT_EQ(content("a.txt"), "a\r\r\nb\r\r\nc\n");
    call("write_file", {{"path", odd}, {"content", "c\n"}});
    EXPECT_EQ(content("a.txt"), "c\n");
}

TEST_F(FileTools, LoseNoEditOfSeveralRuns) {
    const std::string path = put("a.txt", "0");
    // One of the three runs comes by the link, so edits must be kept apart by the file they reach,
    // not by the path they name.
    fs::create_symlink("a.txt", home / "link");
    {
        // Leaving the block joins the threads, so the content is read after the last edit. There
        // is exactly one "0" at any time, so every edit finds one match and adds one "1": 3 times
        // 40 makes 120, and an edit lost between reading and writing would make it fewer.
        std::vector<std::jthread> runs;
        for (const std::string& way : {path, (home / "link").string(), path})
            runs.emplace_back([&, way] {
                // Each thread has a registry of its own, so what keeps the edits apart can't live
                // in one registry.
                ToolCalls run;
                add_file_tools(run.tools);
                for (int edit = 0; edit < 40; ++edit)
                    EXPECT_FALSE(run.call("edit_file", {{"path", way}, {"old_text", "0"}, {"new_text", "01"}})
                                     .failed());
            });
    }
    EXPECT_EQ(content("a.txt"), "0" + std::string(120, '1'));
}

TEST_F(FileTools, TellWhatAnEditBroke) {
    // The check is a step of its own after the call. It takes the resolved path and adds its
    // findings to the outcome's text, amount and data.
    const auto edit = [this](const char* tool, Json arguments) {
        ToolOutcome outcome = call(tool, arguments);
        tell_what_broke({run_id, user, {}, desktop, mandate},
                        resolve_agent_path(arguments["path"].get<std::string>()), outcome);
        return outcome;
    };
    const std::string path = home / "settings.json";
    ToolOutcome outcome = edit("write_file", {{"path", path}, {"content", "{\n  \"a\": 1,\n}"}});
    EXPECT_THAT(outcome.text, EndsWith(" bytes) - 1 problem(s) found by json"));
    EXPECT_EQ(outcome.amount, "13 bytes - 1 problem(s) found by json");
    // A reference into `outcome`, so it mustn't be used once `outcome` is assigned again below.
    const Json& diagnostics = outcome.data.at("diagnostics");
    EXPECT_EQ(diagnostics.at("ok"), false);
    EXPECT_THAT(diagnostics.at("problems").at(0).get<std::string>(),
                AllOf(StartsWith("invalid JSON: "), HasSubstr("line 3, column 1")));

    outcome = edit("edit_file", {{"path", path}, {"old_text", "1,"}, {"new_text", "1"}});
    EXPECT_EQ(outcome.data.at("diagnostics"), (Json{{"checker", "json"}, {"ok", true}}));

    EXPECT_FALSE(
        edit("write_file", {{"path", "a.json"}, {"content", "{"}}).data.contains("diagnostics")); // scratch
    EXPECT_FALSE(
        edit("write_file", {{"path", home / "a.md"}, {"content", "{"}}).data.contains("diagnostics"));
}

} // namespace
} // namespace zizo
