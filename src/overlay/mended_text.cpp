/*
 * Works out which pieces of a text became which in its corrected form, and carries a place in the
 * one over to the other. The word comparison is the base: mended_lines uses it to judge which
 * lines belong together, and place_in_mended walks along its parts. The parts are views into the
 * two texts passed in, which must outlive them.
 */
#include "overlay/mended_text.h"

#include "base/line_changes.h"
#include "base/text.h"

#include <algorithm>
#include <span>

namespace zizo {

namespace {

// Whether one may be the mended form of the other.
bool are_alike(std::string_view line, std::string_view mended) {
    if (line.empty() || mended.empty()) return line == mended;
    std::size_t kept = 0;
    for (const MendedPart& part : mended_words(line, mended))
        if (!part.differs()) kept += part.old.size();
    // Bytes of unchanged words, against the longer line: from "a bad cat" to "a good cat" 6 are
    // kept, and 12 is at least 10, so the two are alike.
    return 2 * kept >= std::max(line.size(), mended.size());
}

} // namespace

std::vector<MendedPart> mended_lines(std::string_view text, std::string_view mended) {
    const auto old = split(without_line_ends(text), "\n"), now = split(without_line_ends(mended), "\n");
    const std::size_t fewer = std::min(old.size(), now.size());
    std::size_t first = 0, last = 0; // lines that are alike, from the beginning and from the end
    while (last < fewer && are_alike(old[old.size() - 1 - last], now[now.size() - 1 - last]))
        ++last;
    // Stops short of the lines already matched from the end, so that none is counted twice.
    while (first < fewer - last && are_alike(old[first], now[first]))
        ++first;
    const auto between = [&](const std::vector<std::string_view>& lines) {
        return std::span(lines).subspan(first, lines.size() - last - first);
    };
    std::vector<MendedPart> parts;
    // As many lines on both sides, with the blank ones in the same places: each is paired with its
    // counterpart, however little they have in common.
    if (std::ranges::equal(between(old), between(now), {}, &std::string_view::empty,
                           &std::string_view::empty)) {
        for (std::size_t i = 0; i < old.size(); ++i)
            parts.push_back({old[i], now[i]});
        return parts;
    }
    // What is replaced begins and ends with words.
    const auto needs = [&](auto line) {
        return between(now).empty() || between(old).empty() || (between(old).*line)().empty();
    };
    // Lines added before the first line of a paragraph go with that line, not with the one above.
    // From "A", "", "B" to "A", "", "X", "B" the changed part is "B" to "X\nB".
    if (between(old).empty() && last > 0 && !old[first].empty() && (first == 0 || old[first - 1].empty()))
        --last;
    while (first > 0 && needs(&std::span<const std::string_view>::front))
        --first;
    while (last > 0 && needs(&std::span<const std::string_view>::back))
        --last;
    // Reads the first and the last line, so an empty side must have taken in a neighbour before.
    // The view spans the line ends between them.
    const auto joined = [](std::span<const std::string_view> lines) {
        return std::string_view(lines.front().data(), lines.back().data() + lines.back().size());
    };
    for (std::size_t i = 0; i < first; ++i)
        parts.push_back({old[i], now[i]});
    parts.push_back({joined(between(old)), joined(between(now))});
    for (; last > 0; --last)
        parts.push_back({old[old.size() - last], now[now.size() - last]});
    return parts;
}

std::vector<MendedPart> mended_words(std::string_view text, std::string_view mended) {
    const auto with_words_in_lines = [](std::string_view text) {
        // The vertical tab stands in for line ends while blanks get theirs. It is one byte like
        // "\n", so the lengths still fit the original text.
        return replace_all(replace_all(replace_all(std::string(text), "\n", "\v"), " ", "\n \n"), "\v",
                           "\n\v\n");
    };
    const std::string old_words = with_words_in_lines(text), new_words = with_words_in_lines(mended);
    const auto compared = compare_lines(old_words, new_words);
    if (!compared) return {{text, mended}};
    std::vector<MendedPart> parts;
    const char *old_at = text.data(), *mended_at = mended.data();
    bool last_differs = false;
    for (const auto& [kind, word] : *compared) {
        const bool differs = kind != ComparedLine::Kind::kept;
        // Neighbouring words with the same outcome grow into one part; a new one starts, empty,
        // where that changes.
        if (parts.empty() || last_differs != differs) parts.push_back({{old_at, 0}, {mended_at, 0}});
        last_differs = differs;
        if (kind != ComparedLine::Kind::added) old_at += word.size();
        if (kind != ComparedLine::Kind::removed) mended_at += word.size();
        MendedPart& part = parts.back();
        part = {{part.old.data(), old_at}, {part.mended.data(), mended_at}};
    }
    return parts;
}

std::size_t place_in_mended(std::size_t place, std::string_view text, std::string_view mended) {
    const std::u32string old = to_characters(text);
    if (is_blank(from_characters(std::u32string_view(old).substr(std::min(place, old.size()))))) {
        const std::size_t now = count_characters(mended);
        return now - std::min(now, old.size() - std::min(place, old.size()));
    }
    std::size_t before = 0, now = 0;
    for (const MendedPart& part : mended_words(text, mended)) {
        const std::size_t length = count_characters(part.old), new_length = count_characters(part.mended);
        // A place on a border belongs to the part that ends there. In a changed part the distance
        // to its end counts: at 1 in "teh", now "these", 2 are left, which gives 3.
        if (place <= before + length && length > 0)
            return part.differs() ? now + new_length - std::min(new_length, before + length - place)
                                  : now + place - before;
        before += length;
        now += new_length;
    }
    return now;
}

std::string_view without_line_ends(std::string_view text) {
    // When there is no other character the search gives npos, and adding 1 wraps it to 0: the
    // result is empty.
    return text.substr(0, text.find_last_not_of("\r\n") + 1);
}

} // namespace zizo
