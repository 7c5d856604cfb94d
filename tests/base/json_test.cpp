/*
 * Checks the JSON layer in two parts: records, whose declared fields are read from and written to
 * text, and plain Json values. Reading a record is strict: one wrong field refuses the whole, with
 * a reason that names the place. The same text should come back after reading and writing, so many
 * tests compare texts exactly. Note and Panel exist to cover the kinds of fields.
 */
#include "base/json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace zizo {
namespace {

enum class Side { left, right };
// Gives the values the names under which they stand in the text; another name is refused.
NAMES(Side, left, right)

struct Note {
    std::string text;
    std::optional<std::int64_t> written_at;

    static constexpr auto fields() {
        // The text is required, while an empty time is left out when written and may be absent
        // when read.
        return record(field("text", &Note::text), field("writtenAt", &Note::written_at).left_out());
    }
};

// A record in which every field may be absent and then keeps the value given here. The widths of
// the number types matter, as the tests go right up to their limits.
struct Panel {
    bool shown = true;
    std::string title = "auto";
    std::optional<std::pair<std::int32_t, std::int32_t>> place;
    std::uint32_t width = 0;
    float share = 0.7F;
    Side side = Side::right;
    std::vector<Note> notes;
    std::map<std::string, std::uint16_t> ports;
    Json extra = nullptr;

    FIELDS_OR_DEFAULTS(Panel, shown, title, place, width, share, side, notes, ports, extra)
};

// Turns both outcomes into a text, so that an unexpected success shows up in the comparison too.
std::string refusal(std::string_view text) {
    const auto panel = read_json<Panel>(text);
    return panel ? "accepted" : panel.error().sentence;
}

TEST(Records, ReadAndWriteTheSameInDeclaredOrder) {
    // The text is compact and has its fields in declared order, as only then can the output equal
    // it. The 2.0 must stay a decimal and the 4294967295 is the largest width.
    const std::string text =
        R"({"shown":false,"title":"Ä \"quoted\"\n","place":[100,-20],"width":4294967295,)"
        R"("share":0.1,"side":"left","notes":[{"text":"a"},{"text":"b","writtenAt":-5}],)"
        R"("ports":{"http":80},"extra":{"a":2.0,"b":[null,2]}})";
    const auto panel = read_json<Panel>(text);
    ASSERT_TRUE(panel) << panel.error().sentence;
    EXPECT_EQ(panel->place, std::pair(100, -20));
    EXPECT_EQ(panel->notes.at(1).written_at, -5);
    EXPECT_EQ(write_record(*panel), text);
    // Takes the way over a Json value, which must lose nothing either.
    EXPECT_EQ(write_record(*from_json_value<Panel>(to_json_value(*panel))), text);
}

TEST(Records, ArePrettyWithTwoBlanksAndNoLastNewline) {
    Panel panel;
    panel.place = {5, 7};
    // The note has no time, so its key is missing from the text below.
    panel.notes = {{"a", {}}};
    EXPECT_EQ(write_record_pretty(panel), R"({
  "shown": true,
  "title": "auto",
  "place": [
    5,
    7
  ],
  "width": 0,
  "share": 0.7,
  "side": "right",
  "notes": [
    {
      "text": "a"
    }
  ],
  "ports": {},
  "extra": null
})");
    // A plain Json object is written with sorted keys, unlike a record; an empty list stays on one
    // line.
    EXPECT_EQ(write_json_pretty(Json::parse(R"({"b":[],"a":[1]})")),
              "{\n  \"a\": [\n    1\n  ],\n  \"b\": []\n}");
}

TEST(Records, ReadFromAnArrayInFieldOrder) {
    // The null leaves the place empty, and the fields after the fourth keep their defaults.
    const auto panel = read_json<Panel>(R"([false, "here", null, 3])");
    ASSERT_TRUE(panel) << panel.error().sentence;
    EXPECT_FALSE(panel->shown);
    EXPECT_EQ(panel->title, "here");
    EXPECT_EQ(panel->width, 3U);
    EXPECT_EQ(panel->side, Side::right);
    EXPECT_EQ(read_json<std::vector<Note>>(R"([["a", 1], ["b"]])")->at(0).written_at, 1);
    // An empty array has no first element for the required text.
    EXPECT_FALSE(read_json<Note>("[]"));
}

