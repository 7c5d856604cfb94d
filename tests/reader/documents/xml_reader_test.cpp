#include "base/text.h"
#include "reader/office/xml_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;

// Each event as a word.
std::vector<std::string> events(XmlReader reader) {
    using Kind = XmlEvent::Kind;
    std::vector<std::string> all;
    while (true) {
        const XmlEvent event = reader.next();
        const std::string name(event.name), content(event.content);
        switch (event.kind) {
        case Kind::start:
            all.push_back("<" + name + ">");
            break;
        case Kind::end:
            all.push_back("</" + name + ">");
            break;
        case Kind::empty:
            all.push_back("<" + name + "/>");
            break;
        case Kind::text:
            all.push_back(content);
            break;
        case Kind::reference:
            all.push_back("&" + name);
            break;
        case Kind::character_data:
            all.push_back("cdata");
            break;
        case Kind::other:
            all.push_back("other");
            break;
        case Kind::error:
            all.push_back("error");
            break;
        case Kind::end_of_text:
            return all;
        }
    }
}

TEST(XmlReading, TellsTextReferencesAndEmptyElementsApart) {
    EXPECT_THAT(
        events(XmlReader("<?xml?><!DOCTYPE a [<!ENTITY b 'c'>]><w:a x='>'> a &amp;&#65;<b/><!-- <c> -->"
                         "<![CDATA[<d>]]></w:a >")),
        ElementsAre("other", "other", "<w:a>", " a ", "&amp", "&#65", "<b/>", "other", "cdata", "</w:a>"));
}

TEST(XmlReading, GoesOnBehindDamage) {
    EXPECT_THAT(events(XmlReader("</a><b></c>x & y<d>z</d><!bad>&e")),
                ElementsAre("error", "<b>", "error", "x ", "error", "<d>", "z", "</d>", "error", "error"));
    for (const char* cut :
         {"<a", "<a b=\"c\"d\">", "<a b='>", "<!-- a", "<![CDATA[a]]", "<?xml", "</a", "<", "&amp", "<!D"})
        EXPECT_THAT(events(XmlReader(cut)), ElementsAre("error")) << cut;
}

// Gives so many bytes at a time.
XmlReader in_pieces(std::string_view text, std::size_t piece) {
    return XmlReader([text, piece](char* buffer, std::size_t size) mutable {
        const std::size_t taken = text.copy(buffer, std::min(size, piece));
        text.remove_prefix(taken);
        return taken;
    });
}

TEST(XmlReading, IsTheSameInPieces) {
    const std::string text =
        "<?xml?><row a='1'>text &lt;<c r=\"A1\"/><!-- comment --></row><a></b>"
        "<größe a=\">\" b='\">'><long:name-of-an-element\tc=\"=\"></long:name-of-an-element>"
        "<d e=\"/>\" f=\"g\" /></größe>";
    const std::string whole = join(events(XmlReader(text)), "");
    EXPECT_THAT(whole, testing::EndsWith("error<größe><long:name-of-an-element></long:name-of-an-element>"
                                         "<d/></größe>"));
    for (const std::size_t piece : {1, 2, 3, 7, 40})
        EXPECT_EQ(join(events(in_pieces(text, piece)), ""), whole) << piece;
}

TEST(XmlReading, SkipsAnElementToItsOwnEnd) {
    for (const std::string_view inner : {"", "<v>1</v>", "<c/>", "<c a='1'><c></c></c>", "<cc></cc>",
                                         "<!-- </c> -->", "<![CDATA[</c>]]>", "<?a </c>?>"})
        for (const auto skip : {&XmlReader::skip_element, &XmlReader::skip_element_unchecked})
            for (const std::size_t piece : {3, 100}) {
                const std::string text = "<c>" + std::string(inner) + "</c><c></c>";
                XmlReader reader = in_pieces(text, piece);
                reader.next();
                (reader.*skip)();
                EXPECT_THAT(events(std::move(reader)), ElementsAre("<c>", "</c>")) << text;
            }
}

TEST(XmlReading, TakesEndlessDepthForDamage) {
    std::string deep;
    while (deep.size() < 4'000'000)
        deep += "<a>";
    EXPECT_EQ(events(XmlReader(deep)).back(), "error");
}

TEST(XmlReading, ResolvesWhatAttributesSay) {
    XmlReader reader("<a one = 'a&amp;b' r:two=\"a&nbsp;b\" three='&#x41;&#0;' bad four='4'/>");
    const XmlEvent event = reader.next();
    EXPECT_EQ(xml_attr_value(event, "one"), "a&b");
    EXPECT_EQ(xml_attr_value(event, "r:two"), "a&nbsp;b");
    EXPECT_EQ(xml_attr_value(event, "three"), "&#x41;&#0;");
    EXPECT_EQ(xml_attr_value(event, "two"), std::nullopt);
    EXPECT_EQ(xml_attr_value(event, "four"), std::nullopt);
}

} // namespace
} // namespace zizo
