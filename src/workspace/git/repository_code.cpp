// Overrides the settings by which git runs programs (git-config), through GIT_CONFIG_COUNT.
#include "workspace/git/repository_code.h"

#include "base/files.h"
#include "base/login_environment.h"
#include "base/text.h"

#include <fmt/format.h>

#include <fnmatch.h>
#include <set>

namespace zizo {

namespace {

// Git hands it the path, and then name, hash and mode of the old file and of the new one.
constexpr const char* plain_diff = R"(f() { diff -u --label "a/$1" --label "b/$1" -- "$2" "$5"; true; }; f)";

// A pattern for the names of settings, and the value that takes the place of what the repository
// says.
struct StandIn {
    const char *key, *value;
};
// The asterisk also matches dots, so "filter.a.b.clean" is found. Git lists section and key in
// small letters, which is why the patterns are written so. The gpg values are git's own defaults,
// and "cat --" passes a file on unchanged.
constexpr StandIn stand_ins[] = {{"filter.*.clean", ""},
                                 {"filter.*.smudge", ""},
                                 {"filter.*.process", ""},
                                 {"diff.external", plain_diff},
                                 {"diff.*.command", plain_diff},
                                 {"diff.*.textconv", "cat --"},
                                 {"merge.*.driver", "false"},
                                 {"gpg.program", "gpg"},
                                 {"gpg.openpgp.program", "gpg"},
                                 {"gpg.x509.program", "gpgsm"},
                                 {"gpg.ssh.program", "ssh-keygen"},
                                 {"core.alternaterefscommand", "true"},
                                 {"alias.*", ""}};

// Walks through a repository and its submodules and gathers in settings_ what has to be
// overridden. All questions share one deadline, and each runs under the settings found up to then.
// An object serves one search.
class SettingsSearch {
public:
    SettingsSearch(Milliseconds limit, std::stop_token stop)
        : deadline_(system_clock().steady_now() + limit), stop_(std::move(stop)) {}

    Result<> look_into(const fs::path& folder) {
        std::error_code missing;
        // By its real path, so a folder that is reached twice, also over a link, is searched once
        // and a circle comes to an end.
        if (!seen_.insert(fs::canonical(folder, missing)).second) return {};
        const auto fields = TRY(list(folder, {"config", "--list", "--show-scope", "--name-only", "-z"}));
        // This has to come before the next question, because list() passes settings_ on to git.
        // The user's own settings have another scope and are left out.
        for (std::size_t i = 0; i + 1 < fields.size(); i += 2)
            if (fields[i] == "local" || fields[i] == "worktree") replace(fields[i + 1]);

        // Git asks each submodule whether it has changed.
        const auto files = TRY(list(folder, {"ls-files", "--stage", "-z", ":/"}));
        for (const std::string& file : files) {
            // Mode 160000 marks a submodule in the index. The path behind the tab counts from
            // `folder`, as ":/" asks for the whole repository from wherever git runs.
            if (!file.starts_with("160000 ")) continue;
            const fs::path submodule = folder / file.substr(file.find('\t') + 1);
            // In a submodule that isn't checked out git would find the repository around it and
            // answer for that one.
            if (is_there(submodule / ".git")) TRY(look_into(submodule));
        }
        return {};
    }

    GitEnvironment found() const { return {git_variables(settings_), leaves_programs_out_}; }

private:
    // Empty where git refuses, as it will the question that follows.
    Result<std::vector<std::string>> list(const fs::path& folder, std::vector<std::string> question) const {
        constexpr std::size_t longest = 256 * 1024 * 1024;
        question.insert(question.begin(), {"git", "-C", folder});
        // What is left of the common limit, rounded up so that a rest below a millisecond doesn't
        // become 0.
        const auto left = std::chrono::ceil<Milliseconds>(deadline_ - system_clock().steady_now());
        const auto listed = run_process({.arguments = std::move(question),
                                         .environment = git_variables(settings_),
                                         .whole_environment = login_environment()},
                                        {.limit = left, .keep_head = longest}, stop_);
        // Asked first, since a stopped git may not have exited by itself and would be reported as
        // too slow below.
        if (stop_.stop_requested()) return fail("Stopped.", FailureKind::stopped);
        if (!listed) return {}; // there is no git
        if (listed->end != FinishedProcess::End::exited || listed->output.truncated())
            return fail("The repository's settings could not be read in time.", FailureKind::timed_out);
        const std::string said = listed->output.text();
        const auto fields = split(said, std::string_view("\0", 1));
        // The fields point into `said`, which ends with this call, so they are copied.
        return std::vector<std::string>(fields.begin(), fields.end());
    }

    void replace(const std::string& key) {
        for (const auto& [pattern, value] : stand_ins) {
            if (fnmatch(pattern, key.c_str(), 0) != 0) continue;
            settings_[key] = value;
            // "filter.a.clean" also sets "filter.a.required" to "false"; otherwise git would fail
            // for want of the filter.
            if (key.starts_with("filter.")) settings_[key.substr(0, key.rfind('.')) + ".required"] = "false";
            // Only filters and diff programs change what a comparison shows; the others don't
            // count for this.
            leaves_programs_out_ |= key.starts_with("filter.") || key.starts_with("diff.");
        }
    }

    const std::chrono::steady_clock::time_point deadline_;
    const std::stop_token stop_;
    GitSettings settings_ = {
        {"core.fsmonitor", "false"}, {"core.hooksPath", "/dev/null"}, {"diff.submodule", "short"}};
    std::set<fs::path> seen_;
    bool leaves_programs_out_ = false;
};

} // namespace

Environment git_variables(const GitSettings& settings) {
    // Without a protocol, a partial clone fetches nothing through a program of its choice.
    Environment variables = {{"GIT_OPTIONAL_LOCKS", "0"},
                             {"GIT_TERMINAL_PROMPT", "0"},
                             {"GIT_ALLOW_PROTOCOL", "none"},
                             {"GIT_CONFIG_COUNT", std::to_string(settings.size())}};
    // Git expects the numbers from 0 up to the count without a gap. For core.fsmonitor as the
    // first setting, GIT_CONFIG_KEY_0 is its name and GIT_CONFIG_VALUE_0 is "false". The number
    // grows only after the value, so that both share it.
    std::size_t number = 0;
    for (const auto& [key, value] : settings) {
        variables[fmt::format("GIT_CONFIG_KEY_{}", number)] = key;
        variables[fmt::format("GIT_CONFIG_VALUE_{}", number++)] = value;
    }
    return variables;
}

Result<GitEnvironment> git_environment(const fs::path& folder, Milliseconds limit, std::stop_token stop) {
    SettingsSearch search(limit, std::move(stop));
    // A search that was stopped or ran out of time fails as a whole, and no half-gathered settings
    // are handed out.
    TRY(search.look_into(folder));
    return search.found();
}

} // namespace zizo
