/*
 * Checks how Office packages are opened, how their parts are read and capped, how relationship
 * targets are resolved, and that the zip writer repeats itself. The tests write an archive into a
 * folder of their own, open it with open_office_zip and compare what the readers return. Limits
 * are tried twice, at the last size that is allowed and one byte past it.
 */
#include "reader/documents/office_files.h"
#include "reader/office/part_stream.h"
#include "reader/size_guard.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using testing::StartsWith;

TEST(AnOfficeFile, IsRefusedWithAReason) {
    const TestFolder folder;
    const std::string missing = folder / "missing.docx";
    EXPECT_EQ(open_office_zip(missing).error().sentence,
              "Could not open " + missing + ": No such file or directory");

    const std::string plain = folder / "plain.docx";
    ASSERT_TRUE(create_file(plain, "Dear Sir"));
    EXPECT_THAT(open_office_zip(plain).error().sentence, StartsWith("This isn't a readable Office document"));

    // 60 * 1024 * 1024 bytes, the 60 MB of the message. Exactly this size passes and one byte more
    // is refused; the stretched text file is no document, so the guard goes by size here.
    constexpr std::uint64_t largest = 62'914'560;
    fs::resize_file(plain, largest);
    EXPECT_TRUE(preview_size_guard(plain));
    fs::resize_file(plain, largest + 1);
    EXPECT_EQ(preview_size_guard(plain).error().sentence,
              "Too large to preview here (60 MB) - open it with its usual app instead.");
}

TEST(AnOfficeFile, GivesItsPartsUpToALimit) {
    const TestFolder folder;
    // The literal of b.xml is split after \xFF, since the b would otherwise be read as a further
    // hex digit.
    const auto package =
        open_office_zip(write_package(folder / "a.docx", {{"word/a.xml", std::string(1000, 'a')},
                                                          {"word/b.xml", "a\xFF"
                                                                         "b"},
                                                          {"empty", ""}}));
    ASSERT_TRUE(package);
    EXPECT_EQ(zip_read_entry_capped(*package, "word/a.xml", 1000), std::string(1000, 'a'));
    // A part over the cap gives nothing at all, not its first 999 bytes.
    EXPECT_EQ(zip_read_entry_capped(*package, "word/a.xml", 999), std::nullopt);
    EXPECT_EQ(zip_read_entry_capped(*package, "WORD/a.xml", 1000), std::string(1000, 'a'));
    EXPECT_EQ(zip_read_entry_capped(*package, "word/c.xml", 1000), std::nullopt);
    EXPECT_EQ(zip_read_entry_capped(*package, "empty", 0), "");
    // \xFF can't occur in UTF-8, so the text reader puts U+FFFD in its place and keeps the letters
    // around it.
    EXPECT_EQ(zip_read_text_entry(*package, "word/b.xml"), "a\uFFFDb");
}

TEST(AnOfficeFile, GivesNoPartWithAFlippedBit) {
    std::string content;
    for (int number = 0; number < 40; ++number)
        content += std::to_string(number * number);
    const std::string sound = write_zip(std::vector<ZipContent>{{"a", content + content}}).value();
    const TestFolder folder;
    for (std::size_t at = 0; at < sound.size(); ++at) {
        std::string flipped = sound;
        // % binds before <<, so byte 9 has its bit 9 % 8 = 1 flipped. Over the loop each byte is
        // damaged once.
        flipped[at] ^= 1 << at % 8;
        ASSERT_TRUE(replace_file(folder / "a.docx", flipped, Access::as_it_was, SafeFrom::crashes));
        const auto package = open_office_zip(folder / "a.docx");
        const auto part = package ? zip_read_text_entry(*package, "a") : std::nullopt;
        // A refused file or part counts as success, because value_or puts in the expected text.
        // Only a part that is returned with other content fails.
        EXPECT_EQ(part.value_or(content + content), content + content) << at;
    }
}

