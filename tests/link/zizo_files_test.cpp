/*
 * Turns zizo-file fences in chat text into one-line marks and stores the files they carry, checked
 * from the plain text functions up to real writing. Two tests walk tables of input and expected
 * text; the other two create files below a TestHome, where a record is read, its name cleaned, its
 * base64 decoded and a free name found.
 */
#include "base/text.h"
#include "link/zizo_files.h"
#include "support/test_home.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using namespace testing;

TEST(FileBlocks, AreFoundBetweenTheirFences) {
    // Null stands for text that comes back unchanged. A closing fence needs at least as many
    // backticks as the opening one, so three do not end a block begun with four. Sizes count in
    // 1024s: 2621440 / 1048576 gives 2.5 MB.
    const std::pair<const char*, const char*> cases[] = {
        {"a\n```zizo-file\n{\"name\":\"n\",\"bytes\":1024}\n```\nb", "a\n[file: n, 1.0 KB]\nb"},
        {"  ``` zizo-file \r\n{\"na\n  me\":\"n\"}\r\n `````", "[file: n, 0 B]\n"},
        {"```zizo-file\n[\"\",\"C:\\\\out\\\\d.csv\",2621440]\n```\n", "[file: d.csv, 2.5 MB]\n"},
        {"````zizo-file\n```\n````\nb", "[file: unreadable attachment]\nb"},
        {"````zizo-file\n```zizo-file\n[\"n\"]\n```", "````zizo-file\n[file: n, 0 B]\n"},
        {"````\n````zizo-file\n```", nullptr},
        {"```zizo-file\n{\"bytes\":1}\n```", "[file: unreadable attachment]\n"},
        {"```zizo-file\n{\"name\":\"n\",\"bytes\":-1}\n```", "[file: unreadable attachment]\n"},
        {"```Zizo-file\n[\"n\"]\n```", nullptr},
        {"```zizo-file x\n[\"n\"]\n```", nullptr},
        {"a ```zizo-file\n[\"n\"]\n```", nullptr},
        {"```zizo-file", nullptr},
    };
    for (const auto& [text, marked] : cases)
        EXPECT_EQ(mark_browser_files(text), marked ? marked : text);
}

TEST(FilesFromTheBrowser, GetNamesThatStayInTheirFolder) {
    for (const auto& [name, safe] : {std::pair{"../x/report?.pdf", "report_.pdf"},
                                     {"..\\..\\x", "x"},
                                     {"/etc/", "zizo-file.txt"},
                                     {"..", "zizo-file.txt"},
                                     {" .bashrc. ", "bashrc"},
                                     {"a\tb\u0085c", "a_b_c"},
                                     {"invoice\u202Efdp.desktop", "invoice_fdp.desktop"},
                                     {"a\u2028b", "a_b"}})
        EXPECT_EQ(sanitize_file_name(name), safe);
    // Each ü takes two bytes, so 362 bytes go in and 123 * 2 + 4 = 250 come out. The cut spares
    // the extension.
    const std::string report = replace_all(std::string(179, 'x'), "x", "ü") + ".pdf";
    EXPECT_EQ(sanitize_file_name(report), replace_all(std::string(123, 'x'), "x", "ü") + ".pdf");
}

TEST(FilesFromTheBrowser, ReplaceNothingAndFollowNoLink) {
    TestHome home;
    const fs::path folder = home / "Documents/Zizo";
    EXPECT_EQ(zizo_file_save("a.tar.gz", "MQ==", " ").value(), folder / "a.tar.gz");
    // The link's target does not exist, so a check that follows links would take this name for
    // free and write through it.
    fs::create_symlink(home / "outside", folder / "a.tar-1.gz");
    EXPECT_EQ(zizo_file_save("a.tar.gz", "M g\n==", {}).value(), folder / "a.tar-2.gz");
    EXPECT_EQ(read_file(folder / "a.tar.gz").value(), "1");
    EXPECT_FALSE(is_there(home / "outside"));

    // These 800 bytes must be shortened, and what tells the two files apart has to survive the
    // cut.
    const std::string wide = replace_all(std::string(200, 'x'), "x", "😀");
    EXPECT_NE(zizo_file_save(wide, "MQ==", {}).value(), zizo_file_save(wide, "MQ==", {}).value());
    EXPECT_THAT(zizo_file_save("b", "MQ==", folder / "a.tar.gz").error().sentence,
                StartsWith("Could not create "));
}

TEST(FilesFromTheBrowser, EachTellWhatBecameOfThem) {
    TestHome home;
    RunFiles files;
    // This folder was never created, so the files go to Documents/Zizo instead.
    files.begin("main", home / "deleted project");
    const auto block = [](std::string record) { return "```zizo-file\n" + record + "\n```\n"; };
    // The size comes from the record, not from the decoded content: c holds one byte but is marked
    // 0 B.
    EXPECT_EQ(save_browser_files(files, "main",
                                 block("?") + block(R"({"name":"a","b64":null})") +
                                     block(R"({"name":"b","b64":"MQ"})") +
                                     block(R"({"name":"c","b64":"MQ=="})")),
              "[file: unreadable attachment from the browser - ignored]\n"
              "[file: a, 0 B - too large to transfer; it stays in the browser's workspace]\n"
              "[file: b, 0 B - could not be saved: invalid base64: Invalid padding]\n"
              "[file: c, 0 B - saved to " +
                  (home / "Documents/Zizo/c").string() + "]\n");
    EXPECT_EQ(files.end("main").size(), 2u); // the first one stays in the browser
}

} // namespace
} // namespace zizo
