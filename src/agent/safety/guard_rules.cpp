#include "agent/safety/guard_rules.h"

#include "agent/tools/catalogue.h"
#include "base/text.h"
#include "platform/folders.h"

#include <algorithm>

namespace zizo {

bool guard_rule_matches(std::string_view rule, std::string_view tool, std::string_view subject) {
    const std::size_t colon = rule.find(':');
    if (colon != std::string_view::npos) {
        const std::string_view scope = trim(rule.substr(0, colon)), pattern = rule.substr(colon + 1);
        if (scope == "*") return glob_match(pattern, subject);
        if (is_built_in_tool(scope)) return scope == tool && glob_match(pattern, subject);
    }
    return glob_match(rule, subject);
}

bool guard_rule_matches_path(std::string_view rule, std::string_view tool, const fs::path& path) {
    // "rm" must not cover all that lies in /home/arman. Whoever means a whole path writes a slash.
    const std::string whole = path.string();
    const auto home = user_folder(UserFolder::home);
    const bool lies_at_home = home && whole.starts_with(home->string() + "/");
    if (lies_at_home && guard_rule_matches(rule, tool, "~" + whole.substr(home->string().size())))
        return true;
    return (!lies_at_home || rule.contains('/')) && guard_rule_matches(rule, tool, whole);
}

bool guard_rule_reaches_into(std::string_view rule, std::string_view tool, const fs::path& folder) {
    const std::size_t path_begin = rule.find_first_of("/~");
    if (path_begin == std::string_view::npos) return false;
    // One of the paths that "~/secrets/*" covers.
    std::string covered = replace_all(std::string(trim(rule.substr(path_begin))), "*", "x");
    const auto home = user_folder(UserFolder::home);
    if (home && covered.starts_with("~/")) covered.replace(0, 1, home->string());
    return covered.starts_with((folder / "").string()) && guard_rule_matches_path(rule, tool, covered);
}

bool is_path_denied(const GuardConfig& config, std::string_view tool, const fs::path& path) {
    if (config.deny.empty()) return false;
    std::error_code unknown;
    const fs::path real = fs::weakly_canonical(path, unknown);
    return std::ranges::any_of(config.deny, [&](const std::string& rule) {
        return guard_rule_matches_path(rule, tool, path) || guard_rule_matches_path(rule, tool, real);
    });
}

bool glob_match(std::string_view written_pattern, std::string_view written_subject) {
    const std::string pattern = lower_case(trim(written_pattern)), subject = lower_case(written_subject);
    if (pattern.empty()) return false;
    if (!pattern.contains('*')) return subject.contains(pattern);

    const auto parts = split(pattern, "*");
    if (!subject.starts_with(parts.front())) return false;
    std::size_t at = parts.front().size();
    for (const std::string_view part : std::span(parts).subspan(1)) {
        at = subject.find(part, at);
        if (at == std::string::npos) return false;
        at += part.size();
    }
    return subject.ends_with(parts.back());
}

} // namespace zizo
