// uchardet knows scripts and languages by how their letters follow each other. Of a few words it can't be
// sure whether they are Western, Central European or Turkish, and it doesn't know all Western languages.
// There the alphabets decide.
#include "base/character_set.h"

#include "base/file_text.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <uchardet/uchardet.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <map>
#include <memory>
#include <span>

namespace zizo {

using namespace std::string_view_literals;

namespace {

// ---- Alphabets: their letters beyond ASCII

using Alphabet = std::u32string_view;

// Lower case throughout, because fit() lowers a letter before looking it up. A capital added here
// would never match.
constexpr Alphabet western[] = {
    U"äöüß",            // German
    U"àâæçéèêëîïôœùûü", // French
    U"áéíñóúü¿¡",       // Spanish
    U"àèéìòóùî",        // Italian
    U"áâãàçéêíóôõúü",   // Portuguese
    U"àçèéíïòóúü",      // Catalan
    U"ñç",              // Basque
    U"ëïéèêöüáóôç",     // Dutch, Afrikaans
    U"æøåéòóô",         // Danish, Norwegian
    U"åäöéà",           // Swedish, Finnish
    U"áðéíóúýþæö",      // Icelandic
    U"äöõüšž",          // Estonian
};
constexpr Alphabet central_european[] = {
    U"ąćęłńóśźż",       // Polish
    U"áčďéěíňóřšťúůýž", // Czech
    U"áäčďéíľňóôšťúýž", // Slovak
    U"áéíóöőúüű",       // Hungarian
    U"ăâîşţ",           // Romanian
    U"čšžćđ",           // Slovenian, Croatian
};
constexpr Alphabet turkish[] = {U"çğıöşüâîûi"};

// ---- How well a reading fits them

bool is_sign(char32_t character) {
    // Unicode counts some of these as letters, among them ˆ, ˇ, ª, º and µ. Here they must be
    // signs, or a wrong reading full of them would pass for words.
    const bool is_lone_accent = character >= 0x2C6 && character <= 0x2DD;
    return is_lone_accent || U"ªºµ"sv.contains(character) || !is_letter(character);
}

char32_t lower(char32_t letter) { return u_tolower(static_cast<UChar32>(letter)); }
// A letter without a lower form of its own, such as ß, is no capital.
bool is_capital(char32_t letter) { return lower(letter) != letter; }

// A letter takes its case from its word: "jaŸ" is none, nor is "żNo".
bool has_wrong_case(char32_t before, char32_t letter, char32_t after) {
    // A capital is wrong after a small letter, a small letter is wrong when it begins a word whose
    // next letter is a capital. "École" and "ÉCOLE" both pass.
    return is_capital(letter) ? is_letter(before) && !is_capital(before)
                              : !is_letter(before) && is_capital(after);
}

// What stands where a letter should, as in "Micha³", but not in "12 cm³".
bool is_misread_letter(std::u32string_view before, char32_t sign, char32_t after) {
    if (U"\u00A0\u00AD’–—·"sv.contains(sign)) return false; // which do stand between letters
    const bool follows_letter = !before.empty() && is_letter(before.back());
    if (follows_letter && is_letter(after)) return true;
    // Signs that windows-1252 shows where the Central European sets have letters: the byte 0xB3 is
    // ³ in the one and ł in the others. Further signs at the edge of a word are taken for
    // punctuation.
    if (!U"£¥³¹¾¼½¶¦±ˇ"sv.contains(sign)) return false;
    // A unit has at most two letters before the sign. In "12 cm³" the third character back is the
    // space, in "Micha³" it is the "c", so the latter is misread.
    const bool is_unit = before.size() < 3 || !is_letter(before[before.size() - 3]);
    return is_letter(after) || (follows_letter && !is_unit);
}

// Scores a reading: the letters beyond ASCII that the best single alphabet knows, less those it
// does not know, less the faults. "Michał" read as windows-1250 has one letter, known in Polish,
// and scores 2 - 1 - 0 = 1. Read as windows-1252 it is "Micha³", with no letter and one fault, and
// scores -1. A text of ASCII alone scores 0 in any reading.
std::ptrdiff_t fit(std::u32string_view text, std::span<const Alphabet> alphabets) {
    std::u32string letters;
    std::ptrdiff_t faults = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char32_t character = text[at], before = at > 0 ? text[at - 1] : U' ',
                       after = at + 1 < text.size() ? text[at + 1] : U' ';
        if (character < 0x80) continue;
        if (!is_sign(character)) {
            letters += lower(character);
            faults += has_wrong_case(before, character, after) ? 1 : 0;
            // A letter standing all alone is doubtful but possible: the French "à" loses here the
            // one point that it brings.
            faults += !is_letter(before) && !is_letter(after) ? 1 : 0;
            // The byte 0xAB is Ť in ISO-8859-2 and « in windows-1252. Three faults outweigh the
            // point for a known Czech letter, so that quotation marks do not speak for Czech.
            faults += character == U'Ť' ? 3 : 0; // hardly a word begins so, but it is also "«"
        } else if (U"¿¡"sv.contains(character) && is_letter(after) && !is_letter(before)) {
            // Before a word these count like letters, which lets them speak for Spanish, whose
            // alphabet above lists them.
            letters += character;
        } else if (character == 0xFFFD || character < 0xA0) {
            // Replacement and control characters hardly occur in a written text, so they weigh
            // double.
            faults += 2;
        } else {
            faults += is_misread_letter(text.substr(0, at), character, after) ? 1 : 0;
        }
    }
    // Alphabets are not added up: a text must fit one language, not a mixture of several.
    std::ptrdiff_t known = 0;
    for (const Alphabet alphabet : alphabets)
        known = std::max(known, std::ranges::count_if(
                                    letters, [&](char32_t letter) { return alphabet.contains(letter); }));
    return 2 * known - std::ssize(letters) - faults;
}

std::ptrdiff_t fit_in(std::string_view text, const std::string& character_set,
                      std::span<const Alphabet> alphabets) {
    return fit(to_characters(decode_character_set(text, character_set)), alphabets);
}

// ---- What uchardet says

std::string detected(std::string_view text) {
    const std::unique_ptr<uchardet, decltype(&uchardet_delete)> detector(uchardet_new(), &uchardet_delete);
    uchardet_handle_data(detector.get(), text.data(), text.size());
    uchardet_data_end(detector.get());
    // The name belongs to the detector, so it is copied into the result before the detector is
    // deleted. It is empty when nothing was recognized.
    return uchardet_get_charset(detector.get());
}

// Of other scripts it is sure. What Windows calls so has some signs more.
std::string of_another_script(const std::string& detected) {
    static const std::map<std::string_view, std::string_view> names = {{"WINDOWS-1251", "windows-1251"},
                                                                       {"MAC-CYRILLIC", "windows-1251"},
                                                                       {"KOI8-R", "KOI8-R"},
                                                                       {"WINDOWS-1253", "windows-1253"},
                                                                       {"ISO-8859-7", "windows-1253"},
                                                                       {"WINDOWS-1255", "windows-1255"},
                                                                       {"ISO-8859-8", "windows-1255"},
                                                                       {"WINDOWS-1256", "windows-1256"},
                                                                       {"TIS-620", "TIS-620"},
                                                                       {"SHIFT_JIS", "Shift_JIS"},
                                                                       {"EUC-JP", "EUC-JP"},
                                                                       {"GB18030", "GB18030"},
                                                                       {"BIG5", "Big5"},
                                                                       {"UHC", "windows-949"},
                                                                       {"EUC-KR", "windows-949"}};
    // Empty for a name that is not listed, such as the Western, Central European and Turkish ones;
    // likely_character_set() then goes on to compare alphabets.
    const auto found = names.find(detected);
    return found == names.end() ? "" : std::string(found->second);
}

} // namespace

