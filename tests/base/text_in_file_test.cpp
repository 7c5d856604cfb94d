/*
 * Checks that bytes in old character sets are read as the right text and that the text goes back
 * to the same bytes. The first table leaves the character set to be told from the content, and the
 * second has files that name one. encode_for_file gets the original bytes along with the text, so
 * that it can choose the same set again.
 */
#include "base/file_text.h"
#include "base/text_in_file.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

struct Written {
    const char *bytes, *text;
};

// A few words each, as in a list of customers or the head of a bank's export.
TEST(AnOldTextFile, IsReadInTheLettersOfItsLanguage) {
    // One byte means different letters here: B3 is "³" after "m" but "ł" in "Michał", and E1 is
    // "á" in one row and "ß" in another. Some literals are split because a hex escape would
    // swallow a following letter such as "c" or "e".
    const Written files[] = {
        {"M\xFCller GmbH;1\xA0"
         "234,50 \x80",
         "Müller GmbH;1\u00A0234,50 €"},
        {"12 m\xB3 Beton, 5 m\xB2 Fl\xE4"
         "che",
         "12 m³ Beton, 5 m² Fläche"},
        {"\x84Gr\xF6\xDF"
         "e\x93: \xBD Zoll",
         "„Größe“: ½ Zoll"},
        {"Fran\xE7ois, \xE0 la pi\xE8"
         "ce",
         "François, à la pièce"},
        {"\xBFQu\xE9 tal, se\xF1or?", "¿Qué tal, señor?"},
        {"Kowalski, Micha\xB3;\xA3\xF3"
         "d\x9F",
         "Kowalski, Michał;Łódź"}, // Windows
        {"Kowalski, Micha\xB3;\xA3\xF3"
         "d\xBC",
         "Kowalski, Michał;Łódź"}, // ISO
        {"Dvo\xF8\xE1k;100 K\xE8", "Dvořák;100 Kč"},
        {"\xD6"
         "deme tarihi;A\xE7\xFDklama;Tutar",
         "Ödeme tarihi;Açıklama;Tutar"},
        {"\xCF\xF0\xE8\xE2\xE5\xF2", "Привет"},
        {"M\x81ller, Stra\xE1"
         "e 5",
         "Müller, Straße 5"}, // DOS
    };
    for (const auto& [bytes, text] : files) {
        EXPECT_EQ(text_in_file(bytes), text);
        EXPECT_EQ(encode_for_file(text, bytes), bytes) << text;
    }
}

TEST(AnOldTextFile, IsReadInTheCharacterSetThatItNames) {
    // A named set decides where the bytes allow it: A4 is "€" in iso-8859-15. FC before "l" cannot
    // be UTF-8, and "none" is no set, so those names are passed over. 80 is read as "€" although
    // iso-8859-1 has no such sign.
    const Written files[] = {
        {"# -*- coding: iso-8859-15 -*-\nprice = '5 \xA4'\n",
         "# -*- coding: iso-8859-15 -*-\nprice = '5 €'\n"},
        {"<?xml version=\"1.0\" encoding=\"ISO-8859-5\"?>\n<a>\xBF\xE0</a>",
         "<?xml version=\"1.0\" encoding=\"ISO-8859-5\"?>\n<a>Пр</a>"},
        {"\"Content-Type: text/plain; charset=iso-8859-15\\n\"\nmsgstr \"\xB8urnaal\"",
         "\"Content-Type: text/plain; charset=iso-8859-15\\n\"\nmsgstr \"žurnaal\""},
        // What can't be true doesn't count.
        {"# coding: utf-8\n# M\xFCller GmbH", "# coding: utf-8\n# Müller GmbH"},
        {"# coding: none\n# M\xFCller GmbH", "# coding: none\n# Müller GmbH"},
        {"<meta charset=\"iso-8859-1\">5 \x80 f\xFCr M\xFCller",
         "<meta charset=\"iso-8859-1\">5 € für Müller"},
    };
    for (const auto& [bytes, text] : files) {
        EXPECT_EQ(text_in_file(bytes), text);
        EXPECT_EQ(encode_for_file(text, bytes), bytes) << text;
    }
    // Latin-1 has no byte for the en dash, and refusing is better than saving a substitute
    // unnoticed.
    EXPECT_EQ(encode_for_file("# coding: latin-1\n# M\u00FCller \u2013", "# coding: latin-1\n# M\xFCller"),
              std::nullopt);
}

} // namespace
} // namespace zizo
