#include "agent/state/moves_back.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/files.h"

#include <algorithm>
#include <optional>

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
    while (const auto i = next()) {
        if (waits(*i)) { // for each other: one of them steps aside
            const auto in_the_way = std::ranges::find(moves, moves[*i].then, &MoveBack::now);
            const fs::path aside = moves[*i].then.native() + "." + random_uuid();
            if (in_the_way != moves.end() && rename_without_replacing(in_the_way->now, aside))
                in_the_way->now = aside;
        }
        done[*i] = move_back(moves[*i]);
        if (*done[*i])
            for (std::size_t other = 0; other < moves.size(); ++other)
                if (is_pending(other) && lies_in(moves[other].now, moves[*i].now))
                    moves[other].now = moves[*i].then / moves[other].now.lexically_relative(moves[*i].now);
    }
    std::vector<Result<>> results;
    for (auto& result : done)
        results.push_back(std::move(*result));
    return results;
}

} // namespace zizo
