/*
 * Checks the text encodings in both directions, with the exact form of what is refused. Base64 has
 * two decoders: a strict one that gives nothing on a fault, and one that skips blanks and
 * describes the fault in words.
 */
#include "base/encoding.h"

#include <gmock/gmock.h>

namespace zizo {
namespace {

using namespace std::string_view_literals;

TEST(Encoding, OfBase64IsStrict) {
    // The sv suffix keeps the zero byte in the last pair, which a plain literal would end at.
    for (const auto& [bytes, text] : {std::pair{""sv, ""sv},
                                      {"f"sv, "Zg=="sv},
                                      {"fo"sv, "Zm8="sv},
                                      {"foo"sv, "Zm9v"sv},
                                      {"\xFB\xFF\0"sv, "+/8A"sv}}) {
        EXPECT_EQ(base64_encode(bytes), text);
        EXPECT_EQ(base64_decode(text), bytes);
    }
    // "Zh==" has the right length and padding, but its last symbol carries bits that belong to no
    // byte.
    for (const std::string_view text :
         {"Zg"sv, "Zg="sv, "Zg==="sv, "Zm9v\n"sv, "Zm 9v"sv, "-_8A"sv, "Zh=="sv, "Zg==Zg=="sv}) {
        EXPECT_EQ(base64_decode(text), std::nullopt) << text;
    }
}

TEST(Encoding, OfBase64FromOthersSaysWhatIsWrong) {
    EXPECT_EQ(base64_decode_std(" Zm\r\n9v\u00A0Zg= =\n").value(), "foof");
    // Offsets count the symbols left after blanks are skipped: in "Zm 9*" the star, code 42, is at
    // 3 and not at 4.
    for (const auto& [text, fault] : {std::pair{"Zm 9*", "Invalid symbol 42, offset 3."},
                                      {"Zg==Zg==", "Invalid symbol 61, offset 2."},
                                      {"Zm9v====", "Invalid symbol 61, offset 4."},
                                      {"Zm9vZ", "Invalid input length: 5"},
                                      {"Zg", "Invalid padding"},
                                      {"Zh==", "Invalid last symbol 104, offset 1."}})
        EXPECT_EQ(base64_decode_std(text).error().sentence, std::string("invalid base64: ") + fault);
}

TEST(Encoding, ForAddressesEscapesAllButLettersAndDigits) {
    EXPECT_EQ(percent_encode("a-b_c.d~/ä &+%"), "a-b_c.d~%2F%C3%A4%20%26%2B%25");
    // Forms differ from addresses: a blank becomes a plus, the star stays and the tilde is
    // escaped.
    EXPECT_EQ(form_encode("a b+c*~"), "a+b%2Bc*%7E");
    EXPECT_EQ(percent_decode("%C3%a4+%2"), "ä+%2");
    // A percent sign without two hex digits after it stays as it is, and decoding goes on with the
    // next character, so "%%41" gives "%A".
    EXPECT_EQ(percent_decode("%zz%%41%"), "%zz%A%");
}

TEST(Encoding, OfHashesAndIdentifiers) {
    EXPECT_EQ(hex_encode(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    const std::string id = random_uuid();
    EXPECT_THAT(id, testing::MatchesRegex("[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}"));
    // Index 14 follows 8 digits, a dash, 4 digits and a dash: it is the version digit.
    EXPECT_EQ(id[14], '4');
    EXPECT_NE(id, random_uuid());
    EXPECT_TRUE(equal_in_constant_time("abc", "abc"));
    EXPECT_FALSE(equal_in_constant_time("abc", "abd") || equal_in_constant_time("abc", "ab"));
}

} // namespace
} // namespace zizo
