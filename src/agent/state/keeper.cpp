#include "agent/state/keeper.h"

#include "agent/state/file_copies.h"
#include "agent/state/journal.h"
#include "agent/state/made_anew.h"
#include "agent/state/paths.h"
#include "base/file_names.h"
#include "base/files.h"
#include "base/process_tree.h"
#include "base/program_folder.h"
#include "base/text.h"
#include "platform/folders.h"
#include "workspace/git/git.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <limits>
#include <map>
#include <optional>
#include <ranges>
#include <string_view>

namespace zizo {

using keeper::Deed;
using keeper::Number;

namespace {

// What is built for tests stands one folder further down.
fs::path library() {
    const fs::path beside = program_folder() / "zizo-keeper.so";
    return is_there(beside) ? beside : program_folder().parent_path() / "zizo-keeper.so";
}

std::string added_to(const char* variable, const std::string& more) {
    const char* before = std::getenv(variable);
    return before && *before ? fmt::format("{}:{}", before, more) : more;
}

std::optional<struct statx> look_at(const fs::path& path) {
    struct statx found {};
    const int failed =
        ::statx(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BASIC_STATS | STATX_BTIME, &found);
    return failed ? std::nullopt : std::optional(found);
}

// The next build makes it anew.
bool is_machine_code(const fs::path& file) {
    using namespace std::string_view_literals;
    const std::string begin = read_file(file, 8).value_or("");
    return begin.starts_with("\177ELF"sv) || begin.starts_with("!<arch>"sv);
}

fs::path real_home() { return real_path(user_folder(UserFolder::home).value_or("/")); }

std::string name_of_copy(const Number& number) {
    keeper::CopyName name;
    keeper::name_copy(name, number);
    return name;
}

struct ToldDeed {
    Deed deed;
    std::string path, origin;
};

std::vector<ToldDeed> read_journal(const fs::path& folder) {
    const std::string journal = read_file(folder / keeper::journal_name).value_or("");
    std::vector<ToldDeed> told;
    std::map<std::int32_t, std::size_t> last_removal; // by thread
    Deed deed;
    for (std::size_t at = 0; at + sizeof deed < journal.size(); at += deed.size) {
        std::memcpy(&deed, journal.data() + at, sizeof deed);
        if (deed.size < sizeof deed + 2 || deed.size > journal.size() - at ||
            journal[at + deed.size - 1] != 0)
            break; // the disk was full
        const char* path = journal.data() + at + sizeof deed;
        if (deed.kind == Deed::removes) last_removal[deed.thread] = told.size();
        if (const auto failed = last_removal.find(deed.thread);
            deed.kind == Deed::fails && failed != last_removal.end())
            told[failed->second].deed.kind = Deed::fails;
        told.push_back({deed, path, path + std::strlen(path) + 1});
    }
    return told;
}

// What lay somewhere when the command began, by its path then.
struct LostFile {
    Number number;
    std::string last_name;
};
using Lost = std::map<std::string, LostFile>;

// Takes the names of files through all that the programs did to them.
class Replay {
public:
    struct Place {
        // What lies there was called so when the command began; "": it has made that, or nothing is there.
        std::string before;
        Number number{};
        std::string is_also{}; // before: what is written here is written there too
    };

    explicit Replay(const std::vector<ToldDeed>& told) {
        for (const ToldDeed& one : told)
            if (one.deed.kind != Deed::fails) replay(one);
    }

    using Places = std::map<std::string, Place, std::less<>>;
    Places places;
    Lost lost, replaced_by_git, suspected;
    std::map<std::string, int> modes;
    std::map<Number, std::int64_t> written_until; // by any of them

private:
    static constexpr std::int64_t unknown = std::numeric_limits<std::int64_t>::max();

    void replay(const ToldDeed& told) {
        const auto& [deed, path, origin] = told;
        if (deed.kind == Deed::has_written)
            written_until[deed.number] = deed.written_at;
        else if (deed.kind == Deed::writes)
            written_until[deed.number] = unknown;
        else
            written_until.try_emplace(deed.number, unknown);
        if (deed.kind == Deed::writes || deed.kind == Deed::removes || deed.kind == Deed::sets_mode)
            lose(told);
        if (deed.whom != Deed::the_task) return;
        if (deed.kind == Deed::removes) leave(path);
        if (deed.kind == Deed::renames) move(origin, path, deed.number);
        if (deed.kind == Deed::makes) places[path] = {"", deed.number};
        if (deed.kind == Deed::names) places[path] = {"", deed.number, name_before(origin)};
    }

