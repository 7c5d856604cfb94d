#include "platform/linux/accessible_answers.h"

#include "base/text.h"

#include <cmath>
#include <limits>

namespace zizo {

std::string property_text(DBusMessage* answer) {
    return answer ? BusAnswer(answer).inside().text() : std::string();
}

// In place of what a text embeds, a picture or another element, stands a sign that nobody can read.
std::string readable(std::string text) { return replace_all(std::move(text), "\uFFFC", ""); }

Rect box_in(DBusMessage* answer) {
    if (!answer) return {};
    BusAnswer numbers = BusAnswer(answer).inside();
    Rect box;
    for (std::int32_t* edge : {&box.x, &box.y, &box.width, &box.height})
        *edge = std::int32_t(numbers.number());
    constexpr std::int32_t nowhere = std::numeric_limits<std::int32_t>::min();
    if (box.x == nowhere && box.y == nowhere) box.x = box.y = 0; // scrolled out of sight
    return box;
}

std::uint64_t states_in(DBusMessage* answer) {
    BusAnswer words = BusAnswer(answer).inside();
    const auto low = std::uint64_t(words.number()) & 0xffffffff;
    return low | std::uint64_t(words.number()) << 32;
}

std::string number_text(double number) {
    if (std::isfinite(number) && number == std::floor(number) && std::abs(number) < 1e15)
        return std::to_string(std::int64_t(number));
    return std::to_string(number);
}

} // namespace zizo
