// Substring search with SIMD, through GCC's vector extensions.
#include "base/text_finder.h"

#include "base/text.h"

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace zizo {

namespace {

using Block = unsigned char __attribute__((vector_size(16)));

constexpr char case_bit = 0x20;

bool is_letter(char lower) { return 'a' <= lower && lower <= 'z'; }
// `lower` comes from the wanted text in lower case. The case bit is set for letters only, because
// '[' with it is '{' and would wrongly match.
bool is_same(char lower, char any) { return (is_letter(lower) ? any | case_bit : any) == lower; }

// The rarer, the higher, as texts and sources go.
std::size_t rarity(char lower) {
    // The place in this list is the rank, 0 for the blank; a byte that isn't in it ranks highest.
    static constexpr std::string_view from_common = " etaionsrlcdupmhfg_b.y,()wv-=k\"x/;:0'1>2{}j<*qz";
    return std::min(from_common.find(lower), from_common.size());
}

Block load(const char* from) {
    Block block;
    std::memcpy(&block, from, sizeof block);
    return block;
}

bool has_any(Block block) {
    std::uint64_t halves[2];
    std::memcpy(halves, &block, sizeof block);
    return (halves[0] | halves[1]) != 0;
}

} // namespace

TextFinder::TextFinder(std::string_view wanted)
    : wanted_(lower_case(wanted)),
      is_ascii_(std::ranges::none_of(wanted_, [](char byte) { return static_cast<signed char>(byte) < 0; })),
      has_letter_with_stranger_(wanted_.find_first_of("ik") != std::string::npos) {
    // Looks for the two rarest bytes, as they rule out the most places in a search. When a rarer
    // one turns up, the former first becomes the second. `second_ == first_` means that there is
    // no second yet.
    for (std::size_t at = 1; at < wanted_.size(); ++at) {
        if (rarity(wanted_[at]) > rarity(wanted_[first_])) {
            second_ = first_;
            first_ = at;
        } else if (second_ == first_ || rarity(wanted_[at]) > rarity(wanted_[second_])) {
            second_ = at;
        }
    }
}

bool TextFinder::found_in(std::string_view text) const {
    if (is_ascii_) {
        // The fast way comes first. The whole text is put in lower case only if it holds "İ" or
        // the Kelvin sign, which become "i" and "k", and the wanted text has such a letter.
        if (found_as_ascii_in(text)) return true;
        // Of all other characters only these two become one of ASCII in lower case.
        if (!has_letter_with_stranger_ || (text.find("İ") == text.npos && text.find("\u212A") == text.npos))
            return false;
    } else if (std::ranges::none_of(text, [](char byte) { return static_cast<signed char>(byte) < 0; })) {
        // A text of pure ASCII can't contain a wanted text that isn't.
        return false;
    }
    return lower_case(text).find(wanted_) != std::string::npos;
}

// Reads wanted_.size() bytes from `place`, so callers must not go beyond `last`.
bool TextFinder::stands_at(const char* place) const {
    for (std::size_t at = 0; at < wanted_.size(); ++at)
        if (!is_same(wanted_[at], place[at])) return false;
    return true;
}

bool TextFinder::found_as_ascii_in(std::string_view text) const {
    if (wanted_.empty()) return true;
    // Keeps the subtraction for `last` from wrapping.
    if (text.size() < wanted_.size()) return false;
    const char* place = text.data();
    const char* const last = place + (text.size() - wanted_.size());

    const auto block_of = [](char byte) { return Block{} + static_cast<unsigned char>(byte); };
    const char first = wanted_[first_], second = wanted_[second_];
    const Block first_bytes = block_of(first), first_case = block_of(is_letter(first) ? case_bit : 0);
    const Block second_bytes = block_of(second), second_case = block_of(is_letter(second) ? case_bit : 0);
    // Whole blocks of places, as long as both characters of each lie in the text.
    for (; place + sizeof(Block) <= last; place += sizeof(Block)) {
        // Tests sixteen places at once: a lane is set where both rare bytes fit, and only those
        // are compared in full.
        const auto may_stand = ((load(place + first_) | first_case) == first_bytes) &
                               ((load(place + second_) | second_case) == second_bytes);
        if (!has_any(reinterpret_cast<const Block&>(may_stand))) continue;
        for (std::size_t at = 0; at < sizeof(Block); ++at)
            if (may_stand[at] && stands_at(place + at)) return true;
    }
    // The places left over. With 40 bytes of text and 5 wanted, `last` is 35; blocks cover places
    // 0 to 31, and this loop takes 32 to 35.
    for (; place <= last; ++place)
        if (stands_at(place)) return true;
    return false;
}

} // namespace zizo
