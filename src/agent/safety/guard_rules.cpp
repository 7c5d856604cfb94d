/*
 * Decides whether a rule the user wrote covers a command, path or address. A rule is split into a
 * tool and a pattern, and glob_match compares the pattern with the subject. One file can be
 * written under its whole path, under ~/ or through a link, so the path checks try several
 * spellings and are content with one that fits. Nothing is remembered between calls.
 */
#include "agent/safety/guard_rules.h"

#include "agent/catalogue.h"
#include "agent/state/paths.h"
#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>
#include <functional>

namespace zizo {

namespace {

// Views into the text of the rule, valid only as long as that text lives.
struct Rule {
    std::string_view tool, pattern;
};

// A prefix counts as a tool only if it is "*" or a built-in tool's name. Otherwise the colon stays
// in the pattern, and the rule holds for all tools.
Rule read_rule(std::string_view rule) {
    const std::size_t colon = rule.find(':');
    const std::string_view tool = colon == std::string_view::npos ? "" : trim(rule.substr(0, colon));
    return tool == "*" || is_built_in_tool(tool) ? Rule{tool, trim(rule.substr(colon + 1))}
                                                 : Rule{"*", trim(rule)};
}

} // namespace

std::optional<std::string_view> guard_rule_pattern(std::string_view rule, std::string_view tool) {
    const Rule read = read_rule(rule);
    return read.tool == "*" || read.tool == tool ? std::optional(read.pattern) : std::nullopt;
}

bool guard_rule_matches(std::string_view rule, std::string_view tool, std::string_view subject) {
    // A rule for another tool becomes an empty pattern here, which glob_match never matches.
    return glob_match(guard_rule_pattern(rule, tool).value_or(""), subject);
}

std::string with_real_folder(std::string_view rule) {
    const auto [tool, pattern] = read_rule(rule);
    const std::size_t slash = pattern.rfind('/', pattern.find('*'));
    if (slash == std::string_view::npos || slash == 0) return std::string(rule);
    const std::size_t end = pattern.contains('*') || pattern.ends_with('/') ? slash : pattern.size();
    const fs::path folder = resolve_agent_path(pattern.substr(0, end));
    if (path_within_dir(folder, agent_scratch_dir()))
        return std::string(rule); // where all lands that is no path
    // The tool is written out, so a plain rule comes back with "*:" in front and read_rule splits
    // it the same way again.
    return std::string(tool) + ":" + real_path(folder).string() + std::string(pattern.substr(end));
}

bool guard_rule_matches_path(std::string_view rule, std::string_view tool, const fs::path& path) {
    // "rm" must not cover all that lies in /home/arman. Whoever means a whole path writes a slash.
    const std::string whole = path.string();
    const auto home = user_folder(UserFolder::home);
    // The added slash keeps /home/ab from passing for something inside /home/a.
    const bool lies_at_home = home && whole.starts_with(home->string() + "/");
    if (lies_at_home && guard_rule_matches(rule, tool, "~" + whole.substr(home->string().size())))
        return true;
    // At home, a rule without a slash is tried only on the "~/..." form, so the names of the
    // folders above can't match it.
    return (!lies_at_home || rule.contains('/')) && guard_rule_matches(rule, tool, whole);
}

bool guard_rule_names_path(std::string_view rule, std::string_view tool, const fs::path& path) {
    if (!guard_rule_matches_path(rule, tool, path)) return false;
    std::string word = lower_case(read_rule(rule).pattern);
    // "*rm*" is judged as the word "rm". A pattern with a star left inside fails the letter test
    // below and counts as matched.
    if (word.size() > 2 && word.starts_with('*') && word.ends_with('*'))
        word = word.substr(1, word.size() - 2);
    const auto is_letter = [](unsigned char letter) { return std::isalnum(letter) != 0; };
    if (!std::ranges::all_of(word, is_letter)) return true;
    // "secret" still covers "secrets" and "topsecret.txt".
    constexpr std::size_t longest_by_chance = 4;
    if (word.size() > longest_by_chance) return true;
    // All but letters and digits becomes a space, so "/src/firmware/a.c" holds the words src,
    // firmware, a and c, and "rm" is none of them. A plural passes: "key" finds "keys".
    std::string words = " " + lower_case(path.native()) + " ";
    std::ranges::replace_if(words, std::not_fn(is_letter), ' ');
    return words.contains(" " + word + " ") || words.contains(" " + word + "s ");
}

bool guard_rule_reaches_into(std::string_view rule, std::string_view tool, const fs::path& folder) {
    const std::size_t path_begin = rule.find_first_of("/~");
    if (path_begin == std::string_view::npos) return false;
    // One of the paths that "~/secrets/*" covers.
    std::string covered = replace_all(std::string(trim(rule.substr(path_begin))), "*", "x");
    const auto home = user_folder(UserFolder::home);
    if (home && covered.starts_with("~/")) covered.replace(0, 1, home->string());
    // The closing slash keeps "/a/bc" from counting as inside "/a/b". The second test also drops
    // rules that are for another tool.
    return covered.starts_with((folder / "").string()) && guard_rule_matches_path(rule, tool, covered);
}

bool is_path_denied(const GuardConfig& config, std::string_view tool, const fs::path& path) {
    if (config.deny.empty()) return false;
    const fs::path real = real_path(path);
    // The rule as written is tried on both spellings of the path. The rule with its real folder is
    // tried on the real path, for when the rule itself goes through a link.
    return std::ranges::any_of(config.deny, [&](const std::string& rule) {
        return guard_rule_matches_path(rule, tool, path) || guard_rule_matches_path(rule, tool, real) ||
               guard_rule_matches_path(with_real_folder(rule), tool, real);
    });
}

std::string forbidden_paths(const GuardConfig& config, std::string_view tool) {
    constexpr std::size_t longest = 900;
    const std::string home = user_folder(UserFolder::home).value_or("/").string();
    std::string patterns;
    for (const std::string& written : config.deny)
        for (const std::string& rule : {written, with_real_folder(written)}) {
            // A rule for another tool gives an empty pattern and drops out below, as does a
            // pattern that isn't a whole path once "~/" is replaced.
            std::string pattern(guard_rule_pattern(rule, tool).value_or(""));
            if (pattern.starts_with("~/")) pattern.replace(0, 1, home);
            if (pattern.starts_with('/') && patterns.size() + pattern.size() < longest &&
                !patterns.contains(pattern + "\n"))
                patterns += pattern + "\n";
        }
    return patterns;
}

Failure denied_by_a_rule(const fs::path& path) {
    return fail("A deny rule of the user's covers " + path.string() + ", so it stays as it is.",
                "Do not try to get around it - tell the user what you wanted to do.", FailureKind::refused)
        .error();
}

bool is_address_denied(const GuardConfig& config, std::string_view tool, std::string_view address) {
    return std::ranges::any_of(
        config.deny, [&](const std::string& rule) { return guard_rule_matches(rule, tool, address); });
}

bool glob_match(std::string_view written_pattern, std::string_view written_subject) {
    const std::string pattern = lower_case(trim(written_pattern)), subject = lower_case(written_subject);
    if (pattern.empty()) return false;
    if (!pattern.contains('*')) return subject.contains(pattern);

    const auto parts = split(pattern, "*");
    if (!subject.starts_with(parts.front())) return false;
    std::size_t at = parts.front().size();
    for (const std::string_view part : std::span(parts).subspan(1)) {
        // Each part is sought behind the one before, so parts can't overlap: "ab*ba" doesn't match
        // "aba", as nothing is left for "ba" after the first two letters.
        at = subject.find(part, at);
        if (at == std::string::npos) return false;
        at += part.size();
    }
    // The search may have found the last part early; it must also stand at the very end.
    return subject.ends_with(parts.back());
}

} // namespace zizo
