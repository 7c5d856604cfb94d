#include "agent/state/moves_back.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/files.h"

#include <algorithm>
#include <optional>
#include <ranges>

namespace zizo {

namespace {

bool lies_in(const fs::path& path, const fs::path& folder) {
    return path != folder && named_within_dir(path, folder);
}

// What has to happen first: whatever lies in it and came from elsewhere leaves it, a folder around its old
// place comes back, and that place gets free.
bool must_wait_for(const MoveBack& move, const MoveBack& other) {
    return (lies_in(other.now, move.now) && !lies_in(other.then, move.then)) ||
           lies_in(move.then, other.then) || other.now == move.then;
}

Result<> move_back(const MoveBack& move) {
    std::error_code stays_away;
    fs::create_directories(move.then.parent_path(), stays_away); // an emptied folder may be gone since
    return rename_without_replacing(move.now, move.then);
}

} // namespace

std::vector<Result<>> move_all_back(std::vector<MoveBack> moves) {
    std::vector<std::optional<Result<>>> done(moves.size());
    const auto is_pending = [&](std::size_t i) { return !done[i]; };
    const auto waits = [&](std::size_t i) {
        for (std::size_t other = 0; other < moves.size(); ++other)
            if (other != i && is_pending(other) && must_wait_for(moves[i], moves[other])) return true;
        return false;
    };
    const auto next = [&]() -> std::optional<std::size_t> {
        std::optional<std::size_t> first_pending;
        for (std::size_t i = 0; i < moves.size(); ++i) {
            if (!is_pending(i)) continue;
            if (!waits(i)) return i;
            if (!first_pending) first_pending = i;
        }
        return first_pending;
    };
    // With all that lies in it.
    const auto is_now_called = [&](const fs::path& before, const fs::path& name) {
        for (std::size_t i = 0; i < moves.size(); ++i)
            if (is_pending(i) && named_within_dir(moves[i].now, before))
                moves[i].now = moves[i].now == before ? name : name / moves[i].now.lexically_relative(before);
    };
    const auto is_in_the_way = [&](std::size_t one) {
        for (std::size_t other = 0; other < moves.size(); ++other)
            if (other != one && is_pending(other) && moves[other].then == moves[one].now)
                return is_pending(one);
        return false;
    };
    while (const auto i = next()) {
        if (waits(*i)) { // all for each other: one of them steps aside
            const auto all = std::views::iota(std::size_t(0), moves.size());
            const auto one = std::ranges::find_if(all, is_in_the_way);
            const fs::path now = one == all.end() ? fs::path() : moves[*one].now,
                           aside = now.parent_path() / ("." + random_uuid());
            if (one != all.end() && rename_without_replacing(now, aside)) {
                is_now_called(now, aside);
                continue;
            }
        }
        const fs::path now = moves[*i].now;
        done[*i] = move_back(moves[*i]);
        if (*done[*i]) is_now_called(now, moves[*i].then);
    }
    std::vector<Result<>> results;
    for (auto& result : done)
        results.push_back(std::move(*result));
    return results;
}

} // namespace zizo
