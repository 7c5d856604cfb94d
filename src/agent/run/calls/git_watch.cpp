#include "agent/run/calls/git_watch.h"

#include "agent/run/calls/perform_call.h"
#include "agent/run/prompt/notes.h"
#include "agent/safety/call_reading.h"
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

namespace fs = std::filesystem;

namespace {

constexpr Milliseconds patience = 2s;

bool is_git(const PlainCommand& command) { return command.program == "git"; }

// Where a call is at work.
std::set<fs::path> folders_of(const ToolCall& call, bool call_goes_on) {
    std::set<fs::path> folders;
    if (!runs_commands(call)) {
        std::ranges::copy(other_names(call).paths, std::inserter(folders, folders.end()));
        return folders;
    }
    // A server runs for hours beside the user, who uses git there himself.
    if (!call_goes_on) folders.insert(call_folder(call));
    const CommandLine& line = line_of(call).runs();
    for (const PlainCommand& command : line.all())
        if (!call_goes_on || is_git(command)) folders.insert(command.folder);
    return folders;
}

std::set<fs::path> repositories_of(const ToolCall& call, bool call_goes_on) {
    std::set<fs::path> repositories;
    for (const fs::path& folder : folders_of(call, call_goes_on))
        if (fs::path repository = repository_around(folder / ""); !repository.empty())
            repositories.insert(std::move(repository));
    return repositories;
}

// "Stash my changes" is done when they are stashed. Who does more after it needs the files as they were.
bool ends_with(const CommandLine& line, std::string_view verb) {
    return !line.commands.empty() && is_git(line.commands.back()) &&
           !line.commands.back().arguments.empty() && line.commands.back().arguments[0] == verb;
}

BegunInGit::Last last_in(const ToolCall& call) {
    const CommandLine& line = line_of(call).runs();
    return {.is_stash = ends_with(line, "stash"),
            .is_switch = ends_with(line, "checkout") || ends_with(line, "switch")};
}

bool pops(const PlainCommand& command) {
    return is_git(command) && command.arguments.size() > 1 && command.arguments[0] == "stash" &&
           command.arguments[1] == "pop";
}

} // namespace

GitWatch::GitWatch(const RunServices& services, const ToolCallContext& context, const ToolCall& call)
    : services_(services), context_(context), call_(call), goes_on_(goes_on(call)) {
    BegunInGit& begun = context.mandate->begun_in_git;
    const bool only_looks = !does_more_than_look(call),
               may_begin = runs_commands(call) || call.tool->effect == Effect::unknown;
    if (begun.is_empty() && (only_looks || !may_begin)) return;
    if (only_looks && runs_commands(call) && std::ranges::all_of(line_of(call).runs().commands, is_git))
        return;
    for (const fs::path& repository : repositories_of(call, goes_on_)) {
        begun.is_used(repository);
        if (only_looks || !may_begin) continue;
        auto state = begun.state_before(repository);
        if (!state) continue;
        // What was cloned to build a release of it has no branch that anybody wants back.
        if (context.mandate->origins.of(repository)) state->branch.clear();
        before_.emplace(repository, std::move(*state));
    }
}

void GitWatch::call_ended(ToolOutcome& outcome) const {
    std::vector<std::string> left, others;
    for (const auto& [repository, before] : before_) {
        if (!goes_on_) bring_stashed_back(repository, before, outcome.data);
        for (LeftInGit& one :
             context_.mandate->begun_in_git.call_ended(repository, before, last_in(call_), goes_on_))
            left.push_back(std::move(one.sentence));
        if (!goes_on_)
            std::ranges::move(others_work_committed(repository, before), std::back_inserter(others));
    }
    if (!left.empty()) outcome.data["left_in_git"] = join(left, " ");
    if (!others.empty())
        outcome.data["also_committed"] =
            fmt::format(notes::also_committed, truncate_ellipsis(join(others, ", "), 1000));
}

// `git stash; make test; git stash pop`: whatever keeps the line from its end, a time limit or a stop, the
// work that it has put aside comes back. Elsewhere in the history it would be mixed with what it doesn't
// belong to.
void GitWatch::bring_stashed_back(const fs::path& repository, const RepositoryState& before,
                                  Json& result) const {
    if (std::ranges::none_of(line_of(call_).runs().all(), pops)) return;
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

// `git add -A && git commit` also takes what the user was at when the task began. The model hears of it while
// it can still mend that. Where all of it is the user's, he has asked for just that.
std::vector<std::string> GitWatch::others_work_committed(const fs::path& repository,
                                                         const RepositoryState& before) const {
    const auto commits = commits_since(repository, before);
    if (commits.empty()) return {};
    const std::string& task = context_.mandate->id;
    const auto changed = services_.file_history.changed_files(services_.past_tasks.in_conversation_of(task));
    const auto is_of_a_task = [&](const fs::path& file) {
        return services_.known_files.has_made(task, file) ||
               std::ranges::any_of(changed, [&](const std::string& path) {
                   return path_within_dir(file, path) || path.ends_with("(now " + file.string() + ")");
               });
    };
    const std::string names =
        run_git_text(repository, {"diff-tree", "--no-commit-id", "--name-only", "-r", "-z", commits.back()},
                     patience, {})
            .value_or("");
    std::vector<std::string> others;
    std::size_t all = 0;
    for (const std::string_view name : split(names, std::string_view("\0", 1))) {
        if (name.empty()) continue;
        ++all;
        if (!is_of_a_task(repository / name)) others.emplace_back(on_one_line(name));
    }
    return others.size() < all ? others : std::vector<std::string>();
}

} // namespace zizo