    void lose(const ToldDeed& told) {
        const auto& [deed, path, origin] = told;
        const auto place = places.find(path);
        const bool is_also_there =
            place != places.end() && deed.kind == Deed::writes && !place->second.is_also.empty();
        const std::string before = is_also_there ? place->second.is_also : name_before(path);
        if (before.empty()) return;
        Lost& all = deed.whom == Deed::git ? replaced_by_git : deed.whom == Deed::the_user ? suspected : lost;
        if (deed.kind == Deed::sets_mode || S_ISDIR(deed.mode))
            modes.try_emplace(before, deed.mode);
        else
            all.try_emplace(before, deed.number, path);
    }

    std::string name_before(std::string_view path) const {
        for (std::size_t end = path.size(); end > 0 && end != path.npos; end = path.rfind('/', end - 1))
            if (const auto place = places.find(path.substr(0, end)); place != places.end())
                return place->second.before.empty() ? ""
                                                    : place->second.before + std::string(path.substr(end));
        return std::string(path);
    }

    // With all that lay in it.
    auto take_out(const std::string& path) {
        constexpr char behind_slash = '/' + 1;
        const auto begin = places.lower_bound(path + '/'), end = places.lower_bound(path + behind_slash);
        std::vector<std::pair<std::string, Place>> inner(begin, end);
        places.erase(begin, end);
        return inner;
    }

    void leave(const std::string& path) {
        take_out(path);
        places[path] = {};
    }

