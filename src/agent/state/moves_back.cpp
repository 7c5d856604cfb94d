#include "agent/state/moves_back.h"

#include "base/encoding.h"
#include "base/file_names.h"
#include "base/files.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <optional>
#include <ranges>
#include <string>

namespace zizo {

namespace {

using ByPath = std::map<std::string, std::size_t>;

// They stand together.
auto below(const ByPath& paths, const fs::path& folder) {
    constexpr char behind_slash = '/' + 1;
    return std::ranges::subrange(paths.lower_bound(folder.native() + '/'),
                                 paths.lower_bound(folder.native() + behind_slash));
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
    ByPath by_now, by_then; // those that are left
    for (std::size_t i = 0; i < moves.size(); ++i) {
        by_now.emplace(moves[i].now, i);
        by_then.emplace(moves[i].then, i);
    }
    const auto one_in_the_way_of = [&](std::size_t i) -> std::optional<std::size_t> {
        if (const auto there = by_now.find(moves[i].then); there != by_now.end() && there->second != i)
            return there->second;
        for (const auto& [path, inner] : below(by_now, moves[i].then))
            if (inner != i) return inner;
        return std::nullopt;
    };
    // Whatever lies in it and came from elsewhere leaves it first, a folder around its old place comes back,
    // and that place gets free.
    const auto waits = [&](std::size_t i) {
        const auto& [now, then] = moves[i];
        for (fs::path folder = then.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
            if (by_then.contains(folder)) return true;
        return one_in_the_way_of(i) || std::ranges::any_of(below(by_now, now), [&](const auto& inner) {
                   const fs::path& its_place = moves[inner.second].then;
                   return its_place == then || !named_within_dir(its_place, then);
               });
    };
    const auto next = [&]() -> std::optional<std::size_t> {
        std::optional<std::size_t> first;
        for (std::size_t i = 0; i < moves.size(); ++i) {
            if (done[i]) continue;
            if (!waits(i)) return i;
            if (!first) first = i;
        }
        return first;
    };
    // With all that lies in it.
    const auto is_now_called = [&](const fs::path& before, const fs::path& name) {
        const auto inner = below(by_now, before);
        std::vector<std::size_t> moved;
        for (const auto& [path, i] : inner)
            moved.push_back(i);
        by_now.erase(inner.begin(), inner.end());
        for (const std::size_t i : moved) {
            moves[i].now = name / moves[i].now.lexically_relative(before);
            by_now.emplace(moves[i].now, i);
        }
    };
    // One that lies where another belongs goes out of there.
    const auto steps_aside = [&] {
        for (const auto& [place, i] : by_then) {
            const auto one = one_in_the_way_of(i);
            if (!one) continue;
            const fs::path now = moves[*one].now,
                           aside = fs::path(place).parent_path() / ("." + random_uuid());
            if (!rename_without_replacing(now, aside)) continue;
            by_now.erase(now);
            by_now.emplace(aside, *one);
            moves[*one].now = aside;
            is_now_called(now, aside);
            return true;
        }
        return false;
    };
    while (const auto i = next()) {
        if (waits(*i) && steps_aside()) continue; // they all wait for each other
        const auto [now, then] = moves[*i];
        done[*i] = move_back(moves[*i]);
        by_now.erase(now);
        by_then.erase(then);
        if (*done[*i]) is_now_called(now, then);
    }
    std::vector<Result<>> results;
    for (auto& result : done)
        results.push_back(std::move(*result));
    return results;
}

} // namespace zizo
