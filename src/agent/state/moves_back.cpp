#include "agent/state/moves_back.h"

#include "base/encoding.h"
#include "base/file_identity.h"
#include "base/file_names.h"
#include "base/process.h"
#include "base/text.h"

#include <algorithm>
#include <cstdio>
#include <numeric>
#include <set>
#include <string>
#include <unistd.h>

namespace zizo {

namespace {

using Places = std::multiset<std::string>;

// The outermost of them around it, or itself.
fs::path outermost_around(const Places& places, const fs::path& path) {
    fs::path outermost = path;
    for (fs::path folder = path.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
        if (places.contains(folder)) outermost = folder;
    return outermost;
}

bool holds_any(const Places& places, const fs::path& folder) {
    const auto inner = places.lower_bound(folder.native() + '/');
    return inner != places.end() && inner->starts_with(folder.native() + '/');
}

// With all that belongs to it. Half of it never gets its name there.
Result<> move_to_other_disk(const fs::path& now, const fs::path& then, const std::stop_token& stop) {
    const fs::path beside = then.parent_path() / ("." + random_uuid());
    const auto copied = run_process({{"cp", "-aT", "--", now, beside}}, {.limit = 24h}, stop);
    Result<> moved;
    if (!copied)
        moved = std::unexpected(copied.error());
    else if (!copied->succeeded())
        moved = fail(copied->error.head.empty() ? "Stopped" : std::string(trim(copied->error.head)));
    else
        moved = rename_without_replacing(beside, then);
    std::error_code failure;
    fs::remove_all(moved ? now : beside, failure);
    return moved;
}

Result<> move_back(const fs::path& now, const fs::path& then, const std::stop_token& stop) {
    std::error_code unknown;
    fs::create_directories(then.parent_path(), unknown); // an emptied folder may be gone since
    ::rmdir(then.c_str());                               // an empty folder gives way
    return name_is_taken(now) && !lie_on_same_disk(now, then) ? move_to_other_disk(now, then, stop)
                                                              : rename_without_replacing(now, then);
}

} // namespace

bool lie_on_same_disk(const fs::path& path, const fs::path& other) {
    const auto disk_of = [](fs::path at) {
        while (!name_is_taken(at) && at.has_relative_path())
            at = at.parent_path();
        return identity_of(at, LastLink::stays).device;
    };
    return disk_of(path) == disk_of(other);
}

std::vector<Result<>> move_all_back(const std::vector<MoveBack>& moves, std::stop_token stop) {
    Places places;
    for (const MoveBack& move : moves)
        places.insert({move.now, move.then});
    std::vector<std::size_t> order(moves.size());
    std::iota(order.begin(), order.end(), 0);
    std::vector<fs::path> lies_at(moves.size());

    // What lies where another belongs, or goes, steps aside: out of a folder before the folder itself.
    std::ranges::sort(order, std::greater(), [&](std::size_t i) { return moves[i].now.native(); });
    for (const std::size_t i : order) {
        const fs::path &now = moves[i].now, outermost = outermost_around(places, now);
        lies_at[i] = now;
        if (outermost == now && places.count(now) == 1 && !holds_any(places, now)) continue;
        const fs::path aside = outermost.parent_path() / ("." + random_uuid());
        if (rename_without_replacing(now, aside)) lies_at[i] = aside;
    }
    std::vector<Result<>> results(moves.size());
    std::ranges::sort(order, {}, [&](std::size_t i) { return moves[i].then.native(); });
    for (const std::size_t i : order) {
        results[i] = move_back(lies_at[i], moves[i].then, stop);
        if (!results[i] && lies_at[i] != moves[i].now) (void)move_back(lies_at[i], moves[i].now, stop);
    }
    return results;
}

} // namespace zizo
