/*
 * Decides which transcribed words are worth keeping, and picks the terms that help the
 * transcription beforehand. believable_lines takes the plain texts of both sides, collapses
 * repeats, drops stock phrases and then removes the user's line if it echoes the other side.
 * labelled_lines instead splits a reply that already names the speakers, and applies none of those
 * checks. build_glossary gathers unusual words from the meeting profile. Comparisons use
 * lower-case forms, while the results keep the spelling of the text; nothing is remembered between
 * calls.
 */
#include "meeting/speech/words.h"

#include "base/text.h"

#include <algorithm>
#include <functional>
#include <set>
#include <utility>

namespace zizo {

namespace {

// Empty pieces too.
std::vector<std::u32string> split_where(std::string_view text, const auto& separates) {
    // Starts with one piece, so back() is valid from the first character on, and an empty text
    // gives one empty piece.
    std::vector<std::u32string> pieces(1);
    for (const char32_t character : to_characters(text)) {
        if (separates(character))
            pieces.emplace_back();
        else
            pieces.back() += character;
    }
    return pieces;
}

// From the first character that belongs to the last one that does.
std::u32string core_of(std::u32string_view text, const auto& belongs) {
    while (!text.empty() && !belongs(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && !belongs(text.back()))
        text.remove_suffix(1);
    return std::u32string(text);
}

// Strips both ends but not the middle: "Don't!" becomes "don't", and "N/A" becomes "n/a". A word
// of mere punctuation becomes empty.
std::string bare(std::string_view text) {
    return lower_case(from_characters(core_of(to_characters(text), is_letter_or_digit)));
}

bool is_capital(char32_t character) {
    const std::string text = from_characters({&character, 1});
    return lower_case(text) != text;
}

// Takes words with a digit or a capital. At the start of a sentence the first letter is skipped,
// as any word has a capital there: "Maria" is a term only further on, "iPhone" and "API" anywhere.
// The length is checked first, so skipping one character stays inside the word.
bool is_term(const std::u32string& word, bool begins_sentence) {
    if (word.size() < 3 || word.size() > 30 || std::ranges::none_of(word, is_letter)) return false;
    if (word.contains(U"://") || word.contains(U'@')) return false;
    return word.find_first_of(U"0123456789") != word.npos ||
           std::any_of(word.begin() + begins_sentence, word.end(), is_capital);
}

// None: it was little else than repeats.
std::optional<std::string> collapse_repeats(std::string_view text) {
    struct Word {
        std::string written, bare;
    };
    std::vector<Word> words;
    for (const std::string_view word : split_words(text))
        words.push_back({std::string(word), bare(word)});
    // Counted before anything is erased, to be compared with what is left.
    const std::size_t spoken = words.size();
    // Pieces of mere punctuation have an empty bare form and equal nothing, not even each other,
    // so a row of dashes is not taken for a repeat.
    const auto same = [](const Word& one, const Word& other) {
        return !one.bare.empty() && one.bare == other.bare;
    };
    // Looks for a phrase of eight words down to one that is followed by itself, and erases the
    // second copy. The position stays after an erase, so further copies meet the same phrase:
    // "thank you thank you thank you" loses two words twice at length 2, and "thank you" is left.
    for (std::ptrdiff_t length = 8; length > 0; --length) {
        for (std::ptrdiff_t at = 0; at + 2 * length <= std::ssize(words);) {
            const auto phrase = words.begin() + at, next = phrase + length;
            if (std::equal(phrase, next, next, same))
                words.erase(next, next + length);
            else
                ++at;
        }
    }
    // More than nine words of which less than a third remain are given up. Twelve words collapsed
    // to three are lost (9 < 12), to four they are kept. "No no no" is too short for this rule and
    // becomes "No".
    if (words.empty() || (spoken > 9 && words.size() * 3 < spoken)) return std::nullopt;
    std::string collapsed;
    for (const Word& word : words)
        collapsed += (collapsed.empty() ? "" : " ") + word.written;
    return collapsed;
}

// A stock phrase must be the whole text, a credit may stand anywhere in it: "Thank you." is
// dropped, "Thank you, Anna" stays. Punctuation is also removed inside words, which is why the
// last credit is written without its dot. A text without letters or digits counts as one too.
bool is_hallucination(std::string_view text) {
    static constexpr std::string_view stock_phrases[] = {"so",
                                                         "um",
                                                         "uh",
                                                         "you",
                                                         "bye",
                                                         "okay",
                                                         "music",
                                                         "thanks",
                                                         "silence",
                                                         "applause",
                                                         "thank you",
                                                         "thank you very much",
                                                         "thanks for watching",
                                                         "thank you for watching"};
    static constexpr std::string_view credits[] = {"subtitles by", "please subscribe", "amaraorg"};
    std::vector<std::string> words;
    for (std::u32string word : split_where(lower_case(text), is_white_space)) {
        std::erase_if(word, std::not_fn(is_letter_or_digit));
        if (!word.empty()) words.push_back(from_characters(word));
    }
    const std::string plain = join(words, " ");
    return plain.empty() || is_one_of(plain, stock_phrases) ||
           std::ranges::any_of(credits, [&](std::string_view credit) { return plain.contains(credit); });
}

// Splits at punctuation inside words as well, so "don't" gives "don", and the "t" is too short to
// count.
std::set<std::string> distinct_words(std::string_view text) {
    std::set<std::string> words;
    for (const std::u32string& piece : split_where(lower_case(text), std::not_fn(is_letter_or_digit)))
        if (std::string word = from_characters(piece); word.size() >= 3) words.insert(std::move(word));
    return words;
}

// Measured against the smaller set, so a short echo of a long passage counts in full: three words
// that all occur among twenty give 1, not 0.15. The test for zero also keeps two empty sets from
// dividing by zero.
float word_overlap_ratio(std::string_view one, std::string_view other) {
    const auto ones = distinct_words(one), others = distinct_words(other);
    const auto shared = std::ranges::count_if(ones, [&](const auto& word) { return others.contains(word); });
    return shared == 0 ? 0 : float(shared) / float(std::min(ones.size(), others.size()));
}

std::optional<std::string> believed(std::string_view text) {
    // Repeats go first: "thank you thank you" matches no stock phrase until it has become "thank
    // you".
    auto collapsed = collapse_repeats(text);
    return collapsed && !is_hallucination(*collapsed) ? collapsed : std::nullopt;
}

} // namespace

std::vector<std::string> build_glossary(const MeetingProfile& profile) {
    if (profile.skip_context) return {};
    std::vector<std::string> texts;
    // The order is a ranking, because the list ends at forty terms: words of the session context
    // are taken before those of the research.
    for (const std::string* text :
         {&profile.session_context, &profile.projects, &profile.about, &profile.research})
        texts.push_back(truncate_ellipsis_n(trim(*text), 6000));
    // Full stops and colons do not separate. They stay at the end of a piece, where they tell that
    // the next one begins a sentence, and inside names such as "Node.js".
    const auto separates = [](char32_t character) {
        return is_white_space(character) || std::u32string_view(U"\"#()*,;[]|").contains(character);
    };
    // Plus and full stop belong to a word, so that "C++" and ".NET" stay whole.
    const auto belongs = [](char32_t character) {
        return is_letter_or_digit(character) || character == U'+' || character == U'.';
    };

    std::vector<std::string> terms;
    std::set<std::string> taken;
    bool next_begins_sentence = true;
    for (const std::u32string& piece : split_where(join(texts, "\n"), separates)) {
        // Must run for every piece, before the continue below: a word that is no term can still
        // end a sentence.
        const bool begins_sentence = std::exchange(
            next_begins_sentence, !piece.empty() && std::u32string_view(U".:!?").contains(piece.back()));
        std::u32string word = core_of(piece, belongs);
        // Takes off the full stop of a sentence: "Berlin." becomes "Berlin". If there is nothing
        // but stops, npos + 1 is 0, and the whole word goes.
        word.erase(word.find_last_not_of(U'.') + 1);
        if (!is_term(word, begins_sentence)) continue;
        std::string term = from_characters(word);
        // Compared without case, and the first spelling stays: after "GitHub" a later "Github" is
        // passed over.
        if (taken.insert(lower_case(term)).second) terms.push_back(std::move(term));
        if (terms.size() == 40) break;
    }
    return terms;
}

std::vector<SpokenLine> believable_lines(std::string_view them, std::string_view me) {
    const auto theirs = believed(them), mine = believed(me);
    std::vector<SpokenLine> lines;
    if (theirs) lines.push_back({"them", *theirs});
    // The microphone may pick up the other side from the speakers. With "the invoice goes out
    // Friday" from them, "invoice goes out" shares three of its three words and is dropped. At
    // exactly 0.6, such as three of five, the line goes too.
    if (mine && !(theirs && word_overlap_ratio(*theirs, *mine) >= 0.6f)) lines.push_back({"me", *mine});
    return lines;
}

// None when no line has a label, an empty list when there were labels but no words behind them;
// SpeechToText::transcribe treats the two differently. Lines before the first label are dropped,
// and later ones without a label continue the line above, so "ME: yes" followed by "of course" is
// one line.
std::optional<std::vector<SpokenLine>> labelled_lines(std::string_view reply) {
    static constexpr std::string_view placeholders[] = {"n/a",     "none",      "empty",
                                                        "silence", "no speech", "inaudible"};
    std::vector<SpokenLine> lines;
    for (std::string_view line : split(reply, "\n")) {
        line = trim(line);
        if (line.starts_with("THEM:"))
            lines.push_back({"them", std::string(line.substr(5))});
        else if (line.starts_with("ME:"))
            lines.push_back({"me", std::string(line.substr(3))});
        else if (!line.empty() && !lines.empty())
            lines.back().text += " " + std::string(line);
    }
    if (lines.empty()) return std::nullopt;
    for (SpokenLine& line : lines)
        line.text = std::string(trim(line.text));
    // The comparison ignores case and outer punctuation, so "(Silence)" and "[inaudible]" go as
    // well. A sentence that merely contains such a word stays.
    std::erase_if(lines, [](const SpokenLine& line) {
        return line.text.empty() || is_one_of(bare(line.text), placeholders);
    });
    return lines;
}

} // namespace zizo
