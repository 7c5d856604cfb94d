#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zizo {

// Finds one text in many, whatever the case of its letters: as if both were compared in lower_case(), at the
// speed of reading. Safe from several threads at once.
class TextFinder {
public:
    explicit TextFinder(std::string_view wanted);
    bool found_in(std::string_view text) const;
    bool is_ascii() const { return is_ascii_; }

private:
    bool found_as_ascii_in(std::string_view text) const;
    bool stands_at(const char* place) const;

    std::string wanted_; // in lower case
    bool is_ascii_, has_letter_with_stranger_;
    std::size_t first_ = 0, second_ = 0; // places of its two rarest characters, which are looked for first
};

} // namespace zizo
