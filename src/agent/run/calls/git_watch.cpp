#include "agent/run/calls/perform_call.h"
#include "agent/run/calls/watches.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
#include "agent/safety/commands/programs.h"
#include "agent/state/file_history.h"
#include "agent/state/known_files.h"
#include "agent/state/past_tasks.h"
#include "agent/state/paths.h"
#include "base/outside_text.h"
#include "base/text.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>
#include <ranges>
#include <set>

namespace zizo {

namespace {

constexpr Milliseconds patience = 2s;

bool is_git(const PlainCommand& command) { return command.program == "git"; }

// Where a call is at work. A server runs for hours beside the user, who uses git there himself.
std::set<fs::path> repositories_of(const ToolCall& call) {
    std::vector<fs::path> folders;
    if (!runs_commands(call)) {
        folders = other_names(call).paths;
    } else {
        if (!goes_on(call)) folders.push_back(call_folder(call));
        for (const PlainCommand& command : line_of(call).runs().all())
            if (!goes_on(call) || is_git(command)) folders.push_back(command.folder);
    }
    std::set<fs::path> repositories;
    for (const fs::path& folder : std::set(folders.begin(), folders.end()))
        if (fs::path repository = repository_around(folder / ""); !repository.empty())
            repositories.insert(std::move(repository));
    return repositories;
}

std::map<fs::path, RepositoryState> states_before(const ToolCallContext& context, const ToolCall& call) {
    BegunInGit& begun = context.mandate->begun_in_git;
    const bool may_begin = runs_commands(call) || call.tool->effect == Effect::unknown;
    std::map<fs::path, RepositoryState> states;
    if (!does_more_than_look(call) || (begun.is_empty() && !may_begin)) return states;
    for (const fs::path& repository : repositories_of(call)) {
        begun.note_use(repository);
        auto state = may_begin ? begun.state_before(repository) : std::nullopt;
        if (!state) continue;
        // What was cloned to build a release of it has no branch that anybody wants back.
        if (context.mandate->origins.of(repository)) state->branch.clear();
        states.emplace(repository, std::move(*state));
    }
    return states;
}

// What a line ends with, but for looks: "switch stash" of `make; git stash && git switch main && ls`.
std::string last_verbs_of_git(const ToolCall& call) {
    std::string verbs;
    for (const PlainCommand& command : line_of(call).runs().commands | std::views::reverse) {
        const std::string verb = is_git(command) && !command.arguments.empty() ? command.arguments[0] : "";
        if (is_listed(verb, "checkout stash switch"))
            verbs += verb + " ";
        else if (!only_looks(command))
            break;
    }
    return verbs;
}

// `git stash; make test; git stash pop`: whatever keeps the line from its end, a time limit or a stop, the
// work that it has put aside comes back. Elsewhere in the history it would be mixed with what it doesn't
// belong to.
void bring_stashed_back(const ToolCall& call, const fs::path& repository, const RepositoryState& before,
                        Json& result) {
    const auto pops = [](const PlainCommand& command) {
        return is_git(command) && command.text().starts_with("git stash pop");
    };
    if (std::ranges::none_of(line_of(call).runs().all(), pops)) return;
    const auto now = state_of_repository(repository, &before);
    if (!now || now->stashed.size() <= before.stashed.size()) return;
    const auto commit = [&](const char* name) {
        return run_git_text(repository, {"rev-parse", "--quiet", "--verify", name}, patience, {})
            .value_or("");
    };
    if (commit("HEAD") != commit("refs/stash^1")) return;
    const auto popped =
        run_process({.arguments = {"git", "stash", "pop"}, .folder = repository}, {.limit = 10s});
    if (popped && popped->succeeded())
        result["stash_note"] = "The command ended before its `git stash pop`. That was made up for: the "
                               "uncommitted changes are back, and nothing of them is left in the stash.";
}

// The files with something new in them: an amended commit also holds all that the earlier one had.
std::vector<std::string> newly_committed(const fs::path& repository, const std::string& commit) {
    std::vector<std::string> question = {"diff", "-c",   "--name-only", "--diff-filter=d",
                                         "-z",   commit, commit + "^@"};
    const std::string places =
        run_git_text(repository, {"log", "--walk-reflogs", "-6", "--format=%H"}, patience, {}).value_or("");
    for (const std::string_view earlier : split_lines(places))
        if (earlier != commit) question.emplace_back(earlier);
    if (question.back() == commit + "^@") return {}; // the first of all
    const std::string names = run_git_text(repository, std::move(question), patience, {}).value_or("");
    const auto files = split(names, std::string_view("\0", 1));
    return {files.begin(), files.end() - 1};
}

// `git add -A && git commit` also takes what the user was at when the task began. The model hears of it while
// it can still mend that. Where all of it is the user's, he has asked for just that.
std::vector<std::string> others_work_committed(const RunServices& services, const std::string& task,
                                               const fs::path& repository, const RepositoryState& before) {
    const auto commits = commits_since(repository, before);
    if (commits.empty()) return {};
    const auto changed = services.file_history.changed_files(services.past_tasks.in_conversation_of(task));
    const auto is_of_a_task = [&](const fs::path& file) {
        return services.known_files.has_made(task, file) ||
               std::ranges::any_of(changed, [&](const FileHistory::Changed& one) {
                   return path_within_dir(file, one.now.empty() ? one.path : one.now);
               });
    };
    const auto committed = newly_committed(repository, commits.back());
    std::vector<std::string> others;
    for (const std::string& name : committed)
        if (!is_of_a_task(repository / name)) others.push_back(on_one_line(name));
    return others.size() < committed.size() ? others : std::vector<std::string>();
}

} // namespace

LookAgain watch_repositories(const RunServices& services, const ToolCallContext& context,
                             const ToolCall& call) {
    return [&, states = states_before(context, call)](ToolOutcome& outcome) {
        std::vector<std::string> left, others;
        for (const auto& [repository, before] : states) {
            if (!goes_on(call)) bring_stashed_back(call, repository, before, outcome.data);
            std::ranges::move(context.mandate->begun_in_git.call_ended(
                                  repository, before, last_verbs_of_git(call), goes_on(call)),
                              std::back_inserter(left));
            if (!goes_on(call))
                std::ranges::move(others_work_committed(services, context.mandate->id, repository, before),
                                  std::back_inserter(others));
        }
        if (!left.empty()) outcome.data["left_in_git"] = join(left, " ");
        if (!others.empty())
            outcome.data["also_committed"] =
                fmt::format(notes::also_committed, truncate_ellipsis(join(others, ", "), 1000));
    };
}

} // namespace zizo
