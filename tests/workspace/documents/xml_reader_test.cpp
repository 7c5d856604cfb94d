/*
 * Turns the events of the XML reader into short words and compares the list with the one expected.
 * A helper drains a reader until it reports the end of its text, so a test can state what a whole
 * document yields. The tests go through ordinary markup, damaged markup, input that arrives in
 * small pieces, and the resolving of attribute values.
 */
#include "workspace/documents/xml_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zizo {
namespace {

using testing::ElementsAre;

// Each event as a word.
std::vector<std::string> events(XmlReader reader) {
    using Kind = XmlEvent::Kind;
    std::vector<std::string> all;
    // Leaves only at end_of_text. An error becomes a word like the rest and reading goes on, which
    // lets the tests see what follows damage.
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
    // The > in the attribute and the one within the DOCTYPE's brackets must not end their markup,
    // and <c> and <d> are no elements where they stand.
    EXPECT_THAT(
        events(XmlReader("<?xml?><!DOCTYPE a [<!ENTITY b 'c'>]><w:a x='>'> a &amp;&#65;<b/><!-- <c> -->"
                         "<![CDATA[<d>]]></w:a >")),
        ElementsAre("other", "other", "<w:a>", " a ", "&amp", "&#65", "<b/>", "other", "cdata", "</w:a>"));
}

TEST(XmlReading, GoesOnBehindDamage) {
    // A closing tag that fits nothing open is an error by itself. The lone & takes " y" along into
    // its error, and reading resumes at <d>.
    EXPECT_THAT(events(XmlReader("</a><b></c>x & y<d>z</d><!bad>&e")),
                ElementsAre("error", "<b>", "error", "x ", "error", "<d>", "z", "</d>", "error", "error"));
    for (const char* cut : {"<a", "<a b='>", "<!-- a", "<![CDATA[a]]", "<?xml", "</a", "<", "&amp", "<!D"})
        EXPECT_THAT(events(XmlReader(cut)), ElementsAre("error")) << cut;
}

TEST(XmlReading, IsTheSameInPieces) {
    const std::string text = "<?xml?><row a='1'>text &lt;<c r=\"A1\"/><!-- comment --></row><a></b>";
    for (const std::size_t piece : {1, 2, 3, 7}) {
        std::string_view rest = text;
        const auto joined = [](const std::vector<std::string>& all) { return testing::PrintToString(all); };
        // Hands out at most piece bytes a call and 0 once the text is used up. With a piece of 1,
        // "<!--" arrives in four calls.
        const auto source = [&](char* buffer, std::size_t size) {
            const std::size_t taken = rest.copy(buffer, std::min(size, piece));
            rest.remove_prefix(taken);
            return taken;
        };
        std::string whole, pieces;
        for (const std::string& event : events(XmlReader(text)))
            whole += event;
        for (const std::string& event : events(XmlReader(source)))
            pieces += event;
        EXPECT_EQ(pieces, whole) << joined(events(XmlReader(text)));
    }
}

TEST(XmlReading, ResolvesWhatAttributesSay) {
    // One reference that cannot be resolved, &nbsp; or &#0;, leaves the whole value as written, so
    // &#x41; does not become A. The name without a value ends the search, which hides four behind
    // it.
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
