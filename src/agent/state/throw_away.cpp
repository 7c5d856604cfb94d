/*
 * Tells which paths count as nobody's, and remembers the exceptions. call_ended() lists what a
 * call has moved from a kept place to a throw-away one. test() takes that list as it is at that
 * moment and returns a check that says no for those paths, for what lies in them and for the
 * folders above them.
 */
#include "agent/state/throw_away.h"

#include "agent/state/paths.h"
#include "base/encoding.h"
#include "base/file_names.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace zizo {

namespace {

using Places = std::set<std::string>;

// It is one of them, lies in one, or holds one.
bool is_about(const Places& places, const fs::path& path) {
    // The slash at the end keeps "/tmp/ab" from passing for something inside "/tmp/a".
    const std::string folder = path / "";
    if (const auto inner = places.lower_bound(folder); inner != places.end() && inner->starts_with(folder))
        return true;
    // Ends at the root, which is its own parent.
    for (fs::path at = path; at.has_relative_path(); at = at.parent_path())
        if (places.contains(at)) return true;
    return false;
}

} // namespace

std::function<bool(const fs::path&)> ThrowAway::test() const {
    Places users;
    for (const std::string& place : moved_there_.get())
        users.insert(percent_decode(place));
    std::map<std::string, std::optional<fs::path>> folders; // where those lead that are such
    return [users = std::move(users), folders = std::move(folders)](const fs::path& path) mutable {
        const auto [known, is_new] = folders.try_emplace(path.native().substr(0, path.native().rfind('/')));
        // Only the folder is followed, not the last name: a link is judged by where it stands
        // itself.
        if (is_new && is_throw_away(known->first)) known->second = real_path(known->first);
        return known->second && (users.empty() || !is_about(users, *known->second / path.filename()));
    };
}

void ThrowAway::call_ended(const FileChanges& changes) {
    const auto is_throw_away = test();
    std::vector<std::string> moved;
    // `from` is judged by the list as it was, so a user's file that goes on from "/tmp/a" to
    // "/tmp/b" is listed again under its new name.
    for (const auto& [from, to] : changes.moved)
        if (is_throw_away(to) && !is_throw_away(from)) moved.push_back(percent_encode(to.native()));
    if (moved.empty() && (changes.made.empty() || moved_there_.get().empty())) return;
    const std::set<fs::path> made(changes.made.begin(), changes.made.end());
    (void)moved_there_.change([&](std::vector<std::string>& places) { // or they are as safe as all else there
        std::erase_if(places, [&](const std::string& place) {
            // What the call has made anew at a listed place is no longer the user's. Whether the
            // others still exist is looked up only after a move.
            const fs::path path = percent_decode(place);
            return made.contains(path) || (!moved.empty() && !name_is_taken(path));
        });
        places.insert(places.end(), moved.begin(), moved.end());
    });
}

} // namespace zizo
