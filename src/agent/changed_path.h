#pragma once

#include <array>
#include <filesystem>
#include <string_view>
#include <utility>

namespace zizo {

// A file or folder that a call is about to change.
struct ChangedPath {
    enum class How {
        may_change, // a program is given it, and nobody can tell what it does with it
        created,    // it is not there yet
        changed,    // in part, or replaced by what a program makes
        rewritten,  // replaced by a text that the call itself holds
        moved,
        deleted,
    };
    std::filesystem::path path; // absolute; a link stays one
    How how;
    bool is_named = true; // by itself, not as one of those that a pattern or a search finds

    bool operator==(const ChangedPath&) const = default;
};
constexpr auto names_of(ChangedPath::How) {
    using enum ChangedPath::How;
    return std::to_array<std::pair<ChangedPath::How, std::string_view>>({{may_change, "may_change"},
                                                                         {created, "created"},
                                                                         {changed, "changed"},
                                                                         {rewritten, "rewritten"},
                                                                         {moved, "moved"},
                                                                         {deleted, "deleted"}});
}

} // namespace zizo