std::string declared_character_set(std::string_view text) {
    constexpr std::size_t head = 2048; // which also holds the notes at the beginning of a translation
    static const RegularExpression declaration(R"((?:(?:coding|charset)\s*[:=]|@charset)\s*["']?([\w.-]+))",
                                               RegularExpression::Case::ignored);
    // The cut may fall within a character, and the text need not be UTF-8 at all, so it is made
    // valid before the expression sees it.
    const std::string beginning = to_valid_utf8(text.substr(0, head));
    const auto found = declaration.find(beginning);
    if (!found) return "";
    const std::string name(*found->groups[1]);
    // The name is sought at the beginning, but the whole text has to bear it out: one replacement
    // or control character anywhere and the declaration is not believed.
    const std::u32string letters = to_characters(decode_character_set(text, name));
    const auto is_misread = [](char32_t letter) {
        return letter == 0xFFFD || (letter >= 0x80 && letter < 0xA0);
    };
    return std::ranges::any_of(letters, is_misread) ? "" : name;
}

std::string likely_character_set(std::string_view text) {
    const std::string found = detected(text);
    if (const std::string other = of_another_script(found); !other.empty()) return other;

    std::string best = "windows-1252";
    const std::ptrdiff_t in_western = fit_in(text, best, western);
    std::ptrdiff_t most = in_western;
    const auto consider = [&](const std::string& name, std::span<const Alphabet> alphabets,
                              bool is_detected) {
        constexpr std::ptrdiff_t clearly = 2;
        const std::ptrdiff_t fit = fit_in(text, name, alphabets);
        // A set that uchardet named need only equal the Western score, another must beat it by 2.
        // Once windows-1252 is replaced, a later set must also score higher than the best so far,
        // so a tie keeps the earlier one. With "Michał" and no help from uchardet, windows-1250
        // has 1 against -1 and is taken; ISO-8859-2, which reads the same, comes too late.
        if (fit < in_western + (is_detected ? 0 : clearly) || (best != "windows-1252" && fit <= most)) return;
        best = name;
        most = fit;
    };
    const bool is_central_european =
        found == "WINDOWS-1250" || found == "ISO-8859-2" || found == "ISO-8859-16";
    // Because a tie keeps the earlier one, ISO-8859-2 goes first when uchardet named it, and
    // windows-1250 otherwise.
    consider(found == "ISO-8859-2" ? "ISO-8859-2" : "windows-1250", central_european, is_central_european);
    consider(found == "ISO-8859-2" ? "windows-1250" : "ISO-8859-2", central_european, is_central_european);
    consider("windows-1254", turkish, found == "ISO-8859-9" || found == "WINDOWS-1254");
    // The DOS "für" has the byte 0x81, which is no character in windows-1252 and costs 2. IBM850
    // reads it as ü and scores 1, enough against -2.
    if (in_western < 0) consider("IBM850", western, false); // from DOS
    return best;
}

} // namespace zizo