    void move(const std::string& from, const std::string& to, const Number& number) {
        const auto place = places.find(from);
        const Place itself{name_before(from), number, place == places.end() ? "" : place->second.is_also};
        const auto inner = take_out(from);
        places[from] = {};
        take_out(to);
        places[to] = itself;
        for (const auto& [path, inner_place] : inner)
            places[to + path.substr(from.size())] = inner_place;
    }
};

// Those whose copies hold what nobody has committed. What goes through a filter is another on the disk than
// in the repository, which has it all the same.
Lost uncommitted(const fs::path& repository, const Lost& replaced, const fs::path& copies) {
    const auto ask = [&](std::vector<std::string> question, std::string_view input) {
        const auto answer = run_git(repository, std::move(question), 5s, {}, input);
        return answer && answer->succeeded() ? answer->output.head : std::string();
    };
    std::string names, paths;
    for (const auto& [path, loss] : replaced) {
        names += (copies / name_of_copy(loss.number)).native() + '\n';
        paths += path + '\0';
    }
    const std::string hashes = ask({"hash-object", "--no-filters", "--stdin-paths"}, names),
                      objects = ask({"cat-file", "--batch-check"}, hashes),
                      filters = ask({"check-attr", "-z", "--stdin", "filter"}, paths);
    const auto object = split_lines(objects);
    const auto filter = split(filters, std::string_view("\0", 1)); // the path, "filter", and which
    Lost unknown;
    for (std::size_t i = 0; const auto& place : replaced) {
        const bool is_known = i < object.size() && !object[i].ends_with(" missing"),
                   is_filtered = 3 * i + 2 < filter.size() && filter[3 * i + 2] != "unspecified";
        if (!is_known && !is_filtered) unknown.insert(place);
        ++i;
    }
    return unknown;
}

Lost uncommitted(const Lost& replaced, const fs::path& copies) {
    std::map<fs::path, Lost> by_repository;
    for (const auto& [path, loss] : replaced)
        if (is_there(copies / name_of_copy(loss.number)))
            by_repository[repository_around(path)].emplace(path, loss);
    Lost unknown;
    for (const auto& [repository, places] : by_repository)
        unknown.merge(repository.empty() ? Lost(places) : uncommitted(repository, places, copies));
    return unknown;
}

// What a program puts there is its own, but for the note that it leaves with what it has thrown away.
bool is_beside_settings(const fs::path& path, const fs::path& home) {
    const fs::path inner = path.lexically_relative(home);
    return inner.native().starts_with(".") && !inner.native().starts_with("..") && inner.has_parent_path() &&
           !inner.native().contains("/Trash/");
}

// Somebody else may have gone on with what the programs have left, or have saved his own there.
bool is_written_by_others(const struct statx& file, const Replay& replay) {
    const auto until = replay.written_until.find(keeper::number_of(file));
    return until == replay.written_until.end() || keeper::written_at(file) > until->second;
}

// One of the user's files may lie now where another was lost.
std::vector<FileChanges::Collision> collisions_in(const Lost& lost, const Replay::Places& places) {
    std::vector<FileChanges::Collision> collisions;
    for (const auto& [before, loss] : lost)
        if (const auto left = places.find(loss.last_name);
            left != places.end() && !left->second.before.empty() && left->second.before != before &&
            name_is_taken(loss.last_name))
            collisions.push_back({before, left->second.before, loss.last_name});
    return collisions;
}

FileChanges read_changes(const fs::path& folder) {
    Replay replay(read_journal(folder));
    FileChanges changes;
    changes.are_complete = replay.suspected.empty();
    // The first loss of a file is what it was: where both know one, git's or a suspected one came before.
    Lost sure = uncommitted(replay.replaced_by_git, folder);
    sure.merge(replay.lost);
    Lost lost = replay.suspected;
    lost.merge(Lost(sure));

    // What was changed besides comes back from its copy.
    std::map<fs::path, fs::path> moved;
    for (const auto& [path, place] : replay.places)
        if (!place.before.empty() && !lost.contains(place.before) && name_is_taken(path))
            moved.emplace(place.before, path);
    for (const auto& [from, to] : moved)
        if (to != changes.place_now(from)) changes.moved.emplace(from, to);

    std::set<fs::path> replaced;
    for (const auto& [before, loss] : lost) {
        const fs::path path = before, now = changes.place_now(path),
                       copy = folder / name_of_copy(loss.number);
        replaced.insert(now);
        const auto present = look_at(now);
        const bool is_in_place = present && keeper::number_of(*present) == loss.number;
        if (have_same_content(now, copy) || (present && !is_in_place && is_machine_code(copy))) continue;
        changes.lost.push_back({path, copy, !sure.contains(before)});
        if (is_in_place) changes.written_in_place.insert(path);
        if (present && changes.are_complete && is_written_by_others(*present, replay))
            changes.written_by_others.insert(path);
    }
    for (const auto& [before, mode] : replay.modes) {
        const auto present = look_at(changes.place_now(before));
        if (present ? present->stx_mode != mode : S_ISDIR(mode)) changes.modes.emplace(before, mode);
    }

    const fs::path home = real_home();
    // What lies in a folder before the folder.
    for (const auto& [name, place] : replay.places | std::views::reverse) {
        const fs::path path = name;
        // What comes back from its copy leaves its new name.
        const bool is_made =
            place.before.empty() || (lost.contains(place.before) && path != changes.place_now(place.before));
        const auto present = is_made && place.number != Number() ? look_at(path) : std::nullopt;
        if (!present || replaced.contains(path)) continue;
        const bool gets_old_folder_back = changes.moved.contains(path) && S_ISDIR(present->stx_mode),
                   may_be_code =
                       (present->stx_mode & S_IXUSR) || name.ends_with(".o") || name.ends_with(".a");
        if (gets_old_folder_back || (may_be_code && is_machine_code(path)) || is_beside_settings(path, home))
            continue;
        changes.created.push_back(path);
        if (changes.are_complete && is_written_by_others(*present, replay))
            changes.written_by_others.insert(path);
    }
    changes.collisions = collisions_in(sure, replay.places);
    for (const auto& [path, place] : replay.places)
        changes.places.insert(changes.places.end(), path);
    for (const auto& [path, loss] : lost)
        changes.places.insert(loss.last_name);
    return changes;
}

// Not what lies where nobody keeps anything, or what a build makes anew.
void leave_out_throw_away(FileChanges& changes) {
    std::map<fs::path, bool> folders; // each is followed once
    const auto lies_where_nobody_works = [&](const fs::path& path) {
        const auto [known, is_first] = folders.try_emplace(path.parent_path());
        if (is_first) known->second = is_throw_away(path.parent_path());
        return known->second;
    };
    std::vector<fs::path> paths = changes.created;
    std::ranges::transform(changes.lost, std::back_inserter(paths), &FileChanges::Loss::path);
    for (const auto& [path, mode] : changes.modes)
        paths.push_back(path / ""); // or git takes a folder that is gone for a file
    const auto ignored = ignored_by_git(paths, real_home());
    const auto is_made_anew = [&](const fs::path& path) {
        return lies_where_nobody_works(path) ||
               ((ignored.contains(path) || ignored.contains(path / "")) &&
                is_made_by_build(path.lexically_relative(repository_around(path)).native()));
    };
    std::erase_if(changes.created, [&](const fs::path& path) {
        return lies_where_nobody_works(path) || ignored.contains(path);
    });
    std::erase_if(changes.lost, [&](const FileChanges::Loss& loss) { return is_made_anew(loss.path); });
    std::erase_if(changes.modes, [&](const auto& mode) { return is_made_anew(mode.first); });
    std::erase_if(changes.moved, [&](const auto& move) { return lies_where_nobody_works(move.first); });
}

Result<> begin_journal(const fs::path& folder) {
    TRY(make_private_folder(folder));
    return create_file(folder / keeper::journal_name);
}

} // namespace

fs::path FileChanges::place_now(const fs::path& place) const {
    for (fs::path at = place; at.has_relative_path(); at = at.parent_path())
        if (const auto move = moved.find(at); move != moved.end())
            return at == place ? move->second : move->second / place.lexically_relative(at);
    return place;
}

Environment environment_to_keep_in(const fs::path& folder, std::uint64_t most_bytes) {
    const std::string file = library();
    // The loader takes these for the end of a name.
    if (file.find_first_of(" :") != std::string::npos || !is_there(file)) return {};
    return {{"LD_PRELOAD", added_to("LD_PRELOAD", file)},
            {keeper_variable, real_path(folder)},
            {"ZIZO_KEPT_BYTES", std::to_string(most_bytes)},
            // Programs that are built with this sanitizer want it to be loaded first.
            {"ASAN_OPTIONS", added_to("ASAN_OPTIONS", "verify_asan_link_order=0")}};
}

Keeper::Keeper(const fs::path& folder, Watches watches)
    : folder_(real_path(folder)), taken_(folder_.native() + "-taken"), watches_(watches) {
    (void)begin_journal(folder_);
}

Keeper::~Keeper() {
    std::error_code ignored;
    fs::remove_all(folder_, ignored);
    fs::remove_all(taken_, ignored);
}

bool Keeper::can_watch() const { return !environment(0).empty(); }

Environment Keeper::environment(std::uint64_t most_bytes) const {
    Environment environment = environment_to_keep_in(folder_, most_bytes);
    if (!environment.empty() && watches_ == Watches::what_goes_on_behind_it)
        environment.emplace("ZIZO_KEPT_FOR", "task");
    return environment;
}

bool Keeper::is_in_use() const { return !process_trees_with(keeper_variable, folder_.native()).empty(); }

FileChanges Keeper::changes(Then then) {
    std::error_code ignored;
    fs::remove_all(taken_, ignored);
    if (then == Then::ends)
        fs::rename(folder_, taken_, ignored);
    else if (begin_journal(taken_)) // at one blow: a program may be writing its notes
        (void)::renameat2(AT_FDCWD, folder_.c_str(), AT_FDCWD, taken_.c_str(), RENAME_EXCHANGE);
    FileChanges changes = read_changes(taken_);
    changes.made = changes.created;
    leave_out_throw_away(changes);
    if (watches_ == Watches::a_call)
        for (FileChanges::Loss& loss : changes.lost)
            loss.is_suspected = false;
    if (!can_watch() || !is_there(taken_)) changes.are_complete = false;
    return changes;
}

} // namespace zizo
