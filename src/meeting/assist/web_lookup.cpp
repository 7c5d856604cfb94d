#include "meeting/assist/web_lookup.h"

#include "backend/web.h"
#include "base/outside_text.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace {

std::string_view last_said_by_them(std::string_view transcript) {
    const auto lines = split_lines(transcript);
    for (auto line = lines.rbegin(); line != lines.rend(); ++line)
        for (const std::string_view label : {"THEM:", "THEM (still speaking):"})
            if (line->starts_with(label)) return line->substr(label.size());
    return "";
}

bool asks_for_facts(std::string_view text) {
    static constexpr std::string_view signs[] = {"latest",
                                                 "current",
                                                 "today",
                                                 "this year",
                                                 "recent",
                                                 "news",
                                                 "price",
                                                 "pricing",
                                                 "cost",
                                                 "how many",
                                                 "how much",
                                                 "what is the",
                                                 "what's the",
                                                 "who is",
                                                 "who's",
                                                 "when did",
                                                 "when was",
                                                 "where is",
                                                 "statistic",
                                                 "rate",
                                                 "percent",
                                                 "%",
                                                 "version",
                                                 "released",
                                                 "market",
                                                 "revenue",
                                                 "population",
                                                 "compare",
                                                 "difference between",
                                                 "versus",
                                                 " vs ",
                                                 "law",
                                                 "regulation",
                                                 "according to"};
    const std::string said = " " + lower_case(text) + " ";
    return said.find_first_of("0123456789") != said.npos ||
           std::ranges::any_of(signs, [&](std::string_view sign) { return said.contains(sign); });
}

// Search services name their fields differently.
std::string first_present(const Json& hit, std::initializer_list<std::string_view> keys) {
    const auto key = std::ranges::find_if(keys, [&](std::string_view key) { return member(hit, key); });
    return key == keys.end() ? "" : text_member(hit, *key).value_or("");
}

std::optional<std::string> parse_search_hit(const Json& hit) {
    const std::string title = first_present(hit, {"title"});
    const std::string snippet = first_present(hit, {"snippet", "content", "description"});
    if (title.empty() && snippet.empty()) return std::nullopt;
    return on_one_line(fmt::format("- {} ({}): {}", title, first_present(hit, {"url", "link"}),
                                   truncate_ellipsis_n(snippet, 320)));
}

} // namespace

std::optional<std::string> web_query_for(std::string_view question, std::string_view transcript) {
    const std::string_view candidate = trim(is_blank(question) ? last_said_by_them(transcript) : question);
    if (!asks_for_facts(candidate) || split_words(candidate).size() < 3) return std::nullopt;
    return truncate_ellipsis_n(candidate, 200);
}

std::string web_results(const UserSession& user, const std::string& query, std::stop_token stop) {
    const Json found = backend_search(user, query, std::move(stop), 3500ms).value_or(Json());
    const Json& hits = list_member(found, "results");
    std::vector<std::string> lines;
    for (std::size_t place = 0; place < std::min<std::size_t>(hits.size(), 5); ++place)
        if (auto line = parse_search_hit(hits[place])) lines.push_back(std::move(*line));
    return join(lines, "\n");
}

} // namespace zizo
