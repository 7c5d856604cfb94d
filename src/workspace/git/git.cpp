// The git program, kept from running what a repository names.
#include "workspace/git/git.h"

#include "base/login_environment.h"
#include "base/text.h"
#include "workspace/git/repository_code.h"

namespace zizo {

namespace {

constexpr std::size_t longest_answer = 32 * 1024 * 1024;

// What no setting can switch off. The files of a submodule would be compared under its own settings.
std::vector<std::string> safe_options(std::string_view command) {
    // With "dirty" git compares only which commit a submodule is at, and doesn't look at its
    // files.
    if (command == "status") return {"--ignore-submodules=dirty"};
    if (command == "diff")
        return {"--ignore-submodules=dirty", "--submodule=short", "--no-ext-diff", "--no-textconv",
                "--no-color"};
    // Other commands would refuse these options.
    return {};
}

Result<FinishedProcess> start_and_wait(const std::filesystem::path& folder,
                                       std::vector<std::string> arguments, const GitSettings& settings,
                                       Milliseconds limit, std::stop_token stop, std::string_view input = {},
                                       GitPaths paths = GitPaths::are_names) {
    Environment environment = git_variables(settings);
    environment["LANGUAGE"] = "en"; // its sentences stand among ours
    // With "1" a path such as "*.c" or ":a" means the file of just that name, and not a pattern.
    environment["GIT_LITERAL_PATHSPECS"] = paths == GitPaths::are_names ? "1" : "0";
    arguments.insert(arguments.begin(), "git");
    const ProcessSpec spec{std::move(arguments), folder, environment, login_environment()};
    auto finished = run_process(
        spec, {.limit = limit, .input = input, .keep_head = longest_answer, .keep_tail = 0}, stop);
    if (!finished) return fail("Failed to run git: " + finished.error().sentence);
    return finished;
}

// Programs through which git sends a file's content before it compares it. Those of the user himself stay.
Result<std::set<std::string>> filters_of_the_repository(const std::filesystem::path& folder,
                                                        Milliseconds limit, std::stop_token stop) {
    // Runs through start_and_wait(), since run_git() itself needs this answer before it can start
    // anything.
    const auto listed = TRY(
        start_and_wait(folder, {"config", "--show-scope", "--name-only", "-z", "--get-regexp", "^filter\\."},
                       {}, limit, stop));
    TRY(check_whole_answer(listed));
    constexpr int none_found = 1;
    // Git exits with 1 when no key matches, which means an empty set here.
    if (listed.exit_code > none_found) return fail(to_valid_utf8(listed.error.head));
    std::set<std::string> filters;
    const auto fields = split(listed.output.head, std::string_view("\0", 1));
    // Scope and key take turns. "filter.a.b.clean" gives "filter.a.b": the cut is at the last dot,
    // because the filter's name may have dots too.
    for (std::size_t i = 0; i + 1 < fields.size(); i += 2)
        if (fields[i] == "local" || fields[i] == "worktree")
            filters.emplace(fields[i + 1].substr(0, fields[i + 1].rfind('.')));
    return filters;
}

} // namespace

Result<FinishedProcess> run_git(const std::filesystem::path& folder, std::vector<std::string> arguments,
                                Milliseconds limit, std::stop_token stop, std::string_view input,
                                GitPaths paths) {
    // With diff.relative on, numstat would name paths from the folder, and git_status() could not
    // match them with those of the status, which count from the top.
    GitSettings settings = {{"core.fsmonitor", "false"},        {"core.hooksPath", "/dev/null"},
                            {"core.quotePath", "true"},         // a name may be no UTF-8
                            {"diff.autoRefreshIndex", "false"}, // it would lock the index against the user
                            {"diff.relative", "false"},         {"diff.suppressBlankEmpty", "false"}};
    const auto filters = TRY(filters_of_the_repository(folder, limit, stop));
    // Git takes an empty command for no filter. One that is marked as required would then make it
    // fail, so that mark is cleared too.
    for (const std::string& filter : filters)
        settings.insert({{filter + ".clean", ""},
                         {filter + ".smudge", ""},
                         {filter + ".process", ""},
                         {filter + ".required", "false"}});
    // The command has to be the first argument; at() throws when there is none.
    const auto options = safe_options(arguments.at(0));
    // Right behind the command, because after a "--" git would read them as paths.
    arguments.insert(arguments.begin() + 1, options.begin(), options.end());
    return start_and_wait(folder, std::move(arguments), settings, limit, stop, input, paths);
}

// Says nothing about the exit code, whose meaning depends on the command and is left to the
// caller.
Result<> check_whole_answer(const FinishedProcess& finished) {
    using enum FinishedProcess::End;
    if (finished.end == stopped) return fail("Stopped", FailureKind::stopped);
    if (finished.end == timed_out) return fail("Git did not answer in time.", FailureKind::timed_out);
    if (finished.output.truncated()) return fail("Git's answer is too large to show here (over 32 MB).");
    return {};
}

Result<std::string> run_git_text(const std::filesystem::path& folder, std::vector<std::string> arguments,
                                 Milliseconds limit, std::stop_token stop, GitPaths paths) {
    const auto finished = TRY(run_git(folder, std::move(arguments), limit, stop, {}, paths));
    TRY(check_whole_answer(finished));
    // Each exit code but 0 is a failure here, so commands that answer with a 1, as "diff
    // --no-index" does, go through run_git() instead.
    if (finished.exit_code != 0) return fail(to_valid_utf8(finished.error.head));
    return to_valid_utf8(finished.output.head);
}

std::filesystem::path repository_around(const std::filesystem::path& path) {
    std::error_code unknown;
    // Starts at the parent: "/a/b" is looked for from /a, but "/a/b/" from /a/b itself. The root
    // folder is not looked at. ".git" may be a file, as in a worktree.
    for (auto folder = path.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
        if (std::filesystem::exists(folder / ".git", unknown)) return folder;
    return {};
}

std::set<std::filesystem::path> ignored_by_git(const std::vector<std::filesystem::path>& paths,
                                               const std::filesystem::path& home) {
    namespace fs = std::filesystem;
    constexpr std::string_view end("\0", 1);
    std::map<fs::path, std::string> questions;                 // by repository
    std::map<std::string, fs::path, std::less<>> repositories; // by folder; none around the home folder
    for (const fs::path& path : paths) {
        // Cut at the last slash, this is the folder where repository_around() begins, so paths
        // side by side need only one search.
        const std::string_view folder = std::string_view(path.native()).substr(0, path.native().rfind('/'));
        auto known = repositories.find(folder);
        if (known == repositories.end()) {
            fs::path repository = repository_around(path);
            // The slashes at the end keep a repository /home/m from passing for one around
            // /home/me. One that is the home folder itself is dropped as well.
            if ((home / "").native().starts_with((repository / "").native())) repository.clear();
            known = repositories.emplace(folder, std::move(repository)).first;
        }
        // Gathered by repository, so that git runs once for each and not for each path.
        if (!known->second.empty()) questions[known->second].append(path.native()).append(end);
    }
    std::set<fs::path> ignored;
    for (const auto& [repository, names] : questions) {
        // It only takes names, and refuses to be told so.
        const auto answer =
            run_git(repository, {"check-ignore", "-z", "--stdin"}, 2s, {}, names, GitPaths::may_be_patterns);
        // Git exits with 1 when it ignores none of them. A repository that fails adds nothing, and
        // the others still count.
        if (!answer || !answer->succeeded()) continue;
        for (const std::string_view name : split(answer->output.head, end))
            if (!name.empty()) ignored.emplace(name);
    }
    return ignored;
}

std::string without_credentials(std::string_view address) {
    constexpr std::string_view scheme_end = "://";
    const auto scheme = address.find(scheme_end);
    // Without a scheme, as in "git@host:a/b", the address stays as it is.
    if (scheme == std::string_view::npos) return std::string(address);
    const auto host = scheme + scheme_end.size();
    const std::string_view rest = address.substr(host);
    const auto at = rest.substr(0, rest.find('/')).rfind('@');
    if (at == std::string_view::npos) return std::string(address);
    return std::string(address.substr(0, host)).append(rest.substr(at + 1));
}

} // namespace zizo