TEST(Records, AreRefusedAsAWholeWithTheReason) {
    // The reasons name declared fields and positions but do not repeat what was sent: "secret" is
    // in several inputs and in no reason. Panel has nine fields, so the tenth element is one too
    // many. Bytes count from 0, which puts the faulty word after the title at 10.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"({"shown": 1})", "invalid type: an integer instead of a boolean in `shown`"},
        {R"({"title": null})", "invalid type: null instead of a string in `title`"},
        {R"({"width": 2.0})", "invalid type: a decimal number instead of an integer in `width`"},
        {R"({"width": 1e3})", "invalid type: a decimal number instead of an integer in `width`"},
        {R"({"width": -1})", "number out of range in `width`"},
        {R"({"width": 4294967296})", "number out of range in `width`"},
        {R"({"place": [1]})", "1 elements instead of 2 in `place`"},
        {R"({"place": [1, 2147483648]})", "number out of range in `place[1]`"},
        {R"({"share": 1e300})", "number out of range in `share`"},
        {R"({"side": "secret"})", "unknown name in `side`"},
        {R"({"notes": [{"text": "a"}, {"text": 5}]})",
         "invalid type: an integer instead of a string in `notes[1].text`"},
        {R"({"notes": [{}]})", "missing field `text` in `notes[0]`"},
        {R"({"ports": {"secret": 70000}})", "number out of range in `ports`"},
        {R"({"width": 1, "width": 1})", "repeated field `width`"},
        {R"([true, "", null, 1, 1, "left", [], {}, null, 10])", "too many elements"},
        {R"("secret")", "invalid type: a string instead of an object"},
        {R"({"title": secret})", "invalid JSON at byte 10"},
    };
    for (const auto& [text, reason] : cases)
        EXPECT_EQ(refusal(text), reason) << text;
}

TEST(Records, SkipUnknownKeysEvenRepeatedOnes) {
    // The second "x" replaces an object that had a repeated key itself.
    EXPECT_EQ(
        refusal(R"({"x": {"width": 1, "width": 2}, "x": {}, "notes": [{"text": "a", "y": 1, "y": 2}]})"),
        "accepted");
    // Inside a free Json value a repeated key is no fault, and the last one wins.
    EXPECT_EQ(*from_json_value<int>(*read_json<Panel>(R"({"extra": {"a": 1, "a": 2}})")->extra.find("a")), 2);
}

TEST(Json, TakesOneValueAndNothingElse) {
    // Nesting is accepted to a depth of 128 and refused at 129.
    std::string nested(128, '['), too_deep(129, '[');
    nested.append(128, ']');
    too_deep.append(129, ']');
    using namespace std::string_view_literals;
    for (const std::string_view text :
         {" {} \r\n\t"sv, "null"sv, "\"\\ud83d\\ude00\""sv, std::string_view(nested)}) {
        EXPECT_TRUE(parse_json(text)) << text;
    }
    // The sv suffix keeps the zero bytes, which must be refused even as the last byte.
    for (const std::string_view text :
         {""sv, " "sv, "{} x"sv, "{}{}"sv, "\xEF\xBB\xBF{}"sv, "{}\0"sv, "{}\0x"sv, "[1,]"sv, "{\"a\":1,}"sv,
          "'a'"sv, "01"sv, "NaN"sv, "1e999"sv, "/**/1"sv, "\"\n\""sv, std::string_view(too_deep)}) {
        EXPECT_FALSE(parse_json(text)) << text;
    }
}

TEST(Json, IsReadWhateverTextOthersSendAndRefusedWhereWeHaveStoredIt) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("cut \\ud83c")", "cut \\ud83c"}, // no escape: the backslash is one
        {R"("😀 \ud83d\ude00")", "😀 😀"},
        {R"("cut \ud83c")", "cut \uFFFD"},
        {R"("cut \uD83C, and more")", "cut \uFFFD, and more"},
        {R"("\ude00 the other half")", "\uFFFD the other half"},
        {R"("\ude00\ud83d")", "\uFFFD\uFFFD"},
        {R"("\ud83d\ud83d\ude00")", "\uFFFD😀"},
        {R"("\ud83d\n")", "\uFFFD\n"},
        {"\"in another encoding: \xFF\"", "in another encoding: \uFFFD"},
    };
    for (const auto& [text, read] : cases) {
        EXPECT_EQ(parse_json(text).value_or(Json()), read) << text;
        // read_json refuses exactly the texts that parse_json had to repair.
        EXPECT_EQ(read_json<Json>(text).has_value(), !read.contains("\uFFFD")) << text;
    }
    EXPECT_EQ(text_member(parse_json(R"({"\ud83d": "a name too"})").value(), "\uFFFD"), "a name too");
    // An escape that is cut off or has a wrong digit is a fault of the syntax and not repaired.
    for (const std::string_view broken : {R"("\ud83)", R"("\ud83d\u")", R"("\ud83g")", "\"\\"})
        EXPECT_FALSE(parse_json(broken)) << broken;
}