TEST(AnOfficeFile, MayLieAboutTheSizeOfAPart) {
    std::string file = write_zip(std::vector<ZipContent>{{"a", std::string(100'000, 'a')}}).value();
    // In a zip's central directory the uncompressed size stands 24 bytes after the start of the
    // entry's signature, PK\1\2. The four bytes put there say 5, lowest byte first.
    constexpr std::size_t place_of_the_size = 24;
    file.replace(file.find("PK\1\2") + place_of_the_size, 4, std::string("\5\0\0\0", 4));
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "a.docx", file));
    const auto package = open_office_zip(folder / "a.docx");
    // The cap holds for the bytes that really come out: the entry claims 5, yet 99,999 is too
    // little for its 100,000.
    EXPECT_EQ(zip_read_entry_capped(*package, "a", 99'999), std::nullopt);
    EXPECT_EQ(zip_read_entry_capped(*package, "a", 100'000).value_or("").size(), 100'000u);
}

TEST(AnOfficeFile, EndsAPartThatInflatesTooFar) {
    const TestFolder folder;
    const auto package =
        open_office_zip(write_package(folder / "a.xlsx", {{"a", std::string(1'000'000, ' ')}}));
    // Opening succeeds under both limits, as both results are dereferenced. That a part grew past
    // its limit is known only from finish().
    EXPECT_TRUE(PartStream::open(*package, "a", 1'000'000)->finish());
    EXPECT_FALSE(PartStream::open(*package, "a", 999'999)->finish());
}

TEST(AnOfficeFile, HasNoTextPartBeyond40MiB) {
    const TestFolder folder;
    // 40 * 1024 * 1024 bytes. The results are compared inside EXPECT_TRUE, as a failing EXPECT_EQ
    // would print them.
    const std::string largest(41'943'040, ' ');
    const auto package =
        open_office_zip(write_package(folder / "a.docx", {{"a", largest}, {"b", largest + " "}}));
    EXPECT_TRUE(zip_read_text_entry(*package, "a") == largest);
    EXPECT_FALSE(zip_read_text_entry(*package, "b"));
}

TEST(AnOfficeFile, RefersToItsParts) {
    // Empty and "." steps vanish, and ".." takes away one folder: "ppt/slides" with
    // "../media/a.png" leaves "ppt/media/a.png". Steps above the root stay at the root, and a
    // leading slash ignores the folder.
    for (const auto& [folder, target, part] :
         std::vector<std::array<std::string, 3>>{{"word", "media/image1.png", "word/media/image1.png"},
                                                 {"word", "media//./image1.png", "word/media/image1.png"},
                                                 {"ppt/slides", "../media/a.png", "ppt/media/a.png"},
                                                 {"ppt/slides", "../../../x.xml", "x.xml"},
                                                 {"word", "/customXml/item1.xml", "customXml/item1.xml"}})
        EXPECT_EQ(package_resolve_target(folder, target), part);

    // Two entries remain: the later one with Id 1 replaces the earlier, Id 2 has no target, and
    // the mismatched end tag stops the reading before Id 4. Prefixes and the case of EXTERNAL make
    // no difference.
    const auto found = docx_read_rels("<r:Relationships><r:Relationship Id='1' Target='a'/>"
                                      "<Relationship Id='1' Target='b' TargetMode='EXTERNAL' Type='t'/>"
                                      "<Relationship Id='2'/><Relationship Id='3' Target='c'/></broken>"
                                      "<Relationship Id='4' Target='d'/>");
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found.at("1").target, "b");
    EXPECT_TRUE(found.at("1").external);
    EXPECT_FALSE(found.at("3").external);
}

TEST(AZipFile, IsTheSameEachTimeItIsWritten) {
    const std::vector<ZipContent> parts = {{"a/ü.txt", std::string(10'000, 'x')}, {"b", ""}};
    const auto bytes = write_zip(parts);
    ASSERT_TRUE(bytes);
    // Nothing that differs between two calls may get into the archive, or equal parts would give
    // unequal bytes.
    EXPECT_EQ(*bytes, write_zip(parts).value_or(""));
    EXPECT_LT(bytes->size(), 500u);

    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "a.zip", *bytes));
    const auto archive = open_office_zip(folder / "a.zip");
    ASSERT_TRUE(archive);
    EXPECT_EQ(archive->names(), (std::vector<std::string>{"a/ü.txt", "b"}));
    EXPECT_EQ(archive->read("a/ü.txt", 20'000), parts[0].content);
}

} // namespace
} // namespace zizo
