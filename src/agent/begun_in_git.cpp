#include "agent/begun_in_git.h"

#include "base/text.h"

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
    if (now->under_way.empty() && !std::ranges::includes(before.torn, now->torn))
        begun.push_back({repository, "conflict", ""});
    return begun;
}

bool BegunInGit::is_open(const Begun& begun) {
    const auto now = state_of_repository(begun.repository);
    if (!now) return false;
    if (begun.command == "switch") return now->branch.empty();
    if (begun.command == "conflict") return now->under_way.empty() && !now->torn.empty();
    return begun.command == "stash" ? now->stashed.contains(begun.what) : now->under_way == begun.command;
}

LeftInGit BegunInGit::told(const Begun& begun) {
    const std::string folder = begun.repository.string();
    const auto torn = state_of_repository(begun.repository).value_or(RepositoryState()).torn;
    if (begun.command == "conflict")
        return {fmt::format("In {} these files hold both sides of a conflict, between <<<<<<< and >>>>>>>, "
                            "and can't be used until somebody has chosen: {}.",
                            folder, shorten_middle(join(std::vector(torn.begin(), torn.end()), ", "), 500)),
                true};
    if (begun.command == "stash" && !torn.empty())
        return {fmt::format("What was stashed in {} is still in git's stash, too.", folder), false};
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
