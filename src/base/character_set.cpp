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

// ---- Alphabets

struct Alphabet {
    std::u32string_view letters; // beyond ASCII
    std::string_view strangers;  // letters that its language hardly uses
    std::string_view usual = ""; // that no line lacks
};

constexpr Alphabet western[] = {
    {U"äöüß", ""},              // German
    {U"àâæçéèêëîïôœùûü", "kw"}, // French
    {U"áéíñóúü¿¡", "kw"},       // Spanish
    {U"àèéìòóùî", "jk"},        // Italian
    {U"áâãàçéêíóôõúü", "kwy"},  // Portuguese
    {U"àçèéíïòóúü", "kwy"},     // Catalan
    {U"ñç", ""},                // Basque
    {U"ëïéèêöüáóôç", "qx"},     // Dutch, Afrikaans
    {U"æøåéòóô", "qxz"},        // Danish, Norwegian
    {U"åäöéà", "qwz"},          // Swedish, Finnish
    {U"áðéíóúýþæö", "cqwz"},    // Icelandic
    {U"äöõüšž", "cqwxy"},       // Estonian
};
constexpr Alphabet central_european[] = {
    {U"ąćęłńóśźż", "qvx", "z"},       // Polish
    {U"áčďéěíňóřšťúůýž", "qwx", "k"}, // Czech
    {U"áäčďéíľňóôšťúýž", "qwx", "k"}, // Slovak
    {U"áéíóöőúüű", "qwx", "z"},       // Hungarian
    {U"ăâîşţ", "kqwy"},               // Romanian
    {U"čšžćđ", "qwxy", "jk"},         // Slovenian, Croatian
};
constexpr Alphabet turkish[] = {{U"çğıöşüâîûi", "jqwx"}};

// ---- How well a reading fits them

bool is_sign(char32_t character) {
    const bool is_lone_accent = character >= 0x2C6 && character <= 0x2DD;
    return is_lone_accent || U"ªºµ"sv.contains(character) || !is_letter(character);
}

char32_t lower(char32_t letter) { return u_tolower(static_cast<UChar32>(letter)); }
bool is_capital(char32_t letter) { return lower(letter) != letter; }

// A letter takes its case from its word: "jaŸ" is none, nor is "żNo".
bool has_wrong_case(char32_t before, char32_t letter, char32_t after) {
    return is_capital(letter) ? is_letter(before) && !is_capital(before)
                              : !is_letter(before) && is_capital(after);
}

// What stands where a letter should, as in "Micha³", but not in "12 cm³".
bool is_misread_letter(std::u32string_view before, char32_t sign, char32_t after) {
    if (U"\u00A0\u00AD’–—·"sv.contains(sign)) return false; // which do stand between letters
    const bool follows_letter = !before.empty() && is_letter(before.back());
    if (follows_letter && is_letter(after)) return true;
    if (!U"£¥³¹¾¼½¶¦±ˇ"sv.contains(sign)) return false;
    const bool is_unit = before.size() < 3 || !is_letter(before[before.size() - 3]);
    return is_letter(after) || (follows_letter && !is_unit);
}

double fit(std::u32string_view text, std::span<const Alphabet> alphabets) {
    std::u32string letters;
    std::size_t counts[26] = {}, all = 1;
    double faults = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char32_t character = text[at], before = at > 0 ? text[at - 1] : U' ',
                       after = at + 1 < text.size() ? text[at + 1] : U' ';
        if (character < 0x80) {
            const char32_t letter = character | 0x20;
            if (letter < 'a' || letter > 'z') continue;
            ++counts[letter - 'a'];
            ++all;
        } else if (!is_sign(character)) {
            letters += lower(character);
            faults += has_wrong_case(before, character, after) ? 1 : 0;
            faults += !is_letter(before) && !is_letter(after) ? 1 : 0;
            faults += character == U'Ť' ? 3 : 0; // hardly a word begins so, but it is also "«"
        } else if (U"¿¡"sv.contains(character) && is_letter(after) && !is_letter(before)) {
            letters += character;
        } else if (character == 0xFFFD || character < 0xA0) {
            faults += 2;
        } else {
            faults += is_misread_letter(text.substr(0, at), character, after) ? 1 : 0;
        }
    }
    double best = -static_cast<double>(letters.size());
    for (const Alphabet& alphabet : alphabets) {
        const auto known = std::ranges::count_if(
            letters, [&](char32_t letter) { return alphabet.letters.contains(letter); });
        double strangers = 0;
        for (const char letter : alphabet.strangers)
            strangers += counts[letter - 'a'];
        constexpr double many = 0.04; // of all letters
        const bool lacks_usual =
            !alphabet.usual.empty() &&
            std::ranges::none_of(alphabet.usual, [&](char letter) { return counts[letter - 'a'] > 0; });
        const double doubt = 0.5 * std::min(1.0, strangers / all / many) + (lacks_usual ? 0.25 : 0);
        best = std::max(best, 2.0 * known - letters.size() - doubt * letters.size());
    }
    return best - faults;
}

double fit_in(std::string_view text, const std::string& character_set, std::span<const Alphabet> alphabets) {
    return fit(to_characters(decode_character_set(text, character_set)), alphabets);
}

// ---- What uchardet says

std::string detected(std::string_view text) {
    const std::unique_ptr<uchardet, decltype(&uchardet_delete)> detector(uchardet_new(), &uchardet_delete);
    uchardet_handle_data(detector.get(), text.data(), text.size());
    uchardet_data_end(detector.get());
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
    const auto found = names.find(detected);
    return found == names.end() ? "" : std::string(found->second);
}

} // namespace

std::string declared_character_set(std::string_view text) {
    constexpr std::size_t head = 2048; // which also holds the notes at the beginning of a translation
    static const RegularExpression declaration(R"((?:(?:coding|charset)\s*[:=]|@charset)\s*["']?([\w.-]+))",
                                               RegularExpression::Case::ignored);
    const std::string beginning = to_valid_utf8(text.substr(0, head));
    const auto found = declaration.find(beginning);
    if (!found) return "";
    const std::string name(*found->groups[1]);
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
    const double in_western = fit_in(text, best, western);
    double most = in_western;
    const auto consider = [&](const std::string& name, std::span<const Alphabet> alphabets,
                              bool is_detected) {
        constexpr double clearly = 1.1;
        const double fit = fit_in(text, name, alphabets);
        if (fit < in_western + (is_detected ? 0 : clearly) || (best != "windows-1252" && fit <= most)) return;
        best = name;
        most = fit;
    };
    const bool is_central_european =
        found == "WINDOWS-1250" || found == "ISO-8859-2" || found == "ISO-8859-16";
    consider(found == "ISO-8859-2" ? "ISO-8859-2" : "windows-1250", central_european, is_central_european);
    consider(found == "ISO-8859-2" ? "windows-1250" : "ISO-8859-2", central_european, is_central_european);
    consider("windows-1254", turkish, found == "ISO-8859-9" || found == "WINDOWS-1254");
    if (in_western < 0) consider("IBM850", western, false); // from DOS
    return best;
}

} // namespace zizo
