/*
 * Finds what a task left open in git by comparing the state of a repository before and after a
 * call. The caller takes state_before, runs the call and hands that state to call_ended, which
 * notes what is new; note_use tells that the repository was used again. left() reads the
 * repositories afresh, so what has been settled meanwhile drops out. The public methods share
 * their notes under lock_, while begun_since and told work on their arguments alone.
 */
#include "agent/begun_in_git.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>

namespace zizo {

namespace fs = std::filesystem;

bool BegunInGit::is_empty() const {
    const std::lock_guard held(lock_);
    return begun_.empty();
}

std::optional<RepositoryState> BegunInGit::state_before(const fs::path& repository) const {
    const std::lock_guard held(lock_);
    // The state seen last goes along for the new reading, or null if no call has ended in this
    // repository yet.
    const auto known = last_seen_.find(repository);
    return state_of_repository(repository, known == last_seen_.end() ? nullptr : &known->second);
}

void BegunInGit::note_use(const fs::path& repository) {
    const std::lock_guard held(lock_);
    // The mark is never taken back: one later use is enough for left() to tell of it.
    for (auto& [begun, is_used] : begun_)
        is_used |= begun.repository == repository;
}

std::vector<std::string> BegunInGit::call_ended(const fs::path& repository, const RepositoryState& before,
                                                std::string_view last_verbs, bool goes_on) {
    std::vector<std::string> left;
    const std::lock_guard held(lock_);
    const auto now = state_of_repository(repository, &before);
    // If the state can't be read, nothing is noted and last_seen_ keeps its older entry.
    if (!now) return left;
    for (const Begun& begun : begun_since(repository, before, *now)) {
        // A stash or a left branch may be just what the call was for. After last verbs with
        // "stash", the stash is noted as unused, and left() passes over it until note_use; after
        // "rebase", it counts at once.
        const bool was_all = (begun.kind == Kind::stash && last_verbs.contains("stash")) ||
                             (begun.kind == Kind::left_branch &&
                              (last_verbs.contains("checkout") || last_verbs.contains("switch")));
        left.push_back(told(begun, *now).sentence);
        // emplace leaves an entry that is already there alone, and with it the mark that note_use
        // has set.
        begun_.emplace(begun, !was_all);
    }
    last_seen_[repository] = *now;
    // The job may change the repository after this comparison, so left() compares with the same
    // earlier state again.
    if (goes_on) before_jobs_.emplace_back(repository, before);
    return left;
}

std::vector<LeftInGit> BegunInGit::left() const {
    const std::lock_guard held(lock_);
    std::vector<LeftInGit> left;
    const auto add = [&](const Begun& begun, const RepositoryState& now) {
        LeftInGit one = told(begun, now);
        // The same thing can come from both lists, and two stashes in one folder give the same
        // sentence; it is told once.
        if (std::ranges::find(left, one.sentence, &LeftInGit::sentence) == left.end())
            left.push_back(std::move(one));
    };
    for (const auto& [begun, is_used] : begun_)
        if (const auto now = is_used ? state_of_repository(begun.repository) : std::nullopt) {
            // Compared with a state that is empty but for the branch, whatever is open now counts
            // as new, and the search below picks out this one. The branch is needed for
            // left_branch: with "main" there and no branch now, the entry for "main" comes out
            // again. For the other kinds it does no harm, as their entries are compared by kind,
            // too.
            const auto open = begun_since(begun.repository, {.branch = begun.what}, *now);
            if (std::ranges::count(open, begun) > 0) add(begun, *now);
        }
    for (const auto& [repository, before] : before_jobs_)
        if (const auto now = state_of_repository(repository))
            for (const Begun& begun : begun_since(repository, before, *now))
                add(begun, *now);
    return left;
}

// What was there before is not reported: a merge already under way, an old stash, a file already
// torn.
std::vector<BegunInGit::Begun> BegunInGit::begun_since(const fs::path& repository,
                                                       const RepositoryState& before,
                                                       const RepositoryState& now) {
    std::vector<Begun> begun;
    if (!now.under_way.empty() && now.under_way != before.under_way)
        begun.push_back({repository, Kind::operation, now.under_way});
    // Changing from one branch to another doesn't count, but ending on none does.
    if (now.branch.empty() && !before.branch.empty())
        begun.push_back({repository, Kind::left_branch, before.branch});
    for (const std::string& commit : now.stashed)
        if (!before.stashed.contains(commit)) begun.push_back({repository, Kind::stash, commit});
    // While an operation is under way, its own entry covers the conflict. Otherwise one new torn
    // file is enough: {a} before and {a, b} now gives a conflict, {a} and {a} none. includes needs
    // both in sorted order.
    if (now.under_way.empty() && !std::ranges::includes(before.torn, now.torn))
        begun.push_back({repository, Kind::conflict, ""});
    return begun;
}

LeftInGit BegunInGit::told(const Begun& begun, const RepositoryState& now) {
    const std::string folder = begun.repository.string();
    switch (begun.kind) {
    case Kind::conflict:
        return {fmt::format("In {} these files hold both sides of a conflict, between <<<<<<< and >>>>>>>, "
                            "and can't be used until somebody has chosen: {}.",
                            folder,
                            shorten_middle(join(std::vector(now.torn.begin(), now.torn.end()), ", "), 500)),
                true};
    case Kind::stash:
        // git keeps the stash when popping it meets a conflict, so advice to pop it once more
        // would mislead here.
        if (!now.torn.empty())
            return {fmt::format("What was stashed in {} is still in git's stash, too.", folder), false};
        return {fmt::format("Uncommitted changes lie in git's stash: `git stash pop` in {} brings them back.",
                            folder),
                false};
    case Kind::left_branch:
        return {fmt::format("{} is no longer on its branch: `git switch {}` goes back to it.", folder,
                            begun.what),
                false};
    case Kind::operation:
        break;
    }
    // For "rebase" this gives `git rebase --abort`, but bisect is ended with `git bisect reset`.
    return {fmt::format("A git {0} was begun in {1} and isn't finished, so the files there are not as they "
                        "were: `git {0} {2}` brings them back.",
                        begun.what, folder, begun.what == "bisect" ? "reset" : "--abort"),
            true};
}

} // namespace zizo
