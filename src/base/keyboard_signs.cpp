/*
 * Replaces typographic dashes, quotes and no-break blanks, found by ranges of code points, with
 * the plain sign of a keyboard, and passes others through.
 */
#include "base/keyboard_signs.h"

namespace zizo {

char32_t keyboard_sign(char32_t character) {
    const auto is_between = [=](char32_t first, char32_t last) {
        return character >= first && character <= last;
    };
    if (is_between(U'\u2010', U'\u2015') || character == U'\u2212') return U'-';
    if (is_between(U'\u2018', U'\u201B')) return U'\'';
    if (is_between(U'\u201C', U'\u201F')) return U'"';
    return character == U'\u00A0' || character == U'\u202F' ? U' ' : character;
}

} // namespace zizo
