/*
 * Counts what readers see as single characters with ICU's break iterator for the root locale, and
 * falls back on `count_characters` where ICU can't provide one.
 */
#include "base/graphemes.h"

#include "base/text.h"

#include <unicode/brkiter.h>

#include <memory>

namespace zizo {

std::size_t count_graphemes(std::string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<icu::BreakIterator> ends(
        icu::BreakIterator::createCharacterInstance(icu::Locale::getRoot(), error));
    if (U_FAILURE(error)) return count_characters(text);
    const auto units = icu::UnicodeString::fromUTF8({text.data(), static_cast<std::int32_t>(text.size())});
    ends->setText(units);
    std::size_t count = 0;
    // Each step ends one grapheme, so an empty text gives 0.
    while (ends->next() != icu::BreakIterator::DONE)
        ++count;
    return count;
}

} // namespace zizo
