#include "desktop/decimals.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <langinfo.h>
#include <locale.h>

namespace zizo {

namespace {

// Of the language that other programs start with, whatever ours is set to.
std::string decimal_sign() {
    const locale_t users = newlocale(LC_NUMERIC_MASK, "", locale_t());
    if (!users) return ".";
    std::string sign = nl_langinfo_l(RADIXCHAR, users);
    freelocale(users);
    return sign;
}

bool is_number_with_point(std::string_view word) {
    if (word.starts_with('-')) word.remove_prefix(1);
    const auto is_digit = [](char letter) { return letter >= '0' && letter <= '9'; };
    const std::size_t point = word.find('.');
    return point != word.npos && point > 0 && point + 1 < word.size() &&
           std::ranges::all_of(word.substr(0, point), is_digit) &&
           std::ranges::all_of(word.substr(point + 1), is_digit);
}

} // namespace

std::optional<std::string> note_on_decimals(std::string_view text) {
    const auto words = split_words(text);
    const auto number = std::ranges::find_if(words, is_number_with_point);
    if (number == words.end()) return std::nullopt;
    const std::string sign = decimal_sign();
    if (sign == ".") return std::nullopt;
    return fmt::format("\"{}\" is no number for this program, which expects \"{}\". Enter it again so.",
                       *number, replace_all(std::string(*number), ".", sign));
}

} // namespace zizo
