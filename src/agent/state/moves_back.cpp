#include "agent/state/moves_back.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/files.h"

#include <algorithm>
#include <cstdio>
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
           lies_in(move.then, other.then) || named_within_dir(other.now, move.then);
}

Result<> move_back(const MoveBack& move) {
    std::error_code unknown;
    fs::create_directories(move.then.parent_path(), unknown); // an emptied folder may be gone since
    // A folder takes the place of an empty one.
    if (fs::is_directory(fs::symlink_status(move.now, unknown)) &&
        ::rename(move.now.c_str(), move.then.c_str()) == 0)
        return {};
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
    // One that lies where another belongs goes out of there.
    const auto steps_aside = [&] {
        for (std::size_t one = 0; one < moves.size(); ++one)
            for (std::size_t other = 0; other < moves.size(); ++other) {
                if (one == other || !is_pending(one) || !is_pending(other) ||
                    !named_within_dir(moves[one].now, moves[other].then))
                    continue;
                const fs::path now = moves[one].now,
                               aside = moves[other].then.parent_path() / ("." + random_uuid());
                if (!rename_without_replacing(now, aside)) continue;
                is_now_called(now, aside);
                return true;
            }
        return false;
    };
    while (const auto i = next()) {
        if (waits(*i) && steps_aside()) continue; // they all wait for each other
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
