#include "agent/begun_in_git.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

std::vector<LeftInGit> BegunInGit::call_ended(const fs::path& repository, const RepositoryState& before,
                                              bool goes_on) {
    std::vector<LeftInGit> left;
    const std::lock_guard held(lock_);
    for (Begun& begun : begun_since(repository, before)) {
        left.push_back(told(begun));
        if (std::ranges::find(begun_, begun) == begun_.end()) begun_.push_back(std::move(begun));
    }
    if (goes_on) before_jobs_.emplace_back(repository, before);
    return left;
}

std::vector<LeftInGit> BegunInGit::left() const {
    const std::lock_guard held(lock_);
    std::vector<Begun> open = begun_;
    for (const auto& [repository, before] : before_jobs_)
        std::ranges::move(begun_since(repository, before), std::back_inserter(open));
    std::vector<LeftInGit> left;
    for (const Begun& begun : open)
        if (LeftInGit one = told(begun);
            is_open(begun) && std::ranges::find(left, one.sentence, &LeftInGit::sentence) == left.end())
            left.push_back(std::move(one));
    return left;
}

std::vector<BegunInGit::Begun> BegunInGit::begun_since(const fs::path& repository,
                                                       const RepositoryState& before) {
    const auto now = state_of_repository(repository);
    std::vector<Begun> begun;
    if (!now) return begun;
    if (!now->under_way.empty() && now->under_way != before.under_way)
        begun.push_back({repository, now->under_way, ""});
    if (now->branch.empty() && !before.branch.empty()) begun.push_back({repository, "switch", before.branch});
    for (const std::string& commit : now->stashed)
        if (!before.stashed.contains(commit)) begun.push_back({repository, "stash", commit});
    return begun;
}

bool BegunInGit::is_open(const Begun& begun) {
    const auto now = state_of_repository(begun.repository);
    if (!now) return false;
    if (begun.command == "switch") return now->branch.empty();
    return begun.command == "stash" ? now->stashed.contains(begun.what) : now->under_way == begun.command;
}

LeftInGit BegunInGit::told(const Begun& begun) {
    const std::string folder = begun.repository.string();
    if (begun.command == "stash")
        return {fmt::format("Uncommitted changes lie in git's stash: `git stash pop` in {} brings them back.",
                            folder),
                false};
    if (begun.command == "switch")
        return {fmt::format("{} is no longer on its branch: `git switch {}` goes back to it.", folder,
                            begun.what),
                false};
    return {fmt::format("A git {0} was begun in {1} and isn't finished, so the files there are not as they "
                        "were: `git {0} {2}` brings them back.",
                        begun.command, folder, begun.command == "bisect" ? "reset" : "--abort"),
            true};
}

} // namespace zizo
