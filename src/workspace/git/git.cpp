#include "workspace/git/git.h"

#include "base/text.h"

#include <fmt/format.h>

#include <set>

namespace zizo {

namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

// They hold for the commands that git itself starts, too.
Environment with_settings(const Settings& settings) {
    Environment environment = {{"GIT_OPTIONAL_LOCKS", "0"},
                               {"GIT_TERMINAL_PROMPT", "0"},
                               {"GIT_CONFIG_COUNT", std::to_string(settings.size())}};
    for (std::size_t i = 0; i < settings.size(); ++i) {
        environment[fmt::format("GIT_CONFIG_KEY_{}", i)] = settings[i].first;
        environment[fmt::format("GIT_CONFIG_VALUE_{}", i)] = settings[i].second;
    }
    return environment;
}

Result<FinishedProcess> run_git(const std::filesystem::path& folder, const std::vector<std::string>& question,
                                const Settings& settings, Milliseconds limit, std::stop_token stop) {
    ProcessSpec spec{.arguments = {"git", "-C", folder},
                     .environment = with_settings(settings),
                     .whole_environment = login_environment()};
    spec.arguments.insert(spec.arguments.end(), question.begin(), question.end());
    return run_process(spec, {.limit = limit}, stop);
}

// Programs through which git sends a file's content before it compares it. Those of the user himself stay.
std::set<std::string> filters_of_the_repository(const std::filesystem::path& folder, const Settings& settings,
                                                Milliseconds limit, std::stop_token stop) {
    const auto listed =
        run_git(folder, {"config", "--show-scope", "--name-only", "-z", "--get-regexp", "^filter\\."},
                settings, limit, stop);
    std::set<std::string> filters;
    if (!listed) return filters;
    const std::string said = listed->output.text();
    const auto fields = split(said, std::string_view("\0", 1));
    for (std::size_t i = 0; i + 1 < fields.size(); i += 2)
        if (fields[i] == "local" || fields[i] == "worktree")
            filters.emplace(fields[i + 1].substr(0, fields[i + 1].rfind('.')));
    return filters;
}

} // namespace

Result<FinishedProcess> ask_git(const std::filesystem::path& folder, const std::vector<std::string>& question,
                                Milliseconds limit, std::stop_token stop) {
    Settings settings = {{"core.fsmonitor", "false"}, {"core.hooksPath", "/dev/null"}};
    for (const std::string& filter : filters_of_the_repository(folder, settings, limit, stop))
        settings.insert(settings.end(), {{filter + ".clean", ""},
                                         {filter + ".smudge", ""},
                                         {filter + ".process", ""},
                                         {filter + ".required", "false"}});
    return run_git(folder, question, settings, limit, stop);
}

std::string without_credentials(std::string_view address) {
    constexpr std::string_view scheme_end = "://";
    const auto scheme = address.find(scheme_end);
    if (scheme == std::string_view::npos) return std::string(address);
    const auto host = scheme + scheme_end.size();
    const std::string_view rest = address.substr(host);
    const auto at = rest.substr(0, rest.find('/')).rfind('@');
    if (at == std::string_view::npos) return std::string(address);
    return std::string(address.substr(0, host)).append(rest.substr(at + 1));
}

} // namespace zizo