TEST(Json, KeepsNumbersExactly) {
    // Includes the limits of signed and unsigned 64-bit integers, the smallest double and numbers
    // whose spelling shows that they are decimals.
    for (const std::string_view text :
         {"0", "-1", "9223372036854775807", "-9223372036854775808", "18446744073709551615", "2.0", "-0.0",
          "0.1", "1e-7", "123456789.125", "1e300", "1e16", "1000000000000000.0", "5e-324", "0.00001"}) {
        EXPECT_EQ(write_json(*parse_json(text)), text);
    }
    // Written as a double, this float would show the digits of its rounding error.
    EXPECT_EQ(write_record(0.7F), "0.7");
    // JSON has no form for these two, so they become null.
    EXPECT_EQ(write_record(std::vector{std::nan(""), HUGE_VAL}), "[null,null]");
    EXPECT_EQ(*read_json<std::uint64_t>("18446744073709551615"), std::numeric_limits<std::uint64_t>::max());
    EXPECT_EQ(*read_json<std::int64_t>("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_FALSE(read_json<std::int64_t>("9223372036854775808"));
    EXPECT_FALSE(read_json<std::uint64_t>("18446744073709551616"));
    EXPECT_EQ(*read_json<double>("3"), 3.0);
    EXPECT_EQ(*from_json_value<std::uint32_t>(Json(7)), 7U); // built in C++, where a plain 7 is a signed one
    EXPECT_FALSE(from_json_value<std::uint32_t>(Json(-7)));
}

TEST(Json, WritesBrokenTextAsReplacementCharacters) {
    // \xC3 announces a second byte, but the bracket is none: only the first is replaced and the
    // bracket stays.
    EXPECT_EQ(write_json(Json{{"a\xFF", "\xC3(\x01\x1F"}}), "{\"a\uFFFD\":\"\uFFFD(\\u0001\\u001f\"}");
    // Three bytes of a character that needs four give one replacement, not three.
    EXPECT_EQ(write_record(std::string("\xF0\x9F\x98")), "\"\uFFFD\"");
}

TEST(Json, EscapesWhereverInALongText) {
    for (const char* special : {"\"", "\\", "\n", "\x1f", "é"}) {
        // Tries each position, from before the first x to behind the last, so that no offset in
        // the text escapes the check.
        for (std::size_t place = 0; place <= 70; ++place) {
            const Json text = std::string(70, 'x').insert(place, special);
            EXPECT_EQ(write_json(text), text.dump());
        }
    }
}

TEST(Json, CountsAMemberOfAnotherTypeAsAbsent) {
    const Json object = *parse_json(R"({"text":"a","number":2,"decimal":2.0,"yes":true,"none":null})");
    EXPECT_EQ(text_member(object, "text"), "a");
    EXPECT_EQ(text_member(object, "number"), std::nullopt);
    EXPECT_EQ(integer_member(object, "number"), 2);
    // A decimal is no integer even when it is whole, whereas number_member takes both.
    EXPECT_EQ(integer_member(object, "decimal"), std::nullopt);
    EXPECT_EQ(number_member(object, "number"), 2.0);
    EXPECT_EQ(bool_member(object, "yes"), true);
    EXPECT_EQ(bool_member(object, "none"), std::nullopt);
    // A member that is null is there, so the pointer is set; only a missing one, or a value that
    // is no object, gives nullptr.
    EXPECT_NE(member(object, "none"), nullptr);
    EXPECT_EQ(member(*parse_json("[1]"), "text"), nullptr);
}

} // namespace
} // namespace zizo
