/*
 * Warns of a number in tab-separated text whose decimal sign differs from the desktop's. The text
 * is searched first, so the locale is asked for only when a cell holds such a number, and the
 * first one serves as the example.
 */
#include "desktop/decimals.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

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

} // namespace

std::optional<std::string> note_on_decimals(std::string_view text) {
    // A match fills its cell from tab or line break to the next, so "1.2.3" and "v3.5" don't
    // count.
    static const RegularExpression cell_with_point(R"((?<![^\t\n])-?[0-9]+\.[0-9]+(?![^\t\n]))");
    const auto number = cell_with_point.find(text);
    const std::string sign = number ? decimal_sign() : ".";
    if (sign == ".") return std::nullopt;
    const std::string as_entered(*number->groups[0]);
    return fmt::format("\"{}\" is no number for this program, which expects \"{}\". Enter it again so.",
                       as_entered, replace_all(as_entered, ".", sign));
}

} // namespace zizo
