#include "agent/run/model/cut_off_reply.h"

#include "base/text.h"
#include "models/written_calls.h"

#include <algorithm>

namespace zizo {

namespace {

bool calls_a_tool(const Json& part) { return member(part, "functionCall") != nullptr; }

// Without an own sign between words, as in Chinese.
bool stands_alone(char32_t character) { return character >= 0x2e80; }

// The end of the one or the beginning of the other has lost its white space, and a model may begin with the
// word that was cut off.
std::string joined(std::string_view said, std::string_view rest) {
    constexpr std::size_t long_enough = 4; // to be no word that only begins alike
    if (said.empty() || rest.empty()) return std::string(said).append(rest);
    const std::size_t blank = said.find_last_of(" \t\n");
    const std::string_view last_word = said.substr(blank == said.npos ? 0 : blank + 1);
    if (last_word.size() >= long_enough && rest.starts_with(last_word)) said.remove_suffix(last_word.size());
    const char32_t end = said.empty() ? U' ' : to_characters(last_characters(said, 1)).front(),
                   begin = to_characters(first_characters(rest, 1)).front();
    const bool are_words = (is_letter_or_digit(begin) || begin == U'*') && end > U' ' && !stands_alone(end);
    return std::string(said).append(are_words ? " " : "").append(rest);
}

} // namespace

bool is_cut_off(const Json& reply) { return bool_member(reply, "cutOff") == true; }

bool can_go_on(const Json& reply) {
    if (!is_cut_off(reply) || std::ranges::any_of(list_member(reply, "parts"), calls_a_tool)) return false;
    const std::string said = said_in(reply);
    const auto written = calls_at_the_end(said);
    return !is_blank(said) && (!written || written->all_readable);
}

std::string said_in(const Json& reply) {
    std::string text;
    for (const Json& part : list_member(reply, "parts"))
        text += text_member(part, "text").value_or("");
    return text;
}

Json put_together(std::string_view said, Json rest) {
    Json parts = Json::array({{{"text", joined(said, said_in(rest))}}});
    for (const Json& part : list_member(rest, "parts"))
        if (calls_a_tool(part)) parts.push_back(part);
    rest["parts"] = std::move(parts);
    return rest;
}

} // namespace zizo
